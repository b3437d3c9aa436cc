// Keeps two attributes in step with a record's name: the one that its first component names, and
// "name". Both hold the value of that component.
#include "xdir/modules/modules.h"

#include <algorithm>

static int rdn_name_add(xdir_module &module, struct xdir_request &request) {
    xdir_context &context = module.context;
    xdir_debug(context, 3, "rdn_name_add_record\n");
    const xdir_dn &dn = *request.message.dn;
    if (xdir_dn_is_special(dn))
        return xdir_next_request(module, request);
    if (dn.components.empty())
        return XDIR_OPERATIONS_ERROR;
    const auto &[rdn_name, rdn_value] = dn.components[0];

    struct xdir_request &copy = module_copy_request(request);
    xdir_message &msg = copy.message;
    xdir_msg_merge_elements(msg); // an attribute may come in pieces
    if (xdir_message_element *name = xdir_msg_find_element(msg, "name"))
        name->values.clear();
    if (xdir_msg_add_value(msg, "name", rdn_value) != 0)
        return XDIR_OPERATIONS_ERROR;

    xdir_message_element *element = xdir_msg_find_element(msg, rdn_name);
    if (!element) {
        if (xdir_msg_add_value(msg, rdn_name, rdn_value) != 0)
            return XDIR_OPERATIONS_ERROR;
        return module_pass_copy(module, request, copy);
    }
    xdir_compare_fn compare = xdir_attrib_handler(context, rdn_name).comparison;
    auto value = std::find_if(element->values.begin(), element->values.end(),
                              [&](auto &value) { return compare(context, rdn_value, value) == 0; });
    if (value == element->values.end()) {
        xdir_debug_set(context, 0, "RDN mismatch on %s: %s (%s)",
                       xdir_dn_linearize(dn).value_or("").c_str(), rdn_name.c_str(),
                       rdn_value.c_str());
        return XDIR_OPERATIONS_ERROR;
    }
    *value = rdn_value;
    return module_pass_copy(module, request, copy);
}

namespace {

// The rename, then a modification that brings the two attributes up to date.
struct rename_context : stepwise_handle {
    rename_context(xdir_module &module, struct xdir_request &request)
        : stepwise_handle(module), request(request) {}
    struct xdir_request &request;
    bool renamed = false;

    int next() override {
        if (renamed)
            return done(XDIR_SUCCESS);
        renamed = true;
        const xdir_dn &dn = request.new_dn;
        const auto &[rdn_name, rdn_value] = dn.components[0];
        xdir_message msg{
            dn,
            {{XDIR_FLAG_REPLACE, rdn_name, {rdn_value}}, {XDIR_FLAG_REPLACE, "name", {rdn_value}}}};
        xdir_build_mod_req(awaited, module.context, this, msg, {}, nullptr);
        if (xdir_set_timeout_from_prev_req(module.context, &request, awaited) != XDIR_SUCCESS)
            return XDIR_OPERATIONS_ERROR;
        return xdir_request(module.context, *awaited);
    }
};

} // namespace

static int rdn_name_rename(xdir_module &module, struct xdir_request &request) {
    xdir_debug(module.context, 3, "rdn_name_rename\n");
    if (xdir_dn_is_special(request.new_dn) || request.new_dn.components.empty())
        return xdir_next_request(module, request);
    auto *handle = hmem_make<rename_context>(&request, module, request);
    request.handle = handle;
    handle->awaited = &module_copy_request(request);
    return xdir_next_request(module, *handle->awaited);
}

int xdir_rdn_name_init() {
    static constexpr xdir_module_operations ops = {
        .name = "rdn_name", .add = rdn_name_add, .rename = rdn_name_rename, .wait = stepwise_wait};
    return xdir_register_module(ops);
}
