/*
 * Reports, through ndr_must, union levels that a description refuses and numbers outside their
 * range.
 */
#include "ndr/ndr_describe.h"

#include "base/format.h"

static void bad_switch(const auto &n, uint32_t level, const std::source_location &at) {
    ndr_must(
        ndr_error(n, NDR_ERR_BAD_SWITCH,
                  format_string("Bad switch value %u at %s", level, ndr_location(at).c_str())));
}
void ndr_push_visitor::bad_level(uint32_t level, const std::source_location &at) {
    bad_switch(n, level, at);
}
void ndr_pull_visitor::bad_level(uint32_t level, const std::source_location &at) {
    bad_switch(n, level, at);
}

// Both ends are allowed. The pass for deferred parts skips the test, as the value belongs to the
// in-line part.
void ndr_pull_visitor::range(uint32_t x, uint32_t low, uint32_t high) {
    if (scalars() && (x < low || x > high))
        ndr_must(ndr_pull_error(n, NDR_ERR_RANGE, "value out of range"));
}
