// Several processes on one directory database.
#include "base/child.h"
#include "run_tool.h"

#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <memory>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A running xdir_drive.
class drive {
  public:
    drive(const std::string &file, std::vector<std::string> options = {}) {
        int to[2], from[2];
        EXPECT_EQ(pipe2(to, O_CLOEXEC) | pipe2(from, O_CLOEXEC), 0);
        options.insert(options.begin(), programs + "/xdir_drive");
        options.push_back(file);
        pid = start_child(options, {.in = to[0], .out = from[1]});
        close(to[0]);
        close(from[1]);
        in = fdopen(to[1], "w");
        out = fdopen(from[0], "r");
    }
    ~drive() { end(); }

    // The output up to and with the line that ends it.
    std::string operator()(const std::string &command) {
        fputs((command + "\n").c_str(), in);
        fflush(in);
        return answer();
    }
    std::string answer() {
        std::string text;
        char line[1000];
        while (fgets(line, sizeof line, out)) {
            text += line;
            if (std::string_view(line).starts_with("= "))
                break;
        }
        return text;
    }
    int end(int signal = 0) {
        if (pid == 0)
            return 0;
        if (signal)
            kill(pid, signal);
        fclose(in);
        int status = 0;
        waitpid(std::exchange(pid, 0), &status, 0);
        fclose(out);
        return status;
    }

  private:
    pid_t pid;
    FILE *in, *out;
};

struct xdir_drive_test : testing::Test {
    const std::string directory = test_directory(), file = directory + "/g.xdir";
    xdir_drive_test() { signal(SIGPIPE, SIG_IGN); }
};

const std::string rules = "ldif\ndn: @ATTRIBUTES\nuid: CASE_INSENSITIVE\n";

TEST_F(xdir_drive_test, prints_records_and_codes) {
    drive dir(file);
    EXPECT_EQ(dir("ldif\ndn: rid=1,domain=S\ngidNumber: 1000\n"), "= 0\n");
    EXPECT_EQ(dir("search 2 (gidNumber=1000)"), "# record 1\ndn: rid=1,domain=S\ngidNumber: 1000\n"
                                                "distinguishedName: rid=1,domain=S\n\n= 0\n");
    EXPECT_EQ(dir("ldif\ndn: rid=1,domain=S\na: b\n"),
              "= 68 Entry rid=1,domain=S already exists\n");
    EXPECT_EQ(dir("ldif\nnonsense\n"), "= -1 bad ldif\n");
    EXPECT_EQ(dir("base nonsense"), "= 34\n");
    EXPECT_EQ(dir("base rid=1,domain=S"), "= 0\n");
    EXPECT_EQ(dir("rename rid=2,domain=S"), "= 0\n");
    EXPECT_EQ(dir("search 0"), "= 0\n");
    EXPECT_EQ(dir.end(), 0);
    struct stat st;
    ASSERT_EQ(stat(file.c_str(), &st), 0);
    EXPECT_EQ(st.st_mode & 0777, 0600u);

    drive bad(directory);
    EXPECT_EQ(bad.answer().substr(0, 3), "= -");
    EXPECT_EQ(WEXITSTATUS(bad.end()), 1);
}

TEST_F(xdir_drive_test, a_change_of_rules_reaches_the_others) {
    drive first(file), second(file);
    EXPECT_EQ(first("ldif\ndn: uid=a\nx: y\n"), "= 0\n");
    // After a cancelled transaction the first has counted one change more than there is.
    for (const char *command : {"start", "ldif\ndn: uid=b\nx: y\n", "cancel"})
        EXPECT_EQ(first(command), "= 0\n");
    EXPECT_EQ(second(rules), "= 0\n");
    EXPECT_EQ(first("base uid=A"), "= 0\n");
    EXPECT_EQ(first("search 0").substr(0, 22), "# record 1\ndn: uid=a\nx");
    EXPECT_EQ(first("ldif\ndn: uid=A\nx: y\n"), "= 68 Entry uid=A already exists\n");
}

TEST_F(xdir_drive_test, a_killed_writer_leaves_nothing_behind) {
    drive first(file), second(file);
    EXPECT_EQ(first("ldif\ndn: uid=a\nx: y\n"), "= 0\n");
    EXPECT_EQ(first("start"), "= 0\n");
    EXPECT_EQ(first("ldif\ndn: uid=b\nx: z\n"), "= 0\n");
    first.end(SIGKILL);
    EXPECT_EQ(second("search 2 (x=z)"), "= 0\n");
    EXPECT_EQ(second("ldif\ndn: uid=b\nx: y\n"), "= 0\n");
}

TEST_F(xdir_drive_test, many_may_start_on_a_new_file) {
    std::vector<std::unique_ptr<drive>> all;
    for (int i = 0; i < 8; ++i)
        all.push_back(std::make_unique<drive>(file));
    for (size_t i = 0; i < all.size(); ++i)
        EXPECT_EQ((*all[i])("ldif\ndn: uid=" + std::to_string(i) + "\nx: y\n"), "= 0\n");
    EXPECT_EQ((*all[0])("base @BASEINFO"), "= 0\n");
    EXPECT_NE((*all[0])("search 0").find("sequenceNumber: 9\n"), std::string::npos);
}

} // namespace
