/*
 * Runs the wrappers against the real system: creation times, disk space, limits, socket peers and
 * plain aliases.
 */
#include "base/sys_calls.h"
#include "base/testing.h"

namespace {

TEST(SysCallsTest, CreationTimeIsTheEarliest) {
    stat_ex status;
    EXPECT_EQ(-1, sys_stat("/nonexistent", status));
    EXPECT_EQ(0, sys_stat("/", status));
    EXPECT_EQ(0, status.size);
    EXPECT_TRUE(status.calculated_btime);
    status.ctime = {50, 0};
    status.atime = {0, 0}; // none
    // The zero access time is passed over, which leaves the smaller of 50 and 40.
    update_stat_ex_mtime(status, {40, 0});
    EXPECT_EQ(40, status.btime.tv_sec);
    status.atime = {30, 0};
    update_stat_ex_mtime(status, {60, 0});
    EXPECT_EQ(30, status.btime.tv_sec);
    update_stat_ex_create_time(status, {7, 0});
    // 6 is earlier than 7, yet a creation time that was set explicitly stays.
    update_stat_ex_mtime(status, {6, 0});
    EXPECT_EQ(7, status.btime.tv_sec);
}

TEST(SysCallsTest, SpaceAndLimits) {
    uint64_t free = 0, size = 0;
    EXPECT_EQ(0, sys_fsusage("/", free, size));
    EXPECT_GT(size, 0u);
    EXPECT_EQ(-1, sys_fsusage("/nonexistent", free, size));
    // Limits belong to a process, so the child takes the lowered one with it and the other tests
    // keep theirs.
    in_child([] { EXPECT_EQ(200, set_maxfiles(200)); });
    EXPECT_EQ(-1, sys_usleep(1000000));
}

TEST(SysCallsTest, PeerOfALocalSocket) {
    int ends[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, ends));
    // Starts with a value that the real user should not have, so an answer never filled in would
    // show.
    uid_t uid = -1;
    EXPECT_EQ(0, sys_getpeereid(ends[0], uid));
    EXPECT_EQ(geteuid(), uid);
    close(ends[0]);
    close(ends[1]);
}

TEST(SysCallsTest, PlainCallsHaveNamesOfTheSuite) {
    FILE *null = sys_fopen("/dev/null", "r");
    EXPECT_EQ(0, sys_ftell(null));
    fclose(null);
    int status;
    EXPECT_EQ(-1, sys_waitpid(getpid(), &status, WNOHANG)); // not a child of its own
}

} // namespace
