#include "base/util_sec.h"

#include "base/system.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

// Runs in a child, which may lose its rights.
bool in_child(const std::function<bool()> &test) {
    pid_t child = sys_fork();
    if (child == 0)
        _exit(test() ? 0 : 1);
    int status;
    waitpid(child, &status, 0);
    return status == 0;
}

TEST(UtilSecTest, SwitchingBackAndForth) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    EXPECT_TRUE(in_child([] {
        sec_init();
        save_re_uid();
        set_effective_uid(65534);
        bool switched = getuid() == 65534 && geteuid() == 65534;
        restore_re_uid();
        save_re_gid();
        set_effective_gid(65534);
        switched = switched && getgid() == 0 && getegid() == 65534;
        restore_re_gid();
        return switched && getuid() == 0 && geteuid() == 0 && getegid() == 0;
    }));
}

TEST(UtilSecTest, NoWayBack) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    EXPECT_TRUE(in_child([] {
        sec_init();
        become_user_permanently(65534, 65534);
        gid_t group;
        return setuid(0) == -1 && getgid() == 65534 && getgroups(1, &group) == 1 && group == 65534;
    }));
}

TEST(UtilSecDeathTest, OrdinaryUserStaysWhatHeIs) {
    // In a fresh process: who started this one may be recorded already.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(
        {
            if (geteuid() == 0 && setresuid(65534, 65534, 65534) != 0)
                _exit(2);
            sec_init();
            uid_t uid = geteuid();
            gain_root_privilege(); // fails without a word
            _exit(non_root_mode() && !is_setuid_root() && geteuid() == uid ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
}

TEST(UtilSecDeathTest, FailedChangeOfRootIsFatal) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    EXPECT_EXIT(
        {
            sec_init();
            if (setresuid(65534, 65534, 65534) == 0)
                gain_root_privilege();
            _exit(0);
        },
        testing::ExitedWithCode(1), "");
}

} // namespace
