#pragma once
// Compressed sub-contexts: a stream of chunks, each behind its plain and its compressed size.
#include "ndr/ndr_wire.h"

enum ndr_compression_alg : int {
    DRSUAPI_COMPRESSION_TYPE_MSZIP = 2,  // chunks of 32 KiB
    DRSUAPI_COMPRESSION_TYPE_XPRESS = 3, // chunks of 64 KiB
};

// Between the start and the end of a sub-context. The record is pushed into, or pulled from, the
// context that the start prepares.
ndr_error_code ndr_push_compression_start(ndr_push &sub, ndr_push &plain, int algorithm,
                                          int64_t plain_length);
ndr_error_code ndr_push_compression_end(ndr_push &sub, ndr_push &plain, int algorithm,
                                        int64_t plain_length);
ndr_error_code ndr_pull_compression_start(ndr_pull &sub, ndr_pull &plain, int algorithm,
                                          uint32_t plain_length);
ndr_error_code ndr_pull_compression_end(ndr_pull &sub, ndr_pull &plain, int algorithm,
                                        uint32_t plain_length);

namespace wire {

// A whole record, compressed, in a sub-context with a header of 4 bytes. The lengths count on pull.
struct compressed {
    int algorithm;
    uint32_t plain_length, compressed_length;

    void push(ndr_push &n, int pass, const auto &x) const {
        if (!(pass & NDR_DO_SCALARS))
            return;
        ndr_push sub;
        ndr_must(ndr_push_subcontext_start(n, sub, 4, NDR_NO_SIZE));
        fill(sub, x);
        ndr_must(ndr_push_subcontext_end(n, sub, 4, NDR_NO_SIZE));
    }
    uint32_t fill(ndr_push &sub, const auto &x) const { // gives the plain length
        ndr_push plain;
        ndr_must(ndr_push_compression_start(sub, plain, algorithm, NDR_NO_SIZE));
        by_type::push(plain, NDR_DO_SCALARS | NDR_DO_BUFFERS, x);
        uint32_t length = plain.offset;
        ndr_must(ndr_push_compression_end(sub, plain, algorithm, NDR_NO_SIZE));
        return length;
    }
    void pull(ndr_pull &n, int pass, auto &x) const {
        if (!(pass & NDR_DO_SCALARS))
            return;
        ndr_pull sub, plain;
        ndr_must(ndr_pull_subcontext_start(n, sub, 4, compressed_length));
        ndr_must(ndr_pull_compression_start(sub, plain, algorithm, plain_length));
        by_type::pull(plain, NDR_DO_SCALARS | NDR_DO_BUFFERS, x);
        ndr_must(ndr_pull_compression_end(sub, plain, algorithm, plain_length));
        ndr_must(ndr_pull_subcontext_end(n, sub, 4, compressed_length));
    }
    void print(ndr_print &n, const char *name, const auto &x) const { by_type::print(n, name, x); }
};

} // namespace wire
