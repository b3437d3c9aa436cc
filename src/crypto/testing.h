/*
 * Turns hexadecimal text into bytes and bytes into lowercase text, so that results can be compared
 * with printed vectors.
 */
#pragma once
// Published vectors as they are printed: bytes in hexadecimal, blanks ignored.
#include "base/bytes.h"
#include "text/encode.h"
#include <algorithm>
#include <array>

inline DATA_BLOB unhex(std::string text) {
    std::erase(text, ' ');
    return strhex_to_data_blob(text);
}

template <size_t N> std::array<uint8_t, N> unhex(std::string text) {
    std::array<uint8_t, N> out{};
    const DATA_BLOB bytes = unhex(std::move(text));
    // Fewer than N bytes in the text make at() throw; further ones are ignored.
    for (size_t i = 0; i < N; i++)
        out[i] = bytes.at(i);
    return out;
}

inline std::string hex(std::span<const uint8_t> bytes) {
    return hex_text(bytes, "0123456789abcdef");
}
