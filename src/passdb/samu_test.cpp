#include "crypto/password_hash.h"
#include "kvs/pack.h"
#include "passdb/account_pol.h"
#include "passdb/local_domain.h"
#include "passdb/lockout.h"
#include "passdb/samu.h"
#include "passdb/samu_codec.h"
#include "passdb/testing.h"
#include "security/flag_mapping.h" // the ACB_ flags
#include "text/charcnv.h"

class Samu : public PassdbTest {
  protected:
    Samu() { new_account_file(); }
    ~Samu() override {
        account_policy_set(POLICY_PASSWORD_HISTORY, 0);
        lp_do_parameter(-1, "lanman auth", "no");
        lp_do_parameter(-1, "algorithmic rid base", "1000");
    }

    std::vector<int> history_marks(samu *sam) { // the first byte of each entry's hash
        std::vector<int> marks;
        const auto history = pdb_get_pw_history(sam);
        for (size_t i = 0; i < history.size(); i += PW_HISTORY_ENTRY_LEN)
            marks.push_back(history[i + 16]);
        return marks;
    }
    static int mark(const char *password) {
        uint8_t hash[16];
        E_md4hash(password, hash);
        return hash[0];
    }
};

TEST_F(Samu, ValueStates) {
    samu *sam = samu_new(frame);
    EXPECT_EQ(pdb_get_init_flags(sam, SAMU_HOMEDIR), SAMU_VALUE_DEFAULT);
    for (auto state : {SAMU_VALUE_SET, SAMU_VALUE_CHANGED, SAMU_VALUE_SET, SAMU_VALUE_CHANGED,
                       SAMU_VALUE_DEFAULT}) {
        EXPECT_TRUE(pdb_set_homedir(sam, "x", state));
        EXPECT_EQ(pdb_get_init_flags(sam, SAMU_HOMEDIR), state);
    }
}

TEST_F(Samu, NewPasswordMovesTheHistory) {
    samu *sam = samu_new(frame);
    ASSERT_TRUE(account_policy_set(POLICY_PASSWORD_HISTORY, 3));
    for (const char *password : {"one", "two"})
        ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret(password)));
    EXPECT_EQ(history_marks(sam), (std::vector{mark("two"), mark("one"), 0}));
    ASSERT_TRUE(account_policy_set(POLICY_PASSWORD_HISTORY, 1));
    ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret("three")));
    EXPECT_EQ(history_marks(sam), (std::vector{mark("three")}));

    // Machines keep none.
    samu *machine = samu_new(frame);
    pdb_set_acct_ctrl(machine, ACB_WSTRUST, SAMU_VALUE_SET);
    ASSERT_TRUE(pdb_set_plaintext_passwd(machine, secret("one")));
    EXPECT_TRUE(pdb_get_pw_history(machine).empty());
    EXPECT_EQ(pdb_get_nt_passwd(machine)[0], mark("one"));
}

TEST_F(Samu, HistoryStaysWithoutItsPolicy) {
    ASSERT_TRUE(account_policy_set(POLICY_PASSWORD_HISTORY, 2));
    samu *sam = samu_new(frame), *back = samu_new(frame);
    ASSERT_EQ(samu_set_unix(sam, getpwnam_alloc("tux")), NT_STATUS_OK);
    for (const char *password : {"one", "two"})
        ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret(password)));

    const std::string policies = directory() + "/account_policy.kvs";
    close_account_policy();
    std::filesystem::rename(policies, policies + ".away");
    std::filesystem::create_directory(policies);
    EXPECT_TRUE(
        init_samu_from_buffer(back, SAMU_BUFFER_LATEST, init_buffer_from_samu(sam).bytes()));
    EXPECT_EQ(history_marks(back), (std::vector{mark("two"), mark("one")}));
    EXPECT_TRUE(pdb_set_plaintext_passwd(back, secret("three")));
    EXPECT_EQ(history_marks(back), (std::vector{mark("three"), mark("two")}));
    std::filesystem::remove(policies);
    std::filesystem::rename(policies + ".away", policies);
}

TEST_F(Samu, TheEmptyPasswordIsAPassword) {
    samu *sam = samu_new(frame);
    ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret("")));
    EXPECT_EQ(pdb_get_nt_passwd(sam)[0], 0x31);
}

// Their hashes would be those of "a_b" and of what stands before the NUL.
TEST_F(Samu, RefusesWhatWouldBecomeAnotherPassword) {
    samu *sam = samu_new(frame);
    for (const std::string_view password :
         {std::string_view("a\xe4_"), std::string_view("a\0b", 3)})
        EXPECT_FALSE(pdb_set_plaintext_passwd(sam, secret(password)));
    EXPECT_TRUE(pdb_get_nt_passwd(sam).empty());
}

TEST_F(Samu, RefusesAccentsWhereTheUnixCharsetIsUnknown) {
    samu *sam = samu_new(frame);
    no_log quiet;
    for (const char *charset : {"UTF_8", ""}) {
        set_charsets(charset, "LOCALE", "CP850");
        EXPECT_FALSE(pdb_set_plaintext_passwd(sam, secret("P\u00e4ssword"))) << charset;
        EXPECT_TRUE(pdb_set_plaintext_passwd(sam, secret("Password"))) << charset;
    }
    set_charsets("ISO-8859-1", "LOCALE", "CP850");
    EXPECT_TRUE(pdb_set_plaintext_passwd(sam, secret("P\xe4ssword")));
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST_F(Samu, LanmanHashOnlyWhenAllowed) {
    samu *sam = samu_new(frame);
    ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret("Password")));
    EXPECT_TRUE(pdb_get_lanman_passwd(sam).empty());
    EXPECT_EQ(pdb_get_init_flags(sam, SAMU_LM_PW), SAMU_VALUE_CHANGED);
    lp_do_parameter(-1, "lanman auth", "yes");
    ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret("Password")));
    EXPECT_EQ(pdb_get_lanman_passwd(sam)[0], 0xe5);
    ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret("longer than 14 bytes")));
    EXPECT_TRUE(pdb_get_lanman_passwd(sam).empty());
}

TEST_F(Samu, FromAUnixUser) {
    accounts.add_user("box1$", 1001, 1001);
    samu *tux = samu_new(frame), *guest = samu_new(frame), *box = samu_new(frame);
    EXPECT_EQ(samu_set_unix(tux, getpwnam_alloc("tux")), NT_STATUS_OK);
    EXPECT_EQ(tux->full_name, "Tux");
    EXPECT_EQ(tux->home_dir, "\\\\BOX\\tux");
    EXPECT_EQ(pdb_get_init_flags(tux, SAMU_HOMEDIR), SAMU_VALUE_DEFAULT);
    EXPECT_EQ(pdb_get_user_rid(tux), 3000u);
    EXPECT_EQ(samu_set_unix(guest, getpwnam_alloc("nobody")), NT_STATUS_OK);
    EXPECT_EQ(pdb_get_user_rid(guest), RID_GUEST);
    EXPECT_EQ(samu_set_unix(box, getpwnam_alloc("box1$")), NT_STATUS_OK);
    EXPECT_EQ(box->acct_ctrl, ACB_WSTRUST);
    EXPECT_EQ(samu_set_unix(box, {}), NT_STATUS_NO_SUCH_USER);
    // The Unix group is no domain group, so the primary group is that of all users.
    EXPECT_EQ(pdb_get_group_rid(tux), RID_USERS);
}

TEST_F(Samu, AlgorithmicRids) {
    const struct {
        const char *setting;
        uint32_t base;
    } cases[] = {{"1000", 1000}, {"1001", 1002}, {"500", 1000}};
    for (const auto &[setting, base] : cases) {
        lp_do_parameter(-1, "algorithmic rid base", setting);
        EXPECT_EQ(algorithmic_rid_base(), base);
        EXPECT_EQ(algorithmic_pdb_uid_to_user_rid(5), base + 10);
        EXPECT_EQ(algorithmic_pdb_gid_to_group_rid(5), base + 11);
        EXPECT_EQ(algorithmic_pdb_user_rid_to_uid(base + 10), 5u);
        EXPECT_EQ(pdb_group_rid_to_gid(base + 11), 5u);
    }
    EXPECT_TRUE(algorithmic_pdb_rid_is_user(500));
    EXPECT_FALSE(algorithmic_pdb_rid_is_user(512));
    EXPECT_TRUE(algorithmic_pdb_rid_is_user(1002));
}

// ---- stored records

TEST_F(Samu, StoredAndReadAgain) {
    ASSERT_TRUE(account_policy_set(POLICY_PASSWORD_HISTORY, 2));
    samu *sam = samu_new(frame), *back = samu_new(frame);
    ASSERT_EQ(samu_set_unix(sam, getpwnam_alloc("tux")), NT_STATUS_OK);
    pdb_set_comment(sam, "a comment", SAMU_VALUE_CHANGED);
    pdb_set_dir_drive(sam, "h:", SAMU_VALUE_CHANGED);
    pdb_set_kickoff_time(sam, -1, SAMU_VALUE_CHANGED); // not for this program to judge
    ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret("one")));
    ASSERT_TRUE(pdb_set_plaintext_passwd(sam, secret("two")));

    const secret packed = init_buffer_from_samu(sam);
    ASSERT_TRUE(init_samu_from_buffer(back, SAMU_BUFFER_LATEST, packed.bytes()));
    EXPECT_EQ(back->username, "tux");
    EXPECT_EQ(back->full_name, "Tux");
    EXPECT_EQ(back->comment, "a comment");
    EXPECT_EQ(back->dir_drive, "h:");
    EXPECT_EQ(back->user_sid, sam->user_sid);
    EXPECT_EQ(back->nt_pw, sam->nt_pw);
    EXPECT_EQ(back->hours, sam->hours);
    EXPECT_EQ(back->pass_last_set_time, sam->pass_last_set_time);
    EXPECT_EQ(back->logoff_time, SAMU_TIME_MAX);
    EXPECT_EQ(back->kickoff_time, -1);
    EXPECT_EQ(history_marks(back), history_marks(sam));
    // The home directory follows the configuration: it is computed, not stored.
    EXPECT_EQ(back->home_dir, sam->home_dir);
    EXPECT_EQ(pdb_get_init_flags(back, SAMU_HOMEDIR), SAMU_VALUE_DEFAULT);

    // Any shorter record is refused, and nothing beyond it is read.
    for (size_t size = 0; size < packed.size(); size++) {
        const DATA_BLOB cut(packed.bytes().begin(), packed.bytes().begin() + size);
        EXPECT_FALSE(init_samu_from_buffer(back, SAMU_BUFFER_LATEST, cut)) << size;
    }
    EXPECT_FALSE(init_samu_from_buffer(back, 5, packed.bytes()));
}

TEST_F(Samu, RecordsOfAllVersions) {
    const auto text = [](const char *s) { return DATA_BLOB(s, s + strlen(s) + 1); };
    const DATA_BLOB none, hash(16, 0xAB), history(64, 0xCD), hours(32, 0xFF);
    ASSERT_TRUE(account_policy_set(POLICY_PASSWORD_HISTORY, 1));
    for (uint32_t version = 0; version <= 3; version++) {
        DATA_BLOB record;
        kvs_pack_append(record, "ddd", 1, 2, 3);
        if (version >= 1)
            kvs_pack_append(record, "d", 4);
        kvs_pack_append(record, "ddd", 5, 6, 7);
        kvs_pack_append(record, "BBBBBBBBBBBB", text("tux"), text("DOM"), text("Tux"), text("Full"),
                        text("\\\\home"), none, text(""), none, text("desc"), text("ws"),
                        text("comment"), text("dial"));
        kvs_pack_append(record, "ddBB", 1234, 513, none, hash);
        if (version >= 2)
            kvs_pack_append(record, "B", history);
        kvs_pack_append(record, version >= 3 ? "d" : "w", 0x10);
        if (version <= 1)
            kvs_pack_append(record, "d", 99);
        kvs_pack_append(record, "wdBwwd", 168, 21, hours, 8, 9, 10);

        samu *sam = samu_new(frame);
        ASSERT_TRUE(init_samu_from_buffer(sam, version, record)) << version;
        EXPECT_EQ(sam->username, "tux");
        EXPECT_EQ(sam->home_dir, "\\\\home");
        EXPECT_EQ(sam->logon_script, "");
        EXPECT_EQ(pdb_get_init_flags(sam, SAMU_LOGON_SCRIPT), SAMU_VALUE_SET);
        EXPECT_EQ(pdb_get_init_flags(sam, SAMU_PROFILE_PATH), SAMU_VALUE_DEFAULT);
        EXPECT_EQ(sam->comment, version >= 3 ? "comment" : "");
        EXPECT_EQ(sam->bad_password_time, version >= 1 ? 4 : 0);
        EXPECT_EQ(sam->pass_last_set_time, 5);
        EXPECT_EQ(pdb_get_user_rid(sam), 1234u);
        EXPECT_EQ(pdb_get_nt_passwd(sam)[15], 0xAB);
        EXPECT_TRUE(pdb_get_lanman_passwd(sam).empty());
        EXPECT_EQ(pdb_get_pw_history(sam).size(), version >= 2 ? 32u : 0u);
        EXPECT_EQ(sam->acct_ctrl, ACB_NORMAL);
        EXPECT_EQ(sam->bad_password_count, 8);
        EXPECT_EQ(sam->logon_count, 9);
        EXPECT_EQ(sam->unknown_6, 10u);

        samu *changed = samu_new(frame);
        pdb_set_homedir(sam, "\\\\new", SAMU_VALUE_CHANGED);
        ASSERT_TRUE(pdb_copy_sam_account(changed, sam));
        EXPECT_EQ(changed->home_dir, "\\\\new");
    }
}

// ---- lockout

TEST_F(Samu, LocksAfterTooManyFailures) {
    ASSERT_TRUE(account_policy_set(POLICY_BAD_LOCKOUT_ATTEMPT, 3));
    samu *sam = samu_new(frame);
    for (int i = 1; i <= 3; i++) {
        ASSERT_TRUE(pdb_increment_bad_password_count(sam));
        EXPECT_EQ(bool(sam->acct_ctrl & ACB_AUTOLOCK), i == 3);
    }
    sam->bad_password_time -= 31 * 60; // past the lockout of 30 minutes
    ASSERT_TRUE(pdb_increment_bad_password_count(sam));
    EXPECT_FALSE(sam->acct_ctrl & ACB_AUTOLOCK);
    EXPECT_EQ(sam->bad_password_count, 1);

    sam->acct_ctrl |= ACB_AUTOLOCK; // by the administrator
    sam->bad_password_time = 0;
    ASSERT_TRUE(pdb_update_autolock_flag(sam));
    EXPECT_TRUE(sam->acct_ctrl & ACB_AUTOLOCK);
    account_policy_set(POLICY_BAD_LOCKOUT_ATTEMPT, 0);
}
