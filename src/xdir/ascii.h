#pragma once
// Characters in ASCII, whatever the locale: the keys of stored records depend on them.
#include "text/encode.h"

#include <optional>
#include <string_view>

constexpr bool ascii_is_upper(char c) { return c >= 'A' && c <= 'Z'; }
constexpr bool ascii_is_lower(char c) { return c >= 'a' && c <= 'z'; }
constexpr bool ascii_is_alpha(char c) { return ascii_is_upper(c) || ascii_is_lower(c); }
constexpr bool ascii_is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool ascii_is_print(char c) { return c >= 0x20 && c <= 0x7e; }
constexpr bool ascii_is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr char ascii_upper(char c) { return ascii_is_lower(c) ? char(c - 'a' + 'A') : c; }
constexpr char ascii_lower(char c) { return ascii_is_upper(c) ? char(c - 'A' + 'a') : c; }

// The byte that a text of two hexadecimal digits begins with: what follows the backslash of an
// escape, in names and in filters.
inline std::optional<char> ascii_hex_pair(std::string_view text) {
    if (text.size() < 2 || hex_digit(text[0]) < 0 || hex_digit(text[1]) < 0)
        return std::nullopt;
    return char(hex_digit(text[0]) << 4 | hex_digit(text[1]));
}
