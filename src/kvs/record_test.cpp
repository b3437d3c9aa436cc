#include "kvs/kvs.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static DATA_BLOB blob(std::string_view text) { return {text.begin(), text.end()}; }
static std::string text(const std::optional<DATA_BLOB> &value) {
    return value ? std::string(value->begin(), value->end()) : "(none)";
}

// Every way to open a database gives the same results.
struct kvs_records : testing::TestWithParam<int> {
    std::string path = testing::TempDir() + "kvs_records." + std::to_string(getpid());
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
        unlink(path.c_str());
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
            EXPECT_EQ(kvs_store(kvs, std::string_view(key), std::string_view(value), KVS_INSERT),
                      there ? -1 : 0);
            EXPECT_EQ(kvs_error(kvs), there ? KVS_ERR_EXISTS : KVS_SUCCESS);
            model.emplace(key, value);
            break;
        case 2:
            EXPECT_EQ(kvs_store(kvs, std::string_view(key), std::string_view(value), KVS_MODIFY),
                      there ? 0 : -1);
            EXPECT_EQ(kvs_error(kvs), there ? KVS_SUCCESS : KVS_ERR_NOEXIST);
            if (there)
                model[key] = value;
            break;
        case 3:
            EXPECT_EQ(kvs_append(kvs, std::string_view(key), std::string_view("more")), 0);
            model[key] += "more";
            break;
        default:
            EXPECT_EQ(kvs_store(kvs, std::string_view(key), std::string_view(value), 0), 0);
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
    EXPECT_FALSE(kvs_fetch(kvs, std::string_view("k")));
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_NOEXIST);
    EXPECT_EQ(kvs_parse_record(kvs, std::string_view("k"), [](KVS_DATA, KVS_DATA) { return 5; }),
              0);
    EXPECT_EQ(kvs_store(kvs, std::string_view("k"), kvs_null, KVS_REPLACE), 0);
    EXPECT_EQ(kvs_fetch(kvs, std::string_view("k")), DATA_BLOB()); // empty is not absent
    EXPECT_EQ(kvs_parse_record(kvs, std::string_view("k"), [](KVS_DATA, KVS_DATA) { return 5; }),
              5);
    EXPECT_EQ(kvs_exists(kvs, std::string_view("k")), 1);
    const int before = kvs_get_seqnum(kvs);
    EXPECT_EQ(kvs_store(kvs, std::string_view("k"), kvs_null, KVS_REPLACE), 0);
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
        ASSERT_EQ(kvs_store(kvs, std::string_view("k" + std::to_string(i)), blob("v"), 0), 0);
    int i = 0;
    EXPECT_EQ(kvs_traverse(kvs,
                           [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
                               EXPECT_EQ(value.text(), "v");
                               return i++ % 2 ? kvs_delete(kvs, key)
                                              : kvs_store(kvs, key, blob(std::string(300, 'x')), 0);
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

static std::string contents(const std::string &path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

struct kvs_opening : testing::Test {
    std::string path = testing::TempDir() + "kvs_opening." + std::to_string(getpid());
    ~kvs_opening() override { unlink(path.c_str()); }
    kvs_context *open(int flags = 0, int open_flags = O_RDWR | O_CREAT) {
        return kvs_open(path.c_str(), 0, flags, open_flags, 0600);
    }
    void fill(const std::string &bytes) { std::ofstream(path) << bytes; }
};

TEST_F(kvs_opening, only_nothing_becomes_a_database) {
    struct {
        std::string before;
        bool opens;
    } const cases[] = {
        {"", true},
        {std::string(100, '\0'), true},
        {std::string(168, '\0') + "rest", true},
        {"hello\n", false},
        {std::string(167, '\0') + "x", false},
        {std::string("KVS file\n\0", 10) + std::string(158, '\0'), false},
    };
    for (const auto &c : cases) {
        fill(c.before);
        EXPECT_EQ(open(0, O_RDWR), nullptr);
        EXPECT_EQ(errno, EIO);
        kvs_context *kvs = open();
        EXPECT_EQ(bool(kvs), c.opens);
        if (kvs)
            kvs_close(kvs);
        EXPECT_EQ(contents(path).size(), c.opens ? 696 : c.before.size());
    }
}

TEST_F(kvs_opening, damaged_headers) {
    kvs_close(open());
    const std::string good = contents(path);
    for (size_t at : {0, 32, 36, 40}) { // magic, version, a huge hash size, spinlock
        std::string bad = good;
        bad[at + 3] ^= 0x40;
        fill(bad);
        EXPECT_EQ(open(), nullptr) << at;
        EXPECT_EQ(contents(path), bad);
    }
    fill(good.substr(0, 695));
    EXPECT_EQ(open(), nullptr);
    EXPECT_EQ(open(0, O_WRONLY | O_CREAT), nullptr);
    EXPECT_EQ(errno, EINVAL);
}

// Closing any descriptor of a file drops the locks of the process, so there is only one.
TEST_F(kvs_opening, twice_in_a_process) {
    kvs_context *kvs = open();
    const std::string_view key = "k";
    ASSERT_EQ(kvs_chainlock(kvs, key), 0);
    EXPECT_EQ(open(), nullptr);
    EXPECT_EQ(errno, EBUSY);
    if (fork() == 0) {
        struct flock range {};
        range.l_type = F_WRLCK;
        range.l_start = 168 + 4 * (kvs_default_hash(key) % 131);
        range.l_len = 1;
        const int fd = ::open(path.c_str(), O_RDWR);
        _exit(fcntl(fd, F_SETLK, &range) == 0);
    }
    int status;
    wait(&status);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(kvs_chainunlock(kvs, key), 0);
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
        EXPECT_EQ(kvs_store(kvs, key, blob("v"), 0), -1);
        EXPECT_FALSE(kvs_fetch(kvs, key));
        EXPECT_NE(kvs_error(kvs), KVS_ERR_NOEXIST);
        EXPECT_EQ(kvs_close(kvs), 0);
    }
}

TEST_F(kvs_opening, read_only) {
    kvs_context *kvs = open();
    ASSERT_EQ(kvs_store(kvs, std::string_view("k"), blob("v"), 0), 0);
    kvs_close(kvs);
    kvs = open(0, O_RDONLY);
    ASSERT_TRUE(kvs);
    EXPECT_EQ(text(kvs_fetch(kvs, std::string_view("k"))), "v");
    EXPECT_EQ(kvs_lockall_read(kvs), 0);
    EXPECT_EQ(kvs_traverse_read(kvs, nullptr), 1);
    EXPECT_EQ(kvs_unlockall_read(kvs), 0);
    EXPECT_EQ(kvs_lockall(kvs), -1);
    EXPECT_EQ(kvs_store(kvs, std::string_view("k"), blob("w"), 0), -1);
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_RDONLY);
    EXPECT_EQ(kvs_transaction_start(kvs), -1);
    kvs_close(kvs);
}

TEST_F(kvs_opening, locks_count) {
    kvs_context *kvs = open();
    const std::string_view key = "k";
    EXPECT_EQ(kvs_chainlock_read(kvs, key), 0);
    EXPECT_EQ(kvs_chainlock(kvs, key), 0);            // only nests
    EXPECT_EQ(kvs_store(kvs, key, blob("v"), 0), -1); // so nobody may write
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_LOCK);
    EXPECT_EQ(kvs_lockall(kvs), -1);
    EXPECT_EQ(kvs_transaction_start(kvs), -1);
    EXPECT_EQ(kvs_chainunlock(kvs, key), 0);
    EXPECT_EQ(kvs_chainunlock_read(kvs, key), 0);
    EXPECT_EQ(kvs_chainunlock(kvs, key), -1);
    EXPECT_EQ(kvs_lockall(kvs), 0);
    EXPECT_EQ(kvs_store(kvs, key, blob("v"), 0), 0);
    EXPECT_EQ(kvs_unlockall(kvs), 0);
    kvs_close(kvs);
}

// What is in the file is not to be trusted.
TEST_F(kvs_opening, damage_is_found) {
    kvs_context *kvs = open();
    for (int i = 0; i < 50; i++)
        ASSERT_EQ(kvs_store(kvs, std::string_view("key" + std::to_string(i)), blob("value"), 0), 0);
    kvs_close(kvs);
    const std::string good = contents(path);
    std::mt19937 random(1);
    for (int i = 0; i < 300; i++) {
        std::string bad = good;
        const size_t at = 172 + random() % (bad.size() - 172);
        const uint32_t word = i % 3 ? random() : random() % bad.size();
        bad.replace(at & ~3, 4, reinterpret_cast<const char *>(&word), 4);
        fill(bad);
        kvs = open(i % 2 ? KVS_NOMMAP : 0);
        ASSERT_TRUE(kvs);
        kvs_check(kvs);
        kvs_traverse_read(kvs, nullptr);
        for (int k = 0; k < 50; k++) {
            kvs_fetch(kvs, std::string_view("key" + std::to_string(k)));
            kvs_store(kvs, std::string_view("key" + std::to_string(k)), blob("longer value"), 0);
            kvs_delete(kvs, std::string_view("key" + std::to_string(k)));
        }
        kvs_close(kvs);
    }
}
