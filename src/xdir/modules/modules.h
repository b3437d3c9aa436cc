#pragma once
// What the modules have in common.
#include "xdir/xdir_module.h"

// A copy of a request, to be changed and sent down in its place; it lives under the request.
struct xdir_request &module_copy_request(struct xdir_request &request);
// Sends the copy down; the request takes over its handle.
int module_pass_copy(xdir_module &module, struct xdir_request &request, struct xdir_request &copy);

// Takes a control out of a request that is to be sent down. The request must have it.
void module_remove_control(struct xdir_request &request, const char *oid);

// Announces a control at the top of the chain and goes on with the modules below. The store knows
// no controls, so this warns unless another module listens.
int module_register_control(xdir_module &module, const char *oid, const char *module_name);

int module_missing_reply(xdir_context &context);    // the answer of a callback
int module_missing_callback(xdir_context &context); // the answer to a request

// A request that is carried on in steps: each sends a request and waits until it is answered.
struct stepwise_handle : xdir_handle {
    using xdir_handle::xdir_handle;
    // Called when the awaited request has succeeded: sends the next one, or ends with done().
    virtual int next() = 0;

    struct xdir_request *awaited = nullptr;
    bool ignores_failures = false; // of the awaited request
};
int stepwise_wait(xdir_handle &handle, int type);
