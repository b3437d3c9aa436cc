/*
 * Tests commits and recovery by breaking them at a numbered disk call, or by killing real
 * processes. A `test_disk` keeps what the system shows apart from what a power failure would
 * leave, and `test_storage` gives it to the engine in place of a file. The kvs_crash tests each
 * copy one prepared disk, set the call that fails or ends the process, run a change through
 * `try_change` or by hand, then open the disk again, which recovers it, and compare its contents
 * with those before and after. The kvs_processes tests use a real file, real locks and fork
 * instead.
 */
#include "base/testing.h"
#include "kvs/engine.h"

#include <algorithm>
#include <climits>
#include <random>
#include <set>

using namespace std::literals;

using contents = std::map<std::string, std::string>;

// Inside a transaction this shows the changes not yet committed, so the fixture can learn the
// contents after a change without writing them.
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

// Outside a transaction this changes the file at once, without a recovery area; inside one it
// changes only the copied pages.
static int put(kvs_context *kvs, const std::string &key, const std::string &value) {
    return kvs_store(kvs, std::string_view(key), std::string_view(value), KVS_REPLACE);
}

// --- a disk that fails, stops, and forgets what was not flushed ---

struct test_disk {
    std::vector<uint8_t> memory;  // as the system shows the file
    std::vector<uint8_t> platter; // what a power failure leaves
    // One flag for 4 bytes; empty after a flush, so touch() sizes it again.
    std::vector<bool> dirty;      // words of `memory` that the next flush writes
    std::set<size_t> sizes;       // the file had since the last flush
    std::mt19937 random;
    // Counts writes, grows, cuts and flushes, but no reads, so a call number names a place among
    // the changes.
    int calls = 0;
    int bad_call = INT_MAX;  // this one fails
    int stop_call = INT_MAX; // this one and all after it fail
    bool unreadable = false; // for whoever looks whether a commit has died

    // The end is rounded up to a whole word: bytes 6 to 9 mark words 1 and 2.
    void touch(size_t from, size_t to) {
        dirty.resize(memory.size() / 4);
        std::fill(dirty.begin() + from / 4, dirty.begin() + (to + 3) / 4, true);
    }
    // Takes the word as it stands in memory now, so several writes to it since the last flush
    // reach the platter as one. Words behind a cut are skipped.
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
        // The words not chosen are forgotten too: a later flush will not write them unless they
        // are written again. That is why the engine writes magic words anew after a failed flush.
        dirty.clear();
    }
    void power_failure() {
        // Makes sure there is a size to choose from, since the set of a new disk is empty.
        sizes.insert(memory.size());
        save_some();
        // Size and contents survive independently: after growing from 8192 to 12288 without a
        // flush, the file may come back with either size, and words that did not arrive read as
        // zero.
        platter.resize(*std::next(sizes.begin(), random() % sizes.size()));
        memory = platter;
        sizes = {memory.size()};
        next_process();
    }
    // The memory and its dirty words stay: a killed process loses nothing that it wrote, but a
    // later power failure still can.
    void next_process() {
        calls = 0;
        bad_call = stop_call = INT_MAX;
    }
    // Numbers start at 0, and a failing call counts as well. With bad_call 3 only the fourth call
    // fails, with stop_call 3 the fourth and all that follow.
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
    // Points straight into the vector, so a grow that moves it leaves the pointer dangling; it is
    // good until the next change, as kvs_storage says.
    const uint8_t *view(uint64_t at, size_t len) override {
        need(at + len);
        return disk.memory.data() + at;
    }
    bool peek(uint64_t at, void *to, size_t len) override {
        // An error, not false: false would tell kvs_commit_died that there is no armed area.
        if (disk.unreadable)
            report.fail(KVS_ERR_IO);
        // Measured against the disk and not against `size_`, as peek must not depend on what this
        // handle has learnt.
        if (at + len > disk.memory.size())
            return false;
        std::copy_n(disk.memory.begin() + at, len, static_cast<uint8_t *>(to));
        return true;
    }
    void write(uint64_t at, const void *from, size_t len) override {
        need(at + len);
        const bool bad = disk.fails();
        // A torn write keeps a beginning of whole words: of 10 bytes, 0, 4 or 8 arrive. These are
        // marked dirty and may reach the platter although the caller sees a failure.
        if (bad)
            len = disk.random() % (len / 4 + 1) * 4; // a part of it arrives
        std::copy_n(static_cast<const uint8_t *>(from), len, disk.memory.begin() + at);
        disk.touch(at, at + len);
        if (bad)
            report.fail(KVS_ERR_IO);
    }
    void grow(uint64_t size, uint8_t fill) override {
        const bool bad = disk.fails();
        // A single failure keeps the promise of grow() that the old size stays. When a stop is set
        // as well, the process is about to die, and the file may be left partly grown.
        if (bad && disk.stop_call == INT_MAX)
            report.fail(KVS_ERR_IO);
        const size_t old = disk.memory.size();
        // Adds from nothing up to the wanted growth, in whole words, so that the dirty flags still
        // fit. `size_` keeps the old value, and refresh() finds the longer file.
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
        // Words behind the new end need no flush any more.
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
        // Only a flush that succeeds settles the size; after a failed one a power failure can
        // still choose an older size.
        disk.sizes = {disk.memory.size()};
    }
    void refresh() override { size_ = disk.memory.size(); }

  private:
    test_disk &disk;
};

// Opens the disk as a new process would: attach, then recover if a commit died. Null when that
// fails, for example because the stop came during recovery. Without locks a handle can be given up
// halfway and the next one is not blocked.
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

// `change` runs inside a transaction that the caller starts and ends. It must give the same
// contents when applied twice, because try_change may repeat it on a disk that has it already.
struct commit_case {
    const char *name;
    void (*change)(kvs_context *kvs);
};

// The cases lead to different branches of arm() and write_pages().
static const commit_case commits[] = {
    {"fits_its_area", [](kvs_context *kvs) { put(kvs, "key3", "new"); }},
    {"needs_a_larger_area",
     [](kvs_context *kvs) {
         // Twenty values of 500 bytes turn from 'o' to 'n', 10000 bytes in all, while the area was
         // made for one short record. So arm_old_area arms it without entries, and arm_new_area
         // makes another behind the records.
         for (int i = 0; i < 40; i += 2)
             put(kvs, "key" + std::to_string(i), std::string(500, 'n'));
     }},
    {"grows_the_file",
     [](kvs_context *kvs) {
         // 50000 bytes of new values go behind the old end, where recovery cuts instead of writing
         // back. The delete changes old records in the same commit, so both ways of undoing are
         // needed together.
         for (int i = 0; i < 100; i++)
             put(kvs, "more" + std::to_string(i), std::string(500, 'm'));
         kvs_delete(kvs, "key7"sv);
     }},
};

struct kvs_crash : testing::TestWithParam<commit_case> {
    // 40 records, and the recovery area of a first small commit.
    kvs_crash() {
        kvs_context *kvs = open_on(disk);
        for (int i = 0; i < 40; i++)
            put(kvs, "key" + std::to_string(i), std::string(500, 'o'));
        // The puts above ran without a transaction and made no area; this commit makes the one
        // that later commits find.
        kvs_transaction_start(kvs);
        put(kvs, "key0", "old");
        EXPECT_EQ(kvs_transaction_commit(kvs), 0);
        EXPECT_EQ(kvs_check(kvs), 0);
        before = all_of(kvs);
        // Cancelled after reading, so the disk keeps `before` while `after` is known.
        kvs_transaction_start(kvs);
        GetParam().change(kvs);
        after = all_of(kvs);
        kvs_transaction_cancel(kvs);
        EXPECT_TRUE(all_of(kvs) == before);
        kvs_close(kvs);
        // Starts the tests from a disk whose memory and platter agree, with the call count at 0.
        disk.power_failure();
    }
    test_disk disk;
    contents before, after;
};

INSTANTIATE_TEST_SUITE_P(commit, kvs_crash, testing::ValuesIn(commits),
                         [](const auto &info) { return info.param.name; });
// Without this googletest would print the bytes of the struct, which are pointers.
void PrintTo(const commit_case &c, std::ostream *out) { *out << c.name; }

// One change; `committed` stays true once a commit was reported.
static void try_change(test_disk &disk, const commit_case &commit, bool &committed) {
    // Null when the recovery at opening was itself stopped; then this round changes nothing.
    kvs_context *kvs = open_on(disk);
    if (kvs && kvs_transaction_start(kvs) == 0) {
        commit.change(kvs);
        // Collected over the rounds: a later round that dies must not make the old contents
        // acceptable again.
        committed |= kvs_transaction_commit(kvs) == 0;
    }
    // Whatever was counted so far is at least 0, so each further call fails, and closing the
    // handle cannot tidy up what a killed process would have left.
    disk.stop_call = 0; // the dead write nothing
    if (kvs)
        kvs_close(kvs);
}

static bool old_or_new(test_disk &disk, const contents &before, const contents &after,
                       bool committed) {
    kvs_context *kvs = open_on(disk);
    if (!kvs)
        return false;
    const contents now = all_of(kvs);
    // Contents alone are not enough: kvs_check must also find the structure of the file in order
    // after recovery.
    const bool good = (now == after || (!committed && now == before)) && kvs_check(kvs) == 0;
    kvs_close(kvs);
    return good;
}

// Processes are killed and the power fails at any call, one after the other on the same file, also
// during a recovery: the old contents or the new ones. What was reported as committed stays.
TEST_P(kvs_crash, death_at_any_call) {
    bool reached_the_end = false;
    for (int call = 0; !reached_the_end; call++)
        for (int seed = 0; seed < (call < 40 ? 6 : 1); seed++) {
            test_disk disk = this->disk;
            disk.random.seed(1000 * call + seed);
            bool committed = false;
            for (int round = 0; round < 3; round++) {
                // The first round tries each call in turn. The next two stop within the first 25
                // calls, which often hits the recovery of the round before.
                disk.stop_call = round == 0 ? call : disk.random() % 25;
                // Kept because try_change sets the disk's own value to 0.
                const int stop_call = disk.stop_call;
                try_change(disk, GetParam(), committed);
                // Calls have the numbers 0 to calls - 1. With a stop at 10 and 10 calls made,
                // number 10 was never reached: the whole change ran undisturbed and the sweep can
                // end.
                if (round == 0)
                    reached_the_end = disk.calls <= stop_call;
                disk.random() % 2 ? disk.power_failure() : disk.next_process();
            }
            ASSERT_TRUE(old_or_new(disk, before, after, committed))
                << "call " << call << " seed " << seed;
        }
}

// The power fails while the consequences of a failed call are put right.
TEST_P(kvs_crash, death_after_a_failure) {
    for (int call = 0; call < 30; call++)
        for (int later = 1; later < 12; later++)
            for (int seed = 0; seed < 2; seed++) {
                test_disk disk = this->disk;
                disk.random.seed(1000 * call + 10 * later + seed);
                disk.bad_call = call;
                // With call 5 and later 3, call 5 fails, 6 and 7 succeed, and everything from 8 on
                // fails. So the stop moves step by step through abandon() and the recovery it
                // runs.
                disk.stop_call = call + later;
                bool committed = false;
                try_change(disk, GetParam(), committed);
                disk.power_failure();
                ASSERT_TRUE(old_or_new(disk, before, after, committed))
                    << "call " << call << " later " << later << " seed " << seed;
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
        // The calls of the repacking after a commit count too; a failure there leaves the commit
        // reported as done, and `after` is expected.
        reached_the_end = disk.calls <= call;
        disk.bad_call = INT_MAX;
        // Read through the same handle: a failed commit must have led the file back before it
        // returned, not only at the next opening.
        EXPECT_TRUE(all_of(kvs) == (committed ? after : before));
        EXPECT_EQ(kvs_check(kvs), 0);
        // The next one works, and survives.
        ASSERT_EQ(kvs_transaction_start(kvs), 0);
        put(kvs, "next", "one");
        EXPECT_EQ(kvs_transaction_commit(kvs), 0);
        // Before closing, so that only what the commit itself flushed can count.
        disk.power_failure();
        kvs_close(kvs);
        kvs = open_on(disk);
        ASSERT_TRUE(kvs);
        contents wanted = committed ? after : before;
        wanted["next"] = "one";
        EXPECT_TRUE(all_of(kvs) == wanted);
        EXPECT_EQ(kvs_check(kvs), 0);
        kvs_close(kvs);
        // The EXPECT checks do not end the test, so without this one fault would be reported again
        // for each further call.
        if (HasFailure())
            return;
    }
}

TEST(kvs_commit, a_lock_needs_a_look) {
    test_disk disk;
    kvs_context *kvs = open_on(disk);
    // Makes peek fail. Whoever cannot see whether a commit died must not get a lock, as the data
    // may be half written.
    disk.unreadable = true;
    EXPECT_EQ(kvs_transaction_start(kvs), -1);
    EXPECT_EQ(kvs_lockall(kvs), -1);
    disk.unreadable = false;
    EXPECT_EQ(kvs_lockall(kvs), 0);
    kvs_close(kvs);
}

// Only the outermost commit writes, and only when nothing inside was cancelled.
TEST(kvs_commit, transactions_inside_another) {
    test_disk disk;
    kvs_context *kvs = open_on(disk);
    put(kvs, "k", "old");
    // The cancelled round comes first: it must leave "old", which its expected contents name,
    // before the second round replaces it.
    for (const bool cancelled : {true, false}) {
        ASSERT_EQ(kvs_transaction_start(kvs), 0);
        put(kvs, "k", "new");
        ASSERT_EQ(kvs_transaction_start(kvs), 0);
        put(kvs, "inner", "i");
        const int calls = disk.calls;
        EXPECT_EQ(cancelled ? kvs_transaction_cancel(kvs) : kvs_transaction_commit(kvs), 0);
        // Ending an inner transaction only lowers the nesting, so the disk sees no call.
        EXPECT_EQ(disk.calls, calls);
        EXPECT_EQ(kvs_transaction_commit(kvs), cancelled ? -1 : 0);
        EXPECT_EQ(all_of(kvs),
                  cancelled ? (contents{{"k", "old"}}) : (contents{{"k", "new"}, {"inner", "i"}}));
    }
    // kvs_transaction_start looks only at KVS_ALLOW_NESTING, which open_on had set; the refusal
    // shows that adding this flag took the other away.
    kvs_add_flags(kvs, KVS_DISALLOW_NESTING);
    ASSERT_EQ(kvs_transaction_start(kvs), 0);
    EXPECT_EQ(kvs_transaction_start(kvs), -1);
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_NESTING);
    kvs_close(kvs);
}

TEST(kvs_commit, in_two_steps) {
    test_disk disk;
    kvs_context *kvs = open_on(disk);
    for (const bool changed_between : {true, false}) {
        ASSERT_EQ(kvs_transaction_start(kvs), 0);
        put(kvs, "k", "v");
        EXPECT_EQ(kvs_transaction_prepare_commit(kvs), 0);
        if (changed_between) {
            // The pages are frozen, because the recovery data already saved would not cover a
            // later change. The refused write also marks the transaction as broken, and so the
            // commit below fails and the armed file is led back.
            EXPECT_EQ(put(kvs, "k", "w"), -1);
        }
        EXPECT_EQ(kvs_transaction_commit(kvs), changed_between ? -1 : 0);
        EXPECT_EQ(all_of(kvs), changed_between ? contents{} : (contents{{"k", "v"}}));
        EXPECT_EQ(kvs_check(kvs), 0);
    }
    kvs_close(kvs);
}

// A neighbour finds the start of the recovery area through its last word, however full it is.
TEST(kvs_commit, the_area_keeps_its_last_word) {
    test_disk disk;
    kvs_context *kvs = open_on(disk);
    const auto word = [&](uint64_t at) { return kvs->file->word(at); };
    std::string value(5000, 'a');
    put(kvs, "k", value);
    // An area of one page has room for 4096 - 24 - 4 = 4068 bytes of entries; a single entry with
    // its 8 bytes of head fills it at 4060 old bytes. The loop passes this point byte by byte.
    for (int changed = 4040; changed < 4080; changed++) { // a page is 4096
        // Neighbouring rounds use different letters, 'k' for 4040 and 'l' for 4041, so almost all
        // filled bytes differ and must be saved.
        std::fill_n(value.begin(), changed, 'a' + changed % 26);
        ASSERT_EQ(kvs_transaction_start(kvs), 0);
        put(kvs, "k", value);
        ASSERT_EQ(kvs_transaction_commit(kvs), 0);
        // The header has 24 bytes and its second word is the length of the rest. With 4096 bytes
        // in all, that word is 4072, and the last word, at area + 4092, must say 4096.
        const uint32_t area = word(kvs_format::recovery_word), size = 24 + word(area + 4);
        ASSERT_EQ(word(area + size - 4), size) << changed;
    }
    kvs_close(kvs);
}

struct kvs_processes : testing::Test {
    // Where flushing costs nothing: here only processes die.
    const std::string path =
        test_directory(access("/dev/shm", W_OK) == 0 ? "/dev/shm" : testing::TempDir()) + "/kvs";
    kvs_context *open(int hash_size = 7) {
        return kvs_open(path.c_str(), hash_size, 0, O_RDWR | O_CREAT, 0600);
    }
};

// The locks of a transaction end with it, and those of a cursor with them: what it stood on may be
// gone.
TEST_F(kvs_processes, a_cursor_looks_again_after_a_transaction) {
    kvs_context *kvs = open(1);
    for (const char *key : {"c", "b", "a"})
        put(kvs, key, "v");
    // Leaves the cursor on "a", with a lock that the commit below releases.
    const auto first = kvs_firstkey(kvs);
    ASSERT_EQ(first, DATA_BLOB{'a'});
    ASSERT_EQ(kvs_transaction_start(kvs), 0);
    put(kvs, "c", "w");
    ASSERT_EQ(kvs_transaction_commit(kvs), 0);
    in_child([&] {
        // First of all, since closing a descriptor drops the fcntl locks that the process holds on
        // the file; after the new opening it could take those of the new handle.
        kvs_close(kvs);
        kvs = open();
        EXPECT_EQ(kvs_delete(kvs, "a"sv), 0);
        EXPECT_EQ(kvs_delete(kvs, "b"sv), 0);
    });
    // "c" is still there, but "a" is not, so a fresh search finds no place to go on from. A cursor
    // that trusted its old offset would read a freed record.
    EXPECT_FALSE(kvs_nextkey(kvs, *first));
    kvs_close(kvs);
}

// Money moves between accounts. Whoever is killed, and whenever, nobody ever sees a wrong sum.
TEST_F(kvs_processes, killed_during_commits) {
    constexpr int accounts = 20, total = 1000 * accounts;
    // A missing account counts as 0, which the sum would show. atoi stops at the spaces that `set`
    // appends.
    const auto balance = [](kvs_context *kvs, int account) {
        const auto value = kvs_fetch(kvs, std::string_view("a" + std::to_string(account)));
        return value ? atoi(std::string(value->begin(), value->end()).c_str()) : 0;
    };
    // 1000 is stored as four digits and 1000 % 300 = 100 spaces.
    const auto set = [](kvs_context *kvs, int account, int amount) {
        // Of different length, so that records move and the file grows.
        return put(kvs, "a" + std::to_string(account),
                   std::to_string(amount) + std::string(abs(amount) % 300, ' '));
    };
    kvs_context *kvs = open();
    // The first commit is the parent's: killed in that one, a process may leave lost space.
    ASSERT_EQ(kvs_transaction_start(kvs), 0);
    for (int i = 0; i < accounts; i++)
        set(kvs, i, 1000);
    ASSERT_EQ(kvs_transaction_commit(kvs), 0);
    kvs_close(kvs);

    const auto worker = [&](int seed) {
        std::mt19937 random(seed);
        kvs_context *kvs = open();
        while (kvs) {
            // `to` is always another account: from 19, the smallest step gives 20 % 20 = 0 and the
            // largest 38 % 20 = 18.
            const int from = random() % accounts,
                      to = (from + 1 + random() % (accounts - 1)) % accounts;
            const int amount = random() % 100;
            if (kvs_transaction_start(kvs) != 0)
                break;
            set(kvs, from, balance(kvs, from) - amount);
            set(kvs, to, balance(kvs, to) + amount);
            if (kvs_transaction_commit(kvs) != 0)
                break;
        }
        _exit(1); // only a signal ends it
    };
    std::mt19937 random(1);
    std::vector<pid_t> workers(3);
    for (size_t i = 0; i < workers.size(); i++)
        if ((workers[i] = fork()) == 0)
            worker(1000 + i);
    // Opened after the first forks, so those workers inherit no handle. This one stays open during
    // all kills: it must notice and undo a dead commit when it takes a lock, without opening
    // again.
    kvs = open();
    ASSERT_TRUE(kvs);
    for (int kills = 0; kills < 30; kills++) {
        pid_t &victim = workers[kills % workers.size()];
        usleep(random() % 5000);
        kill(victim, SIGKILL);
        int status;
        // Once the victim is reaped, its locks are gone.
        ASSERT_EQ(waitpid(victim, &status, 0), victim);
        // A worker whose open, start or commit failed has left with status 1, and the kill comes
        // too late to change that; so this also catches errors in the workers.
        EXPECT_TRUE(WIFSIGNALED(status));
        if ((victim = fork()) == 0) {
            kvs_close(kvs); // the locks are the parent's
            worker(kills);
        }
        int sum = 0;
        EXPECT_EQ(kvs_traverse_read(kvs,
                                    [&](kvs_context *, KVS_DATA, KVS_DATA value) {
                                        sum += atoi(std::string(value.text()).c_str());
                                        return 0;
                                    }),
                  accounts);
        // A transfer changes two accounts and keeps the sum of 20000; if only one half were seen,
        // it would be off by up to 99.
        EXPECT_EQ(sum, total);
    }
    for (pid_t pid : workers) {
        kill(pid, SIGKILL);
        waitpid(pid, nullptr, 0);
    }
    // The last kills may have left an armed file as well, and no reader came after them; the check
    // has to cope with that.
    EXPECT_EQ(kvs_check(kvs), 0);
    kvs_close(kvs);
}
