/*
 * Checks path cleaning and name splitting against fixed examples.
 */
#include "text/clean_name.h"

#include <gtest/gtest.h>

namespace {

TEST(CleanName, RemovesDotsAndDoubleSeparators) {
    // A ".." with no name before it is dropped, so "/../../etc" ends as "/etc". A first name
    // removed by ".." leaves the separator behind: "a/../b" gives "/b".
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
    // Too short to hold a name, so the backslashes stay.
    EXPECT_EQ(strip_hostname("\\\\"), "\\\\");
    EXPECT_EQ(attrib_string(0x31), "DAR");
}

} // namespace
