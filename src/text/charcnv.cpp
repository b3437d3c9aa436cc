#include "text/charcnv.h"

#include "base/debug.h"
#include "base/fault.h"
#include "text/converters.h"
#include "text/letter_case.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
#include <langinfo.h>
#include <locale.h>

static_assert(std::endian::native == std::endian::little,
              "big-endian machines are not supported: UTF-16 is kept in memory as it travels");

namespace {

constexpr int NUM_CHARSETS = CHARSET_UNNAMED + 1;

constinit struct {
    std::string names[NUM_CHARSETS] = {"UTF-16LE", "UTF-8",    "LOCALE", "CP850",
                                       "UTF8",     "UTF-16BE", "ASCII"};
    smb_iconv_t converters[NUM_CHARSETS][NUM_CHARSETS]; // from, to; null until the first use
    bool silent = false;
    unsigned generation = 0;
} state;

bool is_utf16(charset_t charset) {
    return charset == CHARSET_UTF16LE || charset == CHARSET_UTF16BE;
}

std::string locale_codeset() {
    std::string codeset;
    if (locale_t locale = newlocale(LC_ALL_MASK, "", locale_t(0))) {
        codeset = nl_langinfo_l(CODESET, locale);
        freelocale(locale);
    }
    if (codeset.empty())
        return "ASCII";
    if (!smb_iconv_open(codeset, "UCS-2LE")) {
        DEBUG(5, "Locale charset '%s' unsupported, using ASCII instead\n", codeset.c_str());
        return "ASCII";
    }
    DEBUG(5, "Substituting charset '%s' for LOCALE\n", codeset.c_str());
    return codeset;
}

smb_iconv_t open_converter(charset_t from, charset_t to) {
    std::string from_name = charset_name(from), to_name = charset_name(to);
    if (smb_iconv_t opened = smb_iconv_open(to_name, from_name))
        return opened;
    DEBUG(0, "init_iconv: Conversion from %s to %s not supported\n", from_name.c_str(),
          to_name.c_str());
    if (!is_utf16(from))
        from_name = "ASCII";
    if (!is_utf16(to))
        to_name = "ASCII";
    DEBUG(0, "init_iconv: Attempting to replace with conversion from %s to %s\n", from_name.c_str(),
          to_name.c_str());
    if (smb_iconv_t opened = smb_iconv_open(to_name, from_name))
        return opened;
    DEBUG(0, "init_iconv: Conversion from %s to %s failed", from_name.c_str(), to_name.c_str());
    smb_panic("init_iconv: conv_handle initialization failed");
}

smb_iconv_s &handle(charset_t from, charset_t to) {
    smb_iconv_t &opened = state.converters[from][to];
    if (!opened)
        opened = open_converter(from, to);
    return *opened;
}

void rename_charset(charset_t charset, std::string_view name) {
    if (name.empty())
        name = "ASCII";
    if (state.names[charset] == name)
        return;
    state.names[charset] = name;
    for (int other = 0; other < NUM_CHARSETS; other++) {
        state.converters[charset][other].reset();
        state.converters[other][charset].reset();
    }
    state.generation++;
}

size_t ascii_prefix(const char *s, size_t n) {
    size_t i = 0;
    for (uint64_t word; i + sizeof(word) <= n; i += sizeof(word)) {
        memcpy(&word, s + i, sizeof(word));
        if (word & 0x8080808080808080)
            break;
    }
    while (i < n && uint8_t(s[i]) < 0x80)
        i++;
    return i;
}

// ASCII is the same in every multibyte charset: most texts never reach a converter.
void move_ascii(charset_t from, charset_t to, conversion &at) {
    if (from == CHARSET_UTF16BE || to == CHARSET_UTF16BE || from == to)
        return;
    if (from == CHARSET_UTF16LE) {
        size_t n = std::min(at.in_left / 2, at.out_left), i = 0;
        for (; i < n && uint8_t(at.in[2 * i]) < 0x80 && !at.in[2 * i + 1]; i++)
            at.out[i] = at.in[2 * i];
        at.advance(2 * i, i);
    } else if (to == CHARSET_UTF16LE) {
        size_t n = ascii_prefix(at.in, std::min(at.in_left, at.out_left / 2)), i = 0;
        for (char16_t units[16]; i + 16 <= n; i += 16) { // a fixed size lets the compiler vectorise
            for (size_t k = 0; k < 16; k++)
                units[k] = uint8_t(at.in[i + k]);
            memcpy(at.out + 2 * i, units, sizeof(units));
        }
        for (; i < n; i++) {
            at.out[2 * i] = at.in[i];
            at.out[2 * i + 1] = 0;
        }
        at.advance(n, 2 * n);
    } else {
        size_t n = ascii_prefix(at.in, std::min(at.in_left, at.out_left));
        memmove(at.out, at.in, n);
        at.advance(n, n);
    }
}

// The first character of a multibyte text, with all that the converter has read for it.
char32_t decode_ahead(charset_t from, const char *text, size_t length, size_t &size) {
    for (size_t room : {2, 4}) {
        char16_t units[2];
        conversion at{text, std::min<size_t>(length, 5), reinterpret_cast<char *>(units), room};
        smb_iconv(handle(from, CHARSET_UTF16LE), at);
        if (at.out_left == room)
            continue;
        size = size_t(at.in - text);
        if (room - at.out_left == 2)
            return units[0];
        return 0x10000 + (char32_t(units[0] & 0x3FF) << 10) + (units[1] & 0x3FF);
    }
    size = std::min<size_t>(length, 1);
    return INVALID_CODEPOINT;
}

// The first character. Where characters combine, the converter has to see the next one, too.
char32_t decode(charset_t from, const char *text, size_t length, size_t &size) {
    const char32_t character = decode_ahead(from, text, length, size);
    for (size_t shorter; size > 1; size--)
        if (decode_ahead(from, text, size - 1, shorter) != character || shorter != size - 1)
            break;
    return character;
}

// How much of the input the character takes that could not be converted: nothing when the C library
// reports it after it has taken it.
size_t offending_size(charset_t from, const conversion &at) {
    if (!is_utf16(from)) {
        size_t size;
        decode(from, at.in, at.in_left, size);
        return size;
    }
    if (at.in_left < 4)
        return std::min<size_t>(at.in_left, 2);
    int high_byte = from == CHARSET_UTF16LE ? 1 : 0;
    bool pair = (at.in[high_byte] & 0xFC) == 0xD8 && (at.in[2 + high_byte] & 0xFC) == 0xDC;
    return pair ? 4 : 2;
}

enum outcome { CONVERTED, FULL, FAILED };

// Converts until the input is used up or the output full; errno tells why it failed. The messages
// hold no text: it may be a password.
outcome convert_string_internal(charset_t from, charset_t to, conversion &at, bool allow_bad,
                                const char *caller = "convert_string_internal") {
    for (;;) {
        move_ascii(from, to, at);
        if (!at.in_left)
            return CONVERTED;
        if (smb_iconv(handle(from, to), at) != size_t(-1))
            return CONVERTED;
        if (errno == E2BIG)
            return FULL;
        int error = errno;
        bool bad_input = error == EINVAL || error == EILSEQ;
        if (!state.silent)
            DEBUG(bad_input ? 3 : 0, "%s: Conversion error: %s(%lu bytes left)\n", caller,
                  error == EINVAL   ? "Incomplete multibyte sequence"
                  : error == EILSEQ ? "Illegal multibyte sequence"
                                    : "unknown error",
                  (unsigned long)at.in_left);
        errno = error;
        if (!bad_input || !allow_bad)
            return FAILED;
        if (is_utf16(from) && at.in_left < 2)
            return CONVERTED;
        char replacement[2] = {lp_failed_convert_char(), 0};
        if (to == CHARSET_UTF16BE)
            std::swap(replacement[0], replacement[1]);
        size_t size = is_utf16(to) ? 2 : 1;
        if (at.out_left < size)
            return errno = E2BIG, FULL;
        memcpy(at.out, replacement, size);
        at.advance(offending_size(from, at), size);
    }
}

// The source up to and with its first terminator.
size_t terminated_length(charset_t from, const char *src, size_t srclen) {
    if (!is_utf16(from)) {
        if (srclen == size_t(-1))
            return strlen(src) + 1;
        const void *end = memchr(src, 0, srclen);
        return end ? size_t(static_cast<const char *>(end) - src) + 1 : srclen;
    }
    for (size_t i = 0; srclen == size_t(-1) || i + 2 <= srclen; i += 2)
        if (!src[i] && !src[i + 1])
            return i + 2;
    return srclen;
}

// A text through the converter as a whole. Bad characters are allowed, so that it cannot fail.
template <class OUT, class IN> bool convert_text(charset_t from, charset_t to, OUT &out, IN text) {
    DATA_BLOB bytes;
    bool converted = convert_string_hmem(
        from, to, data_blob_const(text.data(), text.size() * sizeof(typename IN::value_type)),
        bytes, true);
    out.assign(reinterpret_cast<const typename OUT::value_type *>(bytes.data()),
               bytes.size() / sizeof(typename OUT::value_type));
    return converted;
}

std::string change_case(std::string_view text, char (*change_ascii)(char),
                        bool (*change)(std::u16string &)) {
    std::string result(text);
    if (ascii_prefix(text.data(), text.size()) == text.size()) {
        std::transform(result.begin(), result.end(), result.begin(), change_ascii);
        return result;
    }
    std::u16string wide;
    push_ucs2_hmem(wide, text);
    change(wide);
    pull_ucs2_hmem(result, wide);
    return result;
}

size_t change_case_into(std::string_view text, bool (*change)(std::u16string &), char *dest,
                        size_t destlen) {
    std::u16string wide;
    push_ucs2_hmem(wide, text);
    change(wide);
    conversion at{reinterpret_cast<const char *>(wide.data()), wide.size() * 2, dest, destlen};
    convert_string_internal(CHARSET_UTF16LE, CHARSET_UNIX, at, true);
    return destlen - at.out_left;
}

} // namespace

void set_charsets(std::string_view unix_name, std::string_view display, std::string_view dos) {
    rename_charset(CHARSET_UNIX, unix_name);
    rename_charset(CHARSET_DISPLAY, display);
    rename_charset(CHARSET_DOS, dos);
}

std::string charset_name(charset_t charset) {
    const std::string &name = state.names[charset];
    return name == "LOCALE" ? locale_codeset() : name;
}

void gfree_charcnv() {
    for (auto &row : state.converters)
        for (smb_iconv_t &converter : row)
            converter.reset();
}

unsigned charset_generation() { return state.generation; }

silent_conversions::silent_conversions() : before_(state.silent) { state.silent = true; }
silent_conversions::~silent_conversions() { state.silent = before_; }

size_t convert_string(charset_t from, charset_t to, const void *src, size_t srclen, void *dest,
                      size_t destlen, bool allow_bad) {
    if (!srclen)
        return 0;
    auto text = static_cast<const char *>(src);
    conversion at{text, terminated_length(from, text, srclen), static_cast<char *>(dest), destlen};
    outcome result = convert_string_internal(from, to, at, allow_bad);
    return result == FAILED ? size_t(-1) : destlen - at.out_left;
}

bool convert_string_hmem(charset_t from, charset_t to, std::span<const uint8_t> src, DATA_BLOB &out,
                         bool allow_bad) {
    out.clear();
    if (src.empty())
        return true;
    DATA_BLOB converted(src.size() * (is_utf16(to) ? 2 : 3));
    conversion at{reinterpret_cast<const char *>(src.data()), src.size(),
                  reinterpret_cast<char *>(converted.data()), converted.size()};
    outcome result;
    while ((result = convert_string_internal(from, to, at, allow_bad, "convert_string_hmem")) ==
           FULL) {
        size_t written = converted.size() - at.out_left;
        converted.resize(converted.size() * 2);
        at.out = reinterpret_cast<char *>(converted.data()) + written;
        at.out_left = converted.size() - written;
    }
    if (result == FAILED)
        return false;
    converted.resize(converted.size() - at.out_left);
    out = std::move(converted);
    return true;
}

// The C library's converters keep the last text between their steps. One of the same length takes
// its place.
static void forget_last_text(charset_t from, charset_t to, size_t length) {
    std::string text(length, '_'), out(5 * length, 0);
    if (is_utf16(from))
        for (size_t i = from == CHARSET_UTF16LE; i < length; i += 2)
            text[i] = 0;
    conversion at{text.data(), text.size(), out.data(), out.size()};
    smb_iconv(handle(from, to), at);
}

std::optional<secret> convert_secret(charset_t from, charset_t to, std::span<const uint8_t> src,
                                     bool allow_bad) {
    if (src.empty())
        return secret();
    secret out(5 * src.size()); // no charset takes more for a byte
    conversion at{reinterpret_cast<const char *>(src.data()), src.size(),
                  reinterpret_cast<char *>(out.data()), out.size()};
    const outcome result = convert_string_internal(from, to, at, allow_bad);
    forget_last_text(from, to, src.size());
    if (result != CONVERTED)
        return std::nullopt;
    out.resize(out.size() - at.out_left);
    return out;
}

bool pull_ascii_hmem(std::string &out, std::string_view dos_text) {
    return convert_text(CHARSET_DOS, CHARSET_UNIX, out, dos_text);
}
bool pull_utf8_hmem(std::string &out, std::string_view utf8_text) {
    return convert_text(CHARSET_UTF8, CHARSET_UNIX, out, utf8_text);
}
bool pull_ucs2_hmem(std::string &out, std::u16string_view text) {
    return convert_text(CHARSET_UTF16LE, CHARSET_UNIX, out, text);
}
bool push_ascii_hmem(std::string &dos_out, std::string_view text) {
    return convert_text(CHARSET_UNIX, CHARSET_DOS, dos_out, text);
}
bool push_utf8_hmem(std::string &utf8_out, std::string_view text) {
    return convert_text(CHARSET_UNIX, CHARSET_UTF8, utf8_out, text);
}
bool push_ucs2_hmem(std::u16string &out, std::string_view text) {
    return convert_text(CHARSET_UNIX, CHARSET_UTF16LE, out, text);
}

char32_t next_codepoint(std::string_view text, size_t &size) {
    if (text.empty()) {
        size = 0;
        return 0;
    }
    if (uint8_t(text[0]) < 0x80) {
        size = 1;
        return char32_t(text[0]);
    }
    return decode(CHARSET_UNIX, text.data(), text.size(), size);
}

size_t push_codepoint(char *dest, char32_t codepoint) {
    if (codepoint < 0x80) {
        *dest = char(codepoint);
        return 1;
    }
    if (codepoint > 0x10FFFF)
        return size_t(-1);
    char16_t units[2] = {char16_t(codepoint), 0};
    if (codepoint >= 0x10000) {
        const char32_t rest = codepoint - 0x10000;
        units[0] = char16_t(0xD800 | rest >> 10);
        units[1] = char16_t(0xDC00 | (rest & 0x3FF));
    }
    conversion at{reinterpret_cast<const char *>(units), units[1] ? 4u : 2u, dest, 5};
    smb_iconv(handle(CHARSET_UTF16LE, CHARSET_UNIX), at);
    return at.in_left ? size_t(-1) : 5 - at.out_left;
}

std::string strupper_hmem(std::string_view text) {
    return change_case(text, toupper_ascii_fast, strupper_w);
}
std::string strlower_hmem(std::string_view text) {
    return change_case(text, tolower_ascii, strlower_w);
}

size_t unix_strupper(const char *src, size_t srclen, char *dest, size_t destlen) {
    return change_case_into({src, srclen}, strupper_w, dest, destlen);
}

size_t unix_strlower(const char *src, size_t srclen, char *dest, size_t destlen) {
    return change_case_into({src, srclen}, strlower_w, dest, destlen);
}
