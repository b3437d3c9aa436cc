/*
 * Checks the helpers on a database in memory, which needs no file. The tree's own transaction
 * calls leave no trace, so the last test wraps a tree in a database that logs each start, commit
 * and cancel, and compares the whole log.
 */
#include "base/frame.h"
#include "dbwrap/dbwrap_util.h"

#include <gtest/gtest.h>

using namespace std::literals;

TEST(DbwrapUtil, Numbers) {
    hmem_frame frame;
    db_context *db = db_open_rbt(frame);
    EXPECT_EQ(dbwrap_fetch_int32(db, "n"), -1);
    ASSERT_EQ(dbwrap_store_uint32(db, "n", 0x01020304), 0);
    // Pins the stored form: least significant byte first, whatever the machine's own order.
    EXPECT_EQ(dbwrap_fetch_bystring(db, "n"), (DATA_BLOB{4, 3, 2, 1}));

    uint32_t value = 0;
    ASSERT_TRUE(dbwrap_fetch_uint32(db, "n", value));
    EXPECT_EQ(value, 0x01020304u);
    ASSERT_EQ(dbwrap_store_bystring(db, "n", "abcde"sv, KVS_REPLACE), NT_STATUS_OK);
    EXPECT_FALSE(dbwrap_fetch_uint32(db, "n", value)); // not 4 bytes
    // A counter must refuse the five bytes as well, rather than count on from the caller's value.
    EXPECT_EQ(dbwrap_change_uint32_atomic(db, "n", value, 1), NT_STATUS_UNSUCCESSFUL);
}

TEST(DbwrapUtil, CountersGiveTheValueBefore) {
    hmem_frame frame;
    db_context *db = db_open_rbt(frame);
    uint32_t value = 1000; // the start value
    // The key is absent, so 1000 is the base: 1001 is stored and the variable keeps its 1000.
    ASSERT_EQ(dbwrap_trans_change_uint32_atomic(db, "next", value, 1), NT_STATUS_OK);
    EXPECT_EQ(value, 1000u);
    // Has to be ignored now that the key exists: the call gives back the stored 1001 and stores
    // 1002.
    value = 7;
    ASSERT_EQ(dbwrap_trans_change_uint32_atomic(db, "next", value, 1), NT_STATUS_OK);
    EXPECT_EQ(value, 1001u);
    EXPECT_EQ(dbwrap_fetch_int32(db, "next"), 1002);
}

TEST(DbwrapUtil, KeysInUpperCase) {
    hmem_frame frame;
    db_context *db = db_open_rbt(frame);
    // Stored under "FOO", which the plain fetch finds and to which "fOO" is converted too.
    ASSERT_EQ(dbwrap_store_bystring_upper(db, "Foo", "x"sv, KVS_REPLACE), NT_STATUS_OK);
    EXPECT_TRUE(dbwrap_fetch_bystring(db, "FOO"));
    EXPECT_TRUE(dbwrap_fetch_bystring_upper(db, "fOO"));
}

TEST(DbwrapUtil, UpgradeRunsOnce) {
    hmem_frame frame;
    db_context *db = db_open_rbt(frame);
    int runs = 0;
    auto change = [&](int32_t old_version) {
        // No number has been stored yet, which reads as -1.
        EXPECT_EQ(old_version, -1);
        runs++;
        return dbwrap_store_int32(db, "INFO/version", 3) == 0;
    };
    EXPECT_TRUE(dbwrap_upgrade(db, 3, change));
    // Finds 3 at the first look and returns without a transaction, so the count stays at 1.
    EXPECT_TRUE(dbwrap_upgrade(db, 3, change));
    EXPECT_EQ(runs, 1);
    EXPECT_FALSE(dbwrap_upgrade(db, 4, [](int32_t) { return false; }));
}

// Forwards to a tree and notes how its transactions end.
struct noting_db : db_context {
    db_context *tree = db_open_rbt(nullptr);
    std::string log;

    // The tree was made without a context, so nothing else frees it.
    ~noting_db() override { hmem_free(tree); }
    db_record *fetch_locked(HMEM_CTX *ctx, KVS_DATA key) override {
        return tree->fetch_locked(ctx, key);
    }
    int traverse(const db_visitor &visit) override { return tree->traverse(visit); }
    int traverse_read(const db_visitor &visit) override { return tree->traverse_read(visit); }
    int get_seqnum() override { return 0; }
    int get_flags() override { return 0; }
    // The comma operator appends to the log and then yields 0, which means success.
    int transaction_start() override { return log += "start ", 0; }
    int transaction_commit() override { return log += "commit ", 0; }
    int transaction_cancel() override { return log += "cancel ", 0; }
};

TEST(DbwrapUtil, TransactionsEndWithTheirAction) {
    noting_db db;
    EXPECT_EQ(dbwrap_trans_do(&db, [](db_context *) { return NT_STATUS_OK; }), NT_STATUS_OK);
    EXPECT_EQ(dbwrap_trans_do(&db, [](db_context *) { return NT_STATUS_ACCESS_DENIED; }),
              NT_STATUS_ACCESS_DENIED);
    {
        // Leaves its scope without a commit, so the destructor cancels and adds the last "start
        // cancel " to the log.
        db_transaction left_open(db, "cannot cancel");
    }
    EXPECT_EQ(db.log, "start commit start cancel start cancel ");
}
