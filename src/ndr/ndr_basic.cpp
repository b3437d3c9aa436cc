#include "ndr/ndr_basic.h"

#include "base/bytes.h"
#include "base/debug.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>

static constexpr uint32_t NDR_REF_PTR = 0xAEF1AEF1, NDR_UNIQUE_PTR = 0x00020000;

// ---- numbers of one width, in the byte order of the context

template <class T> static ndr_error_code push_number(ndr_push &ndr, T value) {
    NDR_CHECK(ndr_push_align(ndr, sizeof(T)));
    NDR_CHECK(ndr_push_expand(ndr, sizeof(T)));
    uint8_t *p = &ndr.data[ndr.offset];
    bool big = ndr_is_big_endian(ndr.flags);
    if constexpr (sizeof(T) == 1)
        *p = uint8_t(value);
    else if constexpr (sizeof(T) == 2)
        big ? put_be16(p, uint16_t(value)) : put_le16(p, uint16_t(value));
    else
        big ? put_be32(p, uint32_t(value)) : put_le32(p, uint32_t(value));
    ndr.offset += sizeof(T);
    return NDR_ERR_SUCCESS;
}

template <class T> static ndr_error_code pull_number(ndr_pull &ndr, T &value) {
    NDR_CHECK(ndr_pull_align(ndr, sizeof(T)));
    NDR_CHECK(ndr_pull_need(ndr, sizeof(T)));
    const uint8_t *p = &ndr.data[ndr.offset];
    bool big = ndr_is_big_endian(ndr.flags);
    if constexpr (sizeof(T) == 1)
        value = T(*p);
    else if constexpr (sizeof(T) == 2)
        value = T(big ? get_be16(p) : get_le16(p));
    else
        value = T(big ? get_be32(p) : get_le32(p));
    ndr.offset += sizeof(T);
    return NDR_ERR_SUCCESS;
}

#define X(name)                                                                                    \
    ndr_error_code ndr_push_##name(ndr_push &ndr, int, name##_t value) {                           \
        return push_number(ndr, value);                                                            \
    }                                                                                              \
    ndr_error_code ndr_pull_##name(ndr_pull &ndr, int, name##_t &value) {                          \
        return pull_number(ndr, value);                                                            \
    }
X(uint8)
X(int8)
X(uint16)
X(int16)
X(uint32)
X(int32)
#undef X

// ---- 64 bits: two words, each in the byte order of the context

static ndr_error_code push_words(ndr_push &ndr, uint64_t first, uint64_t second) {
    NDR_CHECK(push_number(ndr, uint32_t(first)));
    return push_number(ndr, uint32_t(second));
}
static ndr_error_code pull_words(ndr_pull &ndr, uint32_t &first, uint32_t &second) {
    NDR_CHECK(ndr_pull_align(ndr, 4));
    NDR_CHECK(ndr_pull_need(ndr, 8));
    NDR_CHECK(pull_number(ndr, first));
    return pull_number(ndr, second);
}

ndr_error_code ndr_push_udlong(ndr_push &ndr, int, uint64_t value) {
    return push_words(ndr, value, value >> 32);
}
ndr_error_code ndr_pull_udlong(ndr_pull &ndr, int, uint64_t &value) {
    uint32_t low, high;
    NDR_CHECK(pull_words(ndr, low, high));
    value = uint64_t{high} << 32 | low;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_udlongr(ndr_push &ndr, int, uint64_t value) {
    return push_words(ndr, value >> 32, value);
}
ndr_error_code ndr_pull_udlongr(ndr_pull &ndr, int, uint64_t &value) {
    uint32_t low, high;
    NDR_CHECK(pull_words(ndr, high, low));
    value = uint64_t{high} << 32 | low;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_dlong(ndr_push &ndr, int pass, int64_t value) {
    return ndr_push_udlong(ndr, pass, uint64_t(value));
}
ndr_error_code ndr_pull_dlong(ndr_pull &ndr, int pass, int64_t &value) {
    uint64_t bits;
    NDR_CHECK(ndr_pull_udlong(ndr, pass, bits));
    value = int64_t(bits);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_hyper(ndr_push &ndr, int pass, uint64_t value) {
    NDR_CHECK(ndr_push_align(ndr, 8));
    return ndr_push_udlong(ndr, pass, value);
}
ndr_error_code ndr_pull_hyper(ndr_pull &ndr, int pass, uint64_t &value) {
    NDR_CHECK(ndr_pull_align(ndr, 8));
    return ndr_pull_udlong(ndr, pass, value);
}

// ---- times

ndr_error_code ndr_push_NTTIME(ndr_push &ndr, int pass, NTTIME value) {
    return ndr_push_udlong(ndr, pass, value);
}
ndr_error_code ndr_pull_NTTIME(ndr_pull &ndr, int pass, NTTIME &value) {
    return ndr_pull_udlong(ndr, pass, value);
}
ndr_error_code ndr_push_NTTIME_hyper(ndr_push &ndr, int pass, NTTIME value) {
    return ndr_push_hyper(ndr, pass, value);
}
ndr_error_code ndr_pull_NTTIME_hyper(ndr_pull &ndr, int pass, NTTIME &value) {
    return ndr_pull_hyper(ndr, pass, value);
}

static constexpr uint64_t TICKS_PER_SECOND = 10'000'000;

ndr_error_code ndr_push_NTTIME_1sec(ndr_push &ndr, int pass, NTTIME value) {
    return ndr_push_hyper(ndr, pass, value / TICKS_PER_SECOND);
}
ndr_error_code ndr_pull_NTTIME_1sec(ndr_pull &ndr, int pass, NTTIME &value) {
    uint64_t seconds;
    NDR_CHECK(ndr_pull_hyper(ndr, pass, seconds));
    value = seconds * TICKS_PER_SECOND;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_time_t(ndr_push &ndr, int, time_t value) {
    return push_number(ndr, value == -1 ? UINT32_MAX
                                        : uint32_t(std::clamp<time_t>(value, 0, UINT32_MAX - 1)));
}
ndr_error_code ndr_pull_time_t(ndr_pull &ndr, int, time_t &value) {
    uint32_t seconds;
    NDR_CHECK(pull_number(ndr, seconds));
    value = seconds == UINT32_MAX ? -1 : time_t{seconds};
    return NDR_ERR_SUCCESS;
}

// ---- as they lie in memory

ndr_error_code ndr_push_double(ndr_push &ndr, int, double value) {
    NDR_CHECK(ndr_push_align(ndr, 8));
    return ndr_push_bytes(ndr, &value, sizeof(value));
}
ndr_error_code ndr_pull_double(ndr_pull &ndr, int, double &value) {
    NDR_CHECK(ndr_pull_align(ndr, 8));
    return ndr_pull_bytes(ndr, &value, sizeof(value));
}

ndr_error_code ndr_push_pointer(ndr_push &ndr, int, uint64_t value) {
    uint32_t stored = uint32_t(std::min<uint64_t>(value, UINT32_MAX));
    NDR_CHECK(ndr_push_align(ndr, 4));
    return ndr_push_bytes(ndr, &stored, sizeof(stored));
}
ndr_error_code ndr_pull_pointer(ndr_pull &ndr, int, uint64_t &value) {
    uint32_t stored;
    NDR_CHECK(ndr_pull_align(ndr, 4));
    NDR_CHECK(ndr_pull_bytes(ndr, &stored, sizeof(stored)));
    value = stored;
    return NDR_ERR_SUCCESS;
}

// ---- numbers that are wider in the 64-bit syntax

ndr_error_code ndr_push_uint1632(ndr_push &ndr, int, uint16_t value) {
    return ndr.flags & NDR_USE_NDR64 ? push_number(ndr, uint32_t{value}) : push_number(ndr, value);
}
ndr_error_code ndr_pull_uint1632(ndr_pull &ndr, int, uint16_t &value) {
    if (!(ndr.flags & NDR_USE_NDR64))
        return pull_number(ndr, value);
    uint32_t wide;
    NDR_CHECK(pull_number(ndr, wide));
    if (wide > UINT16_MAX) {
        DEBUG(0, "%s: non-zero upper 16 bits 0x%08x\n", ndr_location().c_str(), wide);
        return NDR_ERR_NDR64;
    }
    value = uint16_t(wide);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_uint3264(ndr_push &ndr, int pass, uint32_t value) {
    return ndr.flags & NDR_USE_NDR64 ? ndr_push_hyper(ndr, pass, value) : push_number(ndr, value);
}
ndr_error_code ndr_pull_uint3264(ndr_pull &ndr, int pass, uint32_t &value) {
    if (!(ndr.flags & NDR_USE_NDR64))
        return pull_number(ndr, value);
    uint64_t wide;
    NDR_CHECK(ndr_pull_hyper(ndr, pass, wide));
    if (wide > UINT32_MAX) {
        DEBUG(0, "%s: non-zero upper 32 bits 0x%016llx\n", ndr_location().c_str(),
              (unsigned long long)wide);
        return NDR_ERR_NDR64;
    }
    value = uint32_t(wide);
    return NDR_ERR_SUCCESS;
}

// ---- codes and addresses

#define X(type)                                                                                    \
    ndr_error_code ndr_push_##type(ndr_push &ndr, int, type value) {                               \
        return push_number(ndr, uint32_t(value));                                                  \
    }                                                                                              \
    ndr_error_code ndr_pull_##type(ndr_pull &ndr, int, type &value) {                              \
        uint32_t code;                                                                             \
        NDR_CHECK(pull_number(ndr, code));                                                         \
        value = type(code);                                                                        \
        return NDR_ERR_SUCCESS;                                                                    \
    }
X(NTSTATUS)
X(WERROR)
#undef X

ndr_error_code ndr_push_ipv4address(ndr_push &ndr, int, const std::string &address) {
    in_addr parsed;
    if (inet_pton(AF_INET, address.c_str(), &parsed) != 1)
        return ndr_push_error(ndr, NDR_ERR_IPV4ADDRESS, "Invalid IPv4 address: '%s'",
                              address.c_str());
    return push_number(ndr, ntohl(parsed.s_addr));
}
ndr_error_code ndr_pull_ipv4address(ndr_pull &ndr, int, std::string &address) {
    uint32_t number;
    NDR_CHECK(pull_number(ndr, number));
    in_addr parsed{htonl(number)};
    char text[INET_ADDRSTRLEN];
    address = inet_ntop(AF_INET, &parsed, text, sizeof(text));
    return NDR_ERR_SUCCESS;
}

// ---- pointers

ndr_error_code ndr_push_ref_ptr(ndr_push &ndr) { return ndr_push_uint3264(ndr, 0, NDR_REF_PTR); }

ndr_error_code ndr_push_unique_ptr(ndr_push &ndr, const void *target) {
    return ndr_push_uint3264(ndr, 0, target ? NDR_UNIQUE_PTR | 4 * ndr.ptr_counter++ : 0);
}

ndr_error_code ndr_push_full_ptr(ndr_push &ndr, const void *target) {
    uint32_t identifier = target ? ndr_token_peek(ndr.full_ptr_tokens, target) : 0;
    if (target && !identifier) {
        identifier = ++ndr.ptr_counter;
        ndr.full_ptr_tokens.store(target, identifier);
    }
    return ndr_push_uint3264(ndr, 0, identifier);
}

ndr_error_code ndr_pull_generic_ptr(ndr_pull &ndr, uint32_t &identifier) {
    NDR_CHECK(ndr_pull_uint3264(ndr, 0, identifier));
    ndr.ptr_counter += identifier != 0;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_ref_ptr(ndr_pull &ndr, uint32_t &identifier) {
    NDR_CHECK(ndr_pull_uint3264(ndr, 0, identifier));
    identifier = 1;
    return NDR_ERR_SUCCESS;
}

// ---- bytes

ndr_error_code ndr_push_array_uint8(ndr_push &ndr, int pass, std::span<const uint8_t> bytes) {
    return pass & NDR_DO_SCALARS ? ndr_push_bytes(ndr, bytes.data(), bytes.size())
                                 : NDR_ERR_SUCCESS;
}
ndr_error_code ndr_pull_array_uint8(ndr_pull &ndr, int pass, std::span<uint8_t> bytes) {
    return pass & NDR_DO_SCALARS ? ndr_pull_bytes(ndr, bytes.data(), bytes.size())
                                 : NDR_ERR_SUCCESS;
}

static uint32_t blob_padding(uint32_t flags, uint32_t offset) {
    return ndr_align_size(offset, flags & NDR_ALIGN2 ? 2 : flags & NDR_ALIGN4 ? 4 : 8);
}

ndr_error_code ndr_push_DATA_BLOB(ndr_push &ndr, int pass, const DATA_BLOB &blob) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    if (ndr.flags & NDR_ALIGN_MASK)
        return ndr_push_zero(ndr, blob_padding(ndr.flags, ndr.offset));
    if (!(ndr.flags & NDR_REMAINING)) {
        if (blob.size() > UINT32_MAX)
            return ndr_push_error(ndr, NDR_ERR_LENGTH, "blob of %zu bytes", blob.size());
        NDR_CHECK(push_number(ndr, uint32_t(blob.size())));
    }
    return ndr_push_bytes(ndr, blob.data(), blob.size());
}

ndr_error_code ndr_pull_DATA_BLOB(ndr_pull &ndr, int pass, DATA_BLOB &blob) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    uint32_t length = ndr.remaining();
    if (ndr.flags & NDR_ALIGN_MASK)
        length = std::min(length, blob_padding(ndr.flags, ndr.offset));
    else if (!(ndr.flags & NDR_REMAINING))
        NDR_CHECK(pull_number(ndr, length));
    NDR_CHECK(ndr_pull_need(ndr, length));
    auto bytes = ndr.data.subspan(ndr.offset, length);
    blob.assign(bytes.begin(), bytes.end());
    ndr.offset += length;
    return NDR_ERR_SUCCESS;
}
