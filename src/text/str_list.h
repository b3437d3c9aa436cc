#pragma once
// Lists of texts. The list is a plain vector, so that a _const form is the same function.
#include <string>
#include <string_view>
#include <vector>

using str_list = std::vector<std::string>;

inline constexpr std::string_view LIST_SEP = " \t,;\n\r";

// The words of a text. Empty words never arise.
str_list str_list_make(std::string_view text, std::string_view separators = LIST_SEP);
// A word that begins with a double quote runs to the next one; quotes elsewhere are ordinary.
str_list str_list_make_shell(std::string_view text, std::string_view separators = " \t\n\r");
// How list parameters are read: quotes anywhere protect separators and are dropped.
str_list str_list_make_v3(std::string_view text, std::string_view separators = LIST_SEP);

inline str_list str_list_make_empty() { return {}; }
inline str_list str_list_make_single(std::string_view text) { return {std::string(text)}; }
inline size_t str_list_length(const str_list &list) { return list.size(); }
inline bool str_list_equal(const str_list &a, const str_list &b) { return a == b; }
inline str_list str_list_copy(const str_list &list) { return list; }

inline constexpr auto &str_list_copy_const = str_list_copy;

void str_list_add(str_list &list, std::string_view text);
inline constexpr auto &str_list_add_const = str_list_add;
inline bool add_string_to_array(std::string_view text, str_list &list) {
    return str_list_add(list, text), true;
}
void str_list_append(str_list &list, const str_list &other);
inline constexpr auto &str_list_append_const = str_list_append;
void str_list_remove(str_list &list, std::string_view text); // the first one only
bool str_list_check(const str_list &list, std::string_view text);
bool str_list_check_ci(const str_list &list, std::string_view text); // ASCII case ignored
void str_list_unique(str_list &list);                                // sorts too
// The second puts texts with a blank, and empty ones, into double quotes.
std::string str_list_join(const str_list &list, char separator);
std::string str_list_join_shell(const str_list &list, char separator);
void str_list_show(const str_list &list);

// As string_sub (text/string_sub.h), in every text.
bool str_list_substitute(str_list &list, std::string_view pattern, std::string_view insert);
