#include "base/system.h"

#include "base/become_daemon.h"
#include "base/signals.h"
#include "base/sys_calls.h"

#include <gtest/gtest.h>

#include <cerrno>

namespace {

TEST(SystemTest, InterruptedReadGoesOn) {
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    signal_handler before = CatchSignal(SIGALRM, alarm_handler);
    alarm_flag = 0;
    pid_t child = sys_fork();
    if (child == 0) {
        kill(getppid(), SIGALRM);
        usleep(20000);
        _exit(write(ends[1], "x", 1) == 1 ? 0 : 1);
    }
    char byte = 0;
    EXPECT_EQ(1, sys_read(ends[0], &byte, 1));
    EXPECT_EQ(1, alarm_flag);
    waitpid(child, nullptr, 0);
    CatchSignal(SIGALRM, before);
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    EXPECT_EQ(-1, sys_read(ends[0], &byte, 1));
    EXPECT_EQ(EAGAIN, errno);
    close(ends[0]);
    close(ends[1]);
}

std::string output_of(const char *command, int &status) {
    int fd = sys_popen(command);
    std::string text;
    char byte;
    while (fd != -1 && sys_read(fd, &byte, 1) == 1)
        text += byte;
    status = sys_pclose(fd);
    return text;
}

TEST(SystemTest, PopenRunsAPathWithoutShell) {
    int status;
    EXPECT_EQ("a $HOME;b\n", output_of(" /bin/echo \ta   $HOME;b ", status));
    EXPECT_EQ(0, status);
    EXPECT_EQ("", output_of("/nonexistent", status));
    EXPECT_EQ(127, WEXITSTATUS(status));
    EXPECT_EQ("", output_of("echo a", status)); // no search of PATH
    EXPECT_EQ(127, WEXITSTATUS(status));
    EXPECT_EQ(-1, sys_popen("  "));
    EXPECT_EQ(EINVAL, errno);
    EXPECT_EQ(-1, sys_pclose(12345));
}

TEST(SystemTest, CreationTimeIsTheEarliest) {
    stat_ex status;
    EXPECT_EQ(-1, sys_stat("/nonexistent", status));
    EXPECT_EQ(0, sys_stat("/", status));
    EXPECT_EQ(0, status.size);
    EXPECT_TRUE(status.calculated_btime);
    status.ctime = {50, 0};
    status.atime = {0, 0}; // none
    update_stat_ex_mtime(status, {40, 0});
    EXPECT_EQ(40, status.btime.tv_sec);
    status.atime = {30, 0};
    update_stat_ex_mtime(status, {60, 0});
    EXPECT_EQ(30, status.btime.tv_sec);
    update_stat_ex_create_time(status, {7, 0});
    update_stat_ex_mtime(status, {6, 0});
    EXPECT_EQ(7, status.btime.tv_sec);
}

TEST(SystemTest, DaemonsStandAlone) {
    pid_t child = sys_fork();
    if (child == 0) {
        become_daemon(false, false);
        struct stat null, in, out;
        bool good = stat("/dev/null", &null) == 0 && fstat(0, &in) == 0 && fstat(1, &out) == 0 &&
                    in.st_rdev == null.st_rdev && out.st_rdev == null.st_rdev;
        _exit(good && getsid(0) == getpid() ? 0 : 1);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
}

TEST(SystemTest, PlainCallsHaveNamesOfTheSuite) {
    FILE *null = sys_fopen("/dev/null", "r");
    EXPECT_EQ(0, sys_ftell(null));
    fclose(null);
    int status;
    EXPECT_EQ(-1, sys_waitpid(getpid(), &status, WNOHANG)); // not a child of its own
}

TEST(SystemTest, PeerOfALocalSocket) {
    int ends[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, ends));
    uid_t uid = -1;
    EXPECT_EQ(0, sys_getpeereid(ends[0], uid));
    EXPECT_EQ(geteuid(), uid);
    close(ends[0]);
    close(ends[1]);
    EXPECT_EQ(-1, sys_usleep(1000000));
}

} // namespace
