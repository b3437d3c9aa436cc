#include "dbwrap/dbwrap_util.h"

#include "base/frame.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

static std::string text(const std::optional<DATA_BLOB> &value) {
    return value ? std::string(value->begin(), value->end()) : "(none)";
}

// A file and a tree answer alike.
struct dbwrap : testing::TestWithParam<bool> {
    std::string path = testing::TempDir() + "dbwrap." + std::to_string(getpid());
    hmem_frame frame;
    db_context *db = GetParam() ? db_open(frame, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600)
                                : db_open_rbt(frame);
    ~dbwrap() override { unlink(path.c_str()); }
};

INSTANTIATE_TEST_SUITE_P(store, dbwrap, testing::Values(true, false),
                         [](const auto &info) { return info.param ? "file" : "tree"; });

TEST_P(dbwrap, records) {
    ASSERT_TRUE(db);
    {
        hmem_frame records;
        db_record *rec = db->fetch_locked(records, string_term_kvs_data("abc"));
        EXPECT_EQ(rec->value.dptr, nullptr);
        EXPECT_TRUE(NT_STATUS_IS_OK(rec->store(std::string_view("value"), KVS_REPLACE)));
    }
    EXPECT_EQ(text(dbwrap_fetch_bystring(db, "abc")), "value");
    EXPECT_FALSE(dbwrap_fetch(db, string_kvs_data("abc"))); // another key: no NUL
    EXPECT_TRUE(NT_STATUS_IS_OK(dbwrap_store_bystring(db, "abd", std::string_view("longer"), 0)));
    std::string seen;
    const auto see = [&](db_record *rec) {
        seen += rec->value.text();
        return 0;
    };
    EXPECT_GE(db->traverse_read(see), 0);
    EXPECT_EQ(seen.size(), 11u);
    EXPECT_GE(db->traverse_read([](db_record *rec) {
        EXPECT_EQ(rec->store(kvs_null, 0), NT_STATUS_MEDIA_WRITE_PROTECTED);
        return 1;
    }),
              0);
    EXPECT_TRUE(NT_STATUS_IS_OK(dbwrap_delete_bystring(db, "abc")));
    EXPECT_EQ(text(dbwrap_fetch_bystring(db, "abc")), "(none)");
}

TEST(dbwrap_kvs, a_record_keeps_its_file_open) {
    const std::string path = testing::TempDir() + "dbwrap_kvs." + std::to_string(getpid());
    db_context *db = db_open(nullptr, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
    db_record *rec = db->fetch_locked(nullptr, std::string_view("k"));
    hmem_free(db);
    EXPECT_TRUE(NT_STATUS_IS_OK(rec->store(std::string_view("v"), 0)));
    EXPECT_EQ(rec->delete_rec(), NT_STATUS_OK);
    EXPECT_EQ(rec->delete_rec(), NT_STATUS_NOT_FOUND);
    hmem_free(rec);
    EXPECT_EQ(kvs_find_open(path.c_str()), nullptr);
    unlink(path.c_str());
}
