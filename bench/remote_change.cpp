// One password change on a server as a whole process, in turns with one that the server refuses at
// its first word: the change should take at most one and a half times as long. Then the same over a
// slow road, which counts the answers that the tool waits for: eleven. The server is fake_server.
// Run by root; on a busy machine "chrt -f 50" in front gives steadier times.
#include "bench/process.h"

#include <filesystem>

int main() {
    constexpr int rounds = 40, slow_rounds = 5, delay = 20, answers = 11;
    const std::string root = make_configured_directory("/tmp");
    const std::string build = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const auto change = [&](const std::string &options, int status) {
        const std::string server = build + "/fake_server --user alice:OldPass1 " + options;
        setenv("ZERIRO_PROG", server.c_str(), 1);
        return run(
            {build + "/credtable", "-c", root + "/lan.conf", "-s", "-r", "127.0.0.1", "alice"},
            "OldPass1\nNewPass2\nNewPass2\n", status);
    };

    std::vector<double> changes, refusals, slow_changes;
    for (int i = 0; i < rounds; i++) {
        changes.push_back(change("", 0));
        refusals.push_back(change("--session 8300000182", 1));
    }
    for (int i = 0; i < slow_rounds; i++)
        slow_changes.push_back(change("--delay " + std::to_string(delay), 0));
    std::filesystem::remove_all(root);

    const double quick = median(changes), refused = median(refusals);
    const double waited = (median(slow_changes) - quick) / delay;
    printf("change %.1f ms, refusal %.1f ms: ratio %.2f; %.1f answers waited for\n", quick, refused,
           quick / refused, waited);
    return quick <= 1.5 * refused && waited > answers - 0.5 && waited < 1.1 * answers ? 0 : 1;
}
