// Finding the controls of a request and taking them out of it.
#include "xdir/xdir_module.h"

#include <algorithm>

// The pointer leads into the caller's vector and lasts as long as that is unchanged. Of several
// controls with one oid the first is found.
const xdir_control *get_control_from_list(const std::vector<xdir_control> &controls,
                                          std::string_view oid) {
    for (const xdir_control &control : controls)
        if (control.oid == oid)
            return &control;
    return nullptr;
}

int save_controls(const xdir_control &exclude, struct xdir_request &request,
                  std::vector<xdir_control> &saved) {
    saved = std::move(request.controls); // the elements stay where they are
    request.controls.clear();
    // exclude is recognised by its address, so it must be an element of the request's own list. A
    // single control is taken to be exclude, and nothing is copied.
    if (saved.size() > 1)
        std::copy_if(saved.begin(), saved.end(), std::back_inserter(request.controls),
                     [&](const xdir_control &control) { return &control != &exclude; });
    return 1;
}

bool check_critical_controls(const std::vector<xdir_control> &controls) {
    return std::any_of(controls.begin(), controls.end(),
                       [](const xdir_control &control) { return control.critical; });
}
