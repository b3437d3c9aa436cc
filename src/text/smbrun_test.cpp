#include "base/signals.h"
#include "base/util_file.h"
#include "text/smbrun.h"

#include <gtest/gtest.h>

namespace {

TEST(SmbrunTest, ResultsOfCommands) {
    signal_handler before = CatchChild(); // would take the status of any child
    EXPECT_EQ(0, smbrun("true"));
    EXPECT_EQ(3, smbrun("exit 3"));
    EXPECT_EQ(127, smbrun("/nonexistent"));
    EXPECT_EQ(SIGKILL, smbrun_no_sanitize("kill -9 $$"));
    EXPECT_NE(before, CatchSignal(SIGCHLD, before)); // is back in its place
}

TEST(SmbrunTest, HandlerOfTheEventLoopComesBackWhole) {
    struct sigaction handler = {}, before, after;
    handler.sa_sigaction = [](int, siginfo_t *, void *) {};
    handler.sa_flags = SA_SIGINFO;
    sigaction(SIGCHLD, &handler, &before);
    EXPECT_EQ(0, smbrun("true"));
    sigaction(SIGCHLD, &before, &after);
    EXPECT_EQ(handler.sa_sigaction, after.sa_sigaction);
    EXPECT_TRUE(after.sa_flags & SA_SIGINFO);
}

TEST(SmbrunTest, OutputIsInAFileWithoutName) {
    int fd = -1;
    EXPECT_EQ(7, smbrun_no_sanitize("echo a b; exit 7", &fd));
    ASSERT_NE(-1, fd);
    struct stat status;
    EXPECT_EQ(0, fstat(fd, &status));
    EXPECT_EQ(0u, status.st_nlink);
    EXPECT_EQ("a b\n", fd_load(fd));
    close(fd);
}

TEST(SmbrunTest, SpecialCharactersAreEscaped) {
    int fd = -1;
    EXPECT_EQ(0, smbrun("echo a;b $HOME", &fd));
    EXPECT_EQ("a;b $HOME\n", fd_load(fd));
    close(fd);
    EXPECT_EQ(82, smbrun("echo \xff"));
}

TEST(SmbrunTest, CommandsDoNotInheritIgnoredSignals) {
    signal_handler before[] = {CatchSignal(SIGPIPE, SIG_IGN), CatchSignal(SIGALRM, SIG_IGN)};
    EXPECT_EQ(SIGPIPE, smbrun_no_sanitize("kill -PIPE $$"));
    EXPECT_EQ(SIGALRM, smbrun_no_sanitize("kill -ALRM $$"));
    CatchSignal(SIGPIPE, before[0]);
    CatchSignal(SIGALRM, before[1]);
}

TEST(SmbrunTest, SecretArrivesOnStandardInput) {
    EXPECT_EQ(0, smbrunsecret("read x; test \"$x\" = geheim", secret("geheim\n")));
    EXPECT_EQ(5, smbrunsecret("cat >/dev/null; exit 5", secret("geheim\n")));
}

TEST(SmbrunTest, CommandsRunAsTheCurrentUser) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    current_user = {65534, 65534};
    int fd = -1;
    EXPECT_EQ(0, smbrun_no_sanitize("id -u; id -G", &fd));
    current_user = {};
    EXPECT_EQ("65534\n65534\n", fd_load(fd));
    close(fd);
}

} // namespace
