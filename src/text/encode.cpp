#include "text/encode.h"

#include "text/letter_case.h"
#include "text/util_str.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>

int hex_digit(char c) {
    if (c >= '0' && c <= '9')
        return c - '0';
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

size_t strhex_to_str(std::span<uint8_t> out, std::string_view text) {
    size_t written = 0;
    for (size_t i = 0; i + 1 < text.size(); i += 2) {
        if (text[i] == '0' && toupper_ascii_fast(text[i + 1]) == 'X')
            continue;
        int high = hex_digit(text[i]), low = hex_digit(text[i + 1]);
        if (high < 0 || low < 0 || written == out.size())
            break;
        out[written++] = uint8_t(high << 4 | low);
    }
    return written;
}

DATA_BLOB strhex_to_data_blob(std::string_view text) {
    DATA_BLOB blob(text.size() / 2);
    blob.resize(strhex_to_str(blob, text));
    return blob;
}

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

std::string base64_encode_data_blob(std::span<const uint8_t> blob) {
    return base64_encode({reinterpret_cast<const char *>(blob.data()), blob.size()});
}

DATA_BLOB base64_decode_data_blob(std::string_view text) {
    std::string bytes;
    size_t end = base64_decode(text, bytes);
    DATA_BLOB blob(bytes.begin(), bytes.end());
    bool padded = end < text.size() && text[end] == '=';
    if (end % 4 && !padded)
        blob.push_back(0);
    return blob;
}

void base64_decode_inplace(std::string &text) {
    DATA_BLOB blob = base64_decode_data_blob(text);
    text.assign(blob.begin(), blob.end());
}

std::string octal_string(int n) { return n == -1 ? "-1" : format_string("0%o", unsigned(n)); }

std::string sstring_sub(std::string_view s, char left, char right) {
    size_t start = s.find(left), end = s.find(right);
    if (start == s.npos || end == s.npos || end <= start)
        return {};
    return std::string(s.substr(start + 1, end - start - 1));
}

uint64_t STR_TO_SMB_BIG_UINT(std::string_view s, std::string_view *rest) {
    s.remove_prefix(std::min(s.find_first_not_of(" \t\n\v\f\r"), s.size()));
    uint64_t value;
    auto [end, error] = std::from_chars(s.data(), s.data() + s.size(), value);
    if (rest)
        *rest = s.substr(size_t(end - s.data()));
    return error == std::errc() ? value : ~uint64_t(0);
}

uint64_t conv_str_size(std::string_view s) {
    std::string_view suffix;
    uint64_t value = STR_TO_SMB_BIG_UINT(s, &suffix), factor = 1;
    if (suffix.size() == s.size() || value == ~uint64_t(0))
        return 0;
    if (!suffix.empty()) {
        int power = 0;
        for (const char *unit : {"K", "M", "G", "T", "P"}) {
            power += 10;
            if (strwicmp(suffix, unit) == 0)
                factor = uint64_t(1) << power;
        }
        if (factor == 1)
            return 0;
    }
    return __builtin_mul_overflow(value, factor, &value) ? 0 : value;
}

bool sprintf_append(std::string &s, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    s += vformat_string(format, ap);
    va_end(ap);
    if (s.size() < 0x10000000)
        return true;
    s.clear();
    return false;
}
