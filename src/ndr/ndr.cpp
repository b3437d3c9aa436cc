#include "ndr/ndr.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "base/format.h"

ndr_push::~ndr_push() { data_blob_clear(data); }

// Positions have 32 bits.
ndr_pull::ndr_pull(std::span<const uint8_t> bytes)
    : data(bytes.first(std::min<size_t>(bytes.size(), UINT32_MAX))) {}

ndr_pull::~ndr_pull() { data_blob_clear(own); }

std::span<const uint8_t> ndr_push_blob(ndr_push &ndr) {
    if (ndr.offset < ndr.data.size())
        ndr.data[ndr.offset] = 0;
    return {ndr.data.data(), ndr.offset};
}

void ndr_set_flags(uint32_t &flags, uint32_t new_flags) {
    if (new_flags & NDR_LITTLE_ENDIAN)
        flags &= ~(NDR_BIG_ENDIAN | NDR_USE_NDR64);
    if (new_flags & NDR_BIG_ENDIAN)
        flags &= ~(NDR_LITTLE_ENDIAN | NDR_USE_NDR64);
    if (new_flags & NDR_REMAINING)
        flags &= ~NDR_ALIGN_MASK;
    if (new_flags & NDR_ALIGN_MASK)
        flags &= ~NDR_REMAINING;
    if (new_flags & NDR_NO_RELATIVE_REVERSE)
        flags &= ~NDR_RELATIVE_REVERSE;
    flags |= new_flags;
}

ndr_error_code ndr_push_error(const ndr_push &, ndr_error_code code, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    DEBUG(1, "ndr_push_error(%u): %s\n", code, vformat_string(format, ap).c_str());
    va_end(ap);
    return code;
}

ndr_error_code ndr_pull_error(const ndr_pull &, ndr_error_code code, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    DEBUG(1, "ndr_pull_error(%u): %s\n", code, vformat_string(format, ap).c_str());
    va_end(ap);
    return code;
}

std::string ndr_location(const std::source_location &at) {
    return format_string("%s:%u", at.file_name(), unsigned(at.line()));
}

ndr_error_code ndr_push_expand(ndr_push &ndr, uint64_t n) {
    uint64_t size = ndr.offset + n;
    if (size >= UINT32_MAX)
        return ndr_push_error(ndr, NDR_ERR_BUFSIZE, "Overflow in push_expand to %u",
                              uint32_t(size));
    if (ndr.data.size() > size)
        return NDR_ERR_SUCCESS;
    resize_wiped(ndr.data, std::max<size_t>(ndr.data.size() + 1024, size + 1));
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_zero(ndr_push &ndr, uint32_t n) {
    NDR_CHECK(ndr_push_expand(ndr, n));
    std::fill_n(&ndr.data[ndr.offset], n, 0);
    ndr.offset += n;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_bytes(ndr_push &ndr, const void *bytes, size_t n) {
    NDR_CHECK(ndr_push_expand(ndr, n));
    std::copy_n(static_cast<const uint8_t *>(bytes), n, &ndr.data[ndr.offset]);
    ndr.offset += uint32_t(n);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_align(ndr_push &ndr, uint32_t size) {
    if (ndr.flags & NDR_NO_ALIGN)
        return NDR_ERR_SUCCESS;
    uint32_t padding = ndr_align_size(ndr.offset, ndr_alignment(ndr.flags, size));
    return padding ? ndr_push_zero(ndr, padding) : NDR_ERR_SUCCESS;
}

void ndr_check_padding(const ndr_pull &ndr, uint32_t n) {
    auto padding = ndr.data.subspan(ndr.offset);
    padding = padding.first(std::min<size_t>(padding.size(), ndr_align_size(ndr.offset, n)));
    if (all_zero(padding))
        return;
    DEBUG(0, "WARNING: Non-zero padding to %d: ", int(n));
    for (uint8_t byte : padding)
        DEBUG_MORE(0, "%02x ", byte);
    DEBUG_MORE(0, "\n");
}

ndr_error_code ndr_pull_align(ndr_pull &ndr, uint32_t size) {
    if (ndr.flags & NDR_NO_ALIGN)
        return NDR_ERR_SUCCESS;
    uint32_t n = ndr_alignment(ndr.flags, size);
    if (ndr.flags & NDR_PAD_CHECK)
        ndr_check_padding(ndr, n);
    uint32_t padding = ndr_align_size(ndr.offset, n);
    if (padding > ndr.remaining())
        return ndr_pull_error(ndr, NDR_ERR_BUFSIZE, "Pull align %u", n);
    ndr.offset += padding;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_trailer_align(ndr_push &ndr, uint32_t size) {
    return ndr.flags & NDR_USE_NDR64 ? ndr_push_align(ndr, size) : NDR_ERR_SUCCESS;
}
ndr_error_code ndr_pull_trailer_align(ndr_pull &ndr, uint32_t size) {
    return ndr.flags & NDR_USE_NDR64 ? ndr_pull_align(ndr, size) : NDR_ERR_SUCCESS;
}
ndr_error_code ndr_push_union_align(ndr_push &ndr, uint32_t size) {
    return ndr_push_trailer_align(ndr, size);
}
ndr_error_code ndr_pull_union_align(ndr_pull &ndr, uint32_t size) {
    return ndr_pull_trailer_align(ndr, size);
}

static ndr_error_code too_short(const ndr_pull &ndr, uint64_t n, const std::source_location &at) {
    return ndr_pull_error(ndr, NDR_ERR_BUFSIZE, "Pull bytes %u (%s)",
                          uint32_t(std::min<uint64_t>(n, UINT32_MAX)), ndr_location(at).c_str());
}

ndr_error_code ndr_pull_need(const ndr_pull &ndr, uint64_t n, const std::source_location &caller) {
    return n <= ndr.remaining() ? NDR_ERR_SUCCESS : too_short(ndr, n, caller);
}

ndr_error_code ndr_pull_need_elements(const ndr_pull &ndr, uint64_t count, uint32_t align,
                                      const std::source_location &caller) {
    if (count == 0)
        return NDR_ERR_SUCCESS;
    uint64_t least = (count - 1) * (ndr.flags & NDR_NO_ALIGN ? 1 : align) + 1;
    return least <= ndr.remaining() ? NDR_ERR_SUCCESS : too_short(ndr, least, caller);
}

ndr_error_code ndr_pull_bytes(ndr_pull &ndr, void *bytes, size_t n) {
    NDR_CHECK(ndr_pull_need(ndr, n));
    std::copy_n(ndr.data.data() + ndr.offset, n, static_cast<uint8_t *>(bytes));
    ndr.offset += uint32_t(n);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_advance(ndr_pull &ndr, uint64_t n) {
    if (n > ndr.remaining())
        return ndr_pull_error(ndr, NDR_ERR_BUFSIZE, "ndr_pull_advance by %u failed",
                              uint32_t(std::min<uint64_t>(n, UINT32_MAX)));
    ndr.offset += uint32_t(n);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_all_read(const ndr_pull &ndr) {
    if (ndr.remaining() == 0)
        return NDR_ERR_SUCCESS;
    return ndr_pull_error(ndr, NDR_ERR_UNREAD_BYTES, "not all bytes consumed ofs[%u] size[%u]",
                          ndr.offset, uint32_t(ndr.data.size()));
}
