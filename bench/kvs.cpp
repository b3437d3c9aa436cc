// bench_kvs [DIRECTORY]: the same work on this engine, LMDB and GDBM. Microseconds for one
// operation, the median of five runs, and how long this engine takes compared with the others.
#include "kvs/kvs.h"

#include "bench/measure.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <functional>
#include <gdbm.h>
#include <lmdb.h>
#include <random>
#include <string>
#include <unistd.h>
#include <vector>

// Fills one file for each engine with the same records, runs the same kinds of work on all three
// and prints a row for each kind. A bench object holds the open handles for one number of records;
// main makes one for each size and calls run on it. Records are numbered from 0, and any() picks a
// number that the constructor has stored. The order in run matters: stores turns off LMDB's
// flushing and new_records turns it on again, and traversal also meets the records that
// new_records added. The first failure reported to must ends the process.
static constexpr int value_size = 100;
using work = std::function<void()>;

static void must(bool good, const char *what) {
    if (!good) {
        fprintf(stderr, "%s failed\n", what);
        exit(1);
    }
}

// The work passed in performs all the operations once, and the time is divided by their number:
// 20,000 stores in 0.04 s are 2 microseconds each.
static double median_of_five(int operations, const work &run) {
    std::vector<double> times;
    for (int i = 0; i < 5; i++)
        times.push_back(seconds(run) * 1e6 / operations);
    return median(times);
}

class bench {
  public:
    bench(const std::string &directory, int records) : records(records) {
        // main passes the same directory for each size, so the files of the size before have to go
        // first. LMDB names its lock file after the data file because of MDB_NOSUBDIR.
        for (const char *name : {"kvs", "lmdb", "lmdb-lock", "gdbm"})
            unlink((directory + "/" + name).c_str());
        kvs = kvs_open((directory + "/kvs").c_str(), std::max(records, 131), 0, O_RDWR | O_CREAT,
                       0600);
        must(kvs, "kvs_open");
        // The map size is the upper limit for the LMDB file, here 4 GiB; a store beyond it would
        // fail.
        must(mdb_env_create(&env) == 0 && mdb_env_set_mapsize(env, 4ull << 30) == 0 &&
                 mdb_env_open(env, (directory + "/lmdb").c_str(), MDB_NOSUBDIR, 0600) == 0,
             "mdb_env_open");
        gdbm = gdbm_open((directory + "/gdbm").c_str(), 0, GDBM_NEWDB, 0600, nullptr);
        must(gdbm, "gdbm_open");

        // The handle dbi is opened in this transaction and stays valid for later ones once it has
        // been committed.
        MDB_txn *txn = begin(0);
        must(mdb_dbi_open(txn, nullptr, 0, &dbi) == 0, "mdb_dbi_open");
        // One lock around the whole filling instead of locking for each record.
        must(kvs_lockall(kvs) == 0, "kvs_lockall");
        for (int i = 0; i < records; i++) {
            kvs_put(i, 0);
            mdb_put(txn, i, 0);
            gdbm_put(i, 0);
        }
        kvs_unlockall(kvs);
        must(mdb_txn_commit(txn) == 0, "mdb_txn_commit");
        // Flushes what the filling wrote, so that the first timed transactions do not pay for it.
        // LMDB did this in its commit.
        gdbm_sync(gdbm);
        fsync(kvs_fd(kvs));
    }
    ~bench() {
        kvs_close(kvs);
        mdb_env_close(env);
        gdbm_close(gdbm);
    }

    void run() {
        printf("\n%d records\n%-28s %10s %10s %10s %8s %8s\n", records, "", "kvs", "LMDB", "GDBM",
               "/LMDB", "/GDBM");
        for (int size : {1, 10, 1000})
            transactions(size);
        fetches();
        stores();
        new_records();
        traversal();
    }

  private:
    // A time of 0 stands for no figure: its columns stay blank, and nothing is divided by it.
    static void report(const char *name, double kvs, double lmdb, double gdbm) {
        printf("%-28s %10.2f", name, kvs);
        for (double other : {lmdb, gdbm})
            other > 0 ? printf(" %10.2f", other) : printf(" %10s", "");
        for (double other : {lmdb, gdbm})
            other > 0 ? printf(" %8.2f", kvs / other) : printf(" %8s", "");
        printf("\n");
        // Shows each row at once, even when the output goes to a pipe or a file.
        fflush(stdout);
    }

    // Scattered keys of 16 bytes.
    struct key {
        char text[17];
        // Multiplying by an odd number modulo 2^64 maps different numbers to different keys, so
        // none collide. Number 0 gives sixteen zeros, number 1 gives 9e3779b97f4a7c15. The 17th
        // byte holds the terminator and is not part of the stored key.
        explicit key(uint64_t number) {
            snprintf(text, sizeof(text), "%016llx",
                     (unsigned long long)(number * 0x9e3779b97f4a7c15ull));
        }
    };
    struct value {
        char text[value_size];
        // Fills all 100 bytes with one letter and no terminator: version 1 gives 'b', version 26
        // gives 'a' again.
        explicit value(int version) { memset(text, 'a' + version % 26, sizeof(text)); }
    };
    // Calls the member generator, which hides the C function of the same name. Numbers can repeat:
    // a transaction of 1000 among 10 records writes the same ones many times.
    int any() { return random() % records; }

    // The caller must end the transaction by commit or abort. With flags of 0 it is a write
    // transaction, of which LMDB allows one at a time.
    MDB_txn *begin(unsigned flags) {
        MDB_txn *txn;
        must(mdb_txn_begin(env, nullptr, flags, &txn) == 0, "mdb_txn_begin");
        return txn;
    }
    void kvs_put(uint64_t number, int version) {
        const key k(number);
        const value v(version);
        must(kvs_store(kvs, {k.text, 16}, {v.text, value_size}, KVS_REPLACE) == 0, "kvs_store");
    }
    void mdb_put(MDB_txn *txn, uint64_t number, int version) {
        key k(number);
        value v(version);
        MDB_val mk{16, k.text}, mv{value_size, v.text};
        // The colons reach LMDB's function, which this member of the same name would otherwise
        // hide.
        must(::mdb_put(txn, dbi, &mk, &mv, 0) == 0, "mdb_put");
    }
    void gdbm_put(uint64_t number, int version) {
        key k(number);
        value v(version);
        must(gdbm_store(gdbm, {k.text, 16}, {v.text, value_size}, GDBM_REPLACE) == 0, "gdbm_store");
    }

    // The time is for a whole transaction, not for one record. GDBM gets the same stores followed
    // by one gdbm_sync in place of a commit.
    void transactions(int size) {
        const int count = size == 1000 ? 5 : 20;
        const double ours = median_of_five(count, [&] {
            for (int i = 0; i < count; i++) {
                // Changes the letter, so that the values differ from those of the transaction
                // before.
                version++;
                must(kvs_transaction_start(kvs) == 0, "kvs_transaction_start");
                for (int k = 0; k < size; k++)
                    kvs_put(any(), version);
                must(kvs_transaction_commit(kvs) == 0, "kvs_transaction_commit");
            }
        });
        const double lmdb = median_of_five(count, [&] {
            for (int i = 0; i < count; i++) {
                version++;
                MDB_txn *txn = begin(0);
                for (int k = 0; k < size; k++)
                    mdb_put(txn, any(), version);
                must(mdb_txn_commit(txn) == 0, "mdb_txn_commit");
            }
        });
        const double gdbm_time = median_of_five(count, [&] {
            for (int i = 0; i < count; i++) {
                version++;
                for (int k = 0; k < size; k++)
                    gdbm_put(any(), version);
                gdbm_sync(gdbm);
            }
        });
        report(("transaction of " + std::to_string(size)).c_str(), ours, lmdb, gdbm_time);
    }

    void fetches() {
        const int count = 100000;
        const work ours = [&] {
            for (int i = 0; i < count; i++)
                must(bool(kvs_fetch(kvs, {key(any()).text, 16})), "kvs_fetch");
        };
        // Without a transaction, each fetch begins and ends one of its own, the counterpart of
        // locking for each fetch; with one, all fetches share it.
        const auto lmdb = [&](MDB_txn *txn) {
            std::vector<uint8_t> copy;
            for (int i = 0; i < count; i++) {
                MDB_txn *each = txn ? txn : begin(MDB_RDONLY);
                key k(any());
                MDB_val mk{16, k.text}, mv;
                must(mdb_get(each, dbi, &mk, &mv) == 0, "mdb_get");
                auto *bytes = static_cast<uint8_t *>(mv.mv_data);
                // mdb_get returns a pointer into the map that is good only while the transaction
                // lasts, so the copy comes before the abort. It also makes LMDB pay for a copy, as
                // gdbm_fetch does.
                copy = std::vector<uint8_t>(bytes, bytes + mv.mv_size);
                if (!txn)
                    mdb_txn_abort(each);
            }
        };
        const double gdbm_time = median_of_five(count, [&] {
            for (int i = 0; i < count; i++) {
                key k(any());
                datum found = gdbm_fetch(gdbm, {k.text, 16});
                must(found.dptr, "gdbm_fetch");
                // gdbm_fetch returns memory from malloc that belongs to the caller.
                free(found.dptr);
            }
        });
        const double lmdb_time = median_of_five(count, [&] { lmdb(nullptr); });
        report("fetch", median_of_five(count, ours), lmdb_time, gdbm_time);
        // What no fetch can be faster than.
        report("  its two lock calls alone", median_of_five(count, [&] { lock_calls(count); }),
               lmdb_time, gdbm_time);
        // The same fetches again, now with the lock already held around all of them; LMDB's
        // counterpart is the single read transaction below.
        must(kvs_lockall_read(kvs) == 0, "kvs_lockall_read");
        const double locked = median_of_five(count, ours);
        kvs_unlockall_read(kvs);
        MDB_txn *txn = begin(MDB_RDONLY);
        report("fetch under one lock", locked, median_of_five(count, [&] { lmdb(txn); }),
               gdbm_time);
        mdb_txn_abort(txn);
    }

    // Takes and drops a read lock on one byte of the kvs file, two system calls a round. Such
    // locks belong to the process, so call this while the engine holds none there: the unlocking
    // would drop the engine's lock on that byte too. The zeroed l_whence means SEEK_SET, so
    // l_start counts from the start of the file.
    void lock_calls(int count) {
        struct flock byte{};
        byte.l_start = 168;
        byte.l_len = 1;
        for (int i = 0; i < count; i++)
            for (short type : {F_RDLCK, F_UNLCK}) {
                byte.l_type = type;
                must(fcntl(kvs_fd(kvs), F_SETLKW, &byte) == 0, "fcntl");
            }
    }

    void stores() {
        const int count = 20000;
        const double ours = median_of_five(count, [&] {
            version++;
            for (int i = 0; i < count; i++)
                kvs_put(any(), version);
        });
        // From here on LMDB commits without flushing, since the stores of the other two are not
        // followed by a flush either. It stays so until new_records clears the flag.
        mdb_env_set_flags(env, MDB_NOSYNC, 1);
        const double lmdb = median_of_five(count, [&] {
            version++;
            for (int i = 0; i < count; i++) {
                MDB_txn *txn = begin(0);
                mdb_put(txn, any(), version);
                must(mdb_txn_commit(txn) == 0, "mdb_txn_commit");
            }
        });
        const double gdbm_time = median_of_five(count, [&] {
            version++;
            for (int i = 0; i < count; i++)
                gdbm_put(any(), version);
        });
        report("store of the same length", ours, lmdb, gdbm_time);
    }

    void new_records() {
        // A twentieth of the records within limits: 10 records give 10, 1000 give 50, and a
        // million give 20,000 instead of 50,000.
        const int count = std::clamp(records / 20, 10, 20000);
        // Runs on through all five runs, so that each store meets a key not yet there: with 1000
        // records the first run adds 1000 to 1049, the last 1200 to 1249.
        uint64_t next = records;
        const double ours = median_of_five(count, [&] {
            for (int i = 0; i < count; i++)
                kvs_put(next++, version);
        });
        // Starts again for the next engine, which then gets the same keys.
        next = records;
        const double lmdb = median_of_five(count, [&] {
            for (int i = 0; i < count; i++) {
                MDB_txn *txn = begin(0);
                mdb_put(txn, next++, version);
                must(mdb_txn_commit(txn) == 0, "mdb_txn_commit");
            }
        });
        mdb_env_set_flags(env, MDB_NOSYNC, 0);
        next = records;
        const double gdbm_time = median_of_five(count, [&] {
            for (int i = 0; i < count; i++)
                gdbm_put(next++, version);
        });
        report("store of a new record", ours, lmdb, gdbm_time);
    }

    void traversal() {
        size_t bytes = 0;
        // Counts what is there now, including the additions of new_records: 1250 for a start of
        // 1000.
        const int count = kvs_traverse_read(kvs, nullptr);
        const double ours = median_of_five(count, [&] {
            kvs_traverse_read(kvs, [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
                bytes += key.dsize + value.dsize;
                return 0;
            });
        });
        const double lmdb = median_of_five(count, [&] {
            MDB_txn *txn = begin(MDB_RDONLY);
            MDB_cursor *cursor;
            must(mdb_cursor_open(txn, dbi, &cursor) == 0, "mdb_cursor_open");
            MDB_val mk, mv;
            // On a new cursor MDB_NEXT begins with the first record; the loop ends when no record
            // follows.
            while (mdb_cursor_get(cursor, &mk, &mv, MDB_NEXT) == 0)
                bytes += mk.mv_size + mv.mv_size;
            mdb_cursor_close(cursor);
            mdb_txn_abort(txn);
        });
        const double gdbm_time = median_of_five(count, [&] {
            for (datum k = gdbm_firstkey(gdbm); k.dptr;) {
                datum v = gdbm_fetch(gdbm, k);
                bytes += k.dsize + v.dsize;
                free(v.dptr);
                // Needs the current key, which may therefore be freed only afterwards. After the
                // last key the result has a null dptr, which ends the loop.
                datum next = gdbm_nextkey(gdbm, k);
                free(k.dptr);
                k = next;
            }
        });
        // Uses the sum from all three loops, so the reading cannot be dropped as work without
        // effect.
        must(bytes > 0, "traversal");
        report("read-only traversal", ours, lmdb, gdbm_time);
    }

    const int records;
    // The constructor fills with version 0, so the first timed transactions already write another
    // letter.
    int version = 1;
    // A fixed seed makes the sequence of records the same each time the program runs.
    std::mt19937 random{1};
    kvs_context *kvs;
    MDB_env *env;
    MDB_dbi dbi;
    GDBM_FILE gdbm;
};

int main(int argc, char **argv) {
    std::string directory = argc > 1 ? argv[1] : "bench-kvs-XXXXXX";
    // mkdtemp replaces the X's in the string itself, so directory then holds the real name.
    if (argc <= 1)
        must(mkdtemp(directory.data()), "mkdtemp");
    // The temporary object is destroyed at the end of the statement, so its files are closed
    // before the next size removes them.
    for (int records : {10, 1000, 100000, 1000000})
        bench(directory, records).run();
    for (const char *name : {"kvs", "lmdb", "lmdb-lock", "gdbm"})
        unlink((directory + "/" + name).c_str());
    // Removes only a directory made here; one named by the caller stays. It has to be empty by
    // now.
    if (argc <= 1)
        rmdir(directory.c_str());
}
