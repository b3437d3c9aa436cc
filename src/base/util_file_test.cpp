#include "base/testing.h"
#include "base/util_file.h"

#include <cerrno>

namespace {

using lines = std::vector<std::string>;

class UtilFileTest : public testing::Test {
  protected:
    const std::string path_ = test_directory() + "/file";
};

TEST_F(UtilFileTest, WholeFiles) {
    EXPECT_EQ(std::nullopt, file_load(path_));
    EXPECT_EQ(ENOENT, errno);
    EXPECT_TRUE(file_save(path_, "0123456789abc"));
    EXPECT_EQ("0123456789", file_load(path_, 10));
    EXPECT_EQ("0123456789abc", file_load(path_, 100));
    EXPECT_EQ(nullptr, map_file(path_, 12));
    EXPECT_EQ(nullptr, map_file(path_, 14));
    void *mapped = map_file(path_, 13);
    ASSERT_NE(nullptr, mapped);
    EXPECT_EQ(0, memcmp(mapped, "0123456789abc", 13));
    EXPECT_TRUE(unmap_file(mapped, 13));
    EXPECT_TRUE(large_file_support(path_));
    EXPECT_NE(0, access(path_.c_str(), F_OK));
}

TEST_F(UtilFileTest, PipesAreReadToTheirEnd) {
    const std::string contents(10000, 'x');
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    ASSERT_TRUE(write_all(ends[1], contents.data(), contents.size()));
    close(ends[1]);
    EXPECT_EQ("xxx", fd_load(ends[0], 3));
    EXPECT_EQ(contents.substr(3), file_load("/dev/fd/" + std::to_string(ends[0])));
    close(ends[0]);
    EXPECT_EQ(std::nullopt, file_load("/"));
}

TEST_F(UtilFileTest, Lines) {
    EXPECT_EQ((lines{"a", "b"}), file_lines_parse("a\r\nb\n\n"));
    EXPECT_EQ((lines{"a", "", "b"}), file_lines_parse("a\rlost\n\nb"));
    EXPECT_EQ(lines{}, file_lines_parse(""));
    lines joined = {"a\\", "b\\", "c", "d\\"};
    file_lines_slashcont(joined);
    EXPECT_EQ((lines{"a  b  c", "d\\"}), joined);
    EXPECT_EQ(std::nullopt, file_lines_load(path_));
}

TEST_F(UtilFileTest, LinesOfADescriptor) {
    file_save(path_, "short\na much longer line\n\nrest");
    unique_fd fd(open(path_.c_str(), O_RDONLY));
    for (const char *line : {"short", "a much longer line", "", "rest"})
        EXPECT_EQ(line, afdgets(fd.get(), 4));
    EXPECT_EQ(std::nullopt, afdgets(fd.get()));
}

} // namespace
