#include "base/become_daemon.h"
#include "base/signals.h"
#include "base/system.h"
#include "base/testing.h"

#include <cerrno>
#include <poll.h>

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

// Whoever started the program may have blocked the signal, and every wait for a lock would last.
TEST(SystemTest, ATimeLimitHoldsWhateverWasBlocked) {
    in_child([] {
        BlockSignals(true, SIGALRM);
        {
            const time_limit limit(1);
            EXPECT_EQ(-1, poll(nullptr, 0, 5000));
            EXPECT_EQ(1, alarm_flag);
        }
        raise(SIGALRM); // blocked again, or it ends this process
    });
}

// "alarm 60; exec" is how scripts limit the time of a command.
TEST(SystemTest, ATimeLimitLeavesTheAlarmOfTheCaller) {
    alarm(100);
    {
        const time_limit limit(1);
    }
    EXPECT_NE(0u, alarm(0));
}

TEST(SystemTest, ProcessesThatExist) {
    EXPECT_TRUE(process_exists_by_pid(getpid()));
    EXPECT_TRUE(process_exists_by_pid(1));
    pid_t child = sys_fork();
    if (child == 0)
        _exit(0);
    waitpid(child, nullptr, 0);
    EXPECT_FALSE(process_exists_by_pid(child));
    EXPECT_EQ(std::string::npos, get_myname().find('.'));
}

TEST(SystemTest, DaemonsStandAlone) {
    in_child([] {
        become_daemon(false, false);
        EXPECT_EQ(getpid(), getsid(0));
        struct stat null, standard;
        ASSERT_EQ(0, stat("/dev/null", &null));
        for (int fd : {STDIN_FILENO, STDOUT_FILENO}) {
            ASSERT_EQ(0, fstat(fd, &standard));
            EXPECT_EQ(null.st_rdev, standard.st_rdev);
        }
    });
}

} // namespace
