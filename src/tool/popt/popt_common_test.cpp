#include "base/child.h"
#include "base/debug.h"
#include "base/testing.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "tool/popt/popt_common.h"

#include <cstdlib>
#include <fstream>

namespace {

poptOption table(poptOption *included) {
    return {nullptr, 0, POPT_ARG_INCLUDE_TABLE, included, 0, nullptr, nullptr};
}

// Parses the words with all tables; gives the last result of popt, -1 when all went well.
int parse(std::vector<const char *> words) {
    poptOption all[] = {table(popt_common_vexil), table(popt_common_connection),
                        table(popt_common_credentials), table(popt_common_dynconfig),
                        POPT_TABLEEND};
    words.insert(words.begin(), "/usr/bin/prog");
    poptContext context = poptGetContext("prog", int(words.size()), words.data(), all, 0);
    int result;
    while ((result = poptGetNextOpt(context)) > 0)
        ;
    poptFreeContext(context);
    return result;
}

TEST(popt_common, settings_and_paths) {
    user_auth_info info;
    popt_common_set_auth_info(&info);
    EXPECT_EQ(parse({"-n", "box", "--workgroup", "home", "-O", "SO_KEEPALIVE", "-s", "/x/lan.conf",
                     "--lockdir", "/l", "-d", "4"}),
              -1);
    EXPECT_EQ(global_myname(), "BOX");
    EXPECT_STREQ(lp_workgroup().c_str(), "HOME");
    EXPECT_EQ(lp_socket_options(), "SO_KEEPALIVE");
    EXPECT_EQ(get_dyn_CONFIGFILE(), "/x/lan.conf");
    EXPECT_EQ(get_dyn_LOCKDIR(), "/l");
    EXPECT_EQ(debug_level[0], 4);
    EXPECT_FALSE(AllowDebugChange);
}

TEST(popt_common, credentials) {
    user_auth_info info;
    popt_common_set_auth_info(&info);
    setenv("USER", "env%geheim", 1);
    EXPECT_EQ(parse({}), -1);
    EXPECT_EQ(info.username, "env");
    EXPECT_EQ(info.password.text(), "geheim");
    EXPECT_STREQ(getenv("USER"), "env%XXXXXX");

    EXPECT_EQ(parse({"-U", "tux%pw", "-S", "required", "-e"}), -1);
    EXPECT_EQ(info.username, "tux");
    EXPECT_EQ(info.password.text(), "pw");
    EXPECT_EQ(info.signing_state, SIGNING_REQUIRED);
    EXPECT_TRUE(info.smb_encrypt);

    const std::string file = test_directory() + "/credentials";
    std::ofstream(file) << "username = bin\n\nnonsense\nPassword =\t a=b\ndomain=dom\n";
    EXPECT_EQ(parse({"-A", file.c_str()}), -1);
    EXPECT_EQ(info.username, "bin");
    EXPECT_EQ(info.password.text(), "a=b");
    EXPECT_STREQ(lp_workgroup().c_str(), "DOM");

    std::ofstream(file) << "first\nsecond\n";
    setenv("PASSWD_FILE", file.c_str(), 1);
    EXPECT_EQ(parse({}), -1);
    EXPECT_EQ(info.password.text(), "first");
    const unique_fd fd(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    setenv("PASSWD_FD", std::to_string(fd.get()).c_str(), 1); // comes before the file
    for (const char *line : {"first", "second"}) {
        EXPECT_EQ(parse({}), -1);
        EXPECT_EQ(info.password.text(), line);
    }
    unsetenv("PASSWD_FILE");
    unsetenv("PASSWD_FD");
}

char **command_line; // without the words that the test framework has taken
[[gnu::constructor]] void keep_command_line(int, char **argv) { command_line = argv; }

// Looks at the process list, and so needs a process whose words hold a password.
TEST(popt_common, the_process_list_shows_no_password) {
    const auto words = [] {
        std::ifstream file("/proc/self/cmdline");
        return std::string(std::istreambuf_iterator(file), {});
    };
    if (words().find("%geheim") == std::string::npos) {
        const pid_t child =
            start_child({"/proc/self/exe", "--gtest_filter=*.the_process_list_shows_no_password",
                         "-Utux%geheim", "-Utux%geheim"});
        EXPECT_EQ(wait_child(child), 0);
        return;
    }
    user_auth_info info;
    popt_common_set_auth_info(&info);
    setenv("USER", "tux%geheim", 1); // what is hidden must have been read before
    EXPECT_EQ(parse({command_line[1], command_line[2]}), -1);
    EXPECT_EQ(info.password.text(), "geheim");
    EXPECT_EQ(words().find("geheim"), std::string::npos);
    EXPECT_NE(words().find("-Utux%XXXXXX"), std::string::npos);
}

TEST(popt_common, version) {
    user_auth_info info;
    popt_common_set_auth_info(&info);
    EXPECT_EXIT(parse({"--version"}), testing::ExitedWithCode(0), "");
}

} // namespace
