// One password change as a whole process, beside saslpasswd2 (package sasl2-bin) on its own account
// file, the time of an empty program taken off both: at most 0.4 of it. Half of that is the commit
// with its four flushes: the same password once more within a second does all the rest and stores
// nothing. Then the start of the tool over an empty program: at most 1 ms. Run by root on a quiet
// machine; the argument names a directory on the file system to be tried, /tmp otherwise.
#include "bench/process.h"

#include <filesystem>

static const int rounds = 40;

int main(int argc, char **argv) {
    const std::string root = make_configured_directory(argc > 1 ? argv[1] : "/tmp");
    const std::string build = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    // As an installation leaves it: the kernel maps a file that was copied in fewer steps than the
    // one that the linker wrote piece by piece.
    const std::string tool = root + "/credtable";
    std::filesystem::copy_file(build + "/credtable", tool);
    std::vector<std::string> ours = {tool, "-c", root + "/lan.conf", "-s", "-a", "games"};
    std::vector<std::string> theirs = {"/usr/sbin/saslpasswd2", "-p", "-f",
                                       root + "/sasldb",        "-c", "games"};
    run(ours, "first\nfirst\n");
    run(theirs, "first");
    ours.erase(ours.end() - 2); // the accounts are there now
    theirs.erase(theirs.end() - 2);

    std::vector<double> our_times, unchanged_times, their_times, start_times, empty_times;
    for (int i = 0; i < rounds; i++) {
        const std::string password = "Password" + std::to_string(i);
        our_times.push_back(run(ours, password + "\n" + password + "\n"));
        unchanged_times.push_back(run(ours, password + "\n" + password + "\n"));
        their_times.push_back(run(theirs, password));
        start_times.push_back(run({tool, "-h"}, "", 1));
        empty_times.push_back(run({build + "/bench_empty"}, ""));
    }
    std::filesystem::remove_all(root);
    const double empty = median(empty_times), start = median(start_times) - empty;
    const double our = median(our_times) - empty, their = median(their_times) - empty;
    printf("over an empty program of %.1f ms: credtable %.1f ms, %.1f without its commit, "
           "saslpasswd2 %.1f ms: ratio %.2f; start %.1f ms\n",
           empty, our, median(unchanged_times) - empty, their, our / their, start);
    return our <= 0.4 * their && start <= 1 ? 0 : 1;
}
