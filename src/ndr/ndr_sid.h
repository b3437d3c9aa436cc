#pragma once
// Security identifiers in their four forms on the wire.
#include "base/dom_sid.h"
#include "ndr/ndr.h"

// Plain; behind a count (dom_sid2); in a field of 28 bytes (dom_sid28: up to 5 sub-authorities; a
// damaged one is read as the zero SID); or absent when zero, at the end of a buffer (dom_sid0).
struct ndr_print;
#define X(form)                                                                                    \
    ndr_error_code ndr_push_##form(ndr_push &ndr, int pass, const dom_sid &sid);                   \
    ndr_error_code ndr_pull_##form(ndr_pull &ndr, int pass, dom_sid &sid);                         \
    void ndr_print_##form(ndr_print &ndr, const char *name, const dom_sid &sid);
X(dom_sid)
X(dom_sid2)
X(dom_sid28)
X(dom_sid0)
#undef X

size_t ndr_size_dom_sid(const dom_sid &sid, uint32_t flags = 0);
size_t ndr_size_dom_sid28(const dom_sid &sid, uint32_t flags = 0); // 0 for the zero SID
size_t ndr_size_dom_sid0(const dom_sid &sid, uint32_t flags = 0);
