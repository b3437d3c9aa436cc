#include "text/ms_fnmatch.h"

#include "text/charcnv.h"
#include "text/letter_case.h"
#include "text/util_str.h"

#include <vector>

namespace {

constexpr size_t npos = std::u16string_view::npos;

std::u16string translated(std::u16string pattern) {
    for (size_t i = 0; i < pattern.size(); i++) {
        char16_t next = i + 1 < pattern.size() ? pattern[i + 1] : u'\0';
        if (pattern[i] == '?')
            pattern[i] = '>';
        else if (pattern[i] == '.' && (next == '?' || next == '*' || !next))
            pattern[i] = '"';
        else if (pattern[i] == '*' && next == '.')
            pattern[i] = '<';
    }
    return pattern;
}

// Goes through the pattern from its end and knows for every place in the name whether the rest of
// the pattern matches from there on. Many wildcards thus cost no more than few.
bool matches(std::u16string_view pattern, std::u16string_view name, bool case_sensitive) {
    const size_t end = name.size(), last_dot = name.rfind(u'.');
    auto same = [&](char16_t a, char16_t b) {
        return a == b || (!case_sensitive && toupper_w(a) == toupper_w(b));
    };
    std::vector<char> rest(end + 1), here(end + 1); // behind c, and from c on
    rest[end] = true;
    for (size_t p = pattern.size(); p-- > 0; rest.swap(here)) {
        const char16_t c = pattern[p];
        // Wildcards but '?' may stand for nothing behind the name.
        here[end] = rest[end] && std::u16string_view(u"*<>\"").find(c) != npos;
        for (size_t n = end; n-- > 0;) {
            const bool dot = name[n] == '.';
            if (c == '*')
                here[n] = rest[n] || here[n + 1];
            else if (c == '<')
                here[n] = rest[n] || (n == last_dot ? rest[n + 1] : here[n + 1]);
            else if (c == '>')
                here[n] = dot ? rest[n] || (n + 1 == end && rest[end]) : rest[n + 1];
            else if (c == '?')
                here[n] = rest[n + 1];
            else
                here[n] = rest[n + 1] && (c == '"' ? dot : same(c, name[n]));
        }
    }
    return rest[0];
}

} // namespace

int ms_fnmatch(std::string_view pattern, std::string_view name, bool translate,
               bool case_sensitive) {
    if (name == "..")
        name = ".";
    if (pattern.find_first_of("<>*?\"") == pattern.npos)
        return case_sensitive ? pattern.compare(name) : StrCaseCmp(pattern, name);
    std::u16string wide_pattern, wide_name;
    push_ucs2_hmem(wide_pattern, pattern);
    push_ucs2_hmem(wide_name, name);
    if (translate)
        wide_pattern = translated(wide_pattern);
    return matches(wide_pattern, wide_name, case_sensitive) ? 0 : -1;
}

int gen_fnmatch(std::string_view pattern, std::string_view name) {
    return ms_fnmatch(pattern, name, true, false);
}
