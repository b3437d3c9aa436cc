#include "base/child.h"

#include "base/debug.h"
#include "base/system.h"
#include "base/util_file.h"

#include <algorithm>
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
    execv(options.program ? options.program : argv[0], argv.data());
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
    child_options shell = options;
    shell.program = "/bin/sh";
    return start_child({"sh", "-c", command}, shell);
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

struct popen_entry {
    int fd;
    pid_t child;
};
static std::vector<popen_entry> popen_list;

int sys_popen(const std::string &command) {
    std::vector<std::string> words;
    for (size_t begin = 0; (begin = command.find_first_not_of(" \t", begin)) != command.npos;) {
        size_t end = std::min(command.find_first_of(" \t", begin), command.size());
        words.push_back(command.substr(begin, end - begin));
        begin = end;
    }
    if (words.empty()) {
        errno = EINVAL;
        return -1;
    }
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return -1;
    unique_fd reader(ends[0]), writer(ends[1]);
    pid_t child = start_child(words, {.out = writer.get()});
    if (child == -1)
        return -1;
    popen_list.push_back({reader.get(), child});
    return reader.release();
}

int sys_pclose(int fd) {
    auto entry = std::find_if(popen_list.begin(), popen_list.end(),
                              [fd](const popen_entry &e) { return e.fd == fd; });
    if (entry == popen_list.end())
        return -1;
    pid_t child = entry->child;
    popen_list.erase(entry);
    if (close(fd) != 0)
        return -1;
    return wait_child(child);
}

std::optional<std::string> file_pload(const std::string &command) {
    int fd = sys_popen(command);
    if (fd == -1)
        return {};
    std::string output = fd_load(fd).value_or("");
    sys_pclose(fd);
    if (output.empty())
        return {};
    return output;
}

std::vector<std::string> file_lines_pload(const std::string &command) {
    return file_lines_parse(file_pload(command).value_or(""));
}
