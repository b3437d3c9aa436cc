#include "text/encode.h"
#include "text/escape.h"

#include <gtest/gtest.h>

namespace {

std::string text(const DATA_BLOB &blob) { return {blob.begin(), blob.end()}; }

TEST(Encode, Hex) {
    EXPECT_EQ(hex_text(bytes_of("\x01\xAB")), "01AB");
    EXPECT_EQ(data_blob_hex_string(bytes_of("\x01\xAB")), "01ab");
    EXPECT_EQ(binary_string_rfc2254(bytes_of("\x01\xAB")), "\\01\\AB");
    const struct {
        const char *text, *bytes;
    } cases[] = {
        {"0a1B", "\x0A\x1B"}, {"0x0a1b", "\x0A\x1B"}, {"0a1", "\x0A"}, {"zz", ""}, {"", ""}};
    for (const auto &row : cases)
        EXPECT_EQ(text(strhex_to_data_blob(row.text)), row.bytes) << row.text;
    uint8_t one;
    EXPECT_EQ(strhex_to_str({&one, 1}, "0a1b"), 1u);
}

TEST(Encode, Base64) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"f", "Zg=="},
        {"fo", "Zm8="},
        {"foo", "Zm9v"},
        {"foob", "Zm9vYg=="},
        {"fooba", "Zm9vYmE="},
        {"foobar", "Zm9vYmFy"},
        {{"\0\xff\xfe\0", 4}, "AP/+AA=="},
    };
    for (auto [plain, coded] : cases) {
        EXPECT_EQ(base64_encode(plain), coded);
        EXPECT_EQ(base64_encode_data_blob(bytes_of(plain)), coded);
        std::string decoded;
        EXPECT_EQ(base64_decode(coded, decoded), std::min(coded.find('='), coded.size()));
        EXPECT_EQ(decoded, plain);
        EXPECT_EQ(text(base64_decode_data_blob(coded)), plain);
    }
    std::string decoded;
    EXPECT_EQ(base64_decode("Zm9v*Zm9v", decoded), 4u); // the bad place
    EXPECT_EQ(decoded, "foo");
    EXPECT_EQ(text(base64_decode_data_blob("YQ")), std::string("a\0", 2));
}

TEST(Encode, Numbers) {
    const struct {
        const char *text;
        uint64_t size;
    } cases[] = {{"10K", 10240}, {"3g", 3221225472}, {" 7 m ", 7 << 20},
                 {"12", 12},     {"10X", 0},         {"", 0},
                 {"K", 0},       {"16777216P", 0},   {"99999999999999999999", 0}};
    for (const auto &row : cases)
        EXPECT_EQ(conv_str_size(row.text), row.size) << row.text;
    EXPECT_EQ(octal_string(493), "0755");
    EXPECT_EQ(octal_string(0), "00");
    EXPECT_EQ(octal_string(-1), "-1");
    EXPECT_EQ(sstring_sub("a<bc>d", '<', '>'), "bc");
    EXPECT_EQ(sstring_sub("a>bc<d", '<', '>'), "");
}

} // namespace
