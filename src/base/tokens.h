#pragma once
// Words of configuration texts, and small tests and changes of texts byte by byte.
#include <string>
#include <string_view>

// Takes the next token off the text; false when there is none left. Double quotes protect
// separators and are dropped. The text moves past the one separator that ended the token.
bool next_token_hmem(std::string_view &text, std::string &token,
                     std::string_view separators = " \t\n\r");
// The same without skipping leading separators, so that there are empty tokens.
bool next_token_no_ltrim_hmem(std::string_view &text, std::string &token,
                              std::string_view separators = " \t\n\r");

// yes, true, on, 1 and no, false, off, 0, whatever their case. Other words leave the value alone
// and give false.
bool set_boolean(std::string_view text, bool &value);

// Removes every leading front and every trailing back; true when anything was removed.
bool trim_string(std::string &text, std::string_view front, std::string_view back);
int count_chars(std::string_view text, char c);
int strcmp_safe(const char *a, const char *b); // null sorts first
