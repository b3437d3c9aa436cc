#include "text/push_pull.h"

#include "base/fault.h"
#include "text/charcnv.h"
#include "text/letter_case.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace {

constexpr size_t LONGEST_TERMINATED = 0x100000;

void check_length(size_t dest_len, const char *message) {
    if (dest_len == size_t(-1))
        smb_panic(message);
}

bool uses_ucs2(uint16_t flags2, int flags) {
    return !(flags & STRFLAG_ASCII) &&
           ((flags & STRFLAG_UNICODE) || (flags2 & FLAGS2_UNICODE_STRINGS));
}

void check_form(const void *base, int flags) {
    if (!base && !(flags & (STRFLAG_ASCII | STRFLAG_UNICODE)))
        smb_panic("No base ptr to get flg2 and neither ASCII nor UNICODE defined");
}

// The part of the source that holds the text: from behind the pad up to and with the terminator.
std::span<const uint8_t> text_of(charset_t charset, const void *base, std::span<const uint8_t> src,
                                 int flags) {
    size_t unit = 1;
    if (charset == CHARSET_UTF16LE) {
        unit = 2;
        src = src.subspan(std::min(ucs2_align(base, src.data(), flags), src.size()));
        src = src.first(src.size() & ~size_t(1));
    }
    if (flags & STRFLAG_TERMINATE)
        for (size_t i = 0; i < src.size(); i += unit)
            if (!src[i] && !src[i + unit - 1])
                return src.first(i + unit);
    return src;
}

size_t pull(charset_t charset, const void *base, char *dest, std::span<const uint8_t> src,
            size_t dest_len, int flags) {
    src = text_of(charset, base, src, flags);
    if (dest_len) {
        size_t written =
            convert_string(charset, CHARSET_UNIX, src.data(), src.size(), dest, dest_len - 1, true);
        dest[written == size_t(-1) ? 0 : written] = 0;
    }
    return src.size();
}

size_t pull(charset_t charset, const void *base, std::string &out, std::span<const uint8_t> src,
            int flags) {
    out.clear();
    src = text_of(charset, base, src, flags);
    if ((flags & STRFLAG_TERMINATE) && src.size() >= LONGEST_TERMINATED)
        return 0;
    DATA_BLOB text;
    convert_string_hmem(charset, CHARSET_UNIX, src, text, true);
    out.assign(text.begin(), std::find(text.begin(), text.end(), 0));
    return src.size();
}

} // namespace

size_t ucs2_align(const void *base, const void *place, int flags) {
    if (!base || (flags & (STRFLAG_NOALIGN | STRFLAG_ASCII)))
        return 0;
    return size_t(static_cast<const char *>(place) - static_cast<const char *>(base)) & 1;
}

size_t align_string(const void *packet, const void *place, int flags) {
    // the high byte of flags2, which lies behind the 4 bytes of the length
    auto high = static_cast<const uint8_t *>(packet)[15];
    return uses_ucs2(uint16_t(high << 8), flags) ? ucs2_align(packet, place, flags) : 0;
}

size_t push_ascii(void *dest, std::string_view src, size_t dest_len, int flags) {
    check_length(dest_len, "push_ascii - dest_len == -1");
    std::string text = flags & STRFLAG_UPPER ? strupper_hmem(src) : std::string(src);
    bool terminate = flags & (STRFLAG_TERMINATE | STRFLAG_TERMINATE_ASCII);
    return convert_string(CHARSET_UNIX, CHARSET_DOS, text.c_str(), text.size() + terminate, dest,
                          dest_len, true);
}

size_t push_ucs2(const void *base, void *dest, std::string_view src, size_t dest_len, int flags) {
    check_length(dest_len, "push_ucs2 - invalid dest_len of -1");
    auto out = static_cast<char *>(dest);
    size_t pad = dest_len ? ucs2_align(base, dest, flags) : 0;
    if (pad)
        *out++ = 0;
    size_t room = (dest_len - pad) & ~size_t(1);
    std::string text(src);
    size_t written = convert_string(CHARSET_UNIX, CHARSET_UTF16LE, text.c_str(),
                                    text.size() + !!(flags & STRFLAG_TERMINATE), out, room, true);
    if (written == size_t(-1))
        return pad;
    if (flags & STRFLAG_UPPER)
        for (size_t i = 0; i < written; i += 2) {
            char16_t unit;
            memcpy(&unit, out + i, 2);
            unit = toupper_w(unit);
            memcpy(out + i, &unit, 2);
        }
    return pad + written;
}

size_t push_string(void *dest, std::string_view src, size_t dest_len, int flags) {
    return push_string_base(nullptr, 0, dest, src, dest_len, flags);
}

size_t push_string_base(const void *base, uint16_t flags2, void *dest, std::string_view src,
                        size_t dest_len, int flags) {
    return uses_ucs2(flags2, flags) ? push_ucs2(base, dest, src, dest_len, flags)
                                    : push_ascii(dest, src, dest_len, flags);
}

// By way of UTF-16: a text that stays in its charset is copied, and would be cut within a letter.
static size_t push_fstring(charset_t charset, char (&dest)[256], std::string_view src) {
    std::u16string units;
    push_ucs2_hmem(units, src.substr(0, src.find('\0')));
    size_t written = convert_string(CHARSET_UTF16LE, charset, units.data(), units.size() * 2, dest,
                                    sizeof(dest) - 1, true);
    if (written == size_t(-1))
        written = 0;
    dest[written] = 0;
    return written + 1;
}

size_t push_ascii_fstring(char (&dest)[256], std::string_view src) {
    return push_fstring(CHARSET_DOS, dest, src);
}

size_t push_utf8_fstring(char (&dest)[256], std::string_view src) {
    return push_fstring(CHARSET_UTF8, dest, src);
}

size_t push_ascii_nstring(char (&dest)[16], std::string_view src) {
    silent_conversions silent;
    size_t length = 0;
    std::u16string units;
    push_ucs2_hmem(units, src);
    for (char16_t unit : units) {
        char bytes[10];
        size_t size = convert_string(CHARSET_UTF16LE, CHARSET_DOS, &unit, sizeof(unit), bytes,
                                     sizeof(bytes), false);
        if (size == size_t(-1) || length + size >= sizeof(dest)) {
            errno = E2BIG;
            break;
        }
        memcpy(dest + length, bytes, size);
        length += size;
    }
    dest[length] = 0;
    return length;
}

size_t pull_ascii(char *dest, std::span<const uint8_t> src, size_t dest_len, int flags) {
    check_length(dest_len, "pull_ascii - invalid dest_len of -1");
    return pull(CHARSET_DOS, nullptr, dest, src, dest_len, flags);
}

size_t pull_ucs2(const void *base, char *dest, std::span<const uint8_t> src, size_t dest_len,
                 int flags) {
    check_length(dest_len, "pull_ucs2 - invalid dest_len of -1");
    return pull(CHARSET_UTF16LE, base, dest, src, dest_len, flags);
}

size_t pull_string_fn(const void *base, uint16_t flags2, char *dest, std::span<const uint8_t> src,
                      size_t dest_len, int flags) {
    check_form(base, flags);
    return uses_ucs2(flags2, flags) ? pull_ucs2(base, dest, src, dest_len, flags)
                                    : pull_ascii(dest, src, dest_len, flags);
}

size_t pull_ascii_fstring(char (&dest)[256], std::string_view src) {
    return pull_ascii(dest, bytes_of(src), sizeof(dest), STRFLAG_TERMINATE);
}

size_t pull_ucs2_fstring(char (&dest)[256], std::u16string_view src) {
    return pull_ucs2(nullptr, dest, data_blob_const(src.data(), src.size() * 2), sizeof(dest),
                     STRFLAG_TERMINATE);
}

size_t pull_ascii_nstring(char *dest, size_t dest_len, std::span<const uint8_t> src) {
    return pull_ascii(dest, src.first(std::min<size_t>(src.size(), 15)), dest_len,
                      STRFLAG_TERMINATE);
}

size_t pull_string_hmem_fn(const void *base, uint16_t flags2, std::string &out,
                           std::span<const uint8_t> src, int flags) {
    check_form(base, flags);
    return uses_ucs2(flags2, flags) ? pull_ucs2_base_hmem(base, out, src, flags)
                                    : pull(CHARSET_DOS, nullptr, out, src, flags);
}

size_t pull_ucs2_base_hmem(const void *base, std::string &out, std::span<const uint8_t> src,
                           int flags) {
    return pull(CHARSET_UTF16LE, base, out, src, flags);
}
