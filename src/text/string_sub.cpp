#include "text/string_sub.h"

#include "base/debug.h"
#include "text/util_str.h"

namespace {

std::string safe_insert(std::string_view insert, const sub_options &how) {
    std::string safe(insert);
    if (!how.remove_unsafe)
        return safe;
    for (size_t i = 0; (i = safe.find_first_of("`\"';$%\r\n", i)) != safe.npos; i++) {
        bool machine_account = safe[i] == '$' && i + 1 == safe.size();
        if (!machine_account || !how.allow_trailing_dollar)
            safe[i] = '_';
    }
    return safe;
}

// The limit counts the terminator.
void replace(std::string &s, std::string_view pattern, std::string_view insert,
             const sub_options &how, size_t limit = std::string::npos,
             const char *caller = "string_sub") {
    if (pattern.empty())
        return;
    std::string safe = safe_insert(insert, how);
    for (size_t at = 0; (at = strstr_m(s, pattern, at)) != std::string::npos; at += safe.size()) {
        size_t length = s.size() - pattern.size() + safe.size();
        if (length >= limit) {
            DEBUG(0, "ERROR: string overflow by %d in %s(%.50s, %d)\n", int(length - limit + 1),
                  caller, std::string(pattern).c_str(), int(limit));
            return;
        }
        s.replace(at, pattern.size(), safe);
        if (how.replace_once)
            return;
    }
}

size_t limit(const std::string &s, size_t len) { return len ? len : s.size() + 1; }

} // namespace

void string_sub2(std::string &s, std::string_view pattern, std::string_view insert, size_t len,
                 const sub_options &how) {
    replace(s, pattern, insert, how, limit(s, len));
}

void string_sub(std::string &s, std::string_view pattern, std::string_view insert, size_t len) {
    string_sub2(s, pattern, insert, len, {});
}

void string_sub_once(std::string &s, std::string_view pattern, std::string_view insert,
                     size_t len) {
    string_sub2(s, pattern, insert, len, {.replace_once = true});
}

void fstring_sub(std::string &s, std::string_view pattern, std::string_view insert) {
    string_sub(s, pattern, insert, 256);
}

void all_string_sub(std::string &s, std::string_view pattern, std::string_view insert, size_t len) {
    replace(s, pattern, insert, {.remove_unsafe = false}, limit(s, len), "all_string_sub");
}

std::string hmem_string_sub2(std::string_view s, std::string_view pattern, std::string_view insert,
                             const sub_options &how) {
    std::string text(s);
    replace(text, pattern, insert, how);
    return text;
}

std::string hmem_string_sub(std::string_view s, std::string_view pattern, std::string_view insert) {
    return hmem_string_sub2(s, pattern, insert, {});
}

std::string hmem_all_string_sub(std::string_view s, std::string_view pattern,
                                std::string_view insert) {
    return hmem_string_sub2(s, pattern, insert, {.remove_unsafe = false});
}

std::string realloc_string_sub2(std::string_view s, std::string_view pattern,
                                std::string_view insert, const sub_options &how) {
    return hmem_string_sub2(s, pattern, insert, how);
}

std::string realloc_string_sub(std::string_view s, std::string_view pattern,
                               std::string_view insert) {
    return hmem_string_sub(s, pattern, insert);
}
