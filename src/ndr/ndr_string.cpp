#include "ndr/ndr_string.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "ndr/ndr_basic.h"
#include "text/util_str.h"

#include <algorithm>

namespace {

charset_t flags_charset(uint32_t flags) {
    return flags & NDR_STR_UTF8       ? CHARSET_UTF8
           : flags & NDR_STR_ASCII    ? CHARSET_DOS
           : ndr_is_big_endian(flags) ? CHARSET_UTF16BE
                                      : CHARSET_UTF16LE;
}

// The layout of a text: which numbers stand before it.
constexpr uint32_t LAYOUT =
    NDR_STRING_MASK & ~(NDR_STR_ASCII | NDR_STR_UTF8 | NDR_STR_CONFORMANT | NDR_STR_CHARLEN);
constexpr uint32_t LEN4_SIZE4 = NDR_STR_LEN4 | NDR_STR_SIZE4;

ndr_error_code bad_conversion(const auto &ndr) {
    return ndr_error(ndr, NDR_ERR_CHARCNV, "Bad character conversion");
}

// Takes size bytes; the text ends at its first terminator.
ndr_error_code take_text(ndr_pull &ndr, charset_t charset, uint64_t size, std::string &text) {
    NDR_CHECK(ndr_pull_need(ndr, size));
    DATA_BLOB converted;
    if (!convert_string_hmem(charset, CHARSET_UNIX, ndr.data.subspan(ndr.offset, size), converted,
                             false))
        return bad_conversion(ndr);
    text.assign(converted.begin(), std::ranges::find(converted, 0));
    ndr.offset += uint32_t(size);
    return NDR_ERR_SUCCESS;
}

// Behind a count of units.
ndr_error_code take_counted(ndr_pull &ndr, uint64_t units, std::string &text) {
    charset_t charset = flags_charset(ndr.flags);
    units += ndr.flags & NDR_STR_CHARLEN ? 1 : 0;
    NDR_CHECK(take_text(ndr, charset, units * ndr_unit_size(charset), text));
    size_t length = debug_enabled(DEBUG_ALL, 6) ? strlen_m(text) : 0;
    if (ndr.flags & NDR_STR_NOTERM ? length < units : length == units)
        DEBUG(6, "%s string '%s'\n", ndr.flags & NDR_STR_NOTERM ? "short" : "long", text.c_str());
    return NDR_ERR_SUCCESS;
}

ndr_error_code pull_zero_offset(ndr_pull &ndr) {
    uint32_t offset;
    NDR_CHECK(ndr_pull_uint32(ndr, NDR_DO_SCALARS, offset));
    return offset == 0 ? NDR_ERR_SUCCESS
                       : ndr_pull_error(ndr, NDR_ERR_STRING,
                                        "non-zero array offset with string flags 0x%x\n",
                                        ndr.flags & NDR_STRING_MASK);
}

} // namespace

ndr_error_code ndr_push_string(ndr_push &ndr, int pass, std::string_view text) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    text = text.substr(0, text.find('\0')); // what follows would be read as the next member
    charset_t charset = flags_charset(ndr.flags);
    size_t unit = ndr_unit_size(charset);
    DATA_BLOB converted;
    if (!convert_string_hmem(CHARSET_UNIX, charset, bytes_of(text), converted, false))
        return bad_conversion(ndr);
    if (!(ndr.flags & NDR_STR_NOTERM))
        converted.resize(converted.size() + unit);

    int64_t count = int64_t(converted.size() / unit);
    if (ndr.flags & NDR_STR_BYTESIZE)
        count = int64_t(converted.size());
    else if (ndr.flags & NDR_STR_CHARLEN)
        count--; // -1 without characters and terminator: such a text has no form

    uint32_t layout = ndr.flags & LAYOUT & ~(NDR_STR_BYTESIZE | NDR_STR_NOTERM);
    bool counted = layout == LEN4_SIZE4 || layout == NDR_STR_LEN4 || layout == NDR_STR_SIZE4 ||
                   layout == NDR_STR_SIZE2;
    if (counted && (count < 0 || count > (layout == NDR_STR_SIZE2 ? UINT16_MAX : UINT32_MAX)))
        return ndr_push_error(ndr, NDR_ERR_LENGTH, "text of %zu bytes", converted.size());
    constexpr int scalars = NDR_DO_SCALARS;
    switch (layout) {
    case LEN4_SIZE4:
        NDR_CHECK(ndr_push_uint32(ndr, scalars, uint32_t(count)));
        [[fallthrough]];
    case NDR_STR_LEN4:
        NDR_CHECK(ndr_push_uint32(ndr, scalars, 0));
        [[fallthrough]];
    case NDR_STR_SIZE4:
        NDR_CHECK(ndr_push_uint32(ndr, scalars, uint32_t(count)));
        break;
    case NDR_STR_SIZE2:
        NDR_CHECK(ndr_push_uint16(ndr, scalars, uint16_t(count)));
        break;
    case NDR_STR_NULLTERM:
        break;
    default:
        if (!(ndr.flags & NDR_REMAINING))
            return ndr_push_error(ndr, NDR_ERR_STRING, "Bad string flags 0x%x\n",
                                  ndr.flags & NDR_STRING_MASK);
    }
    return ndr_push_bytes(ndr, converted.data(), converted.size());
}

ndr_error_code ndr_pull_string(ndr_pull &ndr, int pass, std::string &text) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    charset_t charset = flags_charset(ndr.flags);
    uint32_t layout = ndr.flags & LAYOUT, size, length;
    uint16_t short_length;
    switch (layout) {
    case LEN4_SIZE4:
    case LEN4_SIZE4 | NDR_STR_NOTERM:
        NDR_CHECK(ndr_pull_uint32(ndr, pass, size));
        NDR_CHECK(pull_zero_offset(ndr));
        NDR_CHECK(ndr_pull_uint32(ndr, pass, length));
        if (length > size)
            return ndr_pull_error(ndr, NDR_ERR_STRING,
                                  "Bad string lengths len1=%u ofs=%u len2=%u\n", size, 0, length);
        NDR_CHECK(take_counted(ndr, length, text));
        if (length != size)
            DEBUG(6, "len1[%u] != len2[%u] '%s'\n", size, length, text.c_str());
        return NDR_ERR_SUCCESS;
    case NDR_STR_LEN4:
    case NDR_STR_LEN4 | NDR_STR_NOTERM:
        NDR_CHECK(pull_zero_offset(ndr));
        [[fallthrough]];
    case NDR_STR_SIZE4:
    case NDR_STR_SIZE4 | NDR_STR_NOTERM:
        NDR_CHECK(ndr_pull_uint32(ndr, pass, length));
        return take_counted(ndr, length, text);
    case NDR_STR_SIZE2:
    case NDR_STR_SIZE2 | NDR_STR_NOTERM:
        NDR_CHECK(ndr_pull_uint16(ndr, pass, short_length));
        return take_counted(ndr, short_length, text);
    case NDR_STR_SIZE2 | NDR_STR_NOTERM | NDR_STR_BYTESIZE:
        NDR_CHECK(ndr_pull_uint16(ndr, pass, short_length));
        return take_text(ndr, charset, short_length, text);
    case NDR_STR_NULLTERM: {
        auto rest = ndr.data.subspan(ndr.offset);
        uint32_t unit = ndr_unit_size(charset);
        return take_text(ndr, charset, uint64_t{ndr_string_length(rest, unit)} * unit, text);
    }
    case NDR_STR_NOTERM:
        if (!(ndr.flags & NDR_REMAINING))
            return ndr_pull_error(ndr, NDR_ERR_STRING,
                                  "Bad string flags 0x%x (missing NDR_REMAINING)\n",
                                  ndr.flags & NDR_STRING_MASK);
        return take_text(ndr, charset, ndr.remaining(), text);
    default:
        return ndr_pull_error(ndr, NDR_ERR_STRING, "Bad string flags 0x%x\n",
                              ndr.flags & NDR_STRING_MASK);
    }
}

// ---- lists

static ndr_error_code bad_list_flags(const auto &ndr, bool remaining) {
    return ndr_error(ndr, NDR_ERR_STRING,
                     format_string("Bad string flags 0x%x%s\n", ndr.flags & NDR_STRING_MASK,
                                   remaining ? " (missing NDR_REMAINING)" : ""));
}

ndr_error_code ndr_push_string_array(ndr_push &ndr, int pass, const ndr_strings &texts) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    ndr_flags_guard saved(ndr.flags, 0);
    const uint32_t flags = ndr.flags, kind = flags & (NDR_STR_NULLTERM | NDR_STR_NOTERM);
    if (kind == NDR_STR_NULLTERM) {
        for (const std::string &text : texts)
            NDR_CHECK(ndr_push_string(ndr, pass, text));
        return ndr_push_string(ndr, pass, "");
    }
    if (kind != NDR_STR_NOTERM || !(flags & NDR_REMAINING))
        return bad_list_flags(ndr, kind == NDR_STR_NOTERM);
    uint32_t between = (flags & ~(NDR_STR_NOTERM | NDR_REMAINING)) | NDR_STR_NULLTERM;
    for (const std::string &text : texts) {
        if (&text != &texts.front()) {
            ndr.flags = between;
            NDR_CHECK(ndr_push_string(ndr, pass, ""));
            ndr.flags = flags;
        }
        NDR_CHECK(ndr_push_string(ndr, pass, text));
    }
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_string_array(ndr_pull &ndr, int pass, ndr_strings &texts) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    ndr_flags_guard saved(ndr.flags, 0);
    uint32_t kind = ndr.flags & (NDR_STR_NULLTERM | NDR_STR_NOTERM);
    bool to_end = kind == NDR_STR_NOTERM;
    if (kind != NDR_STR_NULLTERM && (!to_end || !(ndr.flags & NDR_REMAINING)))
        return bad_list_flags(ndr, to_end);
    if (to_end)
        ndr.flags = (ndr.flags & ~(NDR_STR_NOTERM | NDR_REMAINING)) | NDR_STR_NULLTERM;

    ndr_strings found;
    while (!to_end || ndr.remaining() > 0) {
        uint32_t before = ndr.offset;
        std::string text;
        NDR_CHECK(ndr_pull_string(ndr, pass, text));
        if (to_end && ndr.offset == before) // half a character is left
            return ndr_pull_error(ndr, NDR_ERR_BUFSIZE, "text list without an end");
        if (text.empty() && !to_end)
            break;
        found.push_back(std::move(text));
    }
    texts = std::move(found);
    return NDR_ERR_SUCCESS;
}

// ---- fields

static charset_t in_byte_order(charset_t charset, uint32_t flags) {
    return charset == CHARSET_UTF16LE && ndr_is_big_endian(flags) ? CHARSET_UTF16BE : charset;
}

ndr_error_code ndr_push_charset(ndr_push &ndr, int pass, std::string_view text, uint32_t length,
                                uint8_t unit_size, charset_t charset) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    uint64_t size = uint64_t{length} * unit_size;
    NDR_CHECK(ndr_push_expand(ndr, size));
    size_t used = text.empty()
                      ? 0
                      : convert_string(CHARSET_UNIX, in_byte_order(charset, ndr.flags), text.data(),
                                       text.size(), &ndr.data[ndr.offset], size, false);
    if (used == size_t(-1))
        return bad_conversion(ndr);
    std::fill_n(&ndr.data[ndr.offset + used], size - used, 0);
    ndr.offset += uint32_t(size);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_charset(ndr_pull &ndr, int pass, std::string &text, uint32_t length,
                                uint8_t unit_size, charset_t charset) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    return take_text(ndr, in_byte_order(charset, ndr.flags), uint64_t{length} * unit_size, text);
}

size_t ndr_text_units(std::string_view text, charset_t charset) {
    if (ndr_unit_size(charset) == 2)
        return strlen_m(text);
    DATA_BLOB converted;
    convert_string_hmem(CHARSET_UNIX, charset, bytes_of(text), converted, true);
    return converted.size();
}

uint32_t ndr_charset_length(std::string_view text, charset_t charset) {
    size_t units = ndr_text_units(text, charset);
    return uint32_t(ndr_unit_size(charset) == 2 ? units : std::max(text.size(), units)) + 1;
}

ndr_error_code ndr_check_string_terminator(ndr_pull &ndr, uint32_t count, uint32_t element_size) {
    if (count == 0)
        return NDR_ERR_SUCCESS;
    uint64_t size = uint64_t{count} * element_size;
    NDR_CHECK(ndr_pull_need(ndr, size));
    auto last = ndr.data.subspan(ndr.offset + size - element_size, element_size);
    if (all_zero(last))
        return NDR_ERR_SUCCESS;
    return ndr_pull_error(ndr, NDR_ERR_ARRAY_SIZE,
                          "String terminator not present or outside string boundaries");
}

uint32_t ndr_string_length(std::span<const uint8_t> data, uint32_t element_size) {
    uint32_t elements = 0;
    for (; data.size() >= element_size; data = data.subspan(element_size)) {
        elements++;
        if (all_zero(data.first(element_size)))
            break;
    }
    return elements;
}

// ---- sizes

uint32_t ndr_size_string(uint32_t size, const std::string *text, uint32_t) {
    return text ? size + uint32_t(text->size()) + 1 : size;
}

uint32_t ndr_string_array_size(const ndr_push &ndr, std::string_view text) {
    size_t length = strlen_m(text) + (ndr.flags & NDR_STR_NOTERM ? 0 : 1);
    bool bytes = ndr.flags & NDR_STR_BYTESIZE && ndr_unit_size(flags_charset(ndr.flags)) == 2;
    return uint32_t(bytes ? 2 * length : length);
}

uint32_t ndr_size_string_array(const ndr_strings &texts, uint32_t flags) {
    uint32_t kind = flags & (NDR_STR_NULLTERM | NDR_STR_NOTERM), size = 0;
    if (kind == NDR_STR_NULLTERM || kind == NDR_STR_NOTERM)
        for (const std::string &text : texts)
            size += uint32_t(strlen_m(text)) + (kind == NDR_STR_NULLTERM);
    return size;
}
