#include "kvs/kvs.h"

#include <gtest/gtest.h>

// The hash decides where every record of every file lies.
TEST(format, hash) {
    EXPECT_EQ(kvs_default_hash(std::string_view("")), 0x00003039u);
    EXPECT_EQ(kvs_default_hash(std::string_view("abc")), 0xc225adf3u);
    EXPECT_EQ(kvs_default_hash(std::string_view("abc\0", 4)), 0xdf4c3a18u);
    EXPECT_EQ(kvs_default_hash(std::string_view("INFO/version\0", 13)), 0xf2394cd5u);
    EXPECT_EQ(kvs_default_hash(std::string_view("NEXT_RID\0", 9)), 0x70a13a4cu);
}
