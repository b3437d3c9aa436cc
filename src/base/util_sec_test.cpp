#include "base/testing.h"
#include "base/util_sec.h"

namespace {

TEST(UtilSecTest, SwitchingBackAndForth) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    in_child([] {
        sec_init();
        save_re_uid();
        set_effective_uid(65534);
        EXPECT_EQ(65534u, getuid());
        EXPECT_EQ(65534u, geteuid());
        restore_re_uid();
        save_re_gid();
        set_effective_gid(65534);
        EXPECT_EQ(0u, getgid());
        EXPECT_EQ(65534u, getegid());
        restore_re_gid();
        EXPECT_EQ(0u, getuid());
        EXPECT_EQ(0u, geteuid());
        EXPECT_EQ(0u, getegid());
    });
}

TEST(UtilSecTest, NoWayBack) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    in_child([] {
        sec_init();
        become_user_permanently(65534, 65534);
        EXPECT_EQ(-1, setuid(0));
        EXPECT_EQ(65534u, getgid());
        gid_t group = 0;
        EXPECT_EQ(1, getgroups(1, &group));
        EXPECT_EQ(65534u, group);
    });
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
