#include "base/testing.h"
#include "text/charcnv.h"
#include "text/letter_case.h"

#include <fstream>

namespace {

constexpr size_t npos = std::string::npos;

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

TEST(CaseTables, KnowAccentsAndKeepLateScripts) {
    gfree_case_tables();
    load_case_tables();
    const struct {
        char16_t lower, upper;
    } pairs[] = {{'a', 'A'}, {0xE9, 0xC9}, {0xFF, 0x178}, {0x3B1, 0x391}, {0x44F, 0x42F}};
    for (auto [lower, upper] : pairs) {
        EXPECT_EQ(toupper_w(lower), upper);
        EXPECT_EQ(tolower_w(upper), lower);
        EXPECT_EQ(toupper_w(upper), upper);
    }
    for (char16_t u : {0x130, 0x131, 0xB5, 0xDF, 0x10D0, 0x13A0, 0xAB70, 0x1C90, 0xD800})
        EXPECT_TRUE(toupper_w(u) == u && tolower_w(u) == u) << int(u);
    EXPECT_EQ(strupper_hmem("fran\xC3\xA7ois"), "FRAN\xC3\x87OIS");
    EXPECT_EQ(strlower_hmem("FRAN\xC3\x87OIS"), "fran\xC3\xA7ois");
    char name[8] = "\xC3\xA9t\xC3\xA9";
    EXPECT_EQ(unix_strupper(name, 6, name, sizeof(name)), 6u);
    EXPECT_STREQ(name, "\xC3\x89T\xC3\x89");
}

TEST(CaseTables, WithoutFilesOnlyAsciiHasCases) {
    gfree_case_tables();
    std::string directory = test_directory();
    std::ofstream(directory + "/upcase.dat") << std::string(131071, 'x'); // one byte short
    load_case_tables(directory);
    EXPECT_EQ(toupper_w('z'), 'Z');
    EXPECT_EQ(tolower_w('A'), 'a');
    EXPECT_EQ(toupper_w(0xE9), 0xE9);
    gfree_case_tables();
}

} // namespace
