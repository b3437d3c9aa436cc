#include "base/sysfile.h"

#include "base/system.h"
#include "base/testing.h"
#include "base/util_file.h"

#include <cerrno>
#include <filesystem>

namespace {

class SysfileTest : public testing::Test {
  protected:
    const std::string dir_ = test_directory() + "/";
};

TEST_F(SysfileTest, StateFileIsMadeAndOpenedAgain) {
    const std::string path = dir_ + "a.kvs";
    for (state_file kind : {state_file::store, state_file::transient}) {
        EXPECT_EQ(-1, open_state_file(path, O_RDWR, 0600, kind));
        EXPECT_EQ(ENOENT, errno);
        unique_fd fd(open_state_file(path, O_RDWR | O_CREAT, 0600, kind));
        ASSERT_TRUE(fd) << strerror(errno);
        EXPECT_TRUE(write_all(fd.get(), "data", 4));
        EXPECT_EQ(FD_CLOEXEC, fcntl(fd.get(), F_GETFD));
        fd.reset(open_state_file(path, O_RDWR | O_CREAT, 0600, kind));
        EXPECT_EQ("data", fd_load(fd.get()));
        EXPECT_EQ(O_RDWR, fcntl(fd.get(), F_GETFL) & (O_ACCMODE | O_NONBLOCK));
        EXPECT_EQ(-1, open_state_file(path, O_RDWR | O_CREAT | O_EXCL, 0600, kind));
        EXPECT_EQ(EEXIST, errno);
        fd.reset(open_state_file(path, O_RDWR | O_TRUNC, 0600, kind));
        EXPECT_EQ("", fd_load(fd.get()));
        unlink(path.c_str());
    }
}

TEST_F(SysfileTest, UnsoundStateFile) {
    const std::string path = dir_ + "a.kvs", target = dir_ + "target";
    struct {
        const char *what;
        std::function<void()> make;
        bool only_root = false;
    } cases[] = {
        {"link", [&] { ASSERT_EQ(0, symlink(target.c_str(), path.c_str())); }},
        {"fifo", [&] { ASSERT_EQ(0, mkfifo(path.c_str(), 0600)); }},
        {"writable by all",
         [&] {
             file_save(path, "evil");
             chmod(path.c_str(), 0666);
         },
         true},
        {"another owner",
         [&] {
             file_save(path, "evil");
             ASSERT_EQ(0, chown(path.c_str(), 65534, 0));
         },
         true},
    };
    for (const auto &c : cases) {
        if (c.only_root && geteuid() != 0)
            continue;
        file_save(target, "untouched");
        c.make();
        for (int flags : {O_RDWR, O_RDWR | O_CREAT | O_TRUNC, O_WRONLY | O_CREAT})
            EXPECT_EQ(-1, open_state_file(path, flags, 0600, state_file::store)) << c.what;
        unique_fd fd(open_state_file(path, O_RDWR | O_CREAT, 0600, state_file::transient));
        EXPECT_EQ("", fd_load(fd.get())) << c.what;
        EXPECT_EQ("untouched", file_load(target));
        unlink(path.c_str());
    }
}

TEST_F(SysfileTest, Directories) {
    const std::string path = dir_ + "d";
    mode_t mask = umask(077);
    EXPECT_TRUE(directory_create_or_exist(path, geteuid(), 0755));
    EXPECT_TRUE(directory_create_or_exist(path, geteuid(), 0755));
    EXPECT_FALSE(directory_create_or_exist(path, geteuid(), 0700));
    EXPECT_FALSE(directory_create_or_exist(path, geteuid() + 1, 0755));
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
    pid_t child = sys_fork();
    if (child == 0) {
        off_t offset = 0, count = 0;
        int type = F_RDLCK;
        pid_t pid = 0;
        bool good = !fcntl_lock(fd.get(), F_SETLK, 0, 1, F_RDLCK) &&
                    fcntl_lock(fd.get(), F_GETLK, 0, 1, F_RDLCK) &&
                    fcntl_lock(fd.get(), F_SETLK, 1, 1, F_WRLCK) &&
                    fcntl_getlock(fd.get(), offset, count, type, pid) && pid == holder &&
                    type == F_WRLCK && count == 1;
        _exit(good ? 0 : 1);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
}

TEST_F(SysfileTest, WritesAtAnOffsetAndIntoAPipe) {
    const uint8_t data[] = {'a', 'b', 'c'};
    unique_fd fd(open((dir_ + "f").c_str(), O_RDWR | O_CREAT, 0600));
    EXPECT_EQ(3, write_data_at_offset(fd.get(), data, 2));
    EXPECT_EQ(3, write_data_at_offset(fd.get(), data, -1));
    EXPECT_EQ("abcbc", file_load(dir_ + "f"));
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    EXPECT_EQ(3, write_data_at_offset(ends[1], data, 7));
    close(ends[0]);
    close(ends[1]);
}

TEST_F(SysfileTest, ProcessAndHost) {
    EXPECT_TRUE(process_exists_by_pid(getpid()));
    EXPECT_TRUE(process_exists_by_pid(1));
    pid_t child = sys_fork();
    if (child == 0)
        _exit(0);
    waitpid(child, nullptr, 0);
    EXPECT_FALSE(process_exists_by_pid(child));
    EXPECT_EQ(std::string::npos, get_myname().find('.'));
    uint64_t free = 0, size = 0;
    EXPECT_EQ(0, sys_fsusage(dir_, free, size));
    EXPECT_GT(size, 0u);
    EXPECT_EQ(-1, sys_fsusage(dir_ + "none", free, size));
    EXPECT_EQ(200, set_maxfiles(200));
}

} // namespace
