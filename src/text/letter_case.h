#pragma once
// UTF-16 texts and the case tables on which all work without regard to case stands. Units are
// looked up one by one: the halves of a surrogate pair never change.
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// The tables come from "upcase.dat" and "lowcase.dat" in the data directory of the installation or,
// for a program that was not installed, of its build, or in the one given; without them only ASCII
// letters have two cases. Any first use loads them.
void load_case_tables(const std::string &directory = {});
void gfree_case_tables();
char16_t toupper_w(char16_t u);
char16_t tolower_w(char16_t u);
bool islower_w(char16_t u);
bool isupper_w(char16_t u);

// The units that survive the way through the DOS charset and back.
void init_valid_table();
bool isvalid83_w(char16_t u);

char toupper_ascii(char c);
char tolower_ascii(char c);
bool isupper_ascii(char c);
bool islower_ascii(char c);

// ASCII letters only, without a table.
constexpr char toupper_ascii_fast(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }

// Texts end at their first zero unit or with the view. Comparisons give the difference of the units
// at the first mismatch, those without regard to case that of the lower-case forms.
size_t strlen_w(std::u16string_view s);
size_t strnlen_w(std::u16string_view s, size_t n);
int strcmp_w(std::u16string_view s, std::u16string_view t);
int strncmp_w(std::u16string_view s, std::u16string_view t, size_t n);
int strcmp_wa(std::u16string_view s, std::string_view a);
int strncmp_wa(std::u16string_view s, std::string_view a, size_t n);
int strcasecmp_w(std::u16string_view s, std::u16string_view t);
int strncasecmp_w(std::u16string_view s, std::u16string_view t, size_t n);
bool strequal_w(std::u16string_view s, std::u16string_view t);
bool strnequal_w(std::u16string_view s, std::u16string_view t, size_t n);

// Positions, or npos.
size_t strchr_w(std::u16string_view s, char16_t c); // 0 gives the terminator
size_t strchr_wa(std::u16string_view s, char c);
size_t strrchr_w(std::u16string_view s, char16_t c);
size_t strnrchr_w(std::u16string_view s, char16_t c, unsigned n); // the n-th from the end
size_t strstr_w(std::u16string_view s, std::u16string_view find);
size_t strstr_wa(std::u16string_view s, std::string_view find);
size_t strpbrk_wa(std::u16string_view s, std::string_view set);

// In place; true when anything changed.
bool strupper_w(std::u16string &s);
bool strlower_w(std::u16string &s);
bool strnorm_w(std::u16string &s, int case_default);
void string_replace_w(std::u16string &s, char16_t old_unit, char16_t new_unit);
bool trim_string_w(std::u16string &s, std::u16string_view front, std::u16string_view back);

// Into fields of fixed size. strncpy_w fills the rest of the n units with zeros and writes no
// terminator behind them.
char16_t *strncpy_w(char16_t *dest, std::u16string_view src, size_t n);
std::u16string &strcat_w(std::u16string &dest, std::u16string_view src);
std::u16string &strncat_w(std::u16string &dest, std::u16string_view src, size_t n);
std::u16string strdup_w(std::u16string_view s);
std::u16string strndup_w(std::u16string_view s, size_t n); // n 0: the whole text

// The place after the first terminator within len bytes, or the end of these bytes.
const void *skip_unibuf(const void *src, size_t len);

// Unaligned UTF-16LE into a field of len bytes: the bytes written.
size_t rpcstr_push(void *dest, std::string_view src, size_t len, int flags);
size_t rpcstr_push_hmem(std::u16string &out, std::string_view src); // bytes, or size_t(-1)
size_t dos_PutUniCode(void *dest, std::string_view src, size_t len, bool terminate);
