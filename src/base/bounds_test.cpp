#include "base/bounds.h"

#include <gtest/gtest.h>

namespace {

TEST(Bounds, NothingBeyondTheEnd) {
    EXPECT_FALSE(trans_oob(10, 4, 6));
    EXPECT_TRUE(trans_oob(10, 4, 7));
    EXPECT_TRUE(trans_oob(10, 0xFFFFFFFF, 2));
    const DATA_BLOB blob{1, 2, 3, 4, 'a', 0, 'b'};
    const uint8_t *start = blob.data();
    EXPECT_EQ(get_safe_SVAL(blob, start, 5, -1), 'b' << 8);
    EXPECT_EQ(get_safe_SVAL(blob, start, 6, -1), -1);
    EXPECT_EQ(get_safe_IVAL(blob, start, 0, -1), 0x04030201);
    EXPECT_EQ(get_safe_IVAL(blob, start + 1, SIZE_MAX - 1, -1), -1);
    EXPECT_FALSE(is_offset_safe(std::span(blob).subspan(1), start, 2));
    EXPECT_STREQ(get_safe_str_ptr(blob, start, 4), "a");
    EXPECT_EQ(get_safe_str_ptr(blob, start, 6), nullptr);
    EXPECT_EQ(utf16_len_n(u"ab", 10), 6u);
    EXPECT_EQ(utf16_len_n(u"ab", 4), 4u);
    EXPECT_EQ(ascii_len_n("ab", 2), 2u);
    EXPECT_EQ(ascii_len_n("ab", 9), 3u);
}

} // namespace
