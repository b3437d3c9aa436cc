// Base64 (RFC 4648), strict: callers decide what to make of a text that is not clean.
#pragma once

#include <string>
#include <string_view>

std::string base64_encode(std::string_view bytes); // padded with "="

// Decodes up to the first character outside the alphabet and gives its position: the end of the
// text or a "=" when the text was clean. Bits that do not fill a byte are dropped.
size_t base64_decode(std::string_view text, std::string &bytes);
