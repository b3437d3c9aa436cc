#include "base/system.h"
#include "base/testing.h"
#include "base/util_file.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"
#include "config/pidfile.h"

namespace {

class PidfileTest : public testing::Test {
  protected:
    PidfileTest() {
        config_ = get_dyn_CONFIGFILE();
        piddir_ = lp_piddir();
        set_dyn_CONFIGFILE("/some/where/other.conf");
        EXPECT_TRUE(lp_do_parameter(-1, "pid directory", dir_));
        file_ = dir_ + "/pwd-other.conf.pid";
    }
    ~PidfileTest() override {
        set_dyn_CONFIGFILE(config_);
        lp_do_parameter(-1, "pid directory", piddir_);
    }
    const std::string dir_ = test_directory();
    std::string config_, piddir_, file_;
};

TEST_F(PidfileTest, StaleFilesAreRemoved) {
    EXPECT_EQ(0, pidfile_pid("pwd"));
    for (const std::string &content :
         {std::string("0"), std::string("text"), std::string(), std::to_string(getpid())}) {
        ASSERT_TRUE(file_save(file_, content));
        EXPECT_EQ(0, pidfile_pid("pwd")) << content;
        EXPECT_NE(0, access(file_.c_str(), F_OK)) << content;
    }
}

TEST_F(PidfileTest, RunsOnce) {
    pidfile_create("pwd");
    EXPECT_EQ(std::to_string(getpid()) + "\n", file_load(file_));
    EXPECT_EQ(getpid(), pidfile_pid("pwd"));
    EXPECT_EXIT(pidfile_create("pwd"), testing::ExitedWithCode(1), "");

    pidfile_unlink();
    EXPECT_EQ(0, pidfile_pid("pwd"));
    pidfile_unlink(); // nothing left to remove
}

TEST_F(PidfileTest, BelongsToTheProcessThatMadeIt) {
    pidfile_create("pwd");
    in_child([parent = getpid()] {
        EXPECT_EQ(parent, pidfile_pid("pwd"));
        pidfile_unlink();
    });
    EXPECT_EQ(0, access(file_.c_str(), F_OK));
    pidfile_unlink();
    EXPECT_NE(0, access(file_.c_str(), F_OK));
}

TEST_F(PidfileTest, OfManyAtOnceOneRuns) {
    for (int round = 0; round < 10; round++) {
        if (round % 2) { // somebody has ended without a word
            ASSERT_TRUE(file_save(file_, "999999999\n"));
        }
        int running[2], end[2];
        ASSERT_EQ(0, pipe(running));
        ASSERT_EQ(0, pipe(end));
        for (int i = 0; i < 8; i++)
            if (sys_fork() == 0) {
                close(end[1]);
                pidfile_create("pwd"); // exits, in all but one
                write_all(running[1], "x", 1);
                close(running[1]);
                char byte;
                sys_read(end[0], &byte, 1); // until the parent closes its end
                _exit(0);
            }
        close(running[1]);
        char bytes[8];
        size_t count = 0;
        for (ssize_t got; (got = sys_read(running[0], bytes, sizeof bytes)) > 0;)
            count += got;
        EXPECT_EQ(1u, count) << "round " << round;
        for (int fd : {running[0], end[0], end[1]})
            close(fd);
        while (wait(nullptr) > 0)
            ;
    }
}

TEST_F(PidfileTest, LockOfAnotherProcessCounts) {
    int ready[2], done[2];
    ASSERT_EQ(0, pipe(ready));
    ASSERT_EQ(0, pipe(done));
    pid_t child = sys_fork();
    if (child == 0) {
        close(done[1]);
        pidfile_create("pwd");
        write_all(ready[1], "x", 1);
        char byte;
        sys_read(done[0], &byte, 1); // until the parent closes its end
        _exit(0);
    }
    char byte;
    EXPECT_EQ(1, sys_read(ready[0], &byte, 1));
    EXPECT_EQ(child, pidfile_pid("pwd"));
    EXPECT_EXIT(pidfile_create("pwd"), testing::ExitedWithCode(1), "");
    close(done[1]);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(0, pidfile_pid("pwd"));
    for (int fd : {ready[0], ready[1], done[0]})
        close(fd);
}

} // namespace
