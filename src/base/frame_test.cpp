#include "base/debug.h"
#include "base/frame.h"
#include "base/hmem_more.h"

#include <gtest/gtest.h>

namespace {

TEST(FrameTest, FreeingAFrameTakesTheNewerOnesAlong) {
    size_t before = hmem_total_blocks(nullptr);
    HMEM_CTX *a = hmem_stackframe();
    HMEM_CTX *b = hmem_stackframe();
    HMEM_CTX *c = hmem_stackframe_pool(1000);
    EXPECT_EQ(c, hmem_tos());
    hmem_free(b);
    EXPECT_EQ(a, hmem_tos());
    hmem_stackframe();
    hmem_stackframe();
    hmem_free(a);
    EXPECT_EQ(before, hmem_total_blocks(nullptr));
}

TEST(FrameTest, GuardNoticesThatItsFrameIsGone) {
    hmem_frame outer;
    {
        hmem_frame inner;
        hmem_free(inner);
        hmem_stackframe(); // most likely at the same address
    }
    EXPECT_NE(outer, hmem_tos());
    hmem_free(hmem_tos());
    EXPECT_EQ(outer, hmem_tos());
}

TEST(FrameTest, WithoutAFrameOneIsOpenedAndStays) {
    setup_logging_stdout();
    testing::internal::CaptureStdout();
    HMEM_CTX *opened = hmem_tos();
    EXPECT_EQ(opened, hmem_tos());
    EXPECT_EQ("no hmem stackframe around, leaking memory\n",
              testing::internal::GetCapturedStdout());
    gfree_debugsyms();
    hmem_free(opened);
}

TEST(FrameTest, MovedMemorySurvives) {
    int *kept;
    {
        hmem_frame frame;
        kept = hmem_steal(nullptr, hmem_zero<int>(frame));
    }
    EXPECT_EQ(0, *kept);
    hmem_free(kept);
}

} // namespace
