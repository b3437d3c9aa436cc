#include "base/random.h"
#include "base/time.h"
#include "crypto/password_hash.h"
#include "crypto/responses.h"
#include "text/testing.h"

#include <algorithm>
#include <gtest/gtest.h>

// The example of MS-NLMP section 4.2: password "Password", user "User", domain "Domain".

namespace {

const auto challenge = unhex<8>("0123456789abcdef");

struct Responses : testing::Test {
    Responses() {
        set_random_source([](std::span<uint8_t> out) { std::ranges::fill(out, 0xaa); });
        set_clock_source([]() { return timeval{0, 0}; });
    }
    ~Responses() override {
        set_random_source(nullptr);
        set_clock_source(nullptr);
    }
};

std::array<uint8_t, 16> published_kr() { return unhex<16>("0c868a403bfd7a93a3001ef22ef02e3f"); }

} // namespace

TEST_F(Responses, Ntlmv1) {
    std::array<uint8_t, 24> response;
    SMBNTencrypt("Password", challenge, response);
    EXPECT_EQ(hex(response), "67c43011f30298a2ad35ece64f16331c44bdbed927841f94");
    EXPECT_TRUE(SMBencrypt("Password", challenge, response));
    EXPECT_EQ(hex(response), "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13");

    std::array<uint8_t, 16> nt, lm, key;
    nt_lm_owf_gen("Password", nt, lm);
    SMBsesskeygen_ntv1(nt, key);
    EXPECT_EQ(hex(key), "d87262b0cde4b1cb7499becccdf10784");
    SMBsesskeygen_lm_sess_key(lm, response, key);
    EXPECT_EQ(hex(key), "b09e379f7fbecb1eaf0afdcb0383c8a0");
}

TEST_F(Responses, Ntlmv2Hash) {
    std::array<uint8_t, 16> nt, kr, upper;
    E_md4hash("Password", nt);
    ASSERT_TRUE(ntv2_owf_gen(nt, "User", "Domain", false, kr));
    EXPECT_EQ(kr, published_kr());
    ASSERT_TRUE(ntv2_owf_gen(nt, "uSER", "Domain", false, kr)); // only the user's case is ignored
    EXPECT_EQ(kr, published_kr());
    ASSERT_TRUE(ntv2_owf_gen(nt, "User", "Domain", true, upper));
    ASSERT_TRUE(ntv2_owf_gen(nt, "User", "DOMAIN", false, kr));
    EXPECT_EQ(kr, upper);
}

TEST_F(Responses, Ntlmv2Proof) {
    std::array<uint8_t, 16> proof, key;
    SMBOWFencrypt_ntv2(published_kr(), challenge, unhex("aaaaaaaaaaaaaaaa"), proof);
    EXPECT_EQ(hex(proof), "86c35097ac9cec102554764a57cccc19");

    DATA_BLOB client = unhex("0101000000000000 0000000000000000 aaaaaaaaaaaaaaaa 00000000"
                             "02000c0044006f006d00610069006e00 01000c005300650072007600650072 00"
                             "0000000000000000");
    SMBOWFencrypt_ntv2(published_kr(), challenge, client, proof);
    EXPECT_EQ(hex(proof), "68cd0ab851e51c96aabc927bebef6a1c");
    SMBsesskeygen_ntv2(published_kr(), proof, key);
    EXPECT_EQ(hex(key), "8de40ccadbc14a82f15cb0ad0de95ca3");
}

TEST_F(Responses, WholeNtlmv2Answer) {
    DATA_BLOB names = NTLMv2_generate_names_blob("Server", "Domain");
    EXPECT_EQ(hex(names),
              "02000c0044006f006d00610069006e0001000c0053006500720076006500720000000000");

    DATA_BLOB lm, nt;
    secret lm_key, nt_key;
    ASSERT_TRUE(SMBNTLMv2encrypt("User", "DOMAIN", "Password", challenge, names, &lm, &nt, &lm_key,
                                 &nt_key));
    EXPECT_EQ(hex(std::span(nt).subspan(16)),
              "01010000000000000000000000000000aaaaaaaaaaaaaaaa00000000" + hex(names));
    EXPECT_EQ(hex(std::span(lm).subspan(16)), "aaaaaaaaaaaaaaaa");

    std::array<uint8_t, 16> hash, kr, proof, key;
    E_md4hash("Password", hash);
    ASSERT_TRUE(ntv2_owf_gen(hash, "User", "DOMAIN", false, kr));
    SMBOWFencrypt_ntv2(kr, challenge, std::span(nt).subspan(16), proof);
    EXPECT_EQ(hex(std::span(nt).first(16)), hex(proof));
    SMBsesskeygen_ntv2(kr, proof, key);
    EXPECT_EQ(hex(nt_key.bytes()), hex(key));
    EXPECT_NE(nt_key, lm_key);

    ASSERT_TRUE(SMBNTLMv2encrypt("User", "DOMAIN", "Password", challenge, {}, &lm, nullptr, nullptr,
                                 nullptr));
    EXPECT_EQ(lm.size(), 24u);
}
