#pragma once
// Texts in the transfer syntax. In memory they are in the unix charset and have no terminator.
#include "ndr/ndr.h"
#include "text/charcnv.h"

using ndr_strings = std::vector<std::string>;

// The string flags of the context choose layout and charset.
ndr_error_code ndr_push_string(ndr_push &ndr, int pass, std::string_view text);
ndr_error_code ndr_pull_string(ndr_pull &ndr, int pass, std::string &text);

// Lists end with an empty text (NDR_STR_NULLTERM), or with the input (NDR_STR_NOTERM with
// NDR_REMAINING).
ndr_error_code ndr_push_string_array(ndr_push &ndr, int pass, const ndr_strings &texts);
ndr_error_code ndr_pull_string_array(ndr_pull &ndr, int pass, ndr_strings &texts);

// A field of length units, padded with zeros. A longer text is cut.
ndr_error_code ndr_push_charset(ndr_push &ndr, int pass, std::string_view text, uint32_t length,
                                uint8_t unit_size, charset_t charset);
ndr_error_code ndr_pull_charset(ndr_pull &ndr, int pass, std::string &text, uint32_t length,
                                uint8_t unit_size, charset_t charset);
constexpr uint8_t ndr_unit_size(charset_t charset) {
    return charset == CHARSET_UTF16LE || charset == CHARSET_UTF16BE ? 2 : 1;
}

size_t ndr_text_units(std::string_view text, charset_t charset); // without a terminator

// The units of a field that holds the text and a terminator. For charsets of bytes not less than
// the bytes of our own form, which is what peers count.
uint32_t ndr_charset_length(std::string_view text, charset_t charset);

// Is element count - 1 from here all zeros? A count of 0 is the empty text and has none.
ndr_error_code ndr_check_string_terminator(ndr_pull &ndr, uint32_t count, uint32_t element_size);

// Elements up to and with the first that is all zeros.
uint32_t ndr_string_length(std::span<const uint8_t> data, uint32_t element_size);

uint32_t ndr_size_string(uint32_t size, const std::string *text, uint32_t flags = 0);
uint32_t ndr_string_array_size(const ndr_push &ndr, std::string_view text);
uint32_t ndr_size_string_array(const ndr_strings &texts, uint32_t flags);
