#include "kvs/engine.h"

#include <algorithm>
#include <climits>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <sys/wait.h>
#include <unistd.h>

using contents = std::map<std::string, std::string>;

static contents all_of(kvs_context *kvs) {
    contents all;
    EXPECT_GE(kvs_traverse_read(kvs,
                                [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
                                    all.emplace(key.text(), value.text());
                                    return 0;
                                }),
              0);
    return all;
}

static int put(kvs_context *kvs, const std::string &key, const std::string &value) {
    return kvs_store(kvs, std::string_view(key), std::string_view(value), KVS_REPLACE);
}

// --- a disk that fails, stops, and forgets what was not flushed ---

struct test_disk {
    std::vector<uint8_t> memory;  // as the system shows the file
    std::vector<uint8_t> platter; // what a power failure leaves
    std::vector<bool> dirty;      // words of `memory` that the next flush writes
    std::set<size_t> sizes;       // the file had since the last flush
    std::mt19937 random;
    int calls = 0;
    int bad_call = INT_MAX;      // this one fails
    int stop_call = INT_MAX;     // this one and all after it fail

    void touch(size_t from, size_t to) {
        dirty.resize(memory.size() / 4);
        std::fill(dirty.begin() + from / 4, dirty.begin() + to / 4, true);
    }
    void save(size_t word) {
        const size_t at = 4 * word;
        if (platter.size() < at + 4)
            platter.resize(at + 4);
        if (at + 4 <= memory.size())
            std::copy_n(memory.begin() + at, 4, platter.begin() + at);
    }
    // A part of the unflushed words reaches the disk.
    void save_some() {
        for (size_t word = 0; word < dirty.size(); word++)
            if (dirty[word] && random() % 2)
                save(word);
        dirty.clear();
    }
    void power_failure() {
        sizes.insert(memory.size());
        save_some();
        platter.resize(*std::next(sizes.begin(), random() % sizes.size()));
        memory = platter;
        sizes = {memory.size()};
        next_process();
    }
    void next_process() {
        calls = 0;
        bad_call = stop_call = INT_MAX;
    }
    bool fails() {
        const int call = calls++;
        return call == bad_call || call >= stop_call;
    }
};

class test_storage : public kvs_storage {
  public:
    test_storage(kvs_report &report, test_disk &disk) : kvs_storage(report), disk(disk) {}

    void read(uint64_t at, void *to, size_t len) override {
        need(at + len);
        std::copy_n(disk.memory.begin() + at, len, static_cast<uint8_t *>(to));
    }
    const uint8_t *view(uint64_t at, size_t len) override {
        need(at + len);
        return disk.memory.data() + at;
    }
    bool peek(uint64_t at, void *to, size_t len) override {
        if (at + len > disk.memory.size())
            return false;
        std::copy_n(disk.memory.begin() + at, len, static_cast<uint8_t *>(to));
        return true;
    }
    void write(uint64_t at, const void *from, size_t len) override {
        need(at + len);
        const bool bad = disk.fails();
        if (bad)
            len = disk.random() % (len / 4 + 1) * 4; // a part of it arrives
        std::copy_n(static_cast<const uint8_t *>(from), len, disk.memory.begin() + at);
        disk.touch(at, at + len);
        if (bad)
            report.fail(KVS_ERR_IO);
    }
    void grow(uint64_t size, uint8_t fill) override {
        const bool bad = disk.fails();
        if (bad && disk.stop_call == INT_MAX)
            report.fail(KVS_ERR_IO);
        const size_t old = disk.memory.size();
        if (bad)
            size = old + disk.random() % (size - old + 1) / 4 * 4;
        disk.memory.resize(size, fill);
        disk.sizes.insert(size);
        disk.touch(old, size);
        if (bad)
            report.fail(KVS_ERR_IO);
        size_ = size;
    }
    void cut(uint64_t size) override {
        if (disk.fails())
            report.fail(KVS_ERR_IO);
        disk.memory.resize(size);
        disk.dirty.resize(size / 4);
        disk.sizes.insert(size);
        size_ = size;
    }
    void flush() override {
        if (disk.fails()) {
            disk.save_some(); // the rest is only in memory from now on
            report.fail(KVS_ERR_IO);
        }
        for (size_t word = 0; word < disk.dirty.size(); word++)
            if (disk.dirty[word])
                disk.save(word);
        disk.dirty.clear();
        disk.platter.resize(disk.memory.size());
        disk.sizes = {disk.memory.size()};
    }
    void refresh() override { size_ = disk.memory.size(); }

  private:
    test_disk &disk;
};

static kvs_context *open_on(test_disk &disk) {
    auto kvs = std::make_unique<kvs_context>();
    kvs->report.owner = kvs.get();
    kvs->report.log_ctx.log_fn = [](kvs_context *, kvs_debug_level, const char *message) {
        if (getenv("KVS_LOG"))
            fputs(message, stderr);
    };
    kvs->flags = KVS_NOLOCK | KVS_ALLOW_NESTING;
    kvs->file = std::make_unique<test_storage>(kvs->report, disk);
    const int result = kvs_result([&] {
        kvs_attach(*kvs, 5, true);
        if (kvs_needs_recovery(*kvs) && kvs_recover_locked(*kvs) != 0)
            throw kvs_failure();
    });
    return result == 0 ? kvs.release() : nullptr;
}

struct commit_case {
    const char *name;
    void (*change)(kvs_context *kvs);
};

static const commit_case commits[] = {
    {"fits_its_area", [](kvs_context *kvs) { put(kvs, "key3", "new"); }},
    {"needs_a_larger_area",
     [](kvs_context *kvs) {
         for (int i = 0; i < 40; i += 2)
             put(kvs, "key" + std::to_string(i), std::string(500, 'n'));
     }},
    {"grows_the_file",
     [](kvs_context *kvs) {
         for (int i = 0; i < 100; i++)
             put(kvs, "more" + std::to_string(i), std::string(500, 'm'));
         kvs_delete(kvs, std::string_view("key7"));
     }},
};

struct kvs_crash : testing::TestWithParam<commit_case> {
    // 40 records, and the recovery area of a first small commit.
    kvs_crash() {
        kvs_context *kvs = open_on(disk);
        for (int i = 0; i < 40; i++)
            put(kvs, "key" + std::to_string(i), std::string(500, 'o'));
        kvs_transaction_start(kvs);
        put(kvs, "key0", "old");
        EXPECT_EQ(kvs_transaction_commit(kvs), 0);
        EXPECT_EQ(kvs_check(kvs), 0);
        before = all_of(kvs);
        kvs_transaction_start(kvs);
        GetParam().change(kvs);
        after = all_of(kvs);
        kvs_transaction_cancel(kvs);
        EXPECT_TRUE(all_of(kvs) == before);
        kvs_close(kvs);
        disk.power_failure();
    }
    test_disk disk;
    contents before, after;
};

INSTANTIATE_TEST_SUITE_P(commit, kvs_crash, testing::ValuesIn(commits),
                         [](const auto &info) { return info.param.name; });
void PrintTo(const commit_case &c, std::ostream *out) { *out << c.name; }

// Processes are killed and the power fails at any call, one after the other on the same file, also
// during a recovery: the old contents or the new ones. What was reported as committed stays.
TEST_P(kvs_crash, death_at_any_call) {
    bool reached_the_end = false;
    for (int call = 0; !reached_the_end; call++)
        for (int seed = 0; seed < 8; seed++) {
            SCOPED_TRACE("call " + std::to_string(call) + " seed " + std::to_string(seed));
            test_disk disk = this->disk;
            disk.random.seed(1000 * call + seed);
            bool committed = false;
            for (int round = 0; round < 3; round++) {
                disk.stop_call = round == 0 ? call : disk.random() % 25;
                if (seed % 2) // something goes wrong shortly before
                    disk.bad_call = disk.stop_call - 1 - disk.random() % 8;
                kvs_context *kvs = open_on(disk);
                if (kvs && kvs_transaction_start(kvs) == 0) {
                    GetParam().change(kvs);
                    committed |= kvs_transaction_commit(kvs) == 0;
                }
                if (round == 0)
                    reached_the_end = committed && disk.calls <= call;
                disk.stop_call = 0;
                if (kvs)
                    kvs_close(kvs);
                disk.random() % 2 ? disk.power_failure() : disk.next_process();
            }
            kvs_context *kvs = open_on(disk);
            ASSERT_TRUE(kvs);
            const contents now = all_of(kvs);
            EXPECT_TRUE(now == after || (!committed && now == before));
            EXPECT_EQ(kvs_check(kvs), 0);
            kvs_close(kvs);
            if (HasFailure())
                return;
        }
}

// A call that fails is reported, and then nothing has changed.
TEST_P(kvs_crash, failure_of_any_call) {
    bool reached_the_end = false;
    for (int call = 0; !reached_the_end; call++) {
        SCOPED_TRACE("call " + std::to_string(call));
        test_disk disk = this->disk;
        disk.random.seed(call);
        disk.bad_call = call;
        kvs_context *kvs = open_on(disk);
        ASSERT_TRUE(kvs);
        ASSERT_EQ(kvs_transaction_start(kvs), 0);
        GetParam().change(kvs);
        const bool committed = kvs_transaction_commit(kvs) == 0;
        reached_the_end = disk.calls <= call;
        disk.bad_call = INT_MAX;
        EXPECT_TRUE(all_of(kvs) == (committed ? after : before));
        EXPECT_EQ(kvs_check(kvs), 0);
        // The next one works, and survives.
        ASSERT_EQ(kvs_transaction_start(kvs), 0);
        put(kvs, "next", "one");
        EXPECT_EQ(kvs_transaction_commit(kvs), 0);
        disk.power_failure();
        kvs_close(kvs);
        kvs = open_on(disk);
        ASSERT_TRUE(kvs);
        contents wanted = committed ? after : before;
        wanted["next"] = "one";
        EXPECT_TRUE(all_of(kvs) == wanted);
        EXPECT_EQ(kvs_check(kvs), 0);
        kvs_close(kvs);
        if (HasFailure())
            return;
    }
}
