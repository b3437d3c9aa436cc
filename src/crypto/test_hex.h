#pragma once
// Published vectors as they are printed: bytes in hexadecimal, blanks ignored.
#include "base/bytes.h"
#include "base/data_blob.h"
#include <array>
#include <string>
#include <string_view>

inline DATA_BLOB unhex(std::string_view text) {
    std::string digits;
    for (char c : text)
        if (c != ' ')
            digits += c;
    DATA_BLOB out;
    for (size_t i = 0; i < digits.size(); i += 2)
        out.push_back(uint8_t(std::stoi(digits.substr(i, 2), nullptr, 16)));
    return out;
}

template <size_t N> std::array<uint8_t, N> unhex(std::string_view text) {
    std::array<uint8_t, N> out{};
    DATA_BLOB bytes = unhex(text);
    for (size_t i = 0; i < N; i++)
        out[i] = bytes.at(i);
    return out;
}

inline std::string hex(std::span<const uint8_t> bytes) {
    std::string out;
    for (uint8_t byte : bytes) {
        out += "0123456789abcdef"[byte >> 4];
        out += "0123456789abcdef"[byte & 15];
    }
    return out;
}
