#include "base/xmalloc.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace {

TEST(XmallocTest, SizesOutOfBoundsGiveNull) {
    void *block = malloc_array(16, 10);
    EXPECT_NE(nullptr, block);
    EXPECT_EQ(nullptr, realloc_array(block, 16, 0x7FFFFFF, false)); // block lives on
    EXPECT_EQ(nullptr, realloc_array(block, 16, 0, true));
    EXPECT_EQ(nullptr, calloc_array(16, 0x01000000));
    EXPECT_EQ(nullptr, malloc_array(0, 1));
    EXPECT_EQ(nullptr, calloc_array(0, 1));
    EXPECT_EQ(nullptr, memalign_array(0, 16, 1));
    EXPECT_EQ(nullptr, memalign_array(16, 16, 0x01000000));
    EXPECT_EQ(nullptr, Realloc(malloc(1), 0, true));
    EXPECT_EQ(nullptr, memdup("", 0));
    block = memalign_array(10, 4096, 10);
    EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(block) % 4096);
    zero_free(block, 100);
}

TEST(XmallocDeathTest, TheOthersPanic) {
    EXPECT_EXIT(smb_xmalloc_array(16, 0x01000000), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(smb_xmalloc(0), testing::ExitedWithCode(1), "");
    free(smb_xmalloc_array(16, 0x00FFFFFF));
}

} // namespace
