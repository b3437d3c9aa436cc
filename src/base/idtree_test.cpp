#include "base/idtree.h"

#include <climits>
#include <gtest/gtest.h>

namespace {

TEST(Idtree, SmallestFreeNumber) {
    idr_context *idr = idr_init(nullptr);
    int things[3];
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(i, idr_get_new(idr, &things[i], 100));
    EXPECT_EQ(0, idr_remove(idr, 1));
    EXPECT_EQ(-1, idr_remove(idr, 1));
    EXPECT_EQ(nullptr, idr_find(idr, 1));
    EXPECT_EQ(1, idr_get_new(idr, &things[1], 100));
    EXPECT_EQ(&things[1], idr_find(idr, 1));
    EXPECT_EQ(-1, idr_get_new(idr, things, 2));
    EXPECT_EQ(40, idr_get_new_above(idr, things, 40, 100));
    EXPECT_EQ(INT_MAX, idr_get_new_above(idr, things, INT_MAX, INT_MAX));
    EXPECT_EQ(-1, idr_get_new_above(idr, things, INT_MAX, INT_MAX));
    EXPECT_EQ(nullptr, idr_find(idr, 8));
    hmem_free(idr);
}

TEST(Idtree, RandomStartNeverGivesZero) {
    idr_context *idr = idr_init(nullptr);
    for (int i = 0; i < 2; i++) {
        int id = idr_get_new_random(idr, idr, 2);
        EXPECT_TRUE(id == 1 || id == 2);
    }
    EXPECT_EQ(-1, idr_get_new_random(idr, idr, 2));
    hmem_free(idr);
}

} // namespace
