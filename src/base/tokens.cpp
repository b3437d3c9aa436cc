#include "base/tokens.h"

#include <algorithm>

bool next_token_no_ltrim_hmem(std::string_view &text, std::string &token,
                              std::string_view separators) {
    token.clear();
    if (text.empty())
        return false;
    bool quoted = false;
    size_t i = 0;
    for (; i < text.size() && (quoted || separators.find(text[i]) == separators.npos); i++)
        if (text[i] == '"')
            quoted = !quoted;
        else
            token += text[i];
    text.remove_prefix(std::min(i + 1, text.size()));
    return true;
}

bool next_token_hmem(std::string_view &text, std::string &token, std::string_view separators) {
    text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
    return next_token_no_ltrim_hmem(text, token, separators);
}
