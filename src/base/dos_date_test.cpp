#include "base/dos_date.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

TEST(DosDateTest, ThreeFormsThereAndBack) {
    uint8_t b[12];
    push_dos_date(b, 0, 1000000000, 0);
    push_dos_date2(b, 4, 1000000000, 0);
    push_dos_date3(b, 8, 1000000000, 3600);
    EXPECT_EQ((std::vector<uint8_t>{0xD4, 0x0D, 0x29, 0x2B, 0x29, 0x2B, 0xD4, 0x0D, 0xF0, 0xBB,
                                    0x9A, 0x3B}),
              std::vector<uint8_t>(b, b + 12));
    for (int zone : {0, 3600, -7200}) {
        push_dos_date(b, 0, 1000000000, zone);
        push_dos_date2(b, 4, 1000000000, zone);
        push_dos_date3(b, 8, 1000000000, zone);
        EXPECT_EQ(1000000000, pull_dos_date(b, zone));
        EXPECT_EQ(1000000000, pull_dos_date2(b + 4, zone));
        EXPECT_EQ(1000000000, pull_dos_date3(b + 8, zone));
    }
    for (time_t none : {0, -1}) {
        push_dos_date3(b, 0, none, 3600);
        EXPECT_EQ(none, pull_dos_date3(b, 3600));
    }
    push_dos_date(b, 0, 0, 3600);
    EXPECT_EQ(0, pull_dos_date(b, 3600));
    push_dos_date(b, 0, 4354819198, 0); // the last moment of 2107
    EXPECT_EQ(127 + 80, interpret_dos_date(0xFF9FBF7D).tm_year);
    EXPECT_EQ(4354819198, pull_dos_date(b, 0));
    push_dos_date(b, 0, 4354819200, 0); // later years lose their top bits
    EXPECT_EQ(315532800, pull_dos_date(b, 0));
}

} // namespace
