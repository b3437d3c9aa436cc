#include "crypto/cipher.h"
#include "crypto/des.h"
#include "text/testing.h"

#include <gtest/gtest.h>

TEST(Arcfour, VectorsAndOneStreamOverSeveralCalls) {
    DATA_BLOB text = unhex("506c61696e74657874"); // "Plaintext"
    ASSERT_TRUE(arcfour_crypt_blob(text, bytes_of("Key")));
    EXPECT_EQ(hex(text), "bbf316e8d940af0ad3");

    DATA_BLOB stream(16);
    arcfour_state state;
    ASSERT_TRUE(arcfour_init(state, unhex("0102030405")));
    arcfour_crypt_sbox(state, std::span(stream).first(5));
    arcfour_crypt_sbox(state, std::span(stream).subspan(5));
    EXPECT_EQ(hex(stream), "b2396305f03dc027ccc3524a0a1118a8");
}

TEST(Arcfour, AnEmptyKeyIsRefused) {
    DATA_BLOB text = unhex("aabb");
    EXPECT_FALSE(arcfour_crypt_blob(text, {}));
    EXPECT_EQ(hex(text), "aabb");
}

TEST(Aes, Blocks) {
    auto plain = unhex<16>("00112233445566778899aabbccddeeff");
    DATA_BLOB user_key = unhex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
    struct {
        int bits;
        const char *cipher;
    } cases[] = {{128, "69c4e0d86a7b0430d8cdb78070b4c55a"},
                 {192, "dda97ca4864cdfe06eaf70a0ec0d7191"},
                 {256, "8ea2b7ca516745bfeafc49904b496089"}};
    for (auto &c : cases) {
        AES_KEY key;
        std::array<uint8_t, 16> cipher, back;
        ASSERT_EQ(vexil_AES_set_encrypt_key(user_key.data(), c.bits, key), 0);
        vexil_AES_encrypt(plain, cipher, key);
        EXPECT_EQ(hex(cipher), c.cipher);
        ASSERT_EQ(vexil_AES_decrypt_key(user_key.data(), c.bits, key), 0);
        vexil_AES_decrypt(cipher, back, key);
        EXPECT_EQ(back, plain);
    }
    AES_KEY key;
    EXPECT_EQ(vexil_AES_set_encrypt_key(user_key.data(), 160, key), -1);
    EXPECT_EQ(key.rounds, 0);
}

TEST(Aes, CbcChainsOverCallsAndPadsTheLastBlock) {
    DATA_BLOB user_key = unhex("2b7e151628aed2a6abf7158809cf4f3c");
    DATA_BLOB data = unhex("6bc1bee22e409f96e93d7e117393172a ae2d8a571e03ac9c9eb76fac45af8e51");
    AES_KEY key, back_key;
    vexil_AES_set_encrypt_key(user_key.data(), 128, key);
    vexil_AES_decrypt_key(user_key.data(), 128, back_key);

    auto iv = unhex<16>("000102030405060708090a0b0c0d0e0f");
    DATA_BLOB out(32);
    vexil_AES_cbc_encrypt(data.data(), out.data(), 16, key, iv, true);
    vexil_AES_cbc_encrypt(data.data() + 16, out.data() + 16, 16, key, iv, true);
    EXPECT_EQ(hex(out), "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2");

    iv = unhex<16>("000102030405060708090a0b0c0d0e0f");
    vexil_AES_cbc_encrypt(data.data(), out.data(), 20, key, iv, true);
    iv = unhex<16>("000102030405060708090a0b0c0d0e0f");
    vexil_AES_cbc_encrypt(out.data(), out.data(), 32, back_key, iv, false); // in place
    std::fill(data.begin() + 20, data.end(), uint8_t(0));
    EXPECT_EQ(out, data);
}

TEST(Des, Vectors) {
    std::array<uint8_t, 8> out, back;
    auto key = unhex<7>("12695bc9b7b7f8");
    auto in = unhex<8>("0123456789abcdef");
    des_crypt56(out, in, key, true);
    EXPECT_EQ(hex(out), "85e813540f0ab405");
    des_crypt56(back, out, key, false);
    EXPECT_EQ(back, in);
    des_crypt56(out, std::array<uint8_t, 8>{}, std::array<uint8_t, 7>{}, true);
    EXPECT_EQ(hex(out), "8ca64de9c1b123a7");
}

TEST(Des, WhatUndoesItself) {
    auto key = unhex<14>("0102030405060708090a0b0c0d0e");
    auto in = unhex<16>("00112233445566778899aabbccddeeff");
    std::array<uint8_t, 16> out, back;
    des_crypt112_16(out, in, key, true);
    des_crypt112_16(back, out, key, false);
    EXPECT_EQ(back, in);
    sam_rid_crypt(1000, in, out, true);
    sam_rid_crypt(1000, out, back, false);
    EXPECT_EQ(back, in);

    auto block = unhex<8>("0011223344556677");
    std::array<uint8_t, 8> once, again;
    des_crypt112(once, block, key, true); // the keys keep their order in both directions
    des_crypt112(again, once, key, false);
    EXPECT_NE(again, block);
}

TEST(Des, RidKeysRepeatItsBytes) {
    std::array<uint8_t, 16> in{}, out;
    sam_rid_crypt(0x44332211, in, out, true);
    std::array<uint8_t, 8> first, second;
    des_crypt56(first, std::array<uint8_t, 8>{}, unhex<7>("11223344112233"), true);
    des_crypt56(second, std::array<uint8_t, 8>{}, unhex<7>("44112233441122"), true);
    EXPECT_EQ(hex(out), hex(first) + hex(second));
}
