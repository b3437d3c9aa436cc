/*
 * Checks random bytes, password quality and counted texts, using the system's generator and, where
 * exact results are needed, a source that gives 1, 2, 3 and so on.
 */
#include "base/random.h"

#include <gtest/gtest.h>
#include <set>

namespace {

TEST(RandomTest, BytesDiffer) {
    uint8_t a[300] = {}, b[300] = {};
    generate_random_buffer(a);
    generate_secret_buffer(b);
    EXPECT_NE(0, memcmp(a, b, sizeof(a)));
    // 300 draws from 256 values give about 177 different ones, which leaves wide room for chance.
    EXPECT_GT(std::set<uint8_t>(a, a + 300).size(), 100u);
    generate_random_buffer({});

    set_random_source([](std::span<uint8_t> out) {
        for (size_t i = 0; i < out.size(); i++)
            out[i] = uint8_t(i + 1);
    });
    EXPECT_EQ(0x04030201u, generate_random());
    // The bytes 1 to 4 modulo 3 are 1, 2, 0 and 1.
    EXPECT_EQ("bcab", generate_random_str_list(4, "abc"));
    // The source would otherwise stay for later tests: generate_random_str(7) would draw "BCDEFGH"
    // for ever.
    set_random_source(nullptr);
}

TEST(RandomTest, PasswordQuality) {
    for (const char *good : {"Abcdef1", "abc1.", "\xc3\xa4\xc3\xb6\xc3\xbc", "A1."})
        EXPECT_TRUE(check_password_quality(good)) << good;
    for (const char *bad : {"abcdef1", "", "ABCDEF", "ab\xc3\xa4"})
        EXPECT_FALSE(check_password_quality(bad)) << bad;
    for (int i = 0; i < 20; i++)
        EXPECT_TRUE(check_password_quality(generate_random_str(7)));
}

TEST(RandomTest, UniqueTexts) {
    EXPECT_EQ((std::vector<std::string>{"a", "b", "c"}), generate_unique_strs(1, 3));
    EXPECT_EQ("ab", generate_unique_strs(2, 43).back());
    EXPECT_TRUE(generate_unique_strs(1, 43).empty());
    EXPECT_TRUE(generate_unique_strs(0, 1).empty());
}

} // namespace
