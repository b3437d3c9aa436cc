#include "base/child.h"
#include "base/util_file.h"

#include <cerrno>
#include <gtest/gtest.h>

namespace {

std::string output_of(const char *command, int &status) {
    int fd = sys_popen(command);
    std::string text = fd_load(fd).value_or("");
    status = sys_pclose(fd);
    return text;
}

TEST(ChildTest, PopenRunsAPathWithoutShell) {
    int status;
    EXPECT_EQ("a $HOME;b\n", output_of(" /bin/echo \ta   $HOME;b ", status));
    EXPECT_EQ(0, status);
    EXPECT_EQ("", output_of("/nonexistent", status));
    EXPECT_EQ(127, WEXITSTATUS(status));
    EXPECT_EQ("", output_of("echo a", status)); // no search of PATH
    EXPECT_EQ(127, WEXITSTATUS(status));
    EXPECT_EQ(-1, sys_popen("  "));
    EXPECT_EQ(EINVAL, errno);
    EXPECT_EQ(-1, sys_pclose(12345));
}

TEST(ChildTest, OutputOfPrograms) {
    EXPECT_EQ("a  b\n", file_pload("/usr/bin/printf a\\040\\040b\\n"));
    EXPECT_EQ(std::nullopt, file_pload("/bin/true"));
    EXPECT_EQ((std::vector<std::string>{"a", "b"}), file_lines_pload("/usr/bin/printf a\\nb\\n"));
}

} // namespace
