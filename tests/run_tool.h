#pragma once
// For tests that run the built programs. ToolTest runs the tool as root, on a small configuration
// of its own.
#include "base/testing.h"
#include "base/util_file.h"
#include "config/loadparm.h"

#include <filesystem>
#include <fstream>
#include <string>
#include <sys/stat.h>

inline std::string content(const std::string &path) { return file_load(path).value_or(""); }

// A link to where the built programs stand, so that no blank of that path gets into a command.
inline const std::string programs = [] {
    const std::string link = test_directory() + "/programs";
    std::filesystem::create_symlink(std::filesystem::read_symlink("/proc/self/exe").parent_path(),
                                    link);
    return link;
}();

// What a shell command prints.
inline std::string output_of(const std::string &command) {
    std::string output;
    FILE *pipe = popen(command.c_str(), "r");
    for (int c; (c = getc(pipe)) != EOF;)
        output += char(c);
    pclose(pipe);
    return output;
}

class ToolTest : public testing::Test {
  protected:
    void SetUp() override {
        if (geteuid() != 0)
            GTEST_SKIP() << "only root manages accounts";
        mkdir((T + "/private").c_str(), 0700);
        mkdir((T + "/lock").c_str(), 0755);
        configure("");
        std::ofstream(T + "/in") << "Password\nPassword\n";
    }

    void configure(const std::string &more) {
        std::ofstream(T + "/lan.conf")
            << "[global]\n  netbios name = BOX\n  private dir = " << T
            << "/private\n  lock directory = " << T << "/lock\n  state directory = " << T
            << "/lock\n  cache directory = " << T << "/lock\n"
            << more;
    }
    // From now on this process works on the same files.
    void use_files_of_tool() {
        lp_do_parameter(-1, "private dir", T + "/private");
        for (const char *name : {"lock directory", "state directory", "cache directory"})
            lp_do_parameter(-1, name, T + "/lock");
    }

    // Starts the tool in the background; its output goes to the files out-NAME and err-NAME.
    pid_t start(const std::string &args, const std::string &name = "") {
        const std::string command = "exec " + tool + " -c " + T + "/lan.conf " + args + " < " + T +
                                    "/in > " + T + "/out-" + name + " 2> " + T + "/err-" + name;
        const pid_t pid = fork();
        if (pid == 0) {
            execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
            _exit(127);
        }
        return pid;
    }
    static int wait_for(pid_t pid) {
        int status;
        waitpid(pid, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }
    int run(const std::string &args) {
        const int status = wait_for(start(args));
        out = content(T + "/out-");
        err = content(T + "/err-");
        return status;
    }
    void expect(const std::string &args, int status, const std::string &output,
                const std::string &errors = "") {
        EXPECT_EQ(run(args), status) << args;
        EXPECT_EQ(out, output) << args;
        EXPECT_EQ(err, errors) << args;
    }

    std::string T = test_directory(); // holds all of this test
    const std::string tool = programs + "/credtable";
    std::string out, err;
};
