#include "base/time.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <vector>

namespace {

constexpr time_t last = 0x7FFFFFFF;

class TimeTest : public testing::Test {
  protected:
    static void zone(const char *name) {
        setenv("TZ", name, 1);
        tzset();
    }
    void SetUp() override { zone("UTC0"); }
    void TearDown() override { zone("UTC0"); }
};

TEST_F(TimeTest, NtTimeOfUnixTime) {
    struct {
        time_t t;
        NTTIME nt;
        time_t back;
    } cases[] = {
        {0, 0, 0},
        {1, 116444736010000000, 1},
        {1000000000, 126444736000000000, 1000000000},
        {last, 0x7FFFFFFFFFFFFFFF, last},
        {last + 5, 137919572520000000, last},
        {INT64_MAX, 0x7FFFFFFFFFFFFFFF, last},
        {-1, UINT64_MAX, 0},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(c.nt, unix_to_nt_time(c.t)) << c.t;
        EXPECT_EQ(c.back, nt_time_to_unix(c.nt)) << c.t;
    }
    EXPECT_EQ(0, nt_time_to_unix(116444736000000000)); // 1970 itself is no time
    EXPECT_EQ(6, nt_time_to_unix(116444736000000000 + 55000001 + 9));
    EXPECT_EQ(1, nttime_to_timeval(116444736000000005).tv_usec);
    EXPECT_EQ(0, nttime_to_timeval(5).tv_sec);
    EXPECT_EQ(116444736012345670u, timeval_to_nttime({1, 234567}));
    EXPECT_TRUE(nt_time_is_set(0));

    uint8_t wire[8];
    put_long_date(wire, 1000000000);
    EXPECT_EQ((std::vector<uint8_t>{0x00, 0x80, 0xFF, 0x44, 0xD1, 0x38, 0xC1, 0x01}),
              std::vector<uint8_t>(wire, wire + 8));
    EXPECT_EQ(1000000000, interpret_long_date(wire).tv_sec);
}

TEST_F(TimeTest, Intervals) {
    struct {
        time_t t;
        NTTIME nt;
        const char *text;
    } cases[] = {
        {0, 0, "Now"},
        {-1, 0x8000000000000000, "Never"},
        {90061, ~NTTIME{900610000000}, "1 days, 1 hours, 1 minutes, 1 seconds"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(c.nt, unix_to_nt_time_abs(c.t));
        EXPECT_EQ(c.t, nt_time_to_unix_abs(c.nt));
        EXPECT_EQ(c.text, display_time(c.nt));
    }
    EXPECT_EQ(0, nt_time_to_unix_abs(1)); // not an interval
}

TEST_F(TimeTest, RoundingAndOrder) {
    EXPECT_EQ(5, convert_timespec_to_time_t({5, 500000000}));
    EXPECT_EQ(6, convert_timespec_to_time_t({5, 500000001}));
    timespec t = {5, 1999};
    round_timespec(TIMESTAMP_NTTIME, t);
    EXPECT_EQ(1999, t.tv_nsec);
    round_timespec(TIMESTAMP_USEC, t);
    EXPECT_EQ(1000, t.tv_nsec);
    dos_filetime_timespec(t);
    EXPECT_EQ(4, t.tv_sec);
    EXPECT_EQ(3, timespec_min({3, 7}, {4, 0}).tv_sec);
    timeval sum = timeval_add({1, 999999}, 0, 2);
    EXPECT_EQ(2, sum.tv_sec);
    EXPECT_EQ(1, sum.tv_usec);
}

TEST_F(TimeTest, ZonesAndTexts) {
    zone("XYZ-2");
    EXPECT_EQ(-7200, get_time_zone(1000000000));
    time_configure(30);
    EXPECT_EQ(-5400, get_time_zone(1000000000));
    time_configure(0);
    EXPECT_EQ("2001/09/09 03:46:40.000007", timeval_string({1000000000, 7}, true));
    EXPECT_EQ("2001/09/09 03:46:40", timeval_string({1000000000, 7}, false));
    EXPECT_EQ("Sun, 09 Sep 2001 03:46:40 XYZ", http_timestring(1000000000));
    EXPECT_EQ("Sun Sep  9 03:46:40 2001 XYZ", timestring(1000000000));
    EXPECT_EQ("Sun Sep  9 03:46:40 2001\n", time_to_asc(1000000000));
    EXPECT_EQ("never", http_timestring(last));
    EXPECT_EQ("NTTIME(0)", nt_time_string(0));
    EXPECT_EQ("9223372036854775807 seconds since the Epoch", timestring(INT64_MAX));
    EXPECT_EQ(1000000000, generalized_to_unix_time("20010909014640.0Z"));
    EXPECT_EQ(0, generalized_to_unix_time("2001090901"));
}

} // namespace
