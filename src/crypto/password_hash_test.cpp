#include "crypto/password_hash.h"
#include "text/testing.h"

#include <gtest/gtest.h>

static std::string lm(std::string_view password, bool fits = true) {
    std::array<uint8_t, 16> hash;
    EXPECT_EQ(E_deshash(password, hash), fits) << password;
    return hex(hash);
}
static std::string nt(std::string_view password) {
    std::array<uint8_t, 16> hash;
    EXPECT_TRUE(E_md4hash(password, hash)) << password;
    return hex(hash);
}

TEST(PasswordHash, Published) {
    EXPECT_EQ(lm("Password"), "e52cac67419a9a224a3b108f3fa6cb6d");
    EXPECT_EQ(lm("PASSWORD"), lm("password"));
    EXPECT_EQ(lm(""), "aad3b435b51404eeaad3b435b51404ee");
    EXPECT_EQ(nt("Password"), "a4f49c406510bdcab6824ee7c30fd852");
    EXPECT_EQ(nt("password"), "8846f7eaee8fb117ad06bdd830b7586c");
    EXPECT_EQ(nt(""), "31d6cfe0d16ae931b73c59d7e0c089c0");
}

TEST(PasswordHash, CharacterSets) {
    EXPECT_EQ(lm("12345678901234"), lm("123456789012345", false)); // only 14 bytes count
    // Seven accented letters are 14 bytes in UTF-8, but 7 in the DOS charset.
    EXPECT_EQ(lm("ÄÄÄÄÄÄÄ12345678", false), lm("ÄÄÄÄÄÄÄ1234567"));
    EXPECT_EQ(lm("a€b", false), lm("a_b")); // not in the DOS charset: anybody can guess it
    EXPECT_FALSE(has_lm_hash("a€b"));
    EXPECT_TRUE(has_lm_hash("ÄÄÄÄÄÄÄ12345678"));
    // MD4 of C4 00 AC 20
    EXPECT_EQ(nt("Ä€"), "765193339fb56b6fac602e464bfa343c");
}

// Accounts may have such a hash: their owners still log on with it, but nobody gets it anew.
TEST(PasswordHash, WhatIsNoTextHasTheHashOfAnotherPasswordAndTheResultWarns) {
    std::array<uint8_t, 16> hash;
    EXPECT_FALSE(E_md4hash("p\xffss", hash));
    EXPECT_EQ(hex(hash), nt("p_ss"));
    EXPECT_EQ(lm("p\xffss", false), lm("p_ss"));
    EXPECT_FALSE(has_lm_hash("p\xffss"));
    EXPECT_NE(nt("\xF0\x9F\x98\x80"), nt("__")); // two units of UTF-16 are a text
}
