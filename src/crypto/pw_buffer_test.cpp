#include "crypto/pw_buffer.h"
#include "text/push_pull.h"
#include "text/testing.h"

#include <gtest/gtest.h>

static const DATA_BLOB KEY16 = unhex("00112233445566778899aabbccddeeff");

TEST(PwBuffer, RoundTrips) {
    struct {
        std::string password;
        int flags;
        uint8_t size; // stored, divided by 2
    } cases[] = {{"", STRFLAG_UNICODE, 0},
                 {"Päss", STRFLAG_UNICODE, 4},
                 {"Päss", STRFLAG_ASCII, 2},
                 {std::string("a\0b", 3), STRFLAG_UNICODE, 3}, // hashes cover what follows the NUL
                 {std::string(256, 'x'), STRFLAG_UNICODE, 0}};
    for (auto &c : cases) {
        std::array<uint8_t, PW_BUFFER_SIZE> buffer;
        ASSERT_TRUE(encode_pw_buffer(buffer, c.password, c.flags));
        EXPECT_EQ(buffer[512] / 2, c.size);
        secret back;
        ASSERT_TRUE(decode_pw_buffer(buffer, back,
                                     c.flags & STRFLAG_ASCII ? CHARSET_DOS : CHARSET_UTF16LE));
        EXPECT_EQ(back.text(), c.password);
    }
}

// A server would otherwise store another password and report the change.
TEST(PwBuffer, WhatDoesNotFitIsRefused) {
    std::array<uint8_t, PW_BUFFER_SIZE> buffer;
    EXPECT_FALSE(encode_pw_buffer(buffer, std::string(257, 'x'), STRFLAG_UNICODE));
    EXPECT_TRUE(encode_pw_buffer(buffer, std::string(512, 'x'), STRFLAG_ASCII));
    EXPECT_FALSE(encode_pw_buffer(buffer, std::string(513, 'x'), STRFLAG_ASCII));
    EXPECT_TRUE(encode_pw_buffer(buffer, "a€b", STRFLAG_UNICODE));
    EXPECT_FALSE(encode_pw_buffer(buffer, "a€b", STRFLAG_ASCII));
}

TEST(PwBuffer, StoredLengthBeyondTheArea) {
    std::array<uint8_t, PW_BUFFER_SIZE> buffer{};
    secret password;
    buffer[513] = 2; // 512
    EXPECT_TRUE(extract_pw_from_buffer(buffer, password));
    EXPECT_EQ(password.size(), 512u);
    buffer[512] = 1; // 513
    EXPECT_FALSE(extract_pw_from_buffer(buffer, password));
    EXPECT_FALSE(decode_pw_buffer(buffer, password, CHARSET_UTF16LE));
}

TEST(PwBuffer, EncryptedForms) {
    std::array<uint8_t, PW_BUFFER_SIZE + 16> buffer{};
    buffer[PW_BUFFER_SIZE] = 7; // the confounder stays as it is
    auto plain = buffer;
    encode_or_decode_arc4_passwd_buffer(buffer, KEY16);
    EXPECT_NE(buffer, plain);
    EXPECT_EQ(buffer[PW_BUFFER_SIZE], 7);
    encode_or_decode_arc4_passwd_buffer(buffer, KEY16);
    EXPECT_EQ(buffer, plain);

    auto join = encode_wkssvc_join_password_buffer("secret", KEY16);
    ASSERT_TRUE(join.has_value());
    secret password;
    EXPECT_EQ(decode_wkssvc_join_password_buffer(&*join, KEY16, password), WERR_OK);
    EXPECT_EQ(password.text(), "secret");
    EXPECT_EQ(decode_wkssvc_join_password_buffer(&*join, std::span(KEY16).first(15), password),
              WERR_BAD_PASSWORD);
    EXPECT_TRUE(password.empty());
}

TEST(SessionCrypt, KeysStepThroughTheSessionKey) {
    DATA_BLOB in(40), out(40);
    ASSERT_TRUE(sess_crypt_blob(out, in, KEY16, true));
    size_t block = 0;
    for (size_t offset : {0, 7, 2, 9, 0}) {
        std::array<uint8_t, 8> expected;
        des_crypt56(expected, std::array<uint8_t, 8>{}, std::span(KEY16).subspan(offset).first<7>(),
                    true);
        EXPECT_EQ(hex(std::span(out).subspan(8 * block++, 8)), hex(expected)) << offset;
    }
    EXPECT_FALSE(sess_crypt_blob(out, in, std::span(KEY16).first(6), true));
}

TEST(SessionCrypt, Values) {
    for (auto [text, size] : {std::pair{"abc", 16}, {"12345678", 16}, {"123456789", 24}}) {
        DATA_BLOB blob = sess_encrypt_string(text, KEY16);
        EXPECT_EQ(blob.size(), size_t(size));
        EXPECT_EQ(sess_decrypt_string(blob, KEY16).value().text(), text);
    }
    auto decrypted = [](const char *header) { // length and revision
        DATA_BLOB blob(16);
        EXPECT_TRUE(
            sess_crypt_blob(blob, unhex(std::string(header) + "0000000000000000"), KEY16, true));
        secret value;
        return sess_decrypt_blob(blob, KEY16, value);
    };
    EXPECT_EQ(decrypted("08000000 01000000"), NT_STATUS_OK);
    EXPECT_EQ(decrypted("09000000 01000000"), NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(decrypted("ffffffff 01000000"), NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(decrypted("08000000 02000000"), NT_STATUS_UNKNOWN_REVISION);
    secret value;
    EXPECT_EQ(sess_decrypt_blob({}, KEY16, value), NT_STATUS_INVALID_PARAMETER);
}
