#include "ndr/ndr_subcontext.h"

#include "ndr/ndr_basic.h"
#include "ndr/ndr_print.h"

#include <algorithm>
#include <cstring>

#define X(way)                                                                                     \
    ndr_error_code ndr_##way##_set_switch_value(ndr_##way &ndr, const void *target,                \
                                                uint32_t value) {                                  \
        return ndr_token_store(ndr.switch_tokens, target, value);                                  \
    }                                                                                              \
    uint32_t ndr_##way##_get_switch_value(const ndr_##way &ndr, const void *target) {              \
        return ndr_token_peek(ndr.switch_tokens, target);                                          \
    }
X(push)
X(pull)
X(print)
#undef X

// ---- arrays

static ndr_error_code check_stored(const ndr_pull &ndr, const char *what, uint32_t stored,
                                   uint32_t expected) {
    return stored == expected
               ? NDR_ERR_SUCCESS
               : ndr_pull_error(ndr, NDR_ERR_ARRAY_SIZE, "Bad array %s - got %u expected %u\n",
                                what, stored, expected);
}

ndr_error_code ndr_pull_array_size(ndr_pull &ndr, const void *array) {
    uint32_t size;
    NDR_CHECK(ndr_pull_uint3264(ndr, NDR_DO_SCALARS, size));
    return ndr_token_store(ndr.array_size_tokens, array, size);
}
uint32_t ndr_get_array_size(const ndr_pull &ndr, const void *array) {
    return ndr_token_peek(ndr.array_size_tokens, array);
}
ndr_error_code ndr_check_array_size(const ndr_pull &ndr, const void *array, uint32_t expected) {
    return check_stored(ndr, "size", ndr_get_array_size(ndr, array), expected);
}

ndr_error_code ndr_pull_array_length(ndr_pull &ndr, const void *array) {
    uint32_t offset, length;
    NDR_CHECK(ndr_pull_uint3264(ndr, NDR_DO_SCALARS, offset));
    if (offset != 0)
        return ndr_pull_error(ndr, NDR_ERR_ARRAY_SIZE, "non-zero array offset %u\n", offset);
    NDR_CHECK(ndr_pull_uint3264(ndr, NDR_DO_SCALARS, length));
    return ndr_token_store(ndr.array_length_tokens, array, length);
}
uint32_t ndr_get_array_length(const ndr_pull &ndr, const void *array) {
    return ndr_token_peek(ndr.array_length_tokens, array);
}
ndr_error_code ndr_check_array_length(const ndr_pull &ndr, const void *array, uint32_t expected) {
    return check_stored(ndr, "length", ndr_get_array_length(ndr, array), expected);
}

// ---- sub-contexts

ndr_error_code ndr_push_subcontext_start(ndr_push &ndr, ndr_push &sub, uint32_t, int64_t size_is) {
    sub.flags = ndr.flags & ~NDR_USE_NDR64;
    if (size_is > 0) {
        if (size_is > UINT32_MAX)
            return ndr_push_error(ndr, NDR_ERR_SUBCONTEXT, "Bad subcontext size_is(%lld)",
                                  (long long)size_is);
        NDR_CHECK(ndr_push_zero(sub, uint32_t(size_is)));
        sub.offset = 0;
        sub.relative_end_offset = uint32_t(size_is);
    }
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_subcontext_end(ndr_push &ndr, ndr_push &sub, uint32_t header_size,
                                       int64_t size_is) {
    if (size_is >= 0) {
        if (sub.offset > size_is)
            return ndr_push_error(ndr, NDR_ERR_SUBCONTEXT,
                                  "Bad subcontext (PUSH) content_size %d is larger than "
                                  "size_is(%d)",
                                  int(sub.offset), int(size_is));
        sub.offset = uint32_t(size_is);
    }
    constexpr int pass = NDR_DO_SCALARS;
    switch (header_size) {
    case 0:
        break;
    case 2:
        if (sub.offset > UINT16_MAX)
            return ndr_push_error(ndr, NDR_ERR_LENGTH, "subcontext of %u bytes", sub.offset);
        NDR_CHECK(ndr_push_uint16(ndr, pass, uint16_t(sub.offset)));
        break;
    case 4:
        NDR_CHECK(ndr_push_uint3264(ndr, pass, sub.offset));
        break;
    case NDR_TYPE_SERIALISATION:
        NDR_CHECK(ndr_push_zero(sub, ndr_align_size(sub.offset, 8)));
        NDR_CHECK(ndr_push_uint8(ndr, pass, 1));
        NDR_CHECK(ndr_push_uint8(ndr, pass, ndr_is_big_endian(ndr.flags) ? 0x00 : 0x10));
        NDR_CHECK(ndr_push_uint16(ndr, pass, 8));
        NDR_CHECK(ndr_push_uint32(ndr, pass, 0xCCCCCCCC));
        NDR_CHECK(ndr_push_uint32(ndr, pass, sub.offset));
        NDR_CHECK(ndr_push_uint32(ndr, pass, 0));
        break;
    default:
        return ndr_push_error(ndr, NDR_ERR_SUBCONTEXT, "Bad subcontext header size %d",
                              int(header_size));
    }
    return ndr_push_bytes(ndr, sub.data.data(), sub.offset);
}

static ndr_error_code check_content_size(const ndr_pull &ndr, int64_t size_is, uint32_t size) {
    if (size_is < 0 || size_is == size)
        return NDR_ERR_SUCCESS;
    return ndr_pull_error(ndr, NDR_ERR_SUBCONTEXT,
                          "Bad subcontext (PULL) size_is(%d) mismatch content_size %d",
                          int(size_is), int(size));
}

// Gives the byte order of the content as the flag that sets it.
static ndr_error_code pull_type_header(ndr_pull &ndr, int64_t size_is, uint32_t &size,
                                       uint32_t &order) {
    constexpr int pass = NDR_DO_SCALARS;
    uint8_t version, drep;
    uint16_t length;
    uint32_t ignored;
    NDR_CHECK(ndr_pull_uint8(ndr, pass, version));
    if (version != 1)
        return ndr_pull_error(ndr, NDR_ERR_SUBCONTEXT,
                              "Bad subcontext (PULL) Common Type Header version %d != 1", version);
    NDR_CHECK(ndr_pull_uint8(ndr, pass, drep));
    if (drep != 0x10 && drep != 0x00)
        return ndr_pull_error(ndr, NDR_ERR_SUBCONTEXT,
                              "Bad subcontext (PULL) Common Type Header invalid drep 0x%02X", drep);
    order = drep ? NDR_LITTLE_ENDIAN : NDR_BIG_ENDIAN;
    NDR_CHECK(ndr_pull_uint16(ndr, pass, length));
    if (length != 8)
        return ndr_pull_error(ndr, NDR_ERR_SUBCONTEXT,
                              "Bad subcontext (PULL) Common Type Header length %d != 8", length);
    NDR_CHECK(ndr_pull_uint32(ndr, pass, ignored));
    NDR_CHECK(ndr_pull_uint32(ndr, pass, size));
    NDR_CHECK(check_content_size(ndr, size_is, size));
    if (size % 8 != 0)
        return ndr_pull_error(ndr, NDR_ERR_SUBCONTEXT,
                              "Bad subcontext (PULL) size_is(%d) not padded to 8 content_size %d",
                              int(size_is), int(size));
    return ndr_pull_uint32(ndr, pass, ignored);
}

ndr_error_code ndr_pull_subcontext_start(ndr_pull &ndr, ndr_pull &sub, uint32_t header_size,
                                         int64_t size_is) {
    uint32_t size = 0, order = 0;
    uint16_t short_size;
    switch (header_size) {
    case 0:
        if (size_is >= 0)
            NDR_CHECK(ndr_pull_need(ndr, uint64_t(size_is)));
        size = size_is >= 0 ? uint32_t(size_is) : ndr.remaining();
        break;
    case 2:
        NDR_CHECK(ndr_pull_uint16(ndr, NDR_DO_SCALARS, short_size));
        size = short_size;
        NDR_CHECK(check_content_size(ndr, size_is, size));
        break;
    case 4:
        NDR_CHECK(ndr_pull_uint3264(ndr, NDR_DO_SCALARS, size));
        NDR_CHECK(check_content_size(ndr, size_is, size));
        break;
    case NDR_TYPE_SERIALISATION:
        NDR_CHECK(pull_type_header(ndr, size_is, size, order));
        break;
    default:
        return ndr_pull_error(ndr, NDR_ERR_SUBCONTEXT, "Bad subcontext (PULL) header_size %d",
                              int(header_size));
    }
    NDR_CHECK(ndr_pull_need(ndr, size));
    sub.data = ndr.data.subspan(ndr.offset, size);
    sub.depth = ndr.depth;
    sub.flags = ndr.flags & ~NDR_USE_NDR64;
    ndr_set_flags(sub.flags, order);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_subcontext_end(ndr_pull &ndr, const ndr_pull &sub, uint32_t header_size,
                                       int64_t size_is) {
    return ndr_pull_advance(ndr, size_is >= 0  ? uint64_t(size_is)
                                 : header_size ? sub.data.size()
                                               : sub.offset);
}

// ---- relative pointers

static ndr_error_code fill_slot(ndr_push &ndr, const void *target) {
    uint32_t slot;
    NDR_CHECK(ndr_token_retrieve(ndr.relative_tokens, target, slot));
    if (slot > ndr.offset)
        return ndr_push_error(ndr, NDR_ERR_BUFSIZE,
                              "ndr_push_relative_ptr2 ptr_offset(%u) > ndr->offset(%u)", slot,
                              ndr.offset);
    if (ndr.offset < ndr.relative_base_offset)
        return ndr_push_error(
            ndr, NDR_ERR_BUFSIZE,
            "ndr_push_relative_ptr2 save_offset(%u) < ndr->relative_base_offset(%u)", ndr.offset,
            ndr.relative_base_offset);
    uint32_t end = ndr.offset;
    ndr.offset = slot;
    NDR_CHECK(ndr_push_uint32(ndr, NDR_DO_SCALARS, end - ndr.relative_base_offset));
    ndr.offset = end;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_relative_ptr1(ndr_push &ndr, const void *target) {
    if (!target)
        return ndr_push_uint32(ndr, NDR_DO_SCALARS, 0);
    NDR_CHECK(ndr_push_align(ndr, 4));
    ndr.relative_tokens.store(target, ndr.offset);
    return ndr_push_uint32(ndr, NDR_DO_SCALARS, UINT32_MAX);
}

ndr_error_code ndr_push_relative_ptr2_start(ndr_push &ndr, const void *target) {
    if (!target)
        return NDR_ERR_SUCCESS;
    if (!(ndr.flags & NDR_RELATIVE_REVERSE))
        return fill_slot(ndr, target);
    if (ndr.relative_end_offset == UINT32_MAX)
        return ndr_push_error(ndr, NDR_ERR_RELATIVE,
                              "ndr_push_relative_ptr2_start RELATIVE_REVERSE flag set and "
                              "relative_end_offset %d",
                              int(ndr.relative_end_offset));
    return ndr_token_store(ndr.relative_begin_tokens, target, ndr.offset);
}

ndr_error_code ndr_push_relative_ptr2_end(ndr_push &ndr, const void *target) {
    if (!target || !(ndr.flags & NDR_RELATIVE_REVERSE))
        return NDR_ERR_SUCCESS;
    if (ndr.flags & NDR_SIZE_ONLY)
        return ndr_push_align(ndr, 8);

    uint32_t begin, end = ndr.relative_end_offset;
    if (end < ndr.offset)
        return ndr_push_error(ndr, NDR_ERR_RELATIVE,
                              "ndr_push_relative_ptr2_end:relative_end_offset %u < offset %u", end,
                              ndr.offset);
    NDR_CHECK(ndr_token_retrieve(ndr.relative_begin_tokens, target, begin));
    if (ndr.offset < begin)
        return ndr_push_error(ndr, NDR_ERR_RELATIVE,
                              "ndr_push_relative_ptr2_end:offset %u - begin_offset %u < 0",
                              ndr.offset, begin);
    uint32_t len = ndr.offset - begin; // not more than end, which is not below the offset
    uint32_t align = ndr.flags & NDR_ALIGN2   ? 2
                     : ndr.flags & NDR_ALIGN4 ? 4
                     : ndr.flags & NDR_ALIGN8 ? 8
                                              : 2;
    uint32_t place = (end - len) & ~(align - 1);
    if (place < begin)
        return ndr_push_error(ndr, NDR_ERR_RELATIVE,
                              "ndr_push_relative_ptr2_end: correct_offset %u < begin_offset %u",
                              place, begin);
    NDR_CHECK(ndr_push_expand(ndr, end - ndr.offset));
    memmove(&ndr.data[place], &ndr.data[begin], len);
    std::fill_n(&ndr.data[begin], std::min(place - begin, len), 0);
    ndr.relative_end_offset = ndr.offset = place;
    NDR_CHECK(fill_slot(ndr, target));
    ndr.offset = begin;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_relative_ptr1(ndr_pull &ndr, const void *target, uint32_t rel_offset) {
    uint64_t place = uint64_t{ndr.relative_base_offset} + rel_offset;
    if (place > ndr.data.size())
        return ndr_pull_error(ndr, NDR_ERR_BUFSIZE,
                              "ndr_pull_relative_ptr1 rel_offset(%u) > ndr->data_size(%u)",
                              rel_offset, uint32_t(ndr.data.size()));
    return ndr_token_store(ndr.relative_tokens, target, uint32_t(place));
}

ndr_error_code ndr_pull_relative_ptr2(ndr_pull &ndr, const void *target) {
    return ndr_token_retrieve(ndr.relative_tokens, target, ndr.offset); // checked by ptr1
}

#define X(way)                                                                                     \
    ndr_error_code ndr_##way##_setup_relative_base_offset1(ndr_##way &ndr, const void *record,     \
                                                           uint32_t offset) {                      \
        ndr.relative_base_offset = offset;                                                         \
        return ndr_token_store(ndr.base_tokens, record, offset);                                   \
    }                                                                                              \
    ndr_error_code ndr_##way##_setup_relative_base_offset2(ndr_##way &ndr, const void *record) {   \
        return ndr_token_retrieve(ndr.base_tokens, record, ndr.relative_base_offset);              \
    }
X(push)
X(pull)
#undef X
