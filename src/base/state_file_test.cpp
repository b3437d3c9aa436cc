/*
 * Tries open_state_file on real files: sound ones, unsound ones of several sorts, and names that
 * other threads fight over. The tests work on a.kvs in the test directory and put there what the
 * function should accept, refuse or replace. Cases about foreign owners need root and are left out
 * otherwise. The last two tests share rounds_apart, which lets several threads replace the same
 * link at once and compares the inodes they get.
 */
#include "base/state_file.h"
#include "base/system.h"
#include "base/testing.h"
#include "base/util_file.h"

#include <algorithm>
#include <barrier>
#include <cerrno>
#include <csignal>
#include <functional>
#include <sys/file.h>
#include <thread>

namespace {

class StateFileTest : public testing::Test {
  protected:
    // Ends in a slash, so that file names can simply be appended.
    const std::string dir_ = test_directory() + "/";
};

TEST_F(StateFileTest, IsMadeAndOpenedAgain) {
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
        // Only the access mode is compared, since open_existing adds flags of its own, such as
        // O_NONBLOCK, that stay set on the descriptor.
        EXPECT_EQ(O_RDWR, fcntl(fd.get(), F_GETFL) & O_ACCMODE);
        // With O_EXCL the existing file is not even examined; EEXIST comes straight from open().
        EXPECT_EQ(-1, open_state_file(path, O_RDWR | O_CREAT | O_EXCL, 0600, kind));
        EXPECT_EQ(EEXIST, errno);
        fd.reset(open_state_file(path, O_RDWR | O_TRUNC, 0600, kind));
        EXPECT_EQ("", fd_load(fd.get()));
        // The second kind must start without a file again, or its first check would not see
        // ENOENT.
        unlink(path.c_str());
    }
}

TEST_F(StateFileTest, WhatIsUnsoundIsRefusedOrReplaced) {
    const std::string path = dir_ + "a.kvs", target = dir_ + "target";
    // Outlives the case that sets it, because the lease ends when the descriptor is closed.
    unique_fd leased;
    // Unhandled, the signal would end the test process.
    signal(SIGIO, SIG_IGN); // which the holder of a lease gets
    struct {
        const char *what;
        std::function<void()> make;
        // fault_of looks at write permission only when root opens the file, and only root can give
        // a file away.
        bool only_root = false;
    } cases[] = {
        {"link", [&] { ASSERT_EQ(0, symlink(target.c_str(), path.c_str())); }},
        {"fifo", [&] { ASSERT_EQ(0, mkfifo(path.c_str(), 0600)); }},
        {"directory", [&] { ASSERT_EQ(0, mkdir(path.c_str(), 0755)); }},
        {"full directory", [&] { std::filesystem::create_directories(path + "/more"); }},
        {"leased",
         [&] {
             file_save(path, "evil");
             leased.reset(open(path.c_str(), O_RDWR | O_CLOEXEC));
             ASSERT_EQ(0, fcntl(leased.get(), F_SETLEASE, F_WRLCK));
         }},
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
        // The flags reach different checks: a fifo without a reader opens with O_RDWR and is then
        // found to be no regular file, while O_WRONLY fails with ENXIO at once. O_TRUNC must not
        // empty anything before the refusal.
        for (int flags : {O_RDWR, O_RDWR | O_CREAT | O_TRUNC, O_WRONLY | O_CREAT})
            EXPECT_EQ(-1, open_state_file(path, flags, 0600, state_file::store)) << c.what;
        // A full directory can be replaced too: it is exchanged for the new file and stays under
        // the random name, as it cannot be removed.
        unique_fd fd(open_state_file(path, O_RDWR | O_CREAT, 0600, state_file::transient));
        EXPECT_EQ("", fd_load(fd.get())) << c.what;
        EXPECT_EQ("untouched", file_load(target));
        unlink(path.c_str());
    }
}

TEST_F(StateFileTest, AnOrdinaryUserBelievesNoStranger) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    const std::string path = dir_ + "a.kvs";
    file_save(path, "evil");
    // The mode lets everybody open the file, so it is the owner that must lead to the refusal.
    chmod(path.c_str(), 0666);
    ASSERT_EQ(0, chown(path.c_str(), 65534, 0));
    // With the sticky bit, user 1000 can make files here but not remove or rename those of others.
    // A transient file therefore cannot be replaced either, and the call fails.
    chmod(dir_.c_str(), 01777);
    // Giving up all three user ids cannot be undone, so it happens in a child and the parent
    // remains root.
    in_child([&] {
        ASSERT_EQ(0, setresuid(1000, 1000, 1000));
        for (state_file kind : {state_file::store, state_file::transient})
            for (int flags : {O_RDONLY, O_RDWR | O_CREAT})
                EXPECT_EQ(-1, open_state_file(path, flags, 0600, kind));
    });
    EXPECT_EQ("evil", file_load(path));
}

TEST_F(StateFileTest, ACacheIsNoSecondNameOfAnotherFile) {
    const std::string path = dir_ + "a.kvs", target = dir_ + "target";
    file_save(target, "untouched");
    ASSERT_EQ(0, link(target.c_str(), path.c_str()));
    // Two names make a transient file unsound when O_CREAT is given. The path gets a new inode;
    // truncating the old one would empty the target as well.
    unique_fd fd(open_state_file(path, O_RDWR | O_CREAT | O_TRUNC, 0600, state_file::transient));
    EXPECT_EQ("", fd_load(fd.get()));
    EXPECT_EQ("untouched", file_load(target));
}

// Otherwise every command would go on without the mutex.
TEST_F(StateFileTest, NobodyIsFasterThanAReplacement) {
    const std::string path = dir_ + "a.kvs";
    // Declared after path, which its threads use: it is destroyed first, and that stops and joins
    // them.
    std::vector<std::jthread> others;
    for (int i = 0; i < 6; i++)
        others.emplace_back([&](const std::stop_token &end) {
            // Fails while the name is taken and succeeds as soon as it is free, so a replacement
            // that removed first and created afterwards would keep losing.
            while (!end.stop_requested())
                (void)!symlink("elsewhere", path.c_str());
        });
    for (int i = 0; i < 300; i++) {
        unlink(path.c_str());
        unique_fd fd(open_state_file(path, O_RDWR | O_CREAT, 0600, state_file::transient));
        ASSERT_TRUE(fd) << i << ": " << strerror(errno);
    }
}

// In how many rounds processes that replace an unsound file at the same time get different ones.
int rounds_apart(const std::string &path, int openers, int rounds) {
    // Each thread writes only its own element, between the two barriers; the main thread reads
    // them after the second.
    std::vector<struct stat> found(openers);
    // One more than the openers, for the main thread, which prepares the link while they wait.
    std::barrier together(openers + 1);
    std::vector<std::jthread> threads;
    for (struct stat &own : found)
        threads.emplace_back([&] {
            for (int i = 0; i < rounds; i++) {
                together.arrive_and_wait();
                // Open until after the second barrier: the inode number of a closed and removed
                // file could be used again, and two different files would look like one.
                unique_fd fd(open_state_file(path, O_RDWR | O_CREAT, 0600, state_file::transient));
                fstat(fd.get(), &own);
                together.arrive_and_wait();
            }
        });
    int apart = 0;
    for (int i = 0; i < rounds; i++) {
        unlink(path.c_str());
        EXPECT_EQ(0, symlink("elsewhere", path.c_str()));
        together.arrive_and_wait();
        together.arrive_and_wait();
        apart += std::any_of(found.begin(), found.end(),
                             [&](const struct stat &one) { return one.st_ino != found[0].st_ino; });
    }
    return apart;
}

// Or two of them hold the same mutex. A process waits for others no longer than a second in all, so
// a few rounds are enough for one.
TEST_F(StateFileTest, AllWhoReplaceAFileGetTheSameOne) {
    // The allowance for waiting is a static counter in lock_removals, so each child uses up only
    // its own copy.
    for (int i = 0; i < 30; i++)
        in_child([&] { EXPECT_EQ(0, rounds_apart(dir_ + "a.kvs", 4, 8)); });
}

TEST_F(StateFileTest, TwoGetTheSameFileAlsoWhenAStrangerLocksTheDirectory) {
    const unique_fd stranger(open(dir_.c_str(), O_RDONLY | O_CLOEXEC));
    // This lock belongs to another open of the directory, so it also shuts out threads of the same
    // process. Once their 100 waits of 10 ms are used up, the openers go on without the lock, and
    // only the is_sound check after the exchange keeps them on one file.
    ASSERT_EQ(0, flock(stranger.get(), LOCK_EX));
    EXPECT_EQ(0, rounds_apart(dir_ + "a.kvs", 2, 5000));
}

} // namespace
