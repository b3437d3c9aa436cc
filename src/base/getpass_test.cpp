#include "base/getpass.h"
#include "base/testing.h"

#include <csignal>
#include <poll.h>
#include <pty.h>
#include <sys/ioctl.h>
#include <sys/resource.h>

namespace {

TEST(GetpassTest, LinesOfADescriptor) {
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    const std::string input =
        "first\n" + std::string(255, 'x') + "\n\nlast\n" + std::string(256, 'x');
    ASSERT_TRUE(write_all(ends[1], input.data(), input.size()));
    close(ends[1]);
    for (const std::string &line :
         {std::string("first"), std::string(255, 'x'), std::string(), std::string("last")})
        EXPECT_EQ(line, read_line(ends[0])->text());
    EXPECT_FALSE(read_line(ends[0])); // nothing is cut
    EXPECT_EQ(EMSGSIZE, errno);
    EXPECT_EQ("", read_line(ends[0])->text());
    close(ends[0]);
    EXPECT_FALSE(read_line(ends[0])); // a failure is not the empty password
}

// Whoever shares the input may have made it so.
TEST(GetpassTest, AnInputThatDoesNotBlockIsWaitedFor) {
    int ends[2];
    ASSERT_EQ(0, pipe2(ends, O_NONBLOCK));
    const pid_t child = sys_fork();
    if (child == 0) {
        msleep(50);
        _exit(!write_all(ends[1], "geheim\n", 7));
    }
    const auto password = read_line(ends[0]);
    ASSERT_TRUE(password) << strerror(errno);
    EXPECT_EQ("geheim", password->text());
    waitpid(child, nullptr, 0);
    close(ends[0]);
    close(ends[1]);
}

TEST(GetpassTest, WithoutATerminalTheStandardStreamsServe) {
    int in[2], out[2];
    ASSERT_EQ(0, pipe(in));
    ASSERT_EQ(0, pipe(out));
    ASSERT_TRUE(write_all(in[1], "geheim\nnext", 11));
    in_child([&] {
        setsid(); // leaves the terminal behind
        dup2(in[0], STDIN_FILENO);
        dup2(out[1], STDERR_FILENO);
        EXPECT_EQ("geheim", rep_getpass("Old password:")->text());
    });
    in_child([] { // the end of input is not the empty password
        setsid();
        const unique_fd nothing(open("/dev/null", O_RDWR));
        dup2(nothing.get(), STDIN_FILENO);
        dup2(nothing.get(), STDERR_FILENO);
        EXPECT_FALSE(rep_getpass("Old password:"));
    });
    char shown[50];
    EXPECT_EQ("Old password:\n", std::string(shown, sys_read(out[0], shown, sizeof(shown))));
    EXPECT_EQ("next", std::string(shown, sys_read(in[0], shown, sizeof(shown))));
    for (int fd : {in[0], in[1], out[0], out[1]})
        close(fd);
}

TEST(GetpassTest, AWaitThatFailsGivesNoPassword) {
    in_child([] {
        setsid();
        const rlimit none = {0, 0}; // poll refuses more descriptors than this
        ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &none));
        EXPECT_FALSE(rep_getpass("Old password:"));
    });
}

TEST(GetpassTest, AClosedTerminalGivesNoPassword) {
    int master;
    const pid_t child = forkpty(&master, nullptr, nullptr, nullptr);
    ASSERT_NE(-1, child);
    if (child == 0) {
        signal(SIGHUP, SIG_IGN); // which may come later than the end of input
        const bool given = rep_getpass(":") || rep_getpass(":") || read_line(STDIN_FILENO);
        _exit(given ? 43 : 42);
    }
    char prompt;
    EXPECT_EQ(1, sys_read(master, &prompt, 1));
    close(master);
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(42, WEXITSTATUS(status));
}

// Its shell shows no echo while a command is being typed, and all of it to a job in the foreground.
TEST(GetpassTest, ABackgroundJobStopsBeforeItReadsTheSettings) {
    int master;
    const pid_t shell = forkpty(&master, nullptr, nullptr, nullptr);
    ASSERT_NE(-1, shell);
    if (shell == 0) {
        termios settings;
        tcgetattr(STDIN_FILENO, &settings);
        settings.c_lflag &= ~tcflag_t{ECHO};
        tcsetattr(STDIN_FILENO, TCSANOW, &settings);
        const pid_t job = fork();
        if (job == 0) {
            setpgid(0, 0);
            rep_getpass("Old password:");
            _exit(0);
        }
        int status;
        waitpid(job, &status, WUNTRACED);
        kill(job, SIGKILL);
        _exit(WIFSTOPPED(status) ? WSTOPSIG(status) : 0);
    }
    EXPECT_TRUE(write_all(master, "\n", 1)); // or a job that went on would wait for ever
    int status;
    waitpid(shell, &status, 0);
    EXPECT_EQ(SIGTTOU, WEXITSTATUS(status)); // not SIGTTIN, of the first byte
    close(master);
}

TEST(GetpassTest, AnIgnoredTerminationStaysIgnored) {
    int master;
    const pid_t child = forkpty(&master, nullptr, nullptr, nullptr);
    ASSERT_NE(-1, child);
    if (child == 0) {
        signal(SIGTERM, SIG_IGN);
        const auto password = rep_getpass(":");
        _exit(password && password->text() == "geheim" && signal(SIGTERM, SIG_DFL) == SIG_IGN ? 42
                                                                                              : 43);
    }
    char prompt;
    EXPECT_EQ(1, sys_read(master, &prompt, 1));
    kill(child, SIGTERM);
    EXPECT_TRUE(write_all(master, "geheim\n", 7));
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(42, WEXITSTATUS(status));
    close(master);
}

// A child with a terminal of its own asks for a password; what it shows comes through the master.
class TerminalTest : public testing::Test {
  protected:
    void SetUp() override {
        child_ = forkpty(&master_, nullptr, nullptr, nullptr);
        ASSERT_NE(-1, child_);
        if (child_ == 0) {
            const auto password = rep_getpass("Old password:");
            const bool good = password ? password->text() == "geheim" : errno == EMSGSIZE;
            termios settings;
            tcgetattr(STDIN_FILENO, &settings);
            int left = 0;
            ioctl(STDIN_FILENO, FIONREAD, &left);
            _exit(good && settings.c_lflag & ECHO && left == 0 ? 42 : 43);
        }
        shown_until(":");
    }
    void shown_until(std::string_view end) {
        pollfd ready = {master_, POLLIN, 0};
        char buffer[100];
        while (!shown_.ends_with(end) && poll(&ready, 1, 5000) == 1) {
            ssize_t got = read(master_, buffer, sizeof(buffer));
            if (got <= 0)
                break;
            shown_.append(buffer, got);
        }
    }
    int status() {
        int status;
        waitpid(child_, &status, 0);
        close(master_);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    int master_ = -1;
    pid_t child_ = -1;
    std::string shown_;
};

TEST_F(TerminalTest, PasswordIsNotShown) {
    EXPECT_TRUE(write_all(master_, "geheim\n", 7));
    shown_until("\n");
    EXPECT_EQ("Old password:\r\n", shown_);
    EXPECT_EQ(42, status());
}

TEST_F(TerminalTest, TheRestOfALineThatIsTooLongIsNoCommand) {
    const std::string line = std::string(300, 'x') + "\n";
    EXPECT_TRUE(write_all(master_, line.data(), line.size()));
    EXPECT_EQ(42, status());
}

// As a shell does with a program that was stopped.
TEST_F(TerminalTest, NorAfterTheProcessWasContinued) {
    termios settings;
    tcgetattr(master_, &settings);
    settings.c_lflag |= ECHO;
    tcsetattr(master_, TCSANOW, &settings);
    kill(child_, SIGCONT);
    for (int tries = 0; settings.c_lflag & ECHO && tries < 1000; tries++) {
        msleep(1);
        tcgetattr(master_, &settings);
    }
    EXPECT_TRUE(write_all(master_, "geheim\n", 7));
    shown_until("\n");
    EXPECT_EQ("Old password:\r\n", shown_);
    EXPECT_EQ(42, status());
}

TEST_F(TerminalTest, InterruptEndsTheProcess) {
    EXPECT_TRUE(write_all(master_, "geh\x03", 4));
    shown_until("signal.\r\n");
    EXPECT_TRUE(shown_.ends_with("\r\nInterupted by signal.\r\n")) << shown_;
    EXPECT_EQ(1, status());
}

// What was typed by then would appear at the shell's prompt.
TEST_F(TerminalTest, NothingIsLeftAfterATermination) {
    const unique_fd terminal(open(ptsname(master_), O_RDWR | O_NOCTTY));
    EXPECT_TRUE(write_all(master_, "geh", 3));
    kill(child_, SIGTERM);
    shown_until("signal.\r\n");
    termios settings;
    tcgetattr(terminal.get(), &settings);
    settings.c_lflag &= ~tcflag_t{ICANON};
    tcsetattr(terminal.get(), TCSANOW, &settings);
    pollfd left = {terminal.get(), POLLIN, 0};
    EXPECT_EQ(0, poll(&left, 1, 0));
    EXPECT_EQ(1, status());
}

TEST_F(TerminalTest, SoDoesQuitting) {
    EXPECT_TRUE(write_all(master_, "geh\x1c", 4));
    shown_until("signal.\r\n");
    EXPECT_EQ(1, status());
}

} // namespace
