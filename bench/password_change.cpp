// One password change as a whole process, beside saslpasswd2 (package sasl2-bin) on its own account
// file: should take at most half its time. Run by root; the argument names a directory on the file
// system to be tried, /tmp otherwise. On a busy machine "chrt -f 50" in front gives steadier times.
#include "base/child.h"
#include "bench/measure.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <unistd.h>

static const int rounds = 40;

// Gives the input to the program, which must succeed; its time in milliseconds. Its messages go
// nowhere. A fork would add the time for copying this process.
static double run(const std::vector<std::string> &argv, const std::string &input) {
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

    int status = -1;
    const double time = seconds([&] {
        pid_t child;
        if (posix_spawn(&child, argv[0].c_str(), &files, nullptr, arguments.data(), environ) == 0)
            status = wait_child(child);
    });

    posix_spawn_file_actions_destroy(&files);
    close(ends[0]);
    if (status != 0) {
        fprintf(stderr, "%s failed with wait status %d\n", argv[0].c_str(), status);
        exit(1);
    }
    return time * 1000;
}

static double median(std::vector<double> times) {
    std::nth_element(times.begin(), times.begin() + rounds / 2, times.end());
    return times[rounds / 2];
}

int main(int argc, char **argv) {
    std::string root = std::string(argc > 1 ? argv[1] : "/tmp") + "/password-change-XXXXXX";
    if (!mkdtemp(root.data())) {
        perror(root.c_str());
        return 1;
    }
    std::ofstream(root + "/lan.conf")
        << "[global]\n  private dir = " << root << "\n  lock directory = " << root
        << "\n  state directory = " << root << "\n  cache directory = " << root << "\n";
    const std::string tool =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "credtable";
    std::vector<std::string> ours = {tool, "-c", root + "/lan.conf", "-s", "-a", "games"};
    std::vector<std::string> theirs = {"/usr/sbin/saslpasswd2", "-p", "-f",
                                       root + "/sasldb",        "-c", "games"};
    run(ours, "first\nfirst\n");
    run(theirs, "first");
    ours.erase(ours.end() - 2); // the accounts are there now
    theirs.erase(theirs.end() - 2);

    std::vector<double> our_times, their_times;
    for (int i = 0; i < rounds; i++) {
        const std::string password = "Password" + std::to_string(i);
        our_times.push_back(run(ours, password + "\n" + password + "\n"));
        their_times.push_back(run(theirs, password));
    }
    std::filesystem::remove_all(root);
    const double our = median(our_times), their = median(their_times);
    printf("credtable %.1f ms, saslpasswd2 %.1f ms: ratio %.2f\n", our, their, our / their);
    return our <= their / 2 ? 0 : 1;
}
