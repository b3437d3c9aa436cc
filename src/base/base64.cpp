#include "base/base64.h"

#include <cstdint>

static constexpr std::string_view alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string base64_encode(std::string_view bytes) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    uint32_t bits = 0;
    int count = 0;
    for (unsigned char byte : bytes) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 6; count -= 6)
            text += alphabet[bits >> (count - 6) & 63];
    }
    if (count > 0)
        text += alphabet[bits << (6 - count) & 63];
    text.resize((text.size() + 3) / 4 * 4, '=');
    return text;
}

size_t base64_decode(std::string_view text, std::string &bytes) {
    bytes.clear();
    uint32_t bits = 0;
    int count = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        size_t value = alphabet.find(text[i]);
        if (value == alphabet.npos)
            return i;
        bits = bits << 6 | uint32_t(value);
        if ((count += 6) >= 8)
            bytes += char(bits >> (count -= 8));
    }
    return text.size();
}
