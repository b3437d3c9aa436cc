#include "base/tokens.h"
#include <gtest/gtest.h>

namespace {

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

} // namespace
