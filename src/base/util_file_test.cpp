#include "base/util_file.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <unistd.h>

namespace {

using lines = std::vector<std::string>;

class UtilFileTest : public testing::Test {
  protected:
    ~UtilFileTest() override { unlink(path_.c_str()); }
    std::string path_ = testing::TempDir() + "util_file." + std::to_string(getpid());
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

TEST_F(UtilFileTest, ContinuedLinesOfAStream) {
    file_save(path_, "  one \\  \r\n   two  \n\nthree\nfour\\");
    std::unique_ptr<XFILE> stream = x_fopen(path_, O_RDONLY, 0);
    ASSERT_TRUE(stream);
    EXPECT_EQ("one two", fgets_slash(*stream));
    EXPECT_EQ("", fgets_slash(*stream));
    EXPECT_EQ("thr", fgets_slash(*stream, 3));
    EXPECT_EQ("ee", fgets_slash(*stream));
    EXPECT_EQ("four\\", fgets_slash(*stream));
    EXPECT_EQ(std::nullopt, fgets_slash(*stream));
    EXPECT_TRUE(x_feof(*stream));
    EXPECT_EQ(-1, x_fgetc(*stream));
}

TEST_F(UtilFileTest, StreamsHoldWhatTheirModeSays) {
    std::unique_ptr<XFILE> stream = x_fopen(path_, O_WRONLY | O_CREAT, 0600);
    ASSERT_TRUE(stream);
    EXPECT_EQ(-1, x_fgetc(*x_fopen("/dev/null", O_RDONLY, 0)));
    EXPECT_EQ(5, x_fprintf(*stream, "a%db\n", 12));
    EXPECT_EQ("", file_load(path_));
    x_setlinebuf(*stream);
    EXPECT_EQ("a12b\n", file_load(path_));
    x_fprintf(*stream, "c");
    EXPECT_EQ("a12b\n", file_load(path_));
    x_fprintf(*stream, "\n");
    EXPECT_EQ("a12b\nc\n", file_load(path_));
    x_setvbuf(*stream, XFILE::FULL, 4);
    EXPECT_EQ(10u, x_fwrite("0123456789", 1, 10, *stream));
    EXPECT_EQ("a12b\nc\n01234567", file_load(path_));
    EXPECT_EQ(0, x_fclose(std::move(stream)));
    EXPECT_EQ("a12b\nc\n0123456789", file_load(path_));
    stream = x_fopen("/dev/full", O_WRONLY, 0);
    x_fprintf(*stream, "lost");
    EXPECT_EQ(-1, x_fclose(std::move(stream)));

    stream = x_fopen(path_, O_RDONLY, 0);
    char text[8];
    EXPECT_STREQ("a12b\n", x_fgets(text, sizeof(text), *stream));
    EXPECT_EQ(4, x_tseek(*stream, 4, SEEK_SET));
    EXPECT_EQ(3u, x_fread(text, 2, 3, *stream));
    EXPECT_EQ(0, memcmp(text, "\nc\n012", 6));
    EXPECT_EQ(-1, x_tseek(*stream, 0, SEEK_CUR));
    EXPECT_TRUE(x_ferror(*stream));
}

} // namespace
