#include "text/ms_fnmatch.h"

#include <gtest/gtest.h>

namespace {

TEST(MsFnmatch, Patterns) {
    enum { PLAIN, TRANSLATED, CASE };
    const struct {
        const char *pattern, *name;
        int mode;
        bool matches;
    } cases[] = {
        {"*.*", "README", TRANSLATED, true},
        {"*.*", "a.b.c", TRANSLATED, true},
        {"*.*", "README", PLAIN, false},
        {"*.txt", "A.TXT", TRANSLATED, true},
        {"a?", "a", TRANSLATED, true},
        {"a?", "ab", TRANSLATED, true},
        {"a?", "abc", TRANSLATED, false},
        {"a?", "a", PLAIN, false},
        {"??.txt", "a.txt", TRANSLATED, true},
        {"Foo", "FOO", PLAIN, true},
        {"Foo", "FOO", CASE, false},
        {"F*", "foo", CASE, false},
        {".", "..", PLAIN, true},
        {"*", "..", PLAIN, true},
        {"*c", "abcabc", PLAIN, true},
        {"a*b*c", "aXbXbd", PLAIN, false},
        {"<.b", "a.a.b", PLAIN, true},
        {"<b", "a.xb", PLAIN, false},
        {"\"", "", PLAIN, true},
        {"", "", PLAIN, true},
    };
    for (const auto &row : cases) {
        bool matches =
            ms_fnmatch(row.pattern, row.name, row.mode == TRANSLATED, row.mode == CASE) == 0;
        EXPECT_EQ(matches, row.matches) << row.pattern << " " << row.name;
    }
}

TEST(MsFnmatch, ManyWildcardsStayCheap) {
    std::string pattern, name(2000, 'a');
    for (int i = 0; i < 40; i++)
        pattern += "*a";
    EXPECT_NE(gen_fnmatch(pattern + "b", name), 0);
    EXPECT_NE(ms_fnmatch(std::string(200000, '*') + "b", "a", false, false), 0); // nor deep
    EXPECT_NE(ms_fnmatch("<a<a<a<a<a<a<a<a<a<a<ab", name + "." + name, false, false), 0);
}

} // namespace
