// The secrets, the machine SID, the policies and the privileges, on files of their own.
#include "base/bytes.h"
#include "base/frame.h"
#include "base/util_file.h"
#include "config/testing.h"
#include "config/util_names.h"
#include "dbwrap/dbwrap_util.h"
#include "ndr/ndr_guid.h"
#include "passdb/account_pol.h"
#include "passdb/machine_sid.h"
#include "passdb/privileges.h"
#include "passdb/secrets.h"
#include "passdb/trust_record.h"

#include <cstdlib>
#include <sys/wait.h>
#include <unistd.h>

namespace {

struct Stores : testing::Test {
    const std::string directory = suite_directory();

    Stores() {
        close();
        set_global_myname("BOX");
        set_global_myworkgroup("GROUP");
    }
    ~Stores() override { close(); }
    static void close() {
        secrets_shutdown();
        reset_global_sam_sid();
        close_account_policy();
    }
};

dom_sid S(const char *text) { return dom_sid_parse_hmem(text).value(); }
const dom_sid DOMAIN = S("S-1-5-21-1-2-3");

std::string text_of(const std::optional<secret> &value) {
    return value ? std::string(value->text()) : "(none)";
}

} // namespace

TEST_F(Stores, RawValues) {
    EXPECT_TRUE(secrets_store("key", bytes_of("value")));
    secrets_shutdown();
    EXPECT_EQ(text_of(secrets_fetch("key")), "value");
    EXPECT_TRUE(secrets_store("key", {}));
    EXPECT_EQ(secrets_fetch("key"), std::nullopt); // empty reads as missing
    EXPECT_TRUE(secrets_delete("key"));
    EXPECT_FALSE(secrets_delete("key"));
    auto mode = std::filesystem::status(directory + "/secrets.kvs").permissions();
    EXPECT_EQ(int(mode), 0600);
}

TEST_F(Stores, DomainSids) {
    dom_sid sid;
    ASSERT_TRUE(secrets_store_domain_sid("dom", DOMAIN));
    ASSERT_TRUE(secrets_fetch_domain_sid("DOM", sid));
    EXPECT_EQ(sid, DOMAIN);

    secret image = *secrets_fetch("SECRETS/SID/DOM");
    ASSERT_EQ(image.size(), 68u);
    image.data()[1] = 16; // sub-authorities
    ASSERT_TRUE(secrets_store("SECRETS/SID/DOM", image.bytes()));
    EXPECT_FALSE(secrets_fetch_domain_sid("DOM", sid));
    image.data()[1] = 4;
    ASSERT_TRUE(secrets_store("SECRETS/SID/DOM", image.bytes().first(67)));
    EXPECT_FALSE(secrets_fetch_domain_sid("DOM", sid));
}

TEST_F(Stores, MachinePassword) {
    time_t changed;
    uint32_t channel;
    EXPECT_EQ(secrets_fetch_machine_password("dom", &changed, &channel), std::nullopt);
    EXPECT_EQ(changed, 0);
    EXPECT_EQ(channel, SEC_CHAN_WKSTA);

    ASSERT_TRUE(secrets_store_machine_password(secret("first"), "dom", 4));
    EXPECT_EQ(secrets_fetch_prev_machine_password("dom"), std::nullopt);
    ASSERT_TRUE(secrets_store_machine_password(secret("second"), "dom", 4));
    EXPECT_EQ(text_of(secrets_fetch_prev_machine_password("dom")), "first");
    EXPECT_EQ(text_of(secrets_fetch_machine_password("DOM", &changed, &channel)), "second");
    EXPECT_EQ(channel, 4u);
    EXPECT_NEAR(double(changed), double(time(nullptr)), 60);
    EXPECT_EQ(text_of(secrets_fetch("SECRETS/MACHINE_PASSWORD/DOM")), std::string("second\0", 7));

    EXPECT_TRUE(secrets_delete_machine_password_ex("dom"));
    EXPECT_EQ(secrets_fetch_machine_password("dom", nullptr, nullptr), std::nullopt);
    EXPECT_FALSE(secrets_delete_machine_password_ex("dom"));
}

TEST_F(Stores, HashOfOlderVersions) {
    secret hash;
    time_t changed;
    uint8_t record[20] = {0xAB};
    put_le32(record + 16, 1000);
    ASSERT_TRUE(secrets_store("SECRETS/$MACHINE.ACC/DOM", record));
    ASSERT_TRUE(secrets_fetch_trust_account_password("dom", hash, &changed, nullptr));
    EXPECT_EQ(hash.size(), 16u);
    EXPECT_EQ(hash.data()[0], 0xAB);
    EXPECT_EQ(changed, 1000);
    EXPECT_TRUE(global_machine_password_needs_changing);

    hmem_frame frame; // the lock has a key of its own
    db_record *lock = secrets_get_trust_account_lock(frame, "dom");
    ASSERT_NE(lock, nullptr);
    EXPECT_EQ(lock->key.text(), std::string_view("SECRETS/$MACHINE.ACC/DOM\0", 25));
}

TEST_F(Stores, WhoHoldsTheLockOfTheMachineAccountCanChangeItsPassword) {
    hmem_frame frame;
    ASSERT_NE(secrets_get_trust_account_lock(frame, "dom"), nullptr);
    EXPECT_TRUE(secrets_store_machine_password(secret("new"), "dom", SEC_CHAN_WKSTA));
    EXPECT_TRUE(secrets_delete_machine_password_ex("dom"));
}

TEST_F(Stores, TrustedDomains) {
    ASSERT_TRUE(secrets_store_trusted_domain_password("dom", secret("pass"), DOMAIN));
    ASSERT_TRUE(secrets_store_trusted_domain_password("odd", secret("x"), S("S-1-5-21-1")));
    ASSERT_TRUE(secrets_store("SECRETS/$DOMTRUST.ACC/BAD", bytes_of("nonsense")));

    secret password;
    dom_sid sid;
    ASSERT_TRUE(secrets_fetch_trusted_domain_password("DOM", &password, &sid, nullptr));
    EXPECT_EQ(password.text(), "pass");
    EXPECT_EQ(sid, DOMAIN);

    std::vector<trustdom_info> domains;
    EXPECT_EQ(secrets_trusted_domains(domains), NT_STATUS_OK);
    ASSERT_EQ(domains.size(), 1u);
    EXPECT_EQ(domains[0].name, "dom");
}

TEST(TrustRecord, Bytes) {
    auto bytes = push_TRUSTED_DOM_PASS({"DOM", secret("abc"), 0x01020304, DOMAIN}).value();
    ASSERT_EQ(bytes.size(), 104u);
    EXPECT_EQ(get_le32(bytes.data()), 4u);
    EXPECT_EQ(bytes.text().substr(4, 8), std::string_view("D\0O\0M\0\0\0", 8));
    EXPECT_EQ(get_le32(bytes.data() + 68), 3u);
    EXPECT_EQ(bytes.text().substr(72, 8), std::string_view("abc\0\4\3\2\1", 8));
    for (size_t size = 0; size < bytes.size(); size++)
        EXPECT_FALSE(pull_TRUSTED_DOM_PASS(bytes.bytes().first(size)).has_value()) << size;

    auto cut = push_TRUSTED_DOM_PASS({std::string(40, 'x'), secret(), 0, DOMAIN}).value();
    EXPECT_EQ(get_le32(cut.data()), 41u);
    EXPECT_EQ(pull_TRUSTED_DOM_PASS(cut.bytes())->uni_name, std::string(32, 'x'));
}

TEST_F(Stores, DirectoryAdministrator) {
    lp_do_parameter(-1, "ldap admin dn", "cn=Admin,dc=x");
    std::string dn;
    secret password;
    EXPECT_FALSE(fetch_ldap_pw(dn, password));
    ASSERT_TRUE(secrets_store("cn=Admin/dc=x", DATA_BLOB(255, 'p')));
    EXPECT_FALSE(fetch_ldap_pw(dn, password));
    ASSERT_TRUE(secrets_store("cn=Admin/dc=x", DATA_BLOB(300, 'p'))); // as older versions had it
    ASSERT_TRUE(fetch_ldap_pw(dn, password));
    EXPECT_EQ(password.text(), std::string(255, 'p'));
    EXPECT_EQ(secrets_fetch("cn=Admin/dc=x"), std::nullopt);
    ASSERT_TRUE(fetch_ldap_pw(dn, password));
    EXPECT_EQ(dn, "cn=Admin,dc=x");
    EXPECT_EQ(secrets_fetch("SECRETS/LDAP_BIND_PW/cn=Admin,dc=x")->size(), 256u);
}

TEST_F(Stores, AfsKeys) {
    DATA_BLOB keyfile(100);
    afs_key key;
    for (uint8_t i = 0; i < 8; i++)
        keyfile[4 + 12 * i + 3] = i + 1; // its version
    for (uint8_t count : {0, 3, 9}) {
        keyfile[3] = count;
        EXPECT_EQ(secrets_store_afs_keyfile("cell", keyfile), count <= 8);
        ASSERT_TRUE(secrets_store("SECRETS/AFS_KEYFILE/cell", keyfile));
        EXPECT_EQ(secrets_fetch_afs_key("cell", key), count == 3);
    }
    EXPECT_EQ(key.kvno, 3u);
}

TEST_F(Stores, NewMachineSid) {
    dom_sid sid = get_global_sam_sid(), stored;
    EXPECT_EQ(dom_sid_string(sid).substr(0, 9), "S-1-5-21-");
    EXPECT_EQ(sid.num_auths, 4);
    ASSERT_TRUE(secrets_fetch_domain_sid("BOX", stored));
    EXPECT_EQ(stored, sid);
    EXPECT_FALSE(secrets_fetch_domain_sid("GROUP", stored));
    close();
    EXPECT_EQ(get_global_sam_sid(), sid);

    EXPECT_TRUE(sid_check_is_in_our_domain(dom_sid_add_rid(sid, 1000).value()));
    EXPECT_FALSE(sid_check_is_in_our_domain(sid));
    ASSERT_TRUE(secrets_store_domain_sid("box", DOMAIN));
    EXPECT_TRUE(sid_check_is_domain(DOMAIN));
}

// Processes that start at the same moment on a new system agree, on the SID and on the policies.
TEST_F(Stores, ManyFirstStarts) {
    const std::string path = directory + "/answers";
    constexpr int processes = 16;
    for (int i = 0; i < processes; i++)
        if (fork() == 0) {
            uint32_t value;
            dom_sid sid = get_global_sam_sid();
            bool policy = account_policy_get(POLICY_LOCKOUT_DURATION, value) && value == 30;
            std::string text = dom_sid_string(sid) + (policy ? " ok\n" : " no policy\n");
            int fd = open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT, 0600);
            _exit(write(fd, text.data(), text.size()) < 0);
        }
    while (wait(nullptr) > 0)
        ;
    auto answers = file_lines_load(path);
    ASSERT_TRUE(answers);
    EXPECT_EQ(*answers, std::vector(processes, dom_sid_string(get_global_sam_sid()) + " ok"));
}

// The same for the GUID of a domain.
TEST_F(Stores, ManyFirstFetchesOfAGuid) {
    const std::string settings = directory + "/lan.conf", path = directory + "/answers";
    const auto load = [&](const char *line) { // the role of the server is found in a load
        EXPECT_TRUE(file_save(settings, line) && lp_load(settings, {.global_only = true}));
    };
    load("domain logons = yes\n");
    for (int i = 0; i < 16; i++)
        if (fork() == 0) {
            GUID guid;
            const std::string text =
                secrets_fetch_domain_guid("DOM", guid) ? GUID_string(guid) + "\n" : "none\n";
            const int fd = open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT, 0600);
            _exit(write(fd, text.data(), text.size()) < 0);
        }
    while (wait(nullptr) > 0)
        ;
    GUID guid;
    EXPECT_TRUE(secrets_fetch_domain_guid("DOM", guid));
    EXPECT_EQ(file_lines_load(path), std::vector(16, GUID_string(guid)));
    load("domain logons = no\n");
}

TEST_F(Stores, MachineSidOfOlderVersions) {
    std::string path = directory + "/MACHINE.SID";
    ASSERT_TRUE(file_save(path, "S-1-5-21-1-2-3\n"));
    ASSERT_TRUE(secrets_store("SECRETS/SID/GROUP", DATA_BLOB(67))); // damaged
    EXPECT_EQ(get_global_sam_sid(), DOMAIN);
    EXPECT_FALSE(std::filesystem::exists(path));
    dom_sid sid;
    EXPECT_TRUE(secrets_fetch_domain_sid("GROUP", sid));
}

TEST_F(Stores, GarbageInTheOldFileIsLeftAlone) {
    ASSERT_TRUE(file_save(directory + "/MACHINE.SID", "garbage\n"));
    EXPECT_EQ(get_global_sam_sid().num_auths, 4);
    EXPECT_TRUE(std::filesystem::exists(directory + "/MACHINE.SID"));
}

// A new SID in its place would make strangers of all accounts.
TEST_F(Stores, AMachineSidThatCannotBeReadIsNotReplaced) {
    const char *failure = "";
    const std::string legacy_file = directory + "/MACHINE.SID";
    std::filesystem::create_directory(legacy_file);
    EXPECT_FALSE(find_global_sam_sid(failure));
    std::filesystem::remove(legacy_file);

    ASSERT_TRUE(secrets_store("SECRETS/SID/BOX", DATA_BLOB(67)));
    EXPECT_FALSE(find_global_sam_sid(failure));
    EXPECT_EQ(secrets_fetch("SECRETS/SID/BOX")->size(), 67u);
}

TEST_F(Stores, MachineSidWithoutRoomForAccountsIsRefused) {
    ASSERT_TRUE(secrets_store_domain_sid("BOX", S("S-1-5-21-2-3-4-5-6-7-8-9-10-11-12-13-14-15")));
    const char *failure = "";
    EXPECT_FALSE(find_global_sam_sid(failure));
    EXPECT_STREQ(failure, "the stored machine SID leaves no room for accounts");
}

TEST_F(Stores, NewPolicies) {
    uint32_t value;
    for (int policy = 1; policy <= 10; policy++) {
        uint32_t expected;
        ASSERT_TRUE(account_policy_get_default(policy, expected));
        EXPECT_TRUE(account_policy_get(policy, value)) << policy;
        EXPECT_EQ(value, expected) << policy;
    }
    value = 7;
    EXPECT_FALSE(account_policy_get(11, value));
    EXPECT_EQ(value, 0u);
    EXPECT_EQ(dbwrap_fetch_bystring(get_account_pol_db(), "maximum password age"),
              DATA_BLOB(4, 0xFF));
    EXPECT_EQ(account_policy_name_to_typenum("lockout duration"), POLICY_LOCKOUT_DURATION);
    EXPECT_EQ(account_policy_name_to_typenum("nothing"), 0);

    std::vector<dom_sid> sids;
    EXPECT_EQ(privilege_enumerate_accounts(sids), NT_STATUS_OK);
    EXPECT_EQ(sids.size(), 6u);
}

TEST_F(Stores, OldPoliciesKeepTheirValues) {
    {
        hmem_frame frame;
        std::string path = directory + "/account_policy.kvs";
        db_context *db = db_open(frame, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
        ASSERT_EQ(dbwrap_store_int32(db, "INFO/version", 2), 0);
        ASSERT_EQ(dbwrap_store_uint32(db, "min password length", 8), 0);
    }
    uint32_t value;
    EXPECT_TRUE(account_policy_get(POLICY_MIN_PASSWORD_LENGTH, value));
    EXPECT_EQ(value, 8u);
    EXPECT_TRUE(account_policy_get(POLICY_LOCKOUT_DURATION, value));
    EXPECT_EQ(value, 30u);
    EXPECT_TRUE(account_policy_set(POLICY_LOCKOUT_DURATION, 5));
    close();
    EXPECT_TRUE(account_policy_get(POLICY_LOCKOUT_DURATION, value));
    EXPECT_EQ(value, 5u);
}

TEST_F(Stores, PoliciesInTheCache) {
    uint32_t value = 0;
    EXPECT_FALSE(cache_account_policy_get(POLICY_MIN_PASSWORD_LENGTH, value));
    EXPECT_TRUE(cache_account_policy_set(POLICY_MIN_PASSWORD_LENGTH, 12));
    EXPECT_TRUE(cache_account_policy_get(POLICY_MIN_PASSWORD_LENGTH, value));
    EXPECT_EQ(value, 12u);
}

TEST_F(Stores, Privileges) {
    dom_sid tux = S("S-1-5-21-1-2-3-1000");
    EXPECT_TRUE(revoke_privilege(tux, se_add_users)); // nothing to take away
    EXPECT_FALSE(is_privileged_sid(tux));
    EXPECT_TRUE(grant_privilege_by_name(tux, "SeAddUsersPrivilege"));
    EXPECT_FALSE(grant_privilege_by_name(tux, "SeNothing"));
    EXPECT_EQ(dbwrap_fetch_bystring(get_account_pol_db(), "PRIV_S-1-5-21-1-2-3-1000")->at(0), 0x40);

    SE_PRIV mask;
    EXPECT_TRUE(get_privileges_for_sids(mask, std::vector{tux, DOMAIN}));
    EXPECT_EQ(mask, se_add_users);

    std::vector<dom_sid> sids;
    SE_PRIV wanted = se_add_users;
    se_priv_add(wanted, se_priv_none);
    EXPECT_EQ(privilege_enum_sids(wanted, sids), NT_STATUS_OK);
    EXPECT_EQ(sids.size(), 2u); // with the administrators
    ASSERT_EQ(
        dbwrap_store_bystring(get_account_pol_db(), "PRIV_S-1-5-99", DATA_BLOB(12), KVS_REPLACE),
        NT_STATUS_OK);
    EXPECT_FALSE(is_privileged_sid(S("S-1-5-99"))); // a damaged record
    EXPECT_EQ(privilege_enumerate_accounts(sids), NT_STATUS_OK);
    EXPECT_EQ(sids.size(), 7u);

    EXPECT_TRUE(grant_privilege_by_name(tux, "SeBackupPrivilege"));
    EXPECT_TRUE(revoke_privilege_by_name(tux, "SeAddUsersPrivilege"));
    EXPECT_FALSE(revoke_privilege_by_name(tux, "SeNothing"));
    EXPECT_TRUE(get_privileges_for_sids(mask, std::vector{tux}));
    EXPECT_EQ(mask, SE_PRIV{{0x200}});
    EXPECT_TRUE(revoke_all_privileges(tux));
    EXPECT_EQ(privilege_delete_account(tux), NT_STATUS_OK);
    EXPECT_FALSE(is_privileged_sid(tux));
    EXPECT_EQ(privilege_create_account({}), NT_STATUS_UNSUCCESSFUL);

    lp_do_parameter(-1, "enable privileges", "no");
    EXPECT_FALSE(grant_privilege(tux, se_add_users));
    EXPECT_EQ(privilege_delete_account(tux), NT_STATUS_OK);
    lp_do_parameter(-1, "enable privileges", "yes");
}

TEST_F(Stores, NothingIsRevokedWithoutTheFile) {
    ASSERT_TRUE(file_save(directory + "/account_policy.kvs", "no database"));
    EXPECT_FALSE(revoke_privilege(DOMAIN, se_add_users));
}
