#pragma once
// Child processes that run a program.
#include <functional>
#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

struct child_options {
    const char *program = nullptr; // run instead of argv[0]
    int in = -1;                   // becomes standard input
    int out = -1;                  // becomes standard output
    // Runs in the child before the program; any result but 0 is the child's exit status.
    std::function<int()> prepare = {};
    int redirect_failed = 80; // exit statuses for what goes wrong after the fork
    int exec_failed = 127;
};

// Starts argv[0], a path, with the signals that we ignore at their defaults and no descriptor above
// 2. The child's process id, or -1 when the fork failed.
pid_t start_child(const std::vector<std::string> &argv, const child_options &options = {});
// The same for a command that the shell reads.
pid_t start_shell(const std::string &command, const child_options &options = {});

// The wait status, or -1.
int wait_child(pid_t child);

// Starts a program, given by its path, with arguments split at blanks, without a shell. Gives the
// end of a pipe that reads its output, or -1. sys_pclose gives its wait status.
int sys_popen(const std::string &command);
int sys_pclose(int fd);

// What such a program writes; none when it writes nothing.
std::optional<std::string> file_pload(const std::string &command);
std::vector<std::string> file_lines_pload(const std::string &command);
