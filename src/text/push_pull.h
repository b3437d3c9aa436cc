#pragma once
// Texts on their way into packets (push) and out of them (pull), as UTF-16LE or in the DOS charset.
//
// base is the start of the packet, from which even alignment of UTF-16 counts (null: none); flags2
// is the word of its header that says whether its texts are UTF-16. Bad characters become '_'.
#include "base/data_blob.h"

#include <string>
#include <string_view>

enum : int {
    STRFLAG_TERMINATE = 0x01,
    STRFLAG_UPPER = 0x02,
    STRFLAG_ASCII = 0x04,   // the DOS charset whatever flags2 says, never aligned
    STRFLAG_UNICODE = 0x08, // UTF-16LE whatever flags2 says
    STRFLAG_NOALIGN = 0x10,
    STRFLAG_TERMINATE_ASCII = 0x80, // terminate in the DOS charset only
};
inline constexpr uint16_t FLAGS2_UNICODE_STRINGS = 0x8000;

// The pad bytes needed before a text at this place: 0 or 1.
size_t ucs2_align(const void *base, const void *place, int flags);
size_t align_string(const void *packet, const void *place, int flags);

// Pushes give the bytes written, pad and terminator included. A text that does not fit is cut.
size_t push_ascii(void *dest, std::string_view src, size_t dest_len, int flags);
size_t push_ucs2(const void *base, void *dest, std::string_view src, size_t dest_len, int flags);
size_t push_string(void *dest, std::string_view src, size_t dest_len, int flags);
inline size_t push_string_check_fn(void *dest, std::string_view src, size_t dest_len, int flags) {
    return push_string(dest, src, dest_len, flags);
}
size_t push_string_base(const void *base, uint16_t flags2, void *dest, std::string_view src,
                        size_t dest_len, int flags);
// These end the text with a terminator even where it is cut.
size_t push_ascii_fstring(char (&dest)[256], std::string_view src);
size_t push_utf8_fstring(char (&dest)[256], std::string_view src);
size_t push_ascii_nstring(char (&dest)[16], std::string_view src); // without the terminator

// Pulls read no further than the span and give the bytes consumed: up to and with the terminator
// under STRFLAG_TERMINATE, else all of them. A skipped pad is not counted. The destination always
// ends with a terminator.
size_t pull_ascii(char *dest, std::span<const uint8_t> src, size_t dest_len, int flags);
size_t pull_ucs2(const void *base, char *dest, std::span<const uint8_t> src, size_t dest_len,
                 int flags);
size_t pull_string_fn(const void *base, uint16_t flags2, char *dest, std::span<const uint8_t> src,
                      size_t dest_len, int flags);
size_t pull_ascii_fstring(char (&dest)[256], std::string_view src);
size_t pull_ucs2_fstring(char (&dest)[256], std::u16string_view src);
size_t pull_ascii_nstring(char *dest, size_t dest_len, std::span<const uint8_t> src); // 15 bytes

// The same into a text of any length. A terminated text of 1 MiB or more is refused: 0 and no text.
size_t pull_string_hmem_fn(const void *base, uint16_t flags2, std::string &out,
                           std::span<const uint8_t> src, int flags);
size_t pull_ucs2_base_hmem(const void *base, std::string &out, std::span<const uint8_t> src,
                           int flags);
