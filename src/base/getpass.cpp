#include "base/getpass.h"

#include "base/system.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <map>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

namespace {

// All that a user ends a program with: the terminal must not stay without echo. And SIGCONT: a
// shell that continues a stopped program has put the echo back.
constexpr int interrupts[] = {SIGINT, SIGQUIT, SIGTERM, SIGCONT};
volatile sig_atomic_t interrupted = 0;

// A terminal whose window or connection was closed reads like the end of input, which is the empty
// password.
bool hung_up(int fd) {
    termios settings;
    return tcgetattr(fd, &settings) != 0 && errno == EIO;
}

// With a mask, signals outside it get through while the line is awaited, and an interrupt ends it.
// After any other one the terminal gets these settings again.
std::optional<secret> read_line_masked(int fd, bool end_is_empty, const sigset_t *mask,
                                       const termios *silent) {
    secret line(longest_password + 1);
    size_t length = 0;
    while (length < line.size()) {
        pollfd ready = {fd, POLLIN, 0};
        if (mask && ppoll(&ready, 1, nullptr, mask) == -1) {
            if (errno != EINTR || interrupted)
                return {};
            if (silent)
                tcsetattr(fd, TCSANOW, silent);
            continue;
        }
        uint8_t *next = line.data() + length;
        ssize_t got = read(fd, next, 1);
        if (got == -1 && errno == EAGAIN && poll(&ready, 1, -1) == 1)
            continue;
        if (got == -1 && errno == EINTR)
            continue;
        if (got == -1 || (got == 0 && (hung_up(fd) || (!end_is_empty && length == 0))))
            return {};
        if (got == 0 || *next == '\n') {
            line.resize(length);
            return line;
        }
        length++;
    }
    errno = EMSGSIZE;
    return {};
}

void put(int fd, const char *text) { (void)!write(fd, text, strlen(text)); }

} // namespace

std::optional<secret> read_line(int fd, bool end_is_empty) {
    return read_line_masked(fd, end_is_empty, nullptr, nullptr);
}

std::optional<secret> rep_getpass(const char *prompt) {
    unique_fd terminal(open("/dev/tty", O_RDWR | O_CLOEXEC | O_NOCTTY));
    const int in = terminal ? terminal.get() : STDIN_FILENO;
    const int out = terminal ? terminal.get() : STDERR_FILENO;
    termios settings, silent;
    tcdrain(in); // a background job stops here, before it takes the shell's settings for its own
    const bool has_echo = tcgetattr(in, &settings) == 0 && settings.c_lflag & ECHO;

    // Interrupts are blocked except while the line is awaited: none can slip in between the look at
    // the flag and the wait.
    struct sigaction on_interrupt = {};
    on_interrupt.sa_handler = [](int number) { interrupted = interrupted || number != SIGCONT; };
    sigset_t blocked, before;
    sigemptyset(&blocked);
    std::map<int, struct sigaction> actions;
    for (int number : interrupts) {
        sigaction(number, nullptr, &actions[number]);
        if (actions[number].sa_handler == SIG_IGN && (number == SIGQUIT || number == SIGTERM))
            continue; // a script wants them to end nothing
        sigaction(number, &on_interrupt, nullptr);
        sigaddset(&blocked, number);
    }
    sigprocmask(SIG_BLOCK, &blocked, &before);

    bool echo_off = false;
    if (has_echo) {
        silent = settings;
        silent.c_lflag &= ~tcflag_t{ECHO};
        echo_off = tcsetattr(in, TCSAFLUSH, &silent) == 0;
    }

    put(out, prompt);
    // A connection that broke off is no empty password.
    std::optional<secret> password =
        read_line_masked(in, false, &before, echo_off ? &silent : nullptr);
    const int error = errno;
    if (!password)
        tcflush(in, TCIFLUSH); // or the shell shows what is left of the line, and runs it
    if (echo_off)
        tcsetattr(in, TCSANOW, &settings);
    put(out, "\n");

    for (const auto &[number, action] : actions)
        sigaction(number, &action, nullptr);
    signal(SIGINT, SIG_DFL);
    sigprocmask(SIG_SETMASK, &before, nullptr);
    if (interrupted) {
        printf("Interupted by signal.\n");
        fflush(stdout);
        exit(1);
    }
    errno = error;
    return password;
}
