#include "base/time.h"
#include "passdb/login_cache.h"
#include "passdb/testing.h"

using LoginCache = PassdbTest;

TEST_F(LoginCache, KeepsOneRecordForEachAccount) {
    const std::string path = directory() + "/login_cache.kvs";
    samu *tux = samu_new(frame);
    EXPECT_FALSE(login_cache_shutdown());
    EXPECT_FALSE(login_cache_write(tux, {})); // no NT name
    EXPECT_FALSE(std::filesystem::exists(path));

    pdb_set_nt_username(tux, "tux", SAMU_VALUE_SET);
    EXPECT_FALSE(login_cache_read(tux));
    set_clock_source([] { return timeval{4711, 0}; });
    EXPECT_TRUE(login_cache_write(tux, {1, 0x50010, 3, 815}));
    set_clock_source(nullptr);
    EXPECT_TRUE(login_cache_shutdown());

    const auto entry = login_cache_read(tux);
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->entry_timestamp, 4711);
    EXPECT_EQ(entry->acct_ctrl, 0x10u);
    EXPECT_EQ(entry->bad_password_count, 3);
    EXPECT_EQ(entry->bad_password_time, 815);
    EXPECT_TRUE(login_cache_delentry(tux));
    EXPECT_FALSE(login_cache_delentry(tux));
    EXPECT_FALSE(login_cache_read(tux));
    EXPECT_TRUE(login_cache_shutdown());
}
