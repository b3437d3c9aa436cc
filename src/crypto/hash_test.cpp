#include "crypto/hash.h"
#include "text/testing.h"

#include <gtest/gtest.h>

static std::string md4(std::string_view text) {
    std::array<uint8_t, 16> digest;
    mdfour(digest, bytes_of(text));
    return hex(digest);
}
static std::string md5(std::string_view text, size_t split = 0) {
    std::array<uint8_t, 16> digest;
    MD5Context ctx;
    MD5Init(ctx);
    MD5Update(ctx, bytes_of(text.substr(0, split)));
    MD5Update(ctx, bytes_of(text.substr(split)));
    MD5Final(digest, ctx);
    return hex(digest);
}
static std::string sha256(std::string_view text, size_t split = 0) {
    std::array<uint8_t, 32> digest;
    SHA256_CTX ctx;
    SHA256_Init(ctx);
    SHA256_Update(ctx, bytes_of(text.substr(0, split)));
    SHA256_Update(ctx, bytes_of(text.substr(split)));
    SHA256_Final(digest, ctx);
    return hex(digest);
}
static std::string eighty_digits() {
    std::string text;
    for (int i = 0; i < 8; i++)
        text += "1234567890";
    return text;
}

TEST(Hash, PublishedVectors) {
    EXPECT_EQ(md4(""), "31d6cfe0d16ae931b73c59d7e0c089c0");
    EXPECT_EQ(md4("a"), "bde52cb31de33e46245e05fbdbd6fb24");
    EXPECT_EQ(md4("abc"), "a448017aaf21d8525fc10ae87aa6729d");
    EXPECT_EQ(md4("message digest"), "d9130a8164549fe818874806e1c7014b");
    EXPECT_EQ(md4("abcdefghijklmnopqrstuvwxyz"), "d79e1c308aa5bbcdeea8ed63df412da9");
    EXPECT_EQ(md4(eighty_digits()), "e33b4ddc9c38f2199c3e7b164fcc0536");
    EXPECT_EQ(md5(""), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_EQ(md5("abc"), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(md5(eighty_digits()), "57edf4a22be3c955ac49da2e2107b67a");
    EXPECT_EQ(sha256(""), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    EXPECT_EQ(sha256("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(crc32_calc_buffer(bytes_of("123456789")), 0xcbf43926u);
    EXPECT_EQ(crc32_calc_buffer({}), 0u);
}

// The padding takes one block or two; the digests were computed by other implementations.
TEST(Hash, LengthsAroundABlock) {
    struct {
        size_t length;
        const char *md4, *md5, *sha256;
    } cases[] = {
        {55, "92f32bb82c95ad10e8f87ae58ab06807", "04364420e25c512fd958a70738aa8f72",
         "d5e285683cd4efc02d021a5c62014694958901005d6f71e89e0989fac77e4072"},
        {56, "374d5f08103b7092c83b4626ebceffab", "668a72d5ba17f08e62dabcafad6db14b",
         "04c26261370ee7541549d16dee320c723e3fd14671e66a099afe0a377c16888e"},
        {63, "2870452596e98fffd48332289b3472b9", "7dc2ca208106a2f703567bdff99d8981",
         "75220b47218278e656f2013bb8f0c455a25eaf01e86c64924e9d48d89776d6f2"},
        {64, "b1abf956a5ae6f3221e5fe85e300fbb0", "c1bb4f81d892b2d57947682aeb252456",
         "7ce100971f64e7001e8fe5a51973ecdfe1ced42befe7ee8d5fd6219506b5393c"},
        {65, "afc1a3308fc176a53238a09aeddec2e6", "1bc932052302d074bdec39795fe00cf6",
         "9537c5fdf120482f7d58d25e9ed583f52c02b4e304ea814db1633ad565aed7e9"},
        {119, "b55ae15e41e55643b0c3daad5e05c905", "ab347a5f68c8a443cfcddc633f12c24f",
         "000b48d4edf0fa7bee3c6236ecd2785baa5db4eeb8bb54341b029e0d9fa5fb0c"},
        {120, "d8f9adfc41ec43552619606c70cfd287", "fb98667f98096de92620b64f46e1c5b5",
         "13f05a0b594787f5ecd315edc96141bd3243203d1b7d4f0836f37308b276ba98"},
        {200, "ebd2de6bd766c2812cd60598d8d1c69f", "30a83621ce5422fbdfdd539777458c78",
         "aa20c23e3201834050679e1d88941b9a6fed0557c9a705cb2c315e2e63fd486d"},
    };
    for (auto &c : cases) {
        std::string text(c.length, 'x');
        EXPECT_EQ(md4(text), c.md4) << c.length;
        for (size_t split : {size_t(0), size_t(1), c.length - 1}) {
            EXPECT_EQ(md5(text, split), c.md5) << c.length;
            EXPECT_EQ(sha256(text, split), c.sha256) << c.length;
        }
    }
}

static std::string hmac5(std::span<const uint8_t> key, std::string_view text, bool cut_key) {
    HMACMD5Context ctx;
    cut_key ? hmac_md5_init_limK_to_64(key, ctx) : hmac_md5_init_rfc2104(key, ctx);
    hmac_md5_update(bytes_of(text), ctx);
    std::array<uint8_t, 16> digest;
    hmac_md5_final(digest, ctx);
    return hex(digest);
}
static std::string hmac256(std::span<const uint8_t> key, std::string_view text) {
    HMACSHA256Context ctx;
    hmac_sha256_init(key, ctx);
    hmac_sha256_update(bytes_of(text), ctx);
    std::array<uint8_t, 32> digest;
    hmac_sha256_final(digest, ctx);
    return hex(digest);
}

TEST(Hash, Hmac) {
    const char *long_text = "Test Using Larger Than Block-Size Key - Hash Key First";
    for (bool cut : {false, true}) {
        EXPECT_EQ(hmac5(DATA_BLOB(16, 0x0b), "Hi There", cut), "9294727a3638bb1c13f48ef8158bfc9d");
        EXPECT_EQ(hmac5(bytes_of("Jefe"), "what do ya want for nothing?", cut),
                  "750c783e6ab0b503eaa86e310a5db738");
    }
    DATA_BLOB long_key(80, 0xaa);
    EXPECT_EQ(hmac5(long_key, long_text, false), "6b1ab7fe4bd7bf8f0b62e6ce61b9d0cd");
    EXPECT_EQ(hmac5(long_key, long_text, true), hmac5(DATA_BLOB(64, 0xaa), long_text, false));

    EXPECT_EQ(hmac256(DATA_BLOB(20, 0x0b), "Hi There"),
              "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7");
    EXPECT_EQ(hmac256(DATA_BLOB(131, 0xaa), long_text),
              "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54");

    std::array<uint8_t, 16> digest, key{};
    hmac_md5(key, {}, digest);
    EXPECT_EQ(hex(digest), "74e6f7298a9c2d168935f58c001bad88"); // HMAC_MD5("", "")
}
