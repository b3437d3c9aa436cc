#pragma once
// Everyday operations on texts in the unix charset, which may be multibyte.
//
// Searches give a position, or std::string::npos, and never find a byte inside a longer character.
#include "base/format.h"

#include <cstddef>
#include <source_location>
#include <string>
#include <string_view>

// Comparisons without regard to case.
int StrCaseCmp(std::string_view s, std::string_view t);
int StrnCaseCmp(std::string_view s, std::string_view t, size_t n); // at most n characters
bool strequal(std::string_view s, std::string_view t);
bool strnequal(std::string_view s, std::string_view t, size_t n);
int strwicmp(std::string_view s, std::string_view t); // ignores white space too
struct str_case_less {                                // for maps whose keys ignore case
    using is_transparent = void;
    bool operator()(std::string_view s, std::string_view t) const { return StrCaseCmp(s, t) < 0; }
};
inline bool strcsequal(std::string_view s, std::string_view t) { return s == t; }
int strcmp_safe(const char *a, const char *b); // null sorts first
// Is s one of the words of the list (separated by blanks, commas, semicolons and line ends)?
bool in_list(std::string_view s, std::string_view list, bool case_sensitive);

// yes, true, on, 1 and no, false, off, 0, whatever their case. Other words leave the value alone
// and give false.
bool set_boolean(std::string_view text, bool &value);

// Case, in place. The text may grow.
void strupper_m(std::string &s);
void strlower_m(std::string &s);
enum { CASE_LOWER, CASE_UPPER };
void strnorm(std::string &s, int case_default);
bool strhaslower(std::string_view s);
bool strhasupper(std::string_view s);
bool strisnormal(std::string_view s, int case_default);
// A name in capitals. Where "_" would take the place of a letter and might make another name of it,
// it stays as it is.
std::string upper_name(std::string_view name);
std::string hmem_asprintf_strupper_m(const char *format, ...) __attribute__((format(printf, 1, 2)));
std::string hmem_asprintf_strlower_m(const char *format, ...) __attribute__((format(printf, 1, 2)));
int asprintf_strupper_m(std::string &out, const char *format, ...)
    __attribute__((format(printf, 2, 3)));

// Searches.
size_t strchr_m(std::string_view s, char c);
size_t strrchr_m(std::string_view s, char c);
size_t strnrchr_m(std::string_view s, char c, unsigned n); // the n-th from the end
size_t strstr_m(std::string_view s, std::string_view find, size_t from = 0);

// Removes every leading front and every trailing back (0 or "": none); true when anything was
// removed. trim_string looks at bytes only.
bool trim_char(std::string &s, char front, char back);
bool trim_string(std::string &text, std::string_view front, std::string_view back);
int count_chars(std::string_view text, char c);
void string_replace(std::string &s, char old_char, char new_char);
bool validate_domtool_name(std::string_view name, std::string_view invalid_chars, size_t max_len);

// Lengths in UTF-16 units, without and with a terminator, and in bytes of the DOS charset.
size_t strlen_m(std::string_view s);
size_t strlen_m_term(std::string_view s);
size_t strlen_m_term_null(std::string_view s); // 0 for the empty text
size_t str_charnum(std::string_view s);
size_t str_ascii_charnum(std::string_view s);

// Copies into buffers of fixed size. maxlength is the buffer's size without the terminator, except
// in alpha_strcpy_fn, where it is the whole size. Too long a text is cut and the overflow logged.
char *safe_strcpy_fn(char *dest, const char *src, size_t maxlength,
                     std::source_location caller = std::source_location::current());
char *safe_strcat_fn(char *dest, const char *src, size_t maxlength,
                     std::source_location caller = std::source_location::current());
char *StrnCpy_fn(char *dest, const char *src, size_t n,
                 std::source_location caller = std::source_location::current());
// Every byte that is no ASCII letter, digit or one of other_safe_chars becomes '_'.
char *alpha_strcpy_fn(char *dest, const char *src, const char *other_safe_chars, size_t maxlength,
                      std::source_location caller = std::source_location::current());
int fstr_sprintf(char (&dest)[256], const char *format, ...) __attribute__((format(printf, 2, 3)));

void string_append(std::string &left, std::string_view right);
bool string_set(std::string &dest, const char *src); // a null source gives the empty text
void string_free(std::string &s);
void string_truncate(std::string &s, size_t length);

// The place after the terminator; skip_string gives null when none lies inside the buffer.
const char *push_skip_string(const char *s);
const char *skip_string(const char *base, size_t length, const char *s);
