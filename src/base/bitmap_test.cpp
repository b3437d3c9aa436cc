#include "base/bitmap.h"

#include <gtest/gtest.h>

namespace {

TEST(Bitmap, FindsTheNextClearBit) {
    bitmap bits = bitmap_allocate(40);
    for (unsigned i = 0; i < 40; i++)
        EXPECT_TRUE(bitmap_set(bits, i));
    EXPECT_FALSE(bitmap_set(bits, 40));
    EXPECT_EQ(bitmap_find(bits, 0), -1);
    bitmap_clear(bits, 5);
    EXPECT_EQ(bitmap_find(bits, 10), 5);
    EXPECT_TRUE(bitmap_query(bits, 39) && !bitmap_query(bits, 5) && !bitmap_query(bits, 40));
    bitmap large = bitmap_allocate(64);
    EXPECT_EQ(bitmap_copy(bits, large), 40);
    EXPECT_EQ(bitmap_find(bits, 39), 39);
}

} // namespace
