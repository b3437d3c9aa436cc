#include "base/tokens.h"
#include "base/util_str.h"
#include <algorithm>
#include <cstring>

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

bool set_boolean(std::string_view text, bool &value) {
    static constexpr struct {
        std::string_view word;
        bool value;
    } words[] = {{"yes", true}, {"true", true},   {"on", true},   {"1", true},
                 {"no", false}, {"false", false}, {"off", false}, {"0", false}};
    for (const auto &row : words)
        if (strwicmp(row.word, text) == 0) {
            value = row.value;
            return true;
        }
    return false;
}

bool trim_string(std::string &text, std::string_view front, std::string_view back) {
    size_t before = text.size(), start = 0;
    while (!front.empty() && std::string_view(text).substr(start).starts_with(front))
        start += front.size();
    text.erase(0, start);
    while (!back.empty() && text.ends_with(back))
        text.resize(text.size() - back.size());
    return text.size() != before;
}

int count_chars(std::string_view text, char c) {
    return int(std::count(text.begin(), text.end(), c));
}

int strcmp_safe(const char *a, const char *b) {
    if (a == b)
        return 0;
    return !a ? -1 : !b ? 1 : strcmp(a, b);
}
