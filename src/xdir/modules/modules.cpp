#include "xdir/modules/modules.h"

#include "base/frame.h"

struct xdir_request &module_copy_request(struct xdir_request &request) {
    auto *copy = hmem_make<struct xdir_request>(&request, request);
    copy->handle = nullptr;
    return *copy;
}

int module_pass_copy(xdir_module &module, struct xdir_request &request, struct xdir_request &copy) {
    int code = xdir_next_request(module, copy);
    if (code == XDIR_SUCCESS)
        request.handle = copy.handle;
    return code;
}

void module_remove_control(struct xdir_request &request, const char *oid) {
    std::vector<xdir_control> all;
    save_controls(*get_control_from_list(request.controls, oid), request, all);
}

int module_register_control(xdir_module &module, const char *oid, const char *module_name) {
    hmem_frame frame;
    auto *request = hmem_make<struct xdir_request>(frame);
    request->operation = XDIR_REQ_REGISTER_CONTROL;
    request->oid = oid;
    if (xdir_request(module.context, *request) != XDIR_SUCCESS)
        xdir_debug(module.context, 2, "%s: Unable to register control with rootdse!\n",
                   module_name);
    return xdir_next_init(module);
}

int module_missing_reply(xdir_context &context) {
    xdir_set_errstring(context, "NULL Context or Result in callback");
    return XDIR_OPERATIONS_ERROR;
}

static int step(stepwise_handle &handle) {
    handle.state = XDIR_STATE_PENDING;
    handle.status = XDIR_SUCCESS;
    xdir_handle *lower = handle.awaited->handle;
    if (int code = xdir_wait(lower, XDIR_WAIT_ONCE))
        return handle.done(code);
    if (lower && lower->status != XDIR_SUCCESS && !handle.ignores_failures) {
        handle.done(lower->status);
        return XDIR_SUCCESS;
    }
    if (lower && lower->state != XDIR_STATE_DONE)
        return XDIR_SUCCESS;
    handle.wrote |= handle.awaited->operation != XDIR_SEARCH;
    return handle.next();
}

int stepwise_wait(xdir_handle &base, int type) {
    auto &handle = static_cast<stepwise_handle &>(base);
    while (handle.state != XDIR_STATE_DONE) {
        int code = step(handle);
        // Half a change must not be committed: a transaction that is cancelled inside the caller's
        // lets his fail.
        if (handle.wrote && (code != XDIR_SUCCESS || handle.status != XDIR_SUCCESS) &&
            xdir_next_start_trans(handle.module) == XDIR_SUCCESS)
            xdir_next_del_trans(handle.module);
        if (code != XDIR_SUCCESS || type == XDIR_WAIT_ONCE)
            return code;
    }
    return handle.status;
}
