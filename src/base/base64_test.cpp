#include "base/base64.h"

#include <gtest/gtest.h>

TEST(base64, both_ways) {
    std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"f", "Zg=="},
        {"fo", "Zm8="},
        {"foo", "Zm9v"},
        {"foob", "Zm9vYg=="},
        {"fooba", "Zm9vYmE="},
        {"foobar", "Zm9vYmFy"},
        {std::string_view("\0\xff\xfe\0", 4), "AP/+AA=="},
    };
    for (auto [bytes, text] : cases) {
        EXPECT_EQ(base64_encode(bytes), text);
        std::string decoded;
        size_t end = base64_decode(text, decoded);
        EXPECT_EQ(end, std::min(text.find('='), text.size()));
        EXPECT_EQ(decoded, bytes);
    }
}

TEST(base64, names_the_bad_place) {
    std::string decoded;
    EXPECT_EQ(base64_decode("Zm9v*Zm9v", decoded), 4u);
    EXPECT_EQ(decoded, "foo");
}
