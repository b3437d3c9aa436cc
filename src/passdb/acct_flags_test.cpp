#include "passdb/acct_flags.h"

#include <gtest/gtest.h>

TEST(AcctFlags, EncodeAndDecode) {
    const struct {
        uint32_t flags;
        const char *text;
    } cases[] = {
        {ACB_NORMAL, "[U          ]"},
        {ACB_NORMAL | ACB_DISABLED, "[DU         ]"},
        {0x7ff, "[NDHTUMWSLXI]"},
        {0, "[           ]"},
    };
    for (const auto &[flags, text] : cases) {
        EXPECT_EQ(pdb_encode_acct_ctrl(flags, 14), text);
        EXPECT_EQ(pdb_decode_acct_ctrl(text), flags);
    }
}

TEST(AcctFlags, DecodeStopsAtTheFirstStrangeCharacter) {
    EXPECT_EQ(pdb_decode_acct_ctrl("[ U ]D"), ACB_NORMAL);
    EXPECT_EQ(pdb_decode_acct_ctrl("[Du]"), ACB_DISABLED);
    EXPECT_EQ(pdb_decode_acct_ctrl("U"), 0u);
    EXPECT_EQ(pdb_decode_acct_ctrl(""), 0u);
}

TEST(AcctFlags, HashesAsHexadecimal) {
    const std::string text = "00112233445566778899AABBCCDDEEFF";
    const auto hash = pdb_gethexpwd("00112233445566778899aabbccDDEEFF:more");
    ASSERT_TRUE(hash);
    EXPECT_EQ(pdb_sethexpwd(hash->bytes(), 0).text(), text);
    EXPECT_EQ(pdb_sethexpwd({}, 0).text(), std::string(32, 'X'));
    EXPECT_EQ(pdb_sethexpwd({}, ACB_PWNOTREQ).text(), "NO PASSWORD" + std::string(21, 'X'));
    EXPECT_FALSE(pdb_gethexpwd("NO PASSWORD" + std::string(21, 'X')));
    EXPECT_FALSE(pdb_gethexpwd(text.substr(1)));
}

TEST(AcctFlags, HoursAsHexadecimal) {
    std::array<uint8_t, 21> hours{1, 0xAB}, back;
    const std::string text = pdb_sethexhours(hours);
    EXPECT_EQ(text, "01AB" + std::string(38, '0'));
    EXPECT_TRUE(pdb_gethexhours(text, back));
    EXPECT_EQ(back, hours);
    EXPECT_EQ(pdb_sethexhours({}), std::string(42, 'F'));
}
