#include "base/bounds.h"

#include "base/bytes.h"

#include <algorithm>
#include <cstring>
#include <functional>

bool is_offset_safe(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset) {
    const uint8_t *start = buffer.data(), *end = start + buffer.size();
    return start && place && std::greater_equal<>()(place, start) && std::less<>()(place, end) &&
           offset < size_t(end - place);
}

const uint8_t *get_safe_ptr(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset) {
    return is_offset_safe(buffer, place, offset) ? place + offset : nullptr;
}

const char *get_safe_str_ptr(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset) {
    const uint8_t *text = get_safe_ptr(buffer, place, offset);
    bool ends = text && memchr(text, 0, buffer.size() - size_t(text - buffer.data()));
    return ends ? reinterpret_cast<const char *>(text) : nullptr;
}

int get_safe_SVAL(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset,
                  int fallback) {
    if (offset > SIZE_MAX - 1 || !is_offset_safe(buffer, place, offset + 1))
        return fallback;
    return get_le16(place + offset);
}

int get_safe_IVAL(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset,
                  int fallback) {
    if (offset > SIZE_MAX - 3 || !is_offset_safe(buffer, place, offset + 3))
        return fallback;
    return int(get_le32(place + offset));
}

size_t utf16_len(const void *text) { return utf16_len_n(text, SIZE_MAX); }

size_t utf16_len_n(const void *text, size_t n) {
    auto p = static_cast<const char *>(text);
    for (size_t i = 0; n - i >= 2; i += 2)
        if (!p[i] && !p[i + 1])
            return i + 2;
    return n & ~size_t(1);
}

size_t ascii_len_n(const char *text, size_t n) { return std::min(strnlen(text, n) + 1, n); }
