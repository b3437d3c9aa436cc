#pragma once
// Conversion between the character sets of the suite. Its own text is in the unix charset.
//
// A character that the target lacks, or an undecodable byte, becomes one '_' when allow_bad is set;
// without it the conversion fails. Every converter is opened at its first use.
#include "base/data_blob.h"
#include "base/secret.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

enum charset_t {
    CHARSET_UTF16LE,
    CHARSET_UNIX,    // "unix charset"
    CHARSET_DISPLAY, // "display charset": what the terminal shows
    CHARSET_DOS,     // "dos charset": 8-bit text of old peers
    CHARSET_UTF8,
    CHARSET_UTF16BE,
    CHARSET_UNNAMED,
};

// Before the first call: "UTF-8", "LOCALE" (the codeset of the environment) and "CP850".
void set_charsets(std::string_view unix_name, std::string_view display, std::string_view dos);
std::string charset_name(charset_t charset);
void gfree_charcnv();
inline void lazy_initialize_conv() {} // nothing is left to do for these two
inline void init_iconv() {}
constexpr char lp_failed_convert_char() { return '_'; }

// Converts into a buffer of the caller and gives the bytes written, or size_t(-1). A text that does
// not fit is cut, which is no error. It ends after the first terminator; srclen -1 means "up to and
// with the terminator" and is for our own texts only.
size_t convert_string(charset_t from, charset_t to, const void *src, size_t srclen, void *dest,
                      size_t destlen, bool allow_bad);

// Converts all of src, terminators included where it has some. On failure errno is set and out
// empty.
bool convert_string_hmem(charset_t from, charset_t to, std::span<const uint8_t> src, DATA_BLOB &out,
                         bool allow_bad);

// The same for a password: leaves no copy behind. None when it fails.
std::optional<secret> convert_secret(charset_t from, charset_t to, std::span<const uint8_t> src,
                                     bool allow_bad);

// Whole texts without a terminator, bad characters allowed: pull gives our own charset, push takes
// it.
bool pull_ascii_hmem(std::string &out, std::string_view dos_text);
bool pull_utf8_hmem(std::string &out, std::string_view utf8_text);
bool pull_ucs2_hmem(std::string &out, std::u16string_view text);
bool push_ascii_hmem(std::string &dos_out, std::string_view text);
bool push_utf8_hmem(std::string &utf8_out, std::string_view text);
bool push_ucs2_hmem(std::u16string &out, std::string_view text);

// The first character of a text that is not empty, and its length in bytes.
inline constexpr char32_t INVALID_CODEPOINT = 0xFFFFFFFF; // undecodable: the length is 1
char32_t next_codepoint(std::string_view text, size_t &size);
// Writes one character in the unix charset, at most 5 bytes; size_t(-1) when the charset lacks it.
size_t push_codepoint(char *dest, char32_t codepoint);

std::string strupper_hmem(std::string_view text);
std::string strlower_hmem(std::string_view text);
// Into a buffer of the caller (which may be the source): the bytes written.
size_t unix_strupper(const char *src, size_t srclen, char *dest, size_t destlen);
size_t unix_strlower(const char *src, size_t srclen, char *dest, size_t destlen);

// While one lives, conversion errors are not logged: for trials whose failure is an answer.
class silent_conversions {
  public:
    silent_conversions();
    ~silent_conversions();
    silent_conversions(const silent_conversions &) = delete;
    silent_conversions &operator=(const silent_conversions &) = delete;

  private:
    bool before_;
};

// Rises whenever a charset changed, so that what was derived from it can be made anew.
unsigned charset_generation();

// More names for two of these functions.
inline std::string hmem_strdup_upper(std::string_view text) { return strupper_hmem(text); }
inline std::string hmem_strdup_lower(std::string_view text) { return strlower_hmem(text); }
