#include "config/testing.h"
#include "dbwrap/gencache.h"
#include "kvs/engine.h"
#include "kvs/util_kvs.h"

#include <cstdarg>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <sys/syscall.h>
#include <unistd.h>

using namespace std::literals;

// The files stay open for the life of a process, so each case runs in one of its own.
struct gencache : testing::Test {
    const std::string dir = suite_directory();
    std::string stable() const { return dir + "/gencache.kvs"; }
};

static std::string get(const char *key) {
    std::string value;
    return gencache_get(key, &value) ? value : "(none)";
}

TEST_F(gencache, shared_until_its_time) {
    const time_t later = time(nullptr) + 60;
    in_child([&] {
        EXPECT_TRUE(gencache_set("A", "v", later));
        EXPECT_TRUE(gencache_set("B", "w", later));
        in_child([] { EXPECT_EQ(get("A"), "v"); });
        time_t until = 0;
        EXPECT_TRUE(gencache_get("A", nullptr, &until));
        EXPECT_EQ(until, later);

        EXPECT_TRUE(gencache_set("now", "x", time(nullptr)));
        bool expired = false;
        EXPECT_FALSE(gencache_get_data_blob("now", nullptr, nullptr, &expired));
        EXPECT_TRUE(expired);
        EXPECT_FALSE(gencache_get_data_blob("now", nullptr, nullptr, &expired));
        EXPECT_FALSE(expired);

        EXPECT_TRUE(gencache_del("B"));
        EXPECT_FALSE(gencache_del("B"));
        EXPECT_FALSE(gencache_del("never there"));
        EXPECT_FALSE(gencache_set("@LAST_STABILIZED", "x", later));
        EXPECT_EQ(get("@LAST_STABILIZED"), "(none)");
    });
}

TEST_F(gencache, entries_move_into_the_stable_file) {
    const time_t later = time(nullptr) + 60;
    in_child([&] {
        EXPECT_TRUE(gencache_set("A", "old", later));
        EXPECT_TRUE(gencache_set("AB", "x", later));
        EXPECT_TRUE(gencache_set("C", "gone", later));
        EXPECT_TRUE(gencache_stabilize());
        EXPECT_TRUE(gencache_set("A", "new", later));
        EXPECT_TRUE(gencache_del("C"));

        std::map<std::string, std::string> seen;
        gencache_iterate(
            [&](const char *key, const char *value, time_t timeout) {
                EXPECT_TRUE(seen.emplace(key, value).second);
                EXPECT_EQ(timeout, later);
            },
            "A*");
        EXPECT_EQ(seen, (std::map<std::string, std::string>{{"A", "new"}, {"AB", "x"}}));
        EXPECT_TRUE(gencache_stabilize());
    });
    // The scratch file is emptied by the first process, the stable one stays.
    in_child([] {
        EXPECT_EQ(get("A"), "new");
        EXPECT_EQ(get("AB"), "x");
        EXPECT_EQ(get("C"), "(none)");
    });
}

TEST_F(gencache, layout) {
    kvs_context *kvs = kvs_open(stable().c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
    kvs_store_bystring(kvs, "no slash", "        1000x"sv, 0);
    kvs_store_bystring(kvs, "no end", "4000000000/abc"sv, 0);
    kvs_close(kvs);
    in_child([] {
        EXPECT_EQ(get("no slash"), "(none)");
        EXPECT_EQ(get("no end"), "(none)"); // a text ends with a NUL
        DATA_BLOB blob;
        EXPECT_TRUE(gencache_get_data_blob("no end", &blob));
        EXPECT_EQ(blob, (DATA_BLOB{'a', 'b', 'c'}));
        EXPECT_TRUE(gencache_set("k", "x", 1000));
    });
    kvs = kvs_open((dir + "/gencache_notrans.kvs").c_str(), 0, 0, O_RDWR, 0600);
    const auto value = kvs_fetch_bystring(kvs, "k");
    kvs_close(kvs);
    ASSERT_TRUE(value);
    EXPECT_EQ(std::string(value->begin(), value->end()), std::string("        1000/x\0", 15));
}

TEST_F(gencache, a_damaged_file_is_emptied) {
    in_child([&] { EXPECT_TRUE(gencache_set("A", "v", time(nullptr) + 60)); });
    const int fd = open(stable().c_str(), O_RDWR);
    EXPECT_EQ(pwrite(fd, "garbage!", 8, 700), 8); // a free record's header
    close(fd);
    in_child([&] {
        EXPECT_EQ(get("A"), "(none)");
        EXPECT_TRUE(gencache_set("A", "v", time(nullptr) + 60));
        EXPECT_EQ(get("A"), "v");
    });
    std::filesystem::resize_file(stable(), 0);
    const int other = open(stable().c_str(), O_RDWR);
    EXPECT_EQ(pwrite(other, "not a database", 14, 0), 14);
    close(other);
    in_child([&] { EXPECT_TRUE(gencache_set("A", "v", time(nullptr) + 60)); });
    std::filesystem::resize_file(stable(), std::filesystem::file_size(stable()) + 5);
    in_child([&] { EXPECT_TRUE(gencache_set("A", "v", time(nullptr) + 60)); });
    in_child([&] {
        EXPECT_EQ(get("A"), "v"); // a file that stays damaged would lose it each time
    });
}

static bool busy; // for all who want to write to all chains, until they have lost their patience
extern "C" int fcntl(int fd, int command, ...) {
    va_list args;
    va_start(args, command);
    void *argument = va_arg(args, void *);
    va_end(args);
    const auto *range = static_cast<const struct flock *>(argument);
    if (busy && command == F_SETLK && range->l_type == F_WRLCK && range->l_len == 4 * 131) {
        busy = kvs_patience > 0;
        errno = EAGAIN;
        return -1;
    }
    return syscall(SYS_fcntl, fd, command, argument);
}

// Who can read the cache can lock it for a moment, and must not get it emptied by that.
TEST_F(gencache, a_busy_file_is_not_a_damaged_one) {
    in_child([] {
        EXPECT_TRUE(gencache_set("A", "v", time(nullptr) + 60));
        EXPECT_TRUE(gencache_stabilize());
    });
    ASSERT_EQ(chmod(stable().c_str(), 0644), 0); // whatever the umask
    in_child([] {
        kvs_patience = 0;
        busy = true;
        EXPECT_EQ(get("A"), "(none)");
        EXPECT_EQ(get("A"), "v");
    });
}

// What was deleted does not come back from the stable file when nobody can tell that it was.
TEST_F(gencache, a_damaged_scratch_file) {
    in_child([&] {
        EXPECT_TRUE(gencache_set("A", "v", time(nullptr) + 60));
        EXPECT_TRUE(gencache_stabilize());
        EXPECT_TRUE(gencache_del("A"));
        in_child([&] { // closing the file here would drop our locks
            const int fd = open((dir + "/gencache_notrans.kvs").c_str(), O_RDWR);
            const std::string heads(4 * 131, 'x');
            EXPECT_EQ(pwrite(fd, heads.data(), heads.size(), 172), ssize_t(heads.size()));
        });
        EXPECT_EQ(get("A"), "(none)");
    });
}
