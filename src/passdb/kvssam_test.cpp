#include "base/util_file.h"
#include "dbwrap/dbwrap_util.h"
#include "kvs/pack.h"
#include "passdb/kvssam_upgrade.h"
#include "passdb/machine_sid.h"
#include "passdb/samu_codec.h"
#include "passdb/testing.h"
#include "security/flag_mapping.h" // the ACB_ flags

// The default backend on real files.
class Kvssam : public PassdbTest {
  protected:
    Kvssam() : path(new_account_file()) {}
    ~Kvssam() override { lp_do_parameter(-1, "rename user script", ""); }

    samu *make_account(const char *name, uint32_t rid) {
        samu *sam = samu_new(frame);
        pdb_set_username(sam, name, SAMU_VALUE_SET);
        pdb_set_user_sid_from_rid(sam, rid, SAMU_VALUE_SET);
        return sam;
    }
    // Handles of one file are shared: this sees what the backend sees.
    db_context *file() { return kvssam_open_file(frame, path); }
    std::string value(const char *key) {
        const auto found = dbwrap_fetch_bystring(file(), key);
        return found ? std::string(found->begin(), found->end()) : "none";
    }
    bool there(const char *name) { return pdb_getsampwnam(samu_new(frame), name); }

    std::string path;
};

TEST_F(Kvssam, RecordsOfAnAccount) {
    uint32_t rid;
    ASSERT_TRUE(pdb_new_rid(rid));
    EXPECT_EQ(rid, 1000u);
    ASSERT_EQ(pdb_add_sam_account(make_account("TUX", rid)), NT_STATUS_OK);
    EXPECT_EQ(value("RID_000003e8"), std::string("tux\0", 4));
    EXPECT_EQ(value("NEXT_RID"), std::string("\xe9\x03\0\0", 4));
    EXPECT_EQ(value("INFO/version"), std::string("\4\0\0\0", 4));
    EXPECT_EQ(value("INFO/minor_version"), std::string("\0\0\0\0", 4));
    samu *back = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwnam(back, "tUx"));
    EXPECT_EQ(back->username, "TUX"); // as it was given
    EXPECT_EQ(pdb_get_user_rid(back), 1000u);
}

// As they stand in a passwd file of another charset.
TEST_F(Kvssam, NamesThatCannotBeDecodedAreNotMixedUp) {
    ASSERT_EQ(pdb_add_sam_account(make_account("m\xFCller", 1000)), NT_STATUS_OK);
    EXPECT_TRUE(there("M\xFCller"));
    EXPECT_FALSE(there("m\xF6ller"));
    EXPECT_FALSE(there("m_ller"));
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_update_sam_account(make_account("m\xF6ller", 1000))));
    samu *account = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwsid(account, local_sid(1000)));

    // Nor does a script remove the user "m_ller".
    const std::string removed = directory() + "/removed";
    lp_do_parameter(-1, "delete user script", script("remove", "echo $1 > " + removed) + " %u");
    accounts.add_user("m\xFCller", 1001, 1001);
    EXPECT_EQ(pdb_delete_user(account), NT_STATUS_OK);
    EXPECT_EQ(file_load(removed), std::nullopt);
    ASSERT_EQ(pdb_add_sam_account(make_account("Tux", 1000)), NT_STATUS_OK);
    EXPECT_EQ(pdb_delete_user(make_account("Tux", 1000)), NT_STATUS_OK);
    EXPECT_EQ(file_load(removed), "tux\n");
    lp_do_parameter(-1, "delete user script", "");
}

TEST_F(Kvssam, NothingChangesWhenAStoreFails) {
    ASSERT_EQ(pdb_add_sam_account(make_account("tux", 1000)), NT_STATUS_OK);
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_add_sam_account(make_account("Tux", 1001))));
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_add_sam_account(make_account("other", 1000))));
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_add_sam_account(make_account("zero", 0))));
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_update_sam_account(make_account("other", 1001))));
    EXPECT_FALSE(there("other"));
    EXPECT_EQ(value("RID_000003e8"), std::string("tux\0", 4));
    EXPECT_EQ(value("RID_000003e9"), "none");
}

TEST_F(Kvssam, ANewRidReplacesTheOldRecord) {
    ASSERT_EQ(pdb_add_sam_account(make_account("tux", 1000)), NT_STATUS_OK);
    ASSERT_EQ(pdb_update_sam_account(make_account("tux", 1005)), NT_STATUS_OK);
    EXPECT_EQ(value("RID_000003e8"), "none");
    EXPECT_EQ(value("RID_000003ed"), std::string("tux\0", 4));
    ASSERT_EQ(pdb_delete_sam_account(make_account("tux", 1005)), NT_STATUS_OK);
    EXPECT_FALSE(there("tux"));
    EXPECT_EQ(value("RID_000003ed"), "none");
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_delete_sam_account(make_account("tux", 1005))));
}

TEST_F(Kvssam, AStoreMendedByHandMixesNobodyUp) {
    const auto store = [&](const char *key, samu *account) {
        ASSERT_EQ(dbwrap_store_bystring(file(), key, init_buffer_from_samu(account).bytes(), 0),
                  NT_STATUS_OK);
    };
    ASSERT_EQ(pdb_add_sam_account(make_account("anna", 1000)), NT_STATUS_OK);
    store("USER_bob", make_account("anna", 1000));
    EXPECT_FALSE(there("bob"));

    store("USER_bob", make_account("bob", 1000)); // the RID of both
    samu *bob = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwnam(bob, "bob"));
    EXPECT_EQ(pdb_update_sam_account(bob), NT_STATUS_OK);
    lp_do_parameter(-1, "rename user script", "true");
    EXPECT_EQ(pdb_get_methods()->rename_sam_account(bob, "eve"), NT_STATUS_OK);
    EXPECT_EQ(pdb_delete_sam_account(make_account("eve", 1000)), NT_STATUS_OK);
    EXPECT_FALSE(there("eve"));
    EXPECT_EQ(value("RID_000003e8"), std::string("anna\0", 5));
    EXPECT_EQ(pdb_delete_sam_account(make_account("anna", 1000)), NT_STATUS_OK);
    EXPECT_EQ(value("RID_000003e8"), "none");
}

TEST_F(Kvssam, AChangeMadeMeanwhileIsNotWrittenAway) {
    ASSERT_EQ(pdb_add_sam_account(make_account("tux", 1000)), NT_STATUS_OK);
    samu *first = samu_new(frame), *second = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwnam(first, "tux") && pdb_getsampwnam(second, "TUX"));
    pdb_set_acct_ctrl(first, ACB_NORMAL | ACB_DISABLED, SAMU_VALUE_CHANGED);
    EXPECT_EQ(pdb_update_sam_account(first), NT_STATUS_OK);
    pdb_set_logon_count(first, 1, SAMU_VALUE_CHANGED);
    EXPECT_EQ(pdb_update_sam_account(first), NT_STATUS_OK); // its own change is no other's
    EXPECT_EQ(pdb_update_sam_account(second), NT_STATUS_RETRY);
    lp_do_parameter(-1, "rename user script", "true");
    EXPECT_EQ(pdb_get_methods()->rename_sam_account(second, "Pingu"), NT_STATUS_RETRY);
    ASSERT_TRUE(pdb_getsampwnam(second, "tux"));
    EXPECT_EQ(second->acct_ctrl, ACB_NORMAL | ACB_DISABLED);
    EXPECT_EQ(pdb_update_sam_account(second), NT_STATUS_OK);
}

TEST_F(Kvssam, RenamesTogetherWithTheScript) {
    samu *tux = make_account("tux", 1000);
    ASSERT_EQ(pdb_add_sam_account(tux), NT_STATUS_OK);
    EXPECT_EQ(pdb_get_methods()->rename_sam_account(tux, "Pingu"), NT_STATUS_ACCESS_DENIED);

    lp_do_parameter(-1, "rename user script", "false %uold %unew");
    EXPECT_EQ(pdb_get_methods()->rename_sam_account(tux, "Pingu"), NT_STATUS_ACCESS_DENIED);
    EXPECT_TRUE(there("tux"));
    EXPECT_FALSE(there("pingu"));
    lp_do_parameter(-1, "rename user script", "test %uold-%unew = tux-pingu");
    EXPECT_EQ(pdb_get_methods()->rename_sam_account(tux, "a b"), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(pdb_get_methods()->rename_sam_account(tux, "Pingu"), NT_STATUS_OK);
    EXPECT_FALSE(there("tux"));
    EXPECT_TRUE(there("pingu"));
    EXPECT_EQ(value("RID_000003e8"), std::string("pingu\0", 6));
}

TEST_F(Kvssam, SearchGivesTheWantedAccounts) {
    ASSERT_EQ(pdb_add_sam_account(make_account("tux", 1000)), NT_STATUS_OK);
    samu *box = make_account("box$", 1001);
    pdb_set_acct_ctrl(box, ACB_WSTRUST, SAMU_VALUE_SET);
    ASSERT_EQ(pdb_add_sam_account(box), NT_STATUS_OK);
    // A record whose account is missing does not end the list.
    ASSERT_EQ(dbwrap_store_bystring(file(), "RID_00000001", std::string_view("gone\0", 5), 0),
              NT_STATUS_OK);

    pdb_search *all = pdb_search_users(frame, 0);
    EXPECT_EQ(pdb_search_entries(all, 0, 10).size(), 2u);
    EXPECT_EQ(pdb_search_entries(all, 1, 10).size(), 1u);
    EXPECT_EQ(pdb_search_entries(all, 2, 10).size(), 0u);
    EXPECT_EQ(pdb_search_entries(all, 0, 0).size(), 0u);
    const auto machines = pdb_search_entries(pdb_search_users(frame, ACB_WSTRUST), 0, 10);
    ASSERT_EQ(machines.size(), 1u);
    EXPECT_EQ(machines[0].account_name, "box$");
    EXPECT_EQ(machines[0].rid, 1001u);
}

TEST_F(Kvssam, ASearchOutlivesItsBackend) {
    ASSERT_EQ(pdb_add_sam_account(make_account("tux", 1000)), NT_STATUS_OK);
    pdb_search *search = pdb_search_users(frame, 0);
    initialize_password_db(true, nullptr); // the configuration is read again
    const auto found = pdb_search_entries(search, 0, 10);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].account_name, "tux");
}

TEST_F(Kvssam, ConvertsAnOldFile) {
    { // a file of version 1: no history, and an unused number behind the flags
        const auto text = [](const char *s) { return DATA_BLOB(s, s + strlen(s) + 1); };
        const DATA_BLOB none, hash(16, 0xAB), hours(32, 0xFF);
        DATA_BLOB record;
        kvs_pack_append(record, "ddddddd", 0, 0, 0, 0, 5, 0, 0);
        kvs_pack_append(record, "BBBBBBBBBBBB", text("tux"), text(""), text(""), text("Old"), none,
                        none, none, none, text(""), text(""), text(""), text(""));
        kvs_pack_append(record, "ddBBwdwdBwwd", 2000, 513, none, hash, 0x10, 0, 168, 21, hours, 0,
                        0, 0);
        db_context *db = file();
        ASSERT_EQ(dbwrap_store_int32(db, "INFO/version", 1), 0);
        ASSERT_EQ(dbwrap_store_uint32(db, "NEXT_RID", 2001), 0);
        ASSERT_EQ(dbwrap_store_bystring(db, "USER_tux", record, 0), NT_STATUS_OK);
        ASSERT_EQ(dbwrap_store_bystring(db, "RID_000007d0", std::string_view("tux\0", 4), 0),
                  NT_STATUS_OK);
        hmem_free(db);
    }
    const bool moved = geteuid() == 0; // the new file takes the place of the old one, not of a link
    if (moved) {
        std::filesystem::rename(path, path + "-moved");
        std::filesystem::create_symlink(path + "-moved", path);
    }
    samu *sam = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwnam(sam, "tux"));
    EXPECT_EQ(std::filesystem::is_symlink(path), moved);
    EXPECT_EQ(sam->full_name, "Old");
    EXPECT_EQ(pdb_get_user_rid(sam), 2000u);
    EXPECT_EQ(pdb_get_nt_passwd(sam)[0], 0xAB);
    EXPECT_EQ(value("INFO/version"), std::string("\4\0\0\0", 4));
    uint32_t rid;
    ASSERT_TRUE(pdb_new_rid(rid));
    EXPECT_EQ(rid, 2001u);
}

TEST_F(Kvssam, LeavesAFileThatItCannotConvert) {
    {
        db_context *db = file();
        ASSERT_EQ(dbwrap_store_int32(db, "INFO/version", 3), 0);
        ASSERT_EQ(dbwrap_store_bystring(db, "USER_tux", std::string_view("damaged"), 0),
                  NT_STATUS_OK);
        hmem_free(db);
    }
    EXPECT_FALSE(there("tux"));
    EXPECT_EQ(value("INFO/version"), std::string("\3\0\0\0", 4));
    EXPECT_EQ(value("USER_tux"), "damaged");
    {
        db_context *db = file();
        ASSERT_EQ(dbwrap_store_int32(db, "INFO/version", 5), 0);
        hmem_free(db);
    }
    EXPECT_FALSE(there("tux"));
    EXPECT_EQ(value("INFO/version"), std::string("\5\0\0\0", 4));
}
