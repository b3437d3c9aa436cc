#pragma once
// Bytes and numbers as text, and back.
#include "base/data_blob.h"

int hex_digit(char c); // its value, or -1
// Reads pairs of digits up to the first character that is none; "0x" before a pair is skipped.
size_t strhex_to_str(std::span<uint8_t> out, std::string_view text); // the bytes written
DATA_BLOB strhex_to_data_blob(std::string_view text);

// Base64 (RFC 4648), padded. Decoding ends at the first character outside the alphabet and gives
// its position: the end of the text or a "=" when the text was clean. Bits that do not fill a byte
// are dropped.
std::string base64_encode(std::string_view bytes);
size_t base64_decode(std::string_view text, std::string &bytes);
// The same with a blob, but a text without its padding gives one more byte, a zero.
std::string base64_encode_data_blob(std::span<const uint8_t> blob);
DATA_BLOB base64_decode_data_blob(std::string_view text);
void base64_decode_inplace(std::string &text);

std::string octal_string(int n); // "-1", or the digits behind a "0"
// The text between the first left and the first right character; empty when they do not stand so.
std::string sstring_sub(std::string_view s, char left, char right);
// A decimal number behind white space; rest is the text after it. All bits set when there is none.
uint64_t STR_TO_SMB_BIG_UINT(std::string_view s, std::string_view *rest = nullptr);
// "10K" is 10240; K, M, G, T and P in either case. 0 for anything else and for what does not fit.
uint64_t conv_str_size(std::string_view s);

// Appends formatted text; false when the whole would reach 256 MiB, and then s is empty.
bool sprintf_append(std::string &s, const char *format, ...) __attribute__((format(printf, 2, 3)));
inline void clobber_region(const char *, unsigned, char *, size_t) {}

// More names for hex_text.
inline std::string binary_string(std::span<const uint8_t> bytes) { return hex_text(bytes); }
inline std::string hex_encode_hmem(std::span<const uint8_t> bytes) { return hex_text(bytes); }
inline std::string hex_encode(std::span<const uint8_t> bytes) { return hex_text(bytes); }
