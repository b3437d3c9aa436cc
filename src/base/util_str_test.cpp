#include "base/charcnv.h"
#include "base/clean_name.h"
#include "base/str_list.h"
#include "base/string_sub.h"
#include "base/tokens.h"
#include "base/util_str.h"
#include "base/util_unistr.h"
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
                 {"caf\xC3\xA9", "cafe", 1}};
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
    const char buffer[] = "ab\0cd";
    EXPECT_EQ(skip_string(buffer, 5, buffer), buffer + 3);
    EXPECT_EQ(skip_string(buffer, 5, buffer + 3), nullptr);
}

TEST(UtilUnistr, TextsEndAtTheirTerminator) {
    EXPECT_EQ(strcasecmp_w(u"abc", u"ABD"), -1);
    EXPECT_EQ(strcasecmp_w({u"abc\0x", 5}, u"ABC"), 0);
    EXPECT_EQ(strcmp_wa(u"abc", "ab"), 'c');
    EXPECT_EQ(strncmp_w(u"abc", u"abd", 2), 0);
    EXPECT_EQ(strnrchr_w(u"aXbXc", u'X', 2), 1u);
    EXPECT_EQ(strnrchr_w(u"aXbXc", u'X', 3), npos);
    EXPECT_EQ(strstr_w(u"abcabc", u"ca"), 2u);
    EXPECT_EQ(strstr_wa(u"abcabc", "ca"), 2u);
    EXPECT_EQ(strpbrk_wa(u"abc", "xc"), 2u);
    std::u16string text = u"xxabcxx";
    EXPECT_FALSE(trim_string_w(text, u"y", u""));
    EXPECT_TRUE(trim_string_w(text, u"x", u"x"));
    EXPECT_EQ(text, u"abc");
    char16_t field[5];
    EXPECT_EQ(std::u16string(strncpy_w(field, u"ab", 5), 5), std::u16string(u"ab\0\0\0", 5));
}

TEST(Tokens, QuotesProtectSeparators) {
    std::string_view text = " a b  \"c d\"x ";
    std::string token, all;
    while (next_token_hmem(text, token))
        all += "[" + token + "]";
    EXPECT_EQ(all, "[a][b][c dx]");
    text = ",a,,\"b,";
    all.clear();
    while (next_token_no_ltrim_hmem(text, token, ","))
        all += "[" + token + "]";
    EXPECT_EQ(all, "[][a][][b,]");
}

TEST(Tokens, Booleans) {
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

TEST(StrList, SplitsAndJoins) {
    using L = str_list;
    EXPECT_EQ(str_list_make("a, b;;c "), (L{"a", "b", "c"}));
    EXPECT_EQ(str_list_make(" ,"), L());
    EXPECT_EQ(str_list_make_shell("one two \"three four\" fi\"ve"),
              (L{"one", "two", "three four", "fi\"ve"}));
    EXPECT_EQ(str_list_make_shell("\"\" word \"open end"), (L{"", "word", "open end"}));
    EXPECT_EQ(str_list_make_v3("a,\"b c\";d"), (L{"a", "b c", "d"}));
    EXPECT_EQ(str_list_join_shell({"a b", "", "c"}, ' '), "\"a b\" \"\" c");
    EXPECT_EQ(str_list_join({"a", "b"}, ','), "a,b");
    L list{"b", "a", "b"};
    str_list_remove(list, "b");
    EXPECT_EQ(list, (L{"a", "b"}));
    str_list_append(list, list);
    str_list_unique(list);
    EXPECT_EQ(list, (L{"a", "b"}));
    EXPECT_TRUE(str_list_check_ci(list, "B") && !str_list_check(list, "B"));
    L insert{"x%u%u"};
    str_list_substitute(insert, "%u", "`");
    EXPECT_EQ(insert, L{"x__"});
}

TEST(StringSub, ReplacesWithinItsLimit) {
    std::string text = "user %u";
    string_sub(text, "%u", "a;b$", 20);
    EXPECT_EQ(text, "user a_b_");
    text = "x%ux%u";
    all_string_sub(text, "%u", "abc", 8);
    EXPECT_EQ(text, "xabcx%u"); // the second would not fit
    text = "%u%u";
    string_sub_once(text, "%u", "ab", 0);
    EXPECT_EQ(text, "ab%u");
    EXPECT_EQ(hmem_string_sub("axbx", "x", "xx"), "axxbxx");
    EXPECT_EQ(hmem_string_sub2("%u", "%u", "host$", true, false, true), "host$");
    EXPECT_EQ(hmem_string_sub2("%u", "%u", "a$b", true, false, true), "a_b");
    EXPECT_EQ(hmem_string_sub2("%u", "%u", "a%", true, false, true), "a_");
    EXPECT_EQ(hmem_all_string_sub("%u", "%u", "a;b\n"), "a;b\n");
}

TEST(CleanName, RemovesDotsAndDoubleSeparators) {
    const struct {
        const char *path, *cleaned;
    } cases[] = {{"./a//b/./c/../d", "a/b/d"}, {"a/../b", "/b"},      {"x/y/../z", "x/z"},
                 {"a/./../b", "/b"},           {"///a////b", "/a/b"}, {"./", "./"},
                 {"/../../etc", "/etc"},       {"a/././b", "a/b"},    {"", ""}};
    for (const auto &row : cases)
        EXPECT_EQ(unix_clean_name(row.path), row.cleaned) << row.path;
    EXPECT_EQ(clean_name("\\a\\b\\..\\c"), "\\a\\c");
}

TEST(CleanName, TakesNamesApart) {
    std::string a, b;
    split_domain_user("DOM\\user", a, b);
    EXPECT_EQ(a + "|" + b, "DOM|user");
    split_domain_user("user", a, b);
    EXPECT_EQ(a + "|" + b, "|user");
    parent_dirname("/a/b", a, &b);
    EXPECT_EQ(a + "|" + b, "/a|b");
    parent_dirname("b", a, &b);
    EXPECT_EQ(a + "|" + b, ".|b");
    EXPECT_EQ(strip_hostname("\\\\server"), "server");
    EXPECT_EQ(strip_hostname("\\\\"), "\\\\");
    EXPECT_EQ(attrib_string(0x31), "DAR");
}

} // namespace
