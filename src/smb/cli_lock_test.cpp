#include "smb/by_heart.h"
#include "smb/cli_lock.h"
#include "smb/socket_pair.h"

#include <limits>
#include <thread>

namespace {

// Type, time-out, unlocked and locked ranges behind the file, 5.
std::string locking(const std::string &words, const std::string &range) {
    return "smb 24 ff0000000500" + words + " 3412" + range;
}

TEST(Locks, TheRangeStandsBehindTheProcess) {
    const std::string unlock = "00000000000001000000", unlock64 = "10000000000001000000";
    expect_operations({
        {"unlock 5 1 2", locking(unlock, "0100000002000000"), "0 ff000000 -", "ok"},
        {"unlock 5 0 0xffffffffffffffff", locking(unlock, "00000000ffffffff"), "0 - -", "ok"},
        {"unlock 5 0x100000005 1", "", "", "fail NT_STATUS_INVALID_PARAMETER"},
        {"unlock64 5 0x100000000 1", locking(unlock64, "000001000000000000000000000001000000"),
         "0 - -", "ok"},
        {"lock 5 1 2 100 0", locking("01006400000000000100", "0100000002000000"), "0 - -", "ok"},
        {"lock 5 1 2 -1 4", locking("0000ffffffff00000100", "0100000002000000"), "0 - -", "ok"},
        {"lock 5 1 2 0 1", locking("00000000000000000100", "0100000002000000"), "0xc0000054 - -",
         "fail"},
        {"lock 5 0x100000005 1 0 1", "", "", "fail"},
        {"lock64 5 0x100000005 1 0 0",
         locking("11000000000000000100", "000001000000050000000000000001000000"), "0 - -", "ok"},
        {"locktype 5 1 2 0 7", locking("07000000000000000100", "0100000002000000"),
         "0xc0000054 - -", "fail NT_STATUS_FILE_LOCK_CONFLICT"},
        {"locktype 5 0x100000005 1 0 1", "", "", "fail NT_STATUS_INVALID_PARAMETER"},
        {"posix_lock 5 1 2 1 1",
         "trans2 8 05000802 010001003412000001000000000000000200000000000000", "0 - -", "ok"},
        {"posix_lock 5 1 2 0 4", "", "", "fail NT_STATUS_INVALID_PARAMETER"},
        {"posix_unlock 5 1 2", "trans2 8 05000802 020000003412000001000000000000000200000000000000",
         "0 - -", "ok"},
    });
}

TEST(Locks, OldServersKnow32Bits) {
    fake_profile old;
    old.capabilities &= ~uint32_t{CAP_LARGE_FILES};
    expect_operations(
        {
            {"lock64 5 1 2 0 0", locking("01000000000000000100", "0100000002000000"), "0 - -",
             "ok"},
            {"lock64 5 0x100000005 1 0 1", "", "", "fail"},
            {"unlock64 5 0 0xffffffffffffffff", locking("00000000000001000000", "00000000ffffffff"),
             "0 - -", "ok"},
            {"unlock64 5 0x100000005 1", "", "", "fail NT_STATUS_INVALID_PARAMETER"},
        },
        old);
}

using LockWaits = smb_socket_pair;
TEST_F(LockWaits, TheClientIsMorePatientThanTheServer) {
    using lock_call = bool (*)(cli_state *, int timeout);
    const lock_call lock = [](cli_state *c, int t) { return cli_lock(c, 5, 0, 1, t, WRITE_LOCK); },
                    lock64 = [](cli_state *c,
                                int t) { return cli_lock64(c, 5, 0, 1, t, WRITE_LOCK); },
                    locktype = [](cli_state *c, int t) {
                        return cli_locktype(c, 5, 0, 1, t, 0) == NT_STATUS_OK;
                    };
    constexpr int for_ever = std::numeric_limits<int>::max();
    const struct {
        lock_call run;
        int timeout, patience;
    } cases[] = {
        {lock, 0, 2000},          {lock, 1000, 7000},         {lock64, 1000, 6000},
        {locktype, 1000, 3000},   {lock, -1, for_ever},       {lock64, -1, for_ever},
        {locktype, -1, for_ever}, {lock, for_ever, for_ever},
    };
    cli->capabilities |= CAP_LARGE_FILES;
    uint16_t mid = 1;
    for (const auto &[run, timeout, patience] : cases) {
        say({mid++, 0x24});
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_TRUE(run(cli, timeout));
        const std::chrono::duration<double, std::milli> waits = cli->reply_until - begin;
        EXPECT_NEAR(waits.count(), patience, 500);
        EXPECT_EQ(cli->timeout, 2000);
    }
    server.reset();
    for (const lock_call run : {lock, lock64, locktype}) {
        EXPECT_FALSE(run(cli, 100));
        EXPECT_EQ(cli->timeout, 2000);
    }
}

TEST_F(LockWaits, ForALockOfTheUnixExtensionsAsLongAsItTakes) {
    cli->timeout = 50;
    const std::jthread grants_late([this] {
        usleep(200000);
        say({1, 0x32, "00000000000000000000000000000000000000000000"});
    });
    EXPECT_EQ(cli_posix_lock(cli, 5, 0, 1, true, WRITE_LOCK), NT_STATUS_OK);
    EXPECT_EQ(cli_posix_lock(cli, 5, 0, 1, false, WRITE_LOCK), NT_STATUS_IO_TIMEOUT);
}

} // namespace
