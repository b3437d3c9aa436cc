#pragma once
// What the modules have in common.
#include "xdir/xdir_module.h"

// A copy of a request, to be changed and sent down in its place; it lives under the request.
struct xdir_request &module_copy_request(struct xdir_request &request);
// Sends the copy down; the request takes over its handle.
int module_pass_copy(xdir_module &module, struct xdir_request &request, struct xdir_request &copy);

// A module's search operation: `serve` gets the requests that carry the control, with what the
// control holds; the others go on to the modules below.
template <const char *oid, class T,
          int (*serve)(xdir_module &module, struct xdir_request &request, const T &data)>
int module_search(xdir_module &module, struct xdir_request &request) {
    const xdir_control *control = get_control_from_list(request.controls, oid);
    if (!control)
        return xdir_next_request(module, request);
    request.handle = nullptr;
    if (!request.callback) {
        xdir_set_errstring(module.context, "Async interface called with NULL callback function or "
                                           "NULL context");
        return XDIR_OPERATIONS_ERROR;
    }
    const T *data = std::any_cast<T>(&control->data);
    return data ? serve(module, request, *data) : int(XDIR_PROTOCOL_ERROR);
}

// Takes a control out of a request that is to be sent down. The request must have it.
void module_remove_control(struct xdir_request &request, const char *oid);

// Announces a control at the top of the chain and goes on with the modules below. The store knows
// no controls, so this warns unless another module listens.
int module_register_control(xdir_module &module, const char *oid, const char *module_name);

int module_missing_reply(xdir_context &context); // the answer of a callback

// A request that is carried on in steps: each sends a request and waits until it is answered.
struct stepwise_handle : xdir_handle {
    using xdir_handle::xdir_handle;
    // Called when the awaited request has succeeded: sends the next one, or ends with done().
    virtual int next() = 0;

    struct xdir_request *awaited = nullptr;
    bool ignores_failures = false; // of the awaited request
    bool wrote = false;            // before the awaited request
};
int stepwise_wait(xdir_handle &handle, int type);
