#pragma once
// Whole processes, for benchmarks.
#include "base/child.h"
#include "bench/measure.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <spawn.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

// A new directory below `where`, with a configuration "lan.conf" that keeps everything in it.
inline std::string make_configured_directory(const std::string &where) {
    std::string root = where + "/credtable-bench-XXXXXX";
    if (!mkdtemp(root.data())) {
        perror(root.c_str());
        exit(1);
    }
    std::ofstream conf(root + "/lan.conf");
    conf << "[global]\n";
    for (const char *name : {"private dir", "lock directory", "state directory", "cache directory"})
        conf << "  " << name << " = " << root << "\n";
    return root;
}

// Gives the input to the program, which must end with this status; its time in milliseconds. What
// it prints goes nowhere. A fork would add the time for copying this process.
inline double run(const std::vector<std::string> &argv, const std::string &input,
                  int expected = 0) {
    std::vector<char *> arguments;
    for (const std::string &argument : argv)
        arguments.push_back(const_cast<char *>(argument.c_str()));
    arguments.push_back(nullptr);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0 ||
        write(ends[1], input.data(), input.size()) != ssize_t(input.size()))
        exit(1);
    close(ends[1]);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, ends[0], STDIN_FILENO);
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    if (expected != 0)
        posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);

    int status = -1;
    const double time = seconds([&] {
        pid_t child;
        if (posix_spawn(&child, argv[0].c_str(), &files, nullptr, arguments.data(), environ) == 0)
            status = wait_child(child);
    });

    posix_spawn_file_actions_destroy(&files);
    close(ends[0]);
    if (!WIFEXITED(status) || WEXITSTATUS(status) != expected) {
        fprintf(stderr, "%s failed with wait status %d\n", argv[0].c_str(), status);
        exit(1);
    }
    return time * 1000;
}
