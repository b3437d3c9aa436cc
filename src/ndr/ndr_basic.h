#pragma once
// Numbers, times, codes, pointers and bytes in the transfer syntax.
//
// Every row makes ndr_push_NAME(ndr, selector, value), ndr_pull_NAME(ndr, selector, value) and
// ndr_print_NAME(ndr, name, value). The selector has no effect. A pull stores on success only.
#include "base/ntstatus.h"
#include "base/time.h"
#include "base/werror.h"
#include "ndr/ndr.h"

#define NDR_SCALARS(X)                                                                             \
    X(uint8, uint8_t)                                                                              \
    X(int8, int8_t)                                                                                \
    X(uint16, uint16_t)                                                                            \
    X(int16, int16_t)                                                                              \
    X(uint32, uint32_t)                                                                            \
    X(int32, int32_t)                                                                              \
    X(udlong, uint64_t) /* low word, high word; aligned to 4 */                                    \
    X(dlong, int64_t)                                                                              \
    X(udlongr, uint64_t) /* high word first */                                                     \
    X(hyper, uint64_t)   /* a udlong aligned to 8 */                                               \
    X(NTTIME, ::NTTIME)  /* a udlong */                                                            \
    X(NTTIME_hyper, ::NTTIME)                                                                      \
    X(NTTIME_1sec, ::NTTIME) /* a hyper of whole seconds */                                        \
    X(time_t, ::time_t)      /* 4 bytes; -1 is 0xFFFFFFFF, other times are clamped */              \
    X(double, double)                                                                              \
    X(pointer, uint64_t)  /* an opaque address: 4 bytes, a longer one is 0xFFFFFFFF */             \
    X(uint1632, uint16_t) /* 4 bytes in the 64-bit syntax */                                       \
    X(uint3264, uint32_t) /* 8 bytes in the 64-bit syntax */                                       \
    X(NTSTATUS, ::NTSTATUS)                                                                        \
    X(WERROR, ::WERROR)

struct ndr_print;
#define X(kind, type)                                                                              \
    ndr_error_code ndr_push_##kind(ndr_push &ndr, int pass, type value);                           \
    ndr_error_code ndr_pull_##kind(ndr_pull &ndr, int pass, type &value);                          \
    void ndr_print_##kind(ndr_print &ndr, const char *name, type value);
NDR_SCALARS(X)
#undef X

// Enumerations travel like numbers of their width.
#define X(name, number, type)                                                                      \
    inline ndr_error_code ndr_push_##name(ndr_push &ndr, int pass, type value) {                   \
        return ndr_push_##number(ndr, pass, value);                                                \
    }                                                                                              \
    inline ndr_error_code ndr_pull_##name(ndr_pull &ndr, int pass, type &value) {                  \
        return ndr_pull_##number(ndr, pass, value);                                                \
    }
X(enum_uint8, uint8, uint8_t)
X(enum_uint16, uint16, uint16_t)
X(enum_uint32, uint32, uint32_t)
X(enum_uint1632, uint1632, uint16_t)
#undef X

// Dotted text in memory, a number on the wire.
ndr_error_code ndr_push_ipv4address(ndr_push &ndr, int pass, const std::string &address);
ndr_error_code ndr_pull_ipv4address(ndr_pull &ndr, int pass, std::string &address);
void ndr_print_ipv4address(ndr_print &ndr, const char *name, const std::string &address);

// ---- pointers: an identifier in place of the target, 0 for none. A target that is a full pointer
// keeps its identifier when it comes again.

ndr_error_code ndr_push_ref_ptr(ndr_push &ndr);
ndr_error_code ndr_push_unique_ptr(ndr_push &ndr, const void *target);
ndr_error_code ndr_push_full_ptr(ndr_push &ndr, const void *target);
ndr_error_code ndr_pull_generic_ptr(ndr_pull &ndr, uint32_t &identifier);
ndr_error_code ndr_pull_ref_ptr(ndr_pull &ndr, uint32_t &identifier); // 1, whatever came

// ---- bytes

ndr_error_code ndr_push_array_uint8(ndr_push &ndr, int pass, std::span<const uint8_t> bytes);
ndr_error_code ndr_pull_array_uint8(ndr_pull &ndr, int pass, std::span<uint8_t> bytes);

// Length and bytes. Under NDR_REMAINING without the length; under an alignment flag only padding,
// whatever the blob holds.
ndr_error_code ndr_push_DATA_BLOB(ndr_push &ndr, int pass, const DATA_BLOB &blob);
ndr_error_code ndr_pull_DATA_BLOB(ndr_pull &ndr, int pass, DATA_BLOB &blob);
void ndr_print_DATA_BLOB(ndr_print &ndr, const char *name, const DATA_BLOB &blob);
inline uint32_t ndr_size_DATA_BLOB(uint32_t size, const DATA_BLOB &blob, uint32_t = 0) {
    return size + uint32_t(blob.size());
}
