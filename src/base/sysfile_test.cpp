/*
 * Tries the file functions on real files below a test directory. Locks need a second process,
 * because a process never conflicts with its own record locks; the child plays that part against
 * the parent.
 */
#include "base/sysfile.h"
#include "base/system.h"
#include "base/testing.h"
#include "base/util_file.h"

#include <cerrno>

namespace {

class SysfileTest : public testing::Test {
  protected:
    const std::string dir_ = test_directory() + "/";
};

TEST_F(SysfileTest, Directories) {
    const std::string path = dir_ + "d";
    // A strict umask shows that the directory still gets its full mode, and that the mask is put
    // back afterwards.
    mode_t mask = umask(077);
    EXPECT_TRUE(directory_create_or_exist(path, geteuid(), 0755));
    EXPECT_TRUE(directory_create_or_exist(path, geteuid(), 0755));
    EXPECT_FALSE(directory_create_or_exist(path, geteuid(), 0700));
    EXPECT_FALSE(directory_create_or_exist(path, geteuid() + 1, 0755));
    // Only the last component is made; the missing parent "x" makes it fail.
    EXPECT_FALSE(directory_create_or_exist(path + "/x/y", geteuid(), 0755));
    EXPECT_EQ(077u, umask(mask));
    EXPECT_TRUE(directory_exist(path));
    EXPECT_FALSE(file_exist(path));
    file_save(path + "/f", "");
    EXPECT_TRUE(file_exist(path + "/f"));
    EXPECT_FALSE(directory_exist(path + "/f"));
    EXPECT_EQ(ENOTDIR, errno);
    EXPECT_GT(file_modtime(path + "/f"), 1000000000);
}

TEST_F(SysfileTest, LocksOfOtherProcesses) {
    unique_fd fd(open((dir_ + "f").c_str(), O_RDWR | O_CREAT, 0600));
    EXPECT_TRUE(fcntl_lock(fd.get(), F_SETLK, 0, 1, F_WRLCK));
    EXPECT_FALSE(fcntl_lock(fd.get(), F_GETLK, 0, 1, F_WRLCK)); // our own
    const pid_t holder = getpid();
    // Record locks are not inherited across a fork, so the child meets the parent's lock as that
    // of a stranger.
    in_child([&] {
        EXPECT_FALSE(fcntl_lock(fd.get(), F_SETLK, 0, 1, F_RDLCK));
        EXPECT_TRUE(fcntl_lock(fd.get(), F_GETLK, 0, 1, F_RDLCK));
        // The parent holds byte 0 only, so byte 1 is free.
        EXPECT_TRUE(fcntl_lock(fd.get(), F_SETLK, 1, 1, F_WRLCK));
        // Count 0 asks about the whole file; the answer narrows it to the single byte that is
        // locked.
        off_t offset = 0, count = 0;
        int type = F_RDLCK;
        pid_t pid = 0;
        EXPECT_TRUE(fcntl_getlock(fd.get(), offset, count, type, pid));
        EXPECT_EQ(pid, holder);
        EXPECT_EQ(type, F_WRLCK);
        EXPECT_EQ(count, 1);
    });
}

TEST_F(SysfileTest, WritesAtAnOffsetAndIntoAPipe) {
    const uint8_t data[] = {'a', 'b', 'c'};
    unique_fd fd(open((dir_ + "f").c_str(), O_RDWR | O_CREAT, 0600));
    EXPECT_EQ(3, write_data_at_offset(fd.get(), data, 2));
    // The positioned write did not move the descriptor, so this one starts at 0. It covers two
    // zero bytes and the first "a" of the earlier text, which leaves "abcbc".
    EXPECT_EQ(3, write_data_at_offset(fd.get(), data, -1));
    EXPECT_EQ("abcbc", file_load(dir_ + "f"));
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    // A pipe cannot seek, so the offset 7 has no effect.
    EXPECT_EQ(3, write_data_at_offset(ends[1], data, 7));
    close(ends[0]);
    close(ends[1]);
}

} // namespace
