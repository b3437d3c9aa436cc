#include "text/str_list.h"

#include "base/debug.h"
#include "base/tokens.h"
#include "text/string_sub.h"

#include <algorithm>
#include <strings.h>

namespace {

str_list split(std::string_view text, std::string_view separators, bool quotes) {
    str_list words;
    for (size_t start; (start = text.find_first_not_of(separators)) != text.npos;) {
        text.remove_prefix(start);
        bool quoted = quotes && text[0] == '"';
        if (quoted)
            text.remove_prefix(1);
        size_t end =
            std::min(quoted ? text.find('"') : text.find_first_of(separators), text.size());
        words.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + quoted, text.size()));
    }
    return words;
}

std::string join(const str_list &list, char separator, bool quotes) {
    std::string text;
    for (const std::string &word : list) {
        if (&word != &list.front())
            text += separator;
        bool quoted = quotes && (word.empty() || word.find(' ') != word.npos);
        text += quoted ? '"' + word + '"' : word;
    }
    return text;
}

} // namespace

str_list str_list_make(std::string_view text, std::string_view separators) {
    return split(text, separators, false);
}

str_list str_list_make_shell(std::string_view text, std::string_view separators) {
    return split(text, separators, true);
}

str_list str_list_make_v3(std::string_view text, std::string_view separators) {
    str_list words;
    for (std::string word; next_token_hmem(text, word, separators);)
        words.push_back(word);
    return words;
}

void str_list_add(str_list &list, std::string_view text) { list.emplace_back(text); }

void str_list_append(str_list &list, const str_list &other) {
    str_list copy = other; // it may be the list itself
    list.insert(list.end(), copy.begin(), copy.end());
}

void str_list_remove(str_list &list, std::string_view text) {
    auto found = std::find(list.begin(), list.end(), text);
    if (found != list.end())
        list.erase(found);
}

bool str_list_check(const str_list &list, std::string_view text) {
    return std::find(list.begin(), list.end(), text) != list.end();
}

bool str_list_check_ci(const str_list &list, std::string_view text) {
    return std::any_of(list.begin(), list.end(), [&](const std::string &word) {
        return word.size() == text.size() &&
               strncasecmp(word.data(), text.data(), text.size()) == 0;
    });
}

void str_list_unique(str_list &list) {
    std::sort(list.begin(), list.end());
    list.erase(std::unique(list.begin(), list.end()), list.end());
}

std::string str_list_join(const str_list &list, char separator) {
    return join(list, separator, false);
}

std::string str_list_join_shell(const str_list &list, char separator) {
    return join(list, separator, true);
}

void str_list_show(const str_list &list) {
    DEBUG(0, "{ ");
    for (const std::string &word : list)
        DEBUG_MORE(0, "\"%s\", ", word.c_str());
    DEBUG_MORE(0, "}\n");
}

bool str_list_substitute(str_list &list, std::string_view pattern, std::string_view insert) {
    for (std::string &word : list)
        word = hmem_string_sub(word, pattern, insert);
    return true;
}
