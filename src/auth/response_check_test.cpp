#include "auth/response_check.h"
#include "base/testing.h"
#include "crypto/hash16.h"
#include "crypto/password_hash.h"
#include "crypto/responses.h"
#include "text/charcnv.h"
#include "text/testing.h"

namespace {

const auto challenge = unhex<8>("0123456789abcdef");

struct ResponseCheck : testing::Test {
    no_log quiet;
    hash16 nt, lm;
    bool lanman_auth = true, ntlm_auth = true;
    std::string account = "User";
    secret user_key, lm_key;

    ResponseCheck() { nt_lm_owf_gen("Password", nt.out(), lm.out()); }

    NTSTATUS check(const DATA_BLOB &lm_response, const DATA_BLOB &nt_response,
                   const std::string &domain = "Domain", uint32_t parameters = 0,
                   std::span<const uint8_t> asked = challenge) {
        return ntlm_password_check(lanman_auth, ntlm_auth, parameters, asked, lm_response,
                                   nt_response, account, "User", domain, lm, nt, user_key, lm_key);
    }
    static DATA_BLOB ntlm(hash16 &hash) {
        DATA_BLOB response(24);
        SMBOWFencrypt(hash.out(), challenge, std::span(response).first<24>());
        return response;
    }
    // Both responses, with the key that the client derives.
    secret ntlmv2(const std::string &domain, DATA_BLOB &lm_response, DATA_BLOB &nt_response) {
        secret key;
        hash16 kr, proof;
        lm_response = nt_response = unhex("aaaaaaaaaaaaaaaa");
        nt_response.resize(28);
        EXPECT_TRUE(ntv2_owf_gen(nt.out(), "User", domain, false, kr.out()));
        for (DATA_BLOB *response : {&lm_response, &nt_response}) {
            SMBOWFencrypt_ntv2(kr.out(), challenge, *response, proof.out());
            response->insert(response->begin(), proof.out().begin(), proof.out().end());
        }
        hash16 made;
        SMBsesskeygen_ntv2(kr.out(), proof.out(), made.out());
        return made;
    }
};

DATA_BLOB spoiled(DATA_BLOB response) {
    response[0] ^= 1;
    return response;
}

} // namespace

TEST_F(ResponseCheck, PlainResponsesGiveTheirKeys) {
    hash16 key;
    SMBsesskeygen_ntv1(nt.out(), key.out());
    EXPECT_EQ(check({}, ntlm(nt)), NT_STATUS_OK);
    EXPECT_EQ(user_key, key);
    EXPECT_EQ(hex(lm_key.bytes()), hex(lm.bytes().first(8)));

    // A wrong one of this length decides, whatever else came.
    EXPECT_EQ(check(ntlm(lm), spoiled(ntlm(nt))), NT_STATUS_WRONG_PASSWORD);
    EXPECT_TRUE(user_key.empty());

    EXPECT_EQ(check(ntlm(lm), {}), NT_STATUS_OK);
    EXPECT_EQ(hex(user_key.bytes()), hex(lm.bytes().first(8)) + std::string(16, '0'));
    EXPECT_EQ(check(ntlm(nt), {}), NT_STATUS_OK); // the NT response in the place of the other
}

TEST_F(ResponseCheck, WhatIsNotPermittedIsNotAccepted) {
    DATA_BLOB lmv2, ntlmv2_response;
    ntlmv2("Domain", lmv2, ntlmv2_response);
    ntlm_auth = lanman_auth = false;
    EXPECT_EQ(check({}, ntlm(nt)), NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(check(ntlm(lm), {}), NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(check(ntlm(nt), {}), NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(check(lmv2, {}), NT_STATUS_OK);
    const secret key = user_key;
    EXPECT_EQ(check(lmv2, ntlm(nt)), NT_STATUS_OK); // the other response has no part in it
    EXPECT_EQ(user_key, key);
    EXPECT_EQ(check({}, ntlmv2_response), NT_STATUS_OK);

    lanman_auth = true;
    account = "user@realm"; // may still be right there
    EXPECT_EQ(check(ntlm(lm), {}), NT_STATUS_NOT_FOUND);
}

TEST_F(ResponseCheck, TheDomainCountsAsGivenInUpperCaseOrNotAtAll) {
    for (const auto &[hashed, status] : {std::pair("Domain", NT_STATUS_OK),
                                         {"DOMAIN", NT_STATUS_OK},
                                         {"", NT_STATUS_OK},
                                         {"domain", NT_STATUS_WRONG_PASSWORD}}) {
        DATA_BLOB lm_response, nt_response;
        const secret key = ntlmv2(hashed, lm_response, nt_response);
        EXPECT_EQ(check({}, nt_response), status) << hashed;
        EXPECT_EQ(user_key == key, NT_STATUS_IS_OK(status));
        EXPECT_EQ(check(lm_response, {}), status) << hashed;
        // The key follows from the NT response even where only the other one is right.
        EXPECT_EQ(check(lm_response, spoiled(nt_response)), status) << hashed;
        EXPECT_EQ(user_key == key, NT_STATUS_IS_OK(status));
        EXPECT_EQ(lm_key.size(), NT_STATUS_IS_OK(status) ? 8u : 0u);
    }
}

TEST_F(ResponseCheck, OddLengthsAreWrongPasswords) {
    for (size_t size : {0, 1, 16, 23, 24, 25, 40}) {
        EXPECT_EQ(check({}, DATA_BLOB(size)), NT_STATUS_WRONG_PASSWORD) << size;
        EXPECT_EQ(check(DATA_BLOB(size), {}), NT_STATUS_WRONG_PASSWORD) << size;
        EXPECT_EQ(check(DATA_BLOB(size), DATA_BLOB(size), "", 0, {}), NT_STATUS_WRONG_PASSWORD);
    }
}

TEST_F(ResponseCheck, APasswordInClearNeedsPermission) {
    const std::array<uint8_t, 8> none{};
    DATA_BLOB utf16;
    ASSERT_TRUE(
        convert_string_hmem(CHARSET_UNIX, CHARSET_UTF16LE, bytes_of("Password"), utf16, false));
    const DATA_BLOB dos = unhex("50617373776f7264");
    constexpr uint32_t allowed = MSV1_0_CLEARTEXT_PASSWORD_ALLOWED;
    EXPECT_EQ(check({}, utf16, "", allowed, none), NT_STATUS_OK);
    EXPECT_EQ(check(dos, {}, "", allowed, none), NT_STATUS_OK);
    EXPECT_EQ(check(dos, spoiled(utf16), "", allowed, none), NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(check({}, {}, "", allowed, none), NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(check({}, utf16, "", 0, none), NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(check({}, utf16, "", allowed), NT_STATUS_WRONG_PASSWORD);
    lanman_auth = false;
    EXPECT_EQ(check(dos, {}, "", allowed, none), NT_STATUS_WRONG_PASSWORD);
}
