#pragma once
// Replacement of a pattern in a text. Inserted text is not searched again.
//
// Unsafe characters of the insert are ` " ' ; $ % and line ends: they become '_'. This alone does
// not make a value fit for a shell command, since | & < > and blanks pass: quote it, or use
// escape_shell_string on the whole command.
#include <string>
#include <string_view>

struct sub_options {
    bool remove_unsafe = true;
    bool replace_once = false;
    bool allow_trailing_dollar = false; // keeps a last '$', so that machine accounts survive
};

// In place, limited to len bytes with the terminator (0: the text's present size). A replacement
// that would not fit is logged, and the rest stays as it is.
void string_sub2(std::string &s, std::string_view pattern, std::string_view insert, size_t len,
                 const sub_options &how);
void string_sub(std::string &s, std::string_view pattern, std::string_view insert, size_t len);
void string_sub_once(std::string &s, std::string_view pattern, std::string_view insert, size_t len);
void fstring_sub(std::string &s, std::string_view pattern, std::string_view insert); // 256 bytes
void all_string_sub(std::string &s, std::string_view pattern, std::string_view insert, size_t len);

// Without a limit. An empty pattern changes nothing. The plain forms replace unsafe characters, the
// "all" form keeps them.
std::string hmem_string_sub2(std::string_view s, std::string_view pattern, std::string_view insert,
                             const sub_options &how);
std::string hmem_string_sub(std::string_view s, std::string_view pattern, std::string_view insert);
std::string hmem_all_string_sub(std::string_view s, std::string_view pattern,
                                std::string_view insert);
std::string realloc_string_sub2(std::string_view s, std::string_view pattern,
                                std::string_view insert, const sub_options &how);
std::string realloc_string_sub(std::string_view s, std::string_view pattern,
                               std::string_view insert);
