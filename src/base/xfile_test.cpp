#include "base/testing.h"
#include "base/util_file.h"
#include "base/xfile.h"

namespace {

class XfileTest : public testing::Test {
  protected:
    const std::string path_ = test_directory() + "/file";
};

TEST_F(XfileTest, ContinuedLinesOfAStream) {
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

TEST_F(XfileTest, StreamsHoldWhatTheirModeSays) {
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
