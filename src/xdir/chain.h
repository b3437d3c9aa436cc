#pragma once
// How requests and steps find the module that answers: the first one, from a given module
// downwards, that has the operation.
#include "xdir/xdir_module.h"

// When no module has the operation, its name is put behind `missing` as the error string, and the
// result is XDIR_OPERATIONS_ERROR.
int chain_request(xdir_context &context, xdir_module *from, struct xdir_request &request,
                  const char *missing);

using chain_slot = xdir_step_fn xdir_module_operations::*;
int chain_step(xdir_context &context, xdir_module *from, chain_slot slot, const char *name,
               const char *missing);
