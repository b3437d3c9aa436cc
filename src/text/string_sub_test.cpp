#include "text/string_sub.h"

#include <gtest/gtest.h>

namespace {

TEST(StringSub, ReplacesWithinItsLimit) {
    std::string text = "x%ux%u";
    all_string_sub(text, "%u", "abc", 8);
    EXPECT_EQ(text, "xabcx%u"); // the second would not fit
    text = "%u%u";
    string_sub_once(text, "%u", "ab", 0);
    EXPECT_EQ(text, "ab%u");
    EXPECT_EQ(hmem_string_sub("axbx", "x", "xx"), "axxbxx");
}

TEST(StringSub, UnsafeCharactersBecomeUnderscores) {
    std::string text = "user %u";
    string_sub(text, "%u", "a;b$", 20);
    EXPECT_EQ(text, "user a_b_");
    EXPECT_EQ(hmem_string_sub2("%u", "%u", "host$", {.allow_trailing_dollar = true}), "host$");
    EXPECT_EQ(hmem_string_sub2("%u", "%u", "a$b", {.allow_trailing_dollar = true}), "a_b");
    for (const char *insert : {"a%", "a;", "a`"}) // only a dollar may stay at the end
        EXPECT_EQ(hmem_string_sub2("%u", "%u", insert, {.allow_trailing_dollar = true}), "a_");
    EXPECT_EQ(hmem_all_string_sub("%u", "%u", "a;b\n"), "a;b\n");
}

} // namespace
