#include "base/child.h"

#include "base/debug.h"
#include "base/system.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <sys/wait.h>
#include <unistd.h>

namespace {

bool redirect(int from, int to, const char *name) {
    if (from == -1 || dup2(from, to) == to)
        return true;
    DEBUG(2, "Failed to create %s file descriptor\n", name);
    return false;
}

[[noreturn]] void run(const std::vector<char *> &argv, const child_options &options) {
    for (int number : {SIGPIPE, SIGALRM, SIGXFSZ}) // ignored by us; a program would inherit that
        signal(number, SIG_DFL);
    if (!redirect(options.in, STDIN_FILENO, "stdin") ||
        !redirect(options.out, STDOUT_FILENO, "stdout"))
        _exit(options.redirect_failed);
    if (int status = options.prepare ? options.prepare() : 0)
        _exit(status);
    close_range(STDERR_FILENO + 1, ~0U, 0);
    execv(argv[0], argv.data());
    _exit(options.exec_failed);
}

} // namespace

pid_t start_child(const std::vector<std::string> &argv, const child_options &options) {
    std::vector<char *> arguments;
    for (const std::string &argument : argv)
        arguments.push_back(const_cast<char *>(argument.c_str()));
    arguments.push_back(nullptr);
    pid_t child = sys_fork();
    if (child == 0)
        run(arguments, options);
    return child;
}

pid_t start_shell(const std::string &command, const child_options &options) {
    return start_child({"/bin/sh", "-c", command}, options);
}

int wait_child(pid_t child) {
    int status;
    pid_t got;
    while ((got = waitpid(child, &status, 0)) == -1 && errno == EINTR)
        ;
    if (got == child)
        return status;
    DEBUG(2, "waitpid(%d) : %s\n", int(child), strerror(errno));
    return -1;
}
