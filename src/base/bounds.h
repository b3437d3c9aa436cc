#pragma once
// Reading from buffers that somebody else filled.
#include "base/data_blob.h"

// Does the range reach out of a buffer of this size?
constexpr bool trans_oob(uint32_t buffer_size, uint32_t offset, uint32_t length) {
    return offset > buffer_size || length > buffer_size - offset;
}

// What lies at place + offset, if it lies inside the buffer; else null or the fallback.
bool is_offset_safe(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset);
const uint8_t *get_safe_ptr(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset);
const char *get_safe_str_ptr(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset);
int get_safe_SVAL(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset,
                  int fallback);
int get_safe_IVAL(std::span<const uint8_t> buffer, const uint8_t *place, size_t offset,
                  int fallback);

// Bytes of a text with its terminator. The _n forms look at n bytes only, and count the terminator
// when it lies within them.
size_t utf16_len(const void *text);
size_t utf16_len_n(const void *text, size_t n);
size_t ascii_len_n(const char *text, size_t n);
