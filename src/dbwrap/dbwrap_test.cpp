/*
 * Runs the same checks on a file and on a tree, then tests two promises of the file backend: a
 * locked record keeps its file open, and freed memory holds no stored value. For the second, the
 * global operator new and delete are replaced for the whole test program, and each block that
 * passes through delete is searched for a password before it goes back to malloc.
 */
#include "base/frame.h"
#include "base/testing.h"
#include "dbwrap/dbwrap_util.h"

#include <cstring>
#include <fcntl.h>
#include <malloc.h>

using namespace std::literals;

static std::string text(const std::optional<DATA_BLOB> &value) {
    return value ? std::string(value->begin(), value->end()) : "(none)";
}

// A file and a tree answer alike.
struct dbwrap : testing::TestWithParam<bool> {
    // Members are initialised in this order, so the path and the frame exist before the database
    // is opened with them.
    const std::string path = test_directory() + "/kvs";
    hmem_frame frame;
    db_context *db = GetParam() ? db_open(frame, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600)
                                : db_open_rbt(frame);
};

INSTANTIATE_TEST_SUITE_P(store, dbwrap, testing::Values(true, false),
                         [](const auto &info) { return info.param ? "file" : "tree"; });

TEST_P(dbwrap, records) {
    ASSERT_TRUE(db);
    {
        // An inner frame, so that the record is freed and its key unlocked before the calls below.
        hmem_frame records;
        db_record *rec = db->fetch_locked(records, string_term_kvs_data("abc"));
        EXPECT_EQ(rec->value.dptr, nullptr);
        EXPECT_TRUE(NT_STATUS_IS_OK(rec->store("value"sv, KVS_REPLACE)));
    }
    EXPECT_EQ(text(dbwrap_fetch_bystring(db, "abc")), "value");
    EXPECT_FALSE(dbwrap_fetch(db, string_kvs_data("abc"))); // another key: no NUL
    EXPECT_TRUE(NT_STATUS_IS_OK(dbwrap_store_bystring(db, "abd", "longer"sv, 0)));
    std::string seen;
    const auto see = [&](db_record *rec) {
        seen += rec->value.text();
        return 0;
    };
    EXPECT_GE(db->traverse_read(see), 0);
    // Five bytes of "value" and six of "longer"; the sum holds in whatever order the walk finds
    // them.
    EXPECT_EQ(seen.size(), 11u);
    // The 1 ends the walk at its first record, and a walk ended this way must not count as failed.
    EXPECT_GE(db->traverse_read([](db_record *rec) {
        EXPECT_EQ(rec->store(kvs_null, 0), NT_STATUS_MEDIA_WRITE_PROTECTED);
        return 1;
    }),
              0);
    EXPECT_TRUE(NT_STATUS_IS_OK(dbwrap_delete_bystring(db, "abc")));
    EXPECT_EQ(text(dbwrap_fetch_bystring(db, "abc")), "(none)");
}

TEST(dbwrap_kvs, a_record_keeps_its_file_open) {
    const std::string path = test_directory() + "/kvs";
    db_context *db = db_open(nullptr, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
    db_record *rec = db->fetch_locked(nullptr, "k"sv);
    // The record still refers to the engine's handle, so the store and the deletes below reach an
    // open file.
    hmem_free(db);
    EXPECT_TRUE(NT_STATUS_IS_OK(rec->store("v"sv, 0)));
    EXPECT_EQ(rec->delete_rec(), NT_STATUS_OK);
    EXPECT_EQ(rec->delete_rec(), NT_STATUS_NOT_FOUND);
    hmem_free(rec);
    // With the record gone, nothing holds the file open any more.
    EXPECT_EQ(kvs_find_open(path.c_str()), nullptr);
}

// Memory that is given back with this in it is counted.
static const std::string_view password = "correct horse";
static int found_in_free_memory;

[[gnu::noinline]] void *operator new(size_t size) {
    if (void *block = malloc(size))
        return block;
    throw std::bad_alloc();
}
// Sanitizers have one of their own, which does not go with this delete.
void *operator new(size_t size, const std::nothrow_t &) noexcept { return malloc(size); }
[[gnu::noinline]] void operator delete(void *block) noexcept {
    // Searches the whole usable block, which may be larger than what was asked for. Memory
    // released by a direct call of free does not pass through here.
    if (block && memmem(block, malloc_usable_size(block), password.data(), password.size()))
        found_in_free_memory++;
    free(block);
}
// Passed on, so that sized deletes are counted as well.
void operator delete(void *block, size_t) noexcept { operator delete(block); }

// Records hold passwords and hashes.
TEST(dbwrap_kvs, no_copy_of_a_value_stays_in_memory) {
    hmem_frame frame;
    db_context *db =
        db_open(frame, (test_directory() + "/kvs").c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
    std::string large;
    large.reserve(20000 + password.size()); // growing, it would leave remains of its own
    // Adds 13 bytes at a time and stops at 20007, within the 20013 reserved.
    while (large.size() < 20000)
        large += password;
    const std::string other(large.size(), 'x');
    // Counting starts here, after the test's own strings are built.
    found_in_free_memory = 0;
    EXPECT_TRUE(NT_STATUS_IS_OK(dbwrap_store_bystring(db, "large", std::string_view(large), 0)));
    EXPECT_TRUE(NT_STATUS_IS_OK(dbwrap_trans_store_bystring(db, "k", password, 0)));
    // What this overwrites is more than the first commit made room to save.
    EXPECT_TRUE(
        NT_STATUS_IS_OK(dbwrap_trans_store_bystring(db, "large", std::string_view(other), 0)));
    EXPECT_TRUE(NT_STATUS_IS_OK(dbwrap_delete_bystring(db, "large")));
    // Only "k" is left by now, so each walk comes across the password once.
    for (auto walk : {&db_context::traverse, &db_context::traverse_read})
        EXPECT_EQ((db->*walk)([](db_record *rec) { return rec->value.text() != password; }), 1);
    // The copy inside a locked record has to be wiped too when the record is freed.
    hmem_free(db->fetch_locked(frame, string_term_kvs_data("k")));
    EXPECT_TRUE(NT_STATUS_IS_OK(dbwrap_delete_bystring(db, "k")));
    EXPECT_EQ(found_in_free_memory, 0);
}
