#include "kvs/kvs_more.h"

#include <gtest/gtest.h>

using namespace std::literals;

// The hash decides where every record of every file lies.
TEST(format, hash) {
    EXPECT_EQ(kvs_default_hash(""sv), 0x00003039u);
    EXPECT_EQ(kvs_default_hash("abc"sv), 0xc225adf3u);
    EXPECT_EQ(kvs_default_hash("abc\0"sv), 0xdf4c3a18u);
    EXPECT_EQ(kvs_default_hash("INFO/version\0"sv), 0xf2394cd5u);
    EXPECT_EQ(kvs_default_hash("NEXT_RID\0"sv), 0x70a13a4cu);
}
