#include "text/string_sub.h"

#include "base/debug.h"
#include "text/util_str.h"

namespace {

struct options {
    bool remove_unsafe = true, once = false, allow_trailing_dollar = false;
    size_t limit = std::string::npos; // bytes with the terminator
    const char *caller = "string_sub";
};

std::string safe_insert(std::string_view insert, const options &with) {
    std::string safe(insert);
    if (!with.remove_unsafe)
        return safe;
    for (size_t i = 0; (i = safe.find_first_of("`\"';$%\r\n", i)) != safe.npos; i++) {
        bool machine_account = safe[i] == '$' && i + 1 == safe.size();
        if (!machine_account || !with.allow_trailing_dollar)
            safe[i] = '_';
    }
    return safe;
}

void replace(std::string &s, std::string_view pattern, std::string_view insert,
             const options &with) {
    if (pattern.empty())
        return;
    std::string safe = safe_insert(insert, with);
    for (size_t at = 0; (at = strstr_m(s, pattern, at)) != std::string::npos; at += safe.size()) {
        size_t length = s.size() - pattern.size() + safe.size();
        if (length >= with.limit) {
            DEBUG(0, "ERROR: string overflow by %d in %s(%.50s, %d)\n",
                  int(length - with.limit + 1), with.caller, std::string(pattern).c_str(),
                  int(with.limit));
            return;
        }
        s.replace(at, pattern.size(), safe);
        if (with.once)
            return;
    }
}

size_t limit(const std::string &s, size_t len) { return len ? len : s.size() + 1; }

} // namespace

void string_sub2(std::string &s, std::string_view pattern, std::string_view insert, size_t len,
                 bool remove_unsafe, bool replace_once, bool allow_trailing_dollar) {
    replace(s, pattern, insert,
            {.remove_unsafe = remove_unsafe,
             .once = replace_once,
             .allow_trailing_dollar = allow_trailing_dollar,
             .limit = limit(s, len)});
}

void string_sub(std::string &s, std::string_view pattern, std::string_view insert, size_t len) {
    string_sub2(s, pattern, insert, len, true, false, false);
}

void string_sub_once(std::string &s, std::string_view pattern, std::string_view insert,
                     size_t len) {
    string_sub2(s, pattern, insert, len, true, true, false);
}

void fstring_sub(std::string &s, std::string_view pattern, std::string_view insert) {
    string_sub(s, pattern, insert, 256);
}

void all_string_sub(std::string &s, std::string_view pattern, std::string_view insert, size_t len) {
    replace(s, pattern, insert,
            {.remove_unsafe = false, .limit = limit(s, len), .caller = "all_string_sub"});
}

std::string hmem_string_sub2(std::string_view s, std::string_view pattern, std::string_view insert,
                             bool remove_unsafe, bool replace_once, bool allow_trailing_dollar) {
    std::string text(s);
    replace(text, pattern, insert,
            {.remove_unsafe = remove_unsafe,
             .once = replace_once,
             .allow_trailing_dollar = allow_trailing_dollar});
    return text;
}

std::string hmem_string_sub(std::string_view s, std::string_view pattern, std::string_view insert) {
    return hmem_string_sub2(s, pattern, insert, true, false, false);
}

std::string hmem_all_string_sub(std::string_view s, std::string_view pattern,
                                std::string_view insert) {
    return hmem_string_sub2(s, pattern, insert, false, false, false);
}

std::string realloc_string_sub2(std::string_view s, std::string_view pattern,
                                std::string_view insert, bool remove_unsafe,
                                bool allow_trailing_dollar) {
    return hmem_string_sub2(s, pattern, insert, remove_unsafe, false, allow_trailing_dollar);
}

std::string realloc_string_sub(std::string_view s, std::string_view pattern,
                               std::string_view insert) {
    return hmem_string_sub(s, pattern, insert);
}
