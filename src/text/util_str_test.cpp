#include "text/charcnv.h"
#include "text/string_sub.h"
#include "text/util_str.h"

#include <gtest/gtest.h>

namespace {

constexpr size_t npos = std::string::npos;

TEST(UtilStr, Comparisons) {
    const struct {
        const char *s, *t;
        int order;
    } cases[] = {{"abc", "ABD", -1},
                 {"abc", "ABC", 0},
                 {"ab", "abc", -1},
                 {"b", "A", 1},
                 {"", "", 0},
                 {"caf\xC3\xA9 x", "CAF\xC3\xA9 X", 0},
                 {"caf\xC3\xA9", "cafe", 1},
                 {"M\xFCller\xC3\xA9", "m\xFCLLER\xC3\xA9", 0}, // undecodable, but the same
                 {"m\xF6ller", "m\xFCller", -1},
                 {"m\xFCller", "m_ller", 1}};
    for (const auto &row : cases) {
        int order = StrCaseCmp(row.s, row.t);
        EXPECT_EQ((order > 0) - (order < 0), row.order) << row.s << " " << row.t;
        EXPECT_EQ(strequal(row.s, row.t), row.order == 0);
    }
    EXPECT_EQ(StrnCaseCmp("abcx", "ABCy", 3), 0);
    EXPECT_NE(StrnCaseCmp("\xC3\xA9xx", "\xC3\xA9xy", 3), 0);
    EXPECT_EQ(StrnCaseCmp("\xC3\xA9xx", "\xC3\xA9xy", 2), 0);
    EXPECT_FALSE(strnequal("a", "a", 0));
    EXPECT_EQ(strwicmp(" Print ers", "printers "), 0);
    EXPECT_NE(strwicmp("printer", "printers"), 0);
    EXPECT_TRUE(in_list("Fred", "joe, FRED bob", false));
    EXPECT_FALSE(in_list("Fred", "joe, FRED bob", true));
}

// In a charset whose long characters may end in an ASCII byte (here 0x5C, the backslash), searches
// must not stop inside one.
TEST(UtilStr, SearchesKeepToCharacters) {
    EXPECT_EQ(strchr_m("\xC3\xA9\\x", '\\'), 2u);
    EXPECT_EQ(strstr_m("ab\xC3\xA9z", "\xC3\xA9z"), 2u);
    EXPECT_EQ(strstr_m("abc", "x"), npos);
    EXPECT_EQ(strnrchr_m("a.b.c", '.', 2), 1u);
    set_charsets("CP932", "LOCALE", "CP850");
    std::string text = "\x83\x5C\\a\x83\x5C"; // one character, a backslash, a letter, one character
    EXPECT_EQ(strchr_m(text, '\\'), 2u);
    EXPECT_EQ(strrchr_m(text, '\\'), 2u);
    EXPECT_FALSE(trim_char(text, 0, '\\'));
    EXPECT_EQ(hmem_all_string_sub(text, "\\", "/"), "\x83\x5C/a\x83\x5C");
    string_replace(text, '\\', '/');
    EXPECT_EQ(text, "\x83\x5C/a\x83\x5C");
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST(UtilStr, TrimsAndMeasures) {
    const struct {
        const char *text, *left;
        bool changed;
    } cases[] = {{"//a//", "a", true}, {"///", "", true}, {"a/b", "a/b", false}, {"", "", false}};
    for (const auto &row : cases) {
        std::string text = row.text, same = row.text;
        EXPECT_EQ(trim_char(text, '/', '/'), row.changed);
        EXPECT_EQ(trim_string(same, "/", "/"), row.changed);
        EXPECT_EQ(text, row.left);
        EXPECT_EQ(same, row.left);
    }
    EXPECT_EQ(strlen_m("a\xC3\xA9"), 2u);
    EXPECT_EQ(strlen_m("\xF0\x92\x8D\x85"), 2u);
    EXPECT_EQ(strlen_m_term_null(""), 0u);
    EXPECT_EQ(strlen_m_term_null("a"), 2u);
}

TEST(UtilStr, CopiesIntoFields) {
    char field[8] = "#######";
    EXPECT_STREQ(safe_strcpy_fn(field, "abcdef", 3), "abc");
    EXPECT_EQ(field[4], '#');
    EXPECT_STREQ(StrnCpy_fn(field, "abc", 2), "ab");
    EXPECT_EQ(safe_strcat_fn(field, "cde", 4), nullptr);
    EXPECT_STREQ(field, "abcd");
    EXPECT_STREQ(alpha_strcpy_fn(field, "a-b c\xC3\xA9", "-", sizeof(field)), "a-b_c__");
    char line[256];
    EXPECT_EQ(fstr_sprintf(line, "%p %.12f", reinterpret_cast<void *>(0x1234), 0.25), 16);
    EXPECT_STREQ(line, "1234 0.250000000");
    const char buffer[] = "ab\0cd";
    EXPECT_EQ(skip_string(buffer, 5, buffer), buffer + 3);
    EXPECT_EQ(skip_string(buffer, 5, buffer + 3), nullptr);
}

TEST(UtilStr, Booleans) {
    bool value = false;
    for (const char *word : {"Yes", "TRUE", "On", "1"})
        EXPECT_TRUE(set_boolean(word, value) && value) << word;
    for (const char *word : {"y", "enabled", ""})
        EXPECT_FALSE(set_boolean(word, value)) << word;
    EXPECT_TRUE(value);
    for (const char *word : {"no", "False", " off", "0"}) {
        value = true;
        EXPECT_TRUE(set_boolean(word, value) && !value) << word;
    }
}

} // namespace
