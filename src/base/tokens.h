#pragma once
// Words of configuration texts.
#include <string>
#include <string_view>

// Takes the next token off the text; false when there is none left. Double quotes protect
// separators and are dropped. The text moves past the one separator that ended the token.
bool next_token_hmem(std::string_view &text, std::string &token,
                     std::string_view separators = " \t\n\r");
// The same without skipping leading separators, so that there are empty tokens.
bool next_token_no_ltrim_hmem(std::string_view &text, std::string &token,
                              std::string_view separators = " \t\n\r");
