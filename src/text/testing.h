#pragma once
// Bytes as people write them, for tests, fuzzers and the programs of tests/.
#include "text/encode.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdint>
#include <cstdlib>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// ---- hexadecimal, as published vectors are printed: blanks and line ends don't count

inline DATA_BLOB unhex(std::string digits) {
    std::erase_if(digits, [](unsigned char c) { return isspace(c); });
    return strhex_to_data_blob(digits);
}

template <size_t N> std::array<uint8_t, N> unhex(std::string digits) {
    std::array<uint8_t, N> out{};
    const DATA_BLOB bytes = unhex(std::move(digits));
    for (size_t i = 0; i < N; i++)
        out[i] = bytes.at(i);
    return out;
}

inline std::string hex(std::span<const uint8_t> bytes) {
    return hex_text(bytes, "0123456789abcdef");
}

// ---- lines of words, in which %XX is a byte and x*300 is 300 times x

using words = std::vector<std::string>;

inline std::string decode_word(std::string_view word) {
    std::string text;
    for (size_t i = 0; i < word.size(); i++)
        if (word[i] == '%' && i + 2 < word.size()) {
            text += char(strtoul(std::string(word.substr(i + 1, 2)).c_str(), nullptr, 16));
            i += 2;
        } else {
            text += word[i];
        }
    const size_t star = word.find('*');
    if (star == word.npos || star == 0)
        return text;
    const std::string count(word.substr(star + 1));
    char *end;
    const unsigned long times = strtoul(count.c_str(), &end, 10);
    if (*end || count.empty())
        return text;
    const std::string unit = decode_word(word.substr(0, star));
    std::string repeated;
    for (unsigned long i = 0; i < times; i++)
        repeated += unit;
    return repeated;
}

inline words split_words(std::string_view line) {
    words found;
    for (size_t at = 0; (at = line.find_first_not_of(" \t\r", at)) != line.npos;) {
        const size_t end = std::min(line.find_first_of(" \t\r", at), line.size());
        found.push_back(decode_word(line.substr(at, end - at)));
        at = end;
    }
    return found;
}

inline std::string encode_word(std::span<const uint8_t> bytes) {
    std::string word;
    for (uint8_t c : bytes)
        if (c > ' ' && c < 0x7f && c != '%')
            word += char(c);
        else
            word += "%" + hex_text({&c, 1});
    return word;
}
inline std::string encode_word(std::string_view text) { return encode_word(bytes_of(text)); }
