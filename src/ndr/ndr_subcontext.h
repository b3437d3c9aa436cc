#pragma once
// Discriminants of unions, sizes of arrays, records in a buffer of their own (sub-contexts) and
// relative pointers, which hold the place of their target.
#include "ndr/ndr.h"

// ---- unions: the level is registered under the address of the union, which then looks it up

struct ndr_print;
ndr_error_code ndr_push_set_switch_value(ndr_push &ndr, const void *target, uint32_t value);
ndr_error_code ndr_pull_set_switch_value(ndr_pull &ndr, const void *target, uint32_t value);
ndr_error_code ndr_print_set_switch_value(ndr_print &ndr, const void *target, uint32_t value);
uint32_t ndr_push_get_switch_value(const ndr_push &ndr, const void *target);
uint32_t ndr_pull_get_switch_value(const ndr_pull &ndr, const void *target);
uint32_t ndr_print_get_switch_value(const ndr_print &ndr, const void *target);

// ---- arrays: size and length stand before the elements

ndr_error_code ndr_pull_array_size(ndr_pull &ndr, const void *array);
uint32_t ndr_get_array_size(const ndr_pull &ndr, const void *array);
ndr_error_code ndr_check_array_size(const ndr_pull &ndr, const void *array, uint32_t expected);
ndr_error_code ndr_pull_array_length(ndr_pull &ndr, const void *array);
uint32_t ndr_get_array_length(const ndr_pull &ndr, const void *array);
ndr_error_code ndr_check_array_length(const ndr_pull &ndr, const void *array, uint32_t expected);

// ---- sub-contexts
//
// The header has 0, 2 or 4 bytes, or is that of type serialisation (16 bytes, content in multiples
// of 8). Without a header and a size the content takes what it reads.

inline constexpr uint32_t NDR_TYPE_SERIALISATION = 0xFFFFFC01;
inline constexpr int64_t NDR_NO_SIZE = -1;

// Start and end take the same numbers. On push a fresh sub-context is handed over.
ndr_error_code ndr_push_subcontext_start(ndr_push &ndr, ndr_push &sub, uint32_t header_size,
                                         int64_t size_is);
ndr_error_code ndr_push_subcontext_end(ndr_push &ndr, ndr_push &sub, uint32_t header_size,
                                       int64_t size_is);
ndr_error_code ndr_pull_subcontext_start(ndr_pull &ndr, ndr_pull &sub, uint32_t header_size,
                                         int64_t size_is);
ndr_error_code ndr_pull_subcontext_end(ndr_pull &ndr, const ndr_pull &sub, uint32_t header_size,
                                       int64_t size_is);

// ---- relative pointers
//
// ptr1 codes the place in line; start and end of ptr2 enclose the target in the deferred part.
// Under NDR_RELATIVE_REVERSE the targets are packed from the end of a sub-context with a size.

ndr_error_code ndr_push_relative_ptr1(ndr_push &ndr, const void *target);
ndr_error_code ndr_push_relative_ptr2_start(ndr_push &ndr, const void *target);
ndr_error_code ndr_push_relative_ptr2_end(ndr_push &ndr, const void *target);
ndr_error_code ndr_pull_relative_ptr1(ndr_pull &ndr, const void *target, uint32_t rel_offset);
ndr_error_code ndr_pull_relative_ptr2(ndr_pull &ndr, const void *target); // moves the position

// Where places are counted from. The record's in-line part sets it (1), its deferred part finds it
// again (2).
ndr_error_code ndr_push_setup_relative_base_offset1(ndr_push &ndr, const void *record,
                                                    uint32_t offset);
ndr_error_code ndr_push_setup_relative_base_offset2(ndr_push &ndr, const void *record);
ndr_error_code ndr_pull_setup_relative_base_offset1(ndr_pull &ndr, const void *record,
                                                    uint32_t offset);
ndr_error_code ndr_pull_setup_relative_base_offset2(ndr_pull &ndr, const void *record);
inline uint32_t ndr_push_get_relative_base_offset(const ndr_push &ndr) {
    return ndr.relative_base_offset;
}
inline uint32_t ndr_pull_get_relative_base_offset(const ndr_pull &ndr) {
    return ndr.relative_base_offset;
}
inline void ndr_push_restore_relative_base_offset(ndr_push &ndr, uint32_t offset) {
    ndr.relative_base_offset = offset;
}
inline void ndr_pull_restore_relative_base_offset(ndr_pull &ndr, uint32_t offset) {
    ndr.relative_base_offset = offset;
}
