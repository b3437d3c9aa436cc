#include "base/sysfile.h"
#include "base/testing.h"
#include "base/util_file.h"
#include "kvs/engine.h"

#include <fcntl.h>
#include <fstream>
#include <map>
#include <random>
#include <sys/stat.h>
#include <sys/syscall.h>

using namespace std::literals;

static std::string text(const std::optional<DATA_BLOB> &value) {
    return value ? std::string(value->begin(), value->end()) : "(none)";
}

static int put(kvs_context *kvs, const std::string &key, const std::string &value, int mode = 0) {
    return kvs_store(kvs, std::string_view(key), std::string_view(value), mode);
}

// Every way to open a database gives the same results.
struct kvs_records : testing::TestWithParam<int> {
    const std::string path = test_directory() + "/kvs";
    std::vector<std::string> log;
    kvs_context *kvs = open();

    kvs_context *open(int flags = O_RDWR | O_CREAT) {
        const kvs_logging_context to{[this](kvs_context *, kvs_debug_level, const char *message) {
            log.push_back(message);
        }};
        return kvs_open_ex(path.c_str(), 3, GetParam(), flags, 0600, &to, nullptr);
    }
    ~kvs_records() override {
        if (kvs)
            kvs_close(kvs);
    }
};

INSTANTIATE_TEST_SUITE_P(flags, kvs_records,
                         testing::Values(KVS_DEFAULT, KVS_NOMMAP, KVS_INTERNAL, KVS_CONVERT,
                                         KVS_VOLATILE, KVS_SEQNUM));

// Against a model, with few chains, so that records are updated, moved, split and merged.
TEST_P(kvs_records, random_changes) {
    ASSERT_TRUE(kvs);
    std::map<std::string, std::string> model;
    std::mt19937 random(GetParam());
    for (int i = 0; i < 5000; i++) {
        const std::string key = "key" + std::to_string(random() % 60);
        const std::string value(random() % 8 ? random() % 200 : random() % 5000, 'a' + i % 26);
        const bool there = model.contains(key);
        switch (random() % 6) {
        case 0:
            EXPECT_EQ(kvs_delete(kvs, std::string_view(key)), there ? 0 : -1);
            model.erase(key);
            break;
        case 1:
            EXPECT_EQ(put(kvs, key, value, KVS_INSERT), there ? -1 : 0);
            EXPECT_EQ(kvs_error(kvs), there ? KVS_ERR_EXISTS : KVS_SUCCESS);
            model.emplace(key, value);
            break;
        case 2:
            EXPECT_EQ(put(kvs, key, value, KVS_MODIFY), there ? 0 : -1);
            EXPECT_EQ(kvs_error(kvs), there ? KVS_SUCCESS : KVS_ERR_NOEXIST);
            if (there)
                model[key] = value;
            break;
        case 3:
            EXPECT_EQ(kvs_append(kvs, std::string_view(key), "more"sv), 0);
            model[key] += "more";
            break;
        default:
            EXPECT_EQ(put(kvs, key, value), 0);
            model[key] = value;
        }
        if (i % 500 == 0) {
            ASSERT_EQ(kvs_check(kvs), 0) << log.back();
        }
    }
    ASSERT_EQ(kvs_check(kvs), 0);
    std::map<std::string, std::string> seen;
    auto note = [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
        EXPECT_TRUE(seen.emplace(key.text(), value.text()).second);
        return 0;
    };
    EXPECT_EQ(kvs_traverse(kvs, note), int(model.size()));
    EXPECT_EQ(seen, model);
    seen.clear();
    EXPECT_EQ(kvs_traverse_read(kvs, note), int(model.size()));
    EXPECT_EQ(seen, model);
    seen.clear();
    for (auto key = kvs_firstkey(kvs); key; key = kvs_nextkey(kvs, *key))
        seen.emplace(text(key), text(kvs_fetch(kvs, *key)));
    EXPECT_EQ(seen, model);

    EXPECT_EQ(kvs_wipe_all(kvs), 0);
    EXPECT_EQ(kvs_check(kvs), 0);
    EXPECT_EQ(kvs_traverse(kvs, nullptr), 0);
}

TEST_P(kvs_records, results) {
    EXPECT_FALSE(kvs_fetch(kvs, "k"sv));
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_NOEXIST);
    EXPECT_EQ(kvs_parse_record(kvs, "k"sv, [](KVS_DATA, KVS_DATA) { return 5; }), 0);
    EXPECT_EQ(kvs_store(kvs, "k"sv, kvs_null, KVS_REPLACE), 0);
    EXPECT_EQ(kvs_fetch(kvs, "k"sv), DATA_BLOB()); // empty is not absent
    EXPECT_EQ(kvs_parse_record(kvs, "k"sv, [](KVS_DATA, KVS_DATA) { return 5; }), 5);
    EXPECT_EQ(kvs_exists(kvs, "k"sv), 1);
    const int before = kvs_get_seqnum(kvs);
    EXPECT_EQ(kvs_store(kvs, "k"sv, kvs_null, KVS_REPLACE), 0);
    EXPECT_EQ(kvs_get_seqnum(kvs) - before, GetParam() == KVS_SEQNUM);
}

TEST_P(kvs_records, an_empty_key) {
    EXPECT_EQ(kvs_store(kvs, kvs_null, kvs_null, KVS_INSERT), 0);
    EXPECT_EQ(kvs_firstkey(kvs), DATA_BLOB());
    EXPECT_EQ(kvs_traverse(kvs, nullptr), 1);
    EXPECT_EQ(kvs_delete(kvs, kvs_null), 0);
    EXPECT_FALSE(kvs_firstkey(kvs));
}

// The callback may change the database, the record that it is shown too.
TEST_P(kvs_records, changes_during_a_walk) {
    for (int i = 0; i < 30; i++)
        ASSERT_EQ(put(kvs, "k" + std::to_string(i), "v"), 0);
    int i = 0;
    EXPECT_EQ(kvs_traverse(kvs,
                           [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
                               EXPECT_EQ(value.text(), "v");
                               return i++ % 2 ? kvs_delete(kvs, key)
                                              : kvs_store(kvs, key, DATA_BLOB(300, 'x'), 0);
                           }),
              30);
    EXPECT_EQ(kvs_traverse_read(kvs, nullptr), 15);
    EXPECT_EQ(kvs_traverse(kvs, nullptr), 15); // takes the dead ones away
    EXPECT_EQ(kvs_check(kvs), 0);
    EXPECT_EQ(kvs_traverse(kvs, [](kvs_context *, KVS_DATA, KVS_DATA) { return 1; }), 1);

    EXPECT_EQ(kvs_traverse_read(kvs,
                                [&](kvs_context *, KVS_DATA key, KVS_DATA) {
                                    EXPECT_EQ(kvs_delete(kvs, key), -1);
                                    return 7;
                                }),
              1);
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_RDONLY);

    // The cursor goes on from a record that was deleted under it.
    const auto first = kvs_firstkey(kvs);
    EXPECT_EQ(kvs_delete(kvs, *first), 0);
    int rest = 0;
    for (auto key = kvs_nextkey(kvs, *first); key; key = kvs_nextkey(kvs, *key))
        rest++;
    EXPECT_EQ(rest, 14);
    EXPECT_FALSE(kvs_nextkey(kvs, *first));
}

struct kvs_opening : testing::Test {
    const std::string path = test_directory() + "/kvs";
    kvs_context *open(int flags = 0, int open_flags = O_RDWR | O_CREAT) {
        return kvs_open(path.c_str(), 0, flags, open_flags, 0600);
    }
    void fill(const std::string &bytes) { std::ofstream(path) << bytes; }
    std::string contents() const { return *file_load(path); }
};

TEST_F(kvs_opening, only_nothing_becomes_a_database) {
    struct {
        std::string before;
        bool opens;
    } const cases[] = {
        {"", true},
        {std::string(100, '\0'), true},
        {std::string(696, '\0'), true},
        {std::string(168, '\0') + "rest", false}, // a store that has lost its beginning
        {"a\n", false},                           // less than a word
        {"hello\n", false},
        {std::string(167, '\0') + "x", false},
        {std::string("KVS file\n\0", 10) + std::string(158, '\0'), false},
    };
    for (const auto &c : cases)
        for (int flags : {KVS_DEFAULT, KVS_NOSYNC}) {
            fill(c.before);
            EXPECT_EQ(open(flags, O_RDWR), nullptr);
            EXPECT_EQ(errno, EIO);
            kvs_context *kvs = open(flags);
            EXPECT_EQ(bool(kvs), c.opens);
            if (kvs)
                kvs_close(kvs);
            EXPECT_EQ(contents().size(), c.opens ? 696 : c.before.size());
        }
}

// Else no command would find its mutex again.
TEST_F(kvs_opening, a_transient_file_that_is_no_database_is_made_anew) {
    for (const char *before : {"hello\n", "a longer text that was meant for another file"}) {
        fill(before);
        kvs_context *kvs = open(KVS_TRANSIENT);
        ASSERT_NE(kvs, nullptr) << before;
        kvs_close(kvs);
        EXPECT_EQ(contents().size(), 696);
    }
}

static bool directories_fail; // their flushes
extern "C" int fsync(int fd) {
    struct stat status;
    if (directories_fail && fstat(fd, &status) == 0 && S_ISDIR(status.st_mode)) {
        errno = EIO;
        return -1;
    }
    return syscall(SYS_fsync, fd);
}

// Else a power failure could take the file away with all that was reported as stored.
TEST_F(kvs_opening, a_new_file_needs_its_entry_on_disk) {
    directories_fail = true;
    EXPECT_EQ(open(), nullptr);
    EXPECT_EQ(errno, EIO);
    EXPECT_EQ(open(), nullptr); // it is no file that was there before
    EXPECT_NE(open(KVS_TRANSIENT), nullptr);
    directories_fail = false;
    kvs_close(kvs_find_open(path.c_str()));
}

TEST_F(kvs_opening, damaged_headers) {
    kvs_close(open());
    const std::string good = contents();
    for (size_t at : {0, 32, 36, 40}) { // magic, version, a huge hash size, spinlock
        std::string bad = good;
        bad[at + 3] ^= 0x40;
        fill(bad);
        EXPECT_EQ(open(), nullptr) << at;
        EXPECT_EQ(contents(), bad);
    }
    fill(good.substr(0, 695));
    EXPECT_EQ(open(), nullptr);
    EXPECT_EQ(open(0, O_WRONLY | O_CREAT), nullptr);
    EXPECT_EQ(errno, EINVAL);
}

// A value that looks like a recovery area, were it not for the place where it lies.
TEST_F(kvs_opening, a_recovery_area_lies_on_a_word) {
    kvs_context *kvs = open();
    const kvs_format::record area{.next = 0,
                                  .rec_len = 8,
                                  .key_len = 0,
                                  .data_len = 0,
                                  .full_hash = 0,
                                  .magic = kvs_format::recovery_invalid_magic};
    std::string value(reinterpret_cast<const char *>(&area), sizeof(area));
    ASSERT_EQ(put(kvs, "k", value + std::string(8, '\0')), 0);
    kvs_close(kvs);
    std::string bytes = contents();
    const uint32_t at = bytes.find(value, 696);
    ASSERT_EQ(at % 4, 1u);
    memcpy(bytes.data() + kvs_format::recovery_word, &at, 4);
    fill(bytes);
    kvs_close(open());
    EXPECT_EQ(contents().substr(kvs_format::recovery_word, 4), "\0\0\0\0"sv);
}

// Closing any descriptor of a file drops the locks of the process, so there is only one.
TEST_F(kvs_opening, twice_in_a_process) {
    kvs_context *kvs = open();
    const std::string_view key = "k";
    ASSERT_EQ(kvs_chainlock(kvs, key), 0);
    EXPECT_EQ(open(), nullptr);
    EXPECT_EQ(errno, EBUSY);
    in_child([&] {
        const off_t chain = 168 + 4 * (kvs_default_hash(key) % 131);
        EXPECT_FALSE(fcntl_lock(kvs_fd(kvs), F_SETLK, chain, 1, F_WRLCK));
    });
    EXPECT_EQ(kvs_chainunlock(kvs, key), 0);
    kvs_close(kvs);
}

// Whoever may write into the lock directory must not lead a cache into the file of the accounts.
TEST_F(kvs_opening, links_lead_nowhere) {
    kvs_context *kvs = open();
    const std::string link = path + "-link";
    ASSERT_EQ(symlink(path.c_str(), link.c_str()), 0);
    (void)!lchown(link.c_str(), 65534, 65534);
    EXPECT_EQ(kvs_find_open(path.c_str()), kvs);
    EXPECT_EQ(kvs_find_open(link.c_str()), nullptr);
    EXPECT_EQ(kvs_open(link.c_str(), 0, 0, O_RDWR | O_CREAT, 0600), nullptr);
    kvs_close(kvs);
}

TEST_F(kvs_opening, links_of_root_lead_to_a_store) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root's links are followed";
    kvs_context *kvs = open();
    const std::string link = path + "-link", second = path + "-second";
    ASSERT_EQ(symlink(path.c_str(), link.c_str()), 0);
    ASSERT_EQ(symlink("kvs-link", second.c_str()), 0);
    EXPECT_EQ(kvs_find_open(second.c_str()), kvs); // a second descriptor would drop its locks
    EXPECT_EQ(kvs_find_open(second.c_str(), KVS_TRANSIENT), nullptr);
    ASSERT_EQ(chown(path.substr(0, path.rfind('/')).c_str(), 65534, 65534), 0);
    EXPECT_EQ(kvs_find_open(second.c_str()), nullptr);
    kvs_close(kvs);
}

// Who can read a cache can lock it for ever, and must not hold up those who use it.
TEST_F(kvs_opening, a_reader_that_locks_a_cache) {
    kvs_close(open(KVS_TRANSIENT));
    ASSERT_EQ(chmod(path.c_str(), 0644), 0);
    const unique_fd reader(::open(path.c_str(), O_RDONLY));
    for (const off_t at : {kvs_format::open_lock, kvs_format::region_start}) {
        ASSERT_TRUE(fcntl_lock(reader.get(), F_SETLK, at, 1, F_RDLCK));
        in_child([&] {
            alarm(20); // ends a wait without an end
            kvs_patience = 20;
            kvs_context *kvs = open(KVS_TRANSIENT);
            EXPECT_EQ(bool(kvs), at != kvs_format::open_lock);
            EXPECT_EQ(kvs ? kvs_lockall(kvs) : -1, -1);
        });
        ASSERT_TRUE(fcntl_lock(reader.get(), F_SETLK, at, 1, F_UNLCK));
    }
}

// Short waits, as there are where many work with a cache, do not use up the patience for good.
TEST_F(kvs_opening, a_busy_cache) {
    kvs_context *kvs = open(KVS_TRANSIENT);
    ASSERT_TRUE(kvs);
    kvs->exposed = true;
    kvs_patience = 0;
    for (int i = 0; i < 500; i++)
        kvs_exists(kvs, "k"sv);
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t other = sys_fork();
    if (other == 0) {
        fcntl_lock(kvs_fd(kvs), F_SETLK, kvs_format::region_start, 4 * 131, F_WRLCK);
        (void)!write(ready[1], "", 1);
        msleep(10);
        _exit(0);
    }
    char byte;
    EXPECT_EQ(read(ready[0], &byte, 1), 1);
    EXPECT_EQ(put(kvs, "k", "v"), 0);
    waitpid(other, nullptr, 0);
    close(ready[0]);
    close(ready[1]);
    kvs_close(kvs);
}

// What the parent has locked or begun is not the child's.
TEST_F(kvs_opening, reopened_with_locks_held) {
    const std::string_view key = "k";
    for (bool in_transaction : {false, true}) {
        kvs_context *kvs = open();
        EXPECT_EQ(kvs_reopen(kvs), 0);
        ASSERT_EQ(in_transaction ? kvs_transaction_start(kvs) : kvs_chainlock(kvs, key), 0);
        EXPECT_EQ(kvs_reopen(kvs), -1);
        EXPECT_EQ(kvs_store(kvs, key, "v"sv, 0), -1);
        EXPECT_FALSE(kvs_fetch(kvs, key));
        EXPECT_NE(kvs_error(kvs), KVS_ERR_NOEXIST);
        EXPECT_EQ(kvs_close(kvs), 0);
    }
}

TEST_F(kvs_opening, read_only) {
    kvs_context *kvs = open();
    ASSERT_EQ(put(kvs, "k", "v"), 0);
    kvs_close(kvs);
    kvs = open(0, O_RDONLY);
    ASSERT_TRUE(kvs);
    EXPECT_EQ(text(kvs_fetch(kvs, "k"sv)), "v");
    EXPECT_EQ(kvs_lockall_read(kvs), 0);
    EXPECT_EQ(kvs_traverse_read(kvs, nullptr), 1);
    EXPECT_EQ(kvs_unlockall_read(kvs), 0);
    EXPECT_EQ(kvs_lockall(kvs), -1);
    EXPECT_EQ(put(kvs, "k", "w"), -1);
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_RDONLY);
    EXPECT_EQ(kvs_transaction_start(kvs), -1);
    kvs_close(kvs);
}

TEST_F(kvs_opening, locks_count) {
    kvs_context *kvs = open();
    const std::string_view key = "k";
    EXPECT_EQ(kvs_chainlock_read(kvs, key), 0);
    EXPECT_EQ(kvs_chainlock(kvs, key), 0);        // only nests
    EXPECT_EQ(kvs_store(kvs, key, "v"sv, 0), -1); // so nobody may write
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_LOCK);
    EXPECT_EQ(kvs_lockall(kvs), -1);
    EXPECT_EQ(kvs_transaction_start(kvs), -1);
    EXPECT_EQ(kvs_chainunlock(kvs, key), 0);
    EXPECT_EQ(kvs_chainunlock_read(kvs, key), 0);
    EXPECT_EQ(kvs_chainunlock(kvs, key), -1);
    EXPECT_EQ(kvs_lockall(kvs), 0);
    EXPECT_EQ(kvs_store(kvs, key, "v"sv, 0), 0);
    EXPECT_EQ(kvs_unlockall(kvs), 0);
    kvs_close(kvs);
}

// For a caller who must not wait, and for one who has his lock from somebody else.
TEST_F(kvs_opening, locks_that_others_hold) {
    kvs_context *kvs = open();
    const std::string_view key = "k";
    ASSERT_EQ(kvs_chainlock(kvs, key), 0);
    in_child([&] {
        kvs_close(kvs);
        kvs = open();
        EXPECT_EQ(kvs_chainlock_nonblock(kvs, key), -1);
        EXPECT_EQ(kvs_lockall_nonblock(kvs), -1);
        EXPECT_EQ(kvs_lockall_read_nonblock(kvs), -1);
        EXPECT_EQ(kvs_error(kvs), KVS_ERR_LOCK);
        EXPECT_EQ(kvs_chainlock_mark(kvs, key), 0);
        EXPECT_EQ(kvs_store(kvs, key, "v"sv, 0), 0);
        EXPECT_EQ(kvs_chainlock_unmark(kvs, key), 0);
        EXPECT_EQ(kvs_lockall_mark(kvs), 0);
        EXPECT_EQ(kvs_append(kvs, key, "w"sv), 0);
        EXPECT_EQ(kvs_lockall_unmark(kvs), 0);
        EXPECT_EQ(kvs_chainlock_nonblock(kvs, key), -1);
    });
    EXPECT_EQ(text(kvs_fetch(kvs, key)), "vw");
    kvs_close(kvs);
}

// A chain whose last record points back to its first.
TEST_F(kvs_opening, a_chain_without_an_end) {
    kvs_context *kvs = kvs_open(path.c_str(), 1, 0, O_RDWR | O_CREAT, 0600);
    for (const char *key : {"c", "b", "a"})
        ASSERT_EQ(put(kvs, key, "v"), 0);
    kvs_close(kvs);
    std::string bytes = contents();
    uint32_t first, next;
    memcpy(&first, &bytes[kvs_format::chain_word(0)], 4);
    uint32_t last = first;
    while (memcpy(&next, &bytes[last], 4), next != 0)
        last = next;
    memcpy(&bytes[last], &first, 4);
    fill(bytes);

    kvs = open();
    EXPECT_EQ(kvs_traverse(kvs, nullptr), -1);
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_CORRUPT);
    EXPECT_EQ(kvs_traverse_read(kvs, nullptr), -1);
    for (auto key = kvs_firstkey(kvs); key;)
        key = kvs_nextkey(kvs, *key);
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_CORRUPT);
    kvs_close(kvs);
}

// What is in the file is not to be trusted.
TEST_F(kvs_opening, damage_is_found) {
    kvs_context *kvs = open();
    for (int i = 0; i < 50; i++)
        ASSERT_EQ(put(kvs, "key" + std::to_string(i), "value"), 0);
    kvs_close(kvs);
    const std::string good = contents();
    std::mt19937 random(1);
    for (int i = 0; i < 300; i++) {
        std::string bad = good;
        const size_t at = 172 + random() % (bad.size() - 172);
        const uint32_t word = i % 3 ? random() : random() % bad.size();
        bad.replace(at & ~3, 4, reinterpret_cast<const char *>(&word), 4);
        fill(bad);
        kvs = open(i % 2 ? KVS_NOMMAP : 0);
        ASSERT_TRUE(kvs);
        bool told = false;
        kvs_set_logging_function(kvs, {[&](kvs_context *, kvs_debug_level level, const char *) {
                                     told |= level == KVS_DEBUG_FATAL;
                                 }});
        kvs_traverse_read(kvs, nullptr);
        EXPECT_TRUE(told || kvs_error(kvs) != KVS_ERR_CORRUPT) << at;
        kvs_check(kvs);
        for (int k = 0; k < 50; k++) {
            const std::string key = "key" + std::to_string(k);
            kvs_fetch(kvs, std::string_view(key));
            put(kvs, key, "longer value");
            kvs_delete(kvs, std::string_view(key));
        }
        kvs_close(kvs);
    }
}
