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

} // namespace
