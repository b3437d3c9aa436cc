#include "passdb/machine_creds.h"
#include "passdb/secrets.h"
#include "passdb/testing.h"

class MachineCredentials : public PassdbTest {
  protected:
    static void load(const std::string &line) { // the role of the server is found in a load
        const std::string path = directory() + "/lan.conf";
        std::ofstream(path) << line << "\n";
        ASSERT_TRUE(lp_load(path, {.global_only = true}));
    }
};

TEST_F(MachineCredentials, ComeFromTheSecrets) {
    user_auth_info info = user_auth_info_init();
    EXPECT_FALSE(set_cmdline_auth_info_machine_account_creds(info)); // not asked for
    info.use_machine_account = true;
    EXPECT_FALSE(set_cmdline_auth_info_machine_account_creds(info)); // none stored
    EXPECT_FALSE(info.got_pass);
    ASSERT_TRUE(secrets_store_machine_password(secret("pass"), lp_workgroup(), SEC_CHAN_WKSTA));
    EXPECT_TRUE(set_cmdline_auth_info_machine_account_creds(info));
    EXPECT_EQ(info.username, "BOX$@");
    EXPECT_EQ(info.password, secret("pass"));
    EXPECT_TRUE(secrets_delete_machine_password_ex(lp_workgroup()));
}

TEST_F(MachineCredentials, ForOneDomainOrForEach) {
    secret password, hash;
    std::string account;
    uint32_t channel;
    EXPECT_FALSE(get_trust_pw_hash("OTHER", hash, &account, &channel));
    ASSERT_TRUE(secrets_store_machine_password(secret("Password"), lp_workgroup(), SEC_CHAN_WKSTA));
    ASSERT_TRUE(get_trust_pw_hash("OTHER", hash, &account, &channel)); // the own one for all
    EXPECT_EQ(hash.bytes()[0], 0xa4);
    EXPECT_EQ(account, "BOX");
    EXPECT_EQ(channel, SEC_CHAN_WKSTA);
    ASSERT_TRUE(secrets_delete_machine_password_ex(lp_workgroup()));

    load("domain logons = yes"); // a domain controller trusts domains one by one
    EXPECT_FALSE(get_trust_pw_clear("OTHER", password, &account, &channel));
    ASSERT_TRUE(secrets_store_trusted_domain_password("OTHER", secret("theirs"),
                                                      *dom_sid_parse_hmem("S-1-5-21-1-2-3")));
    ASSERT_TRUE(get_trust_pw_clear("other", password, &account, &channel));
    EXPECT_EQ(password.text(), "theirs");
    EXPECT_EQ(account, lp_workgroup());
    EXPECT_EQ(channel, SEC_CHAN_DOMAIN);
    EXPECT_TRUE(trusted_domain_password_delete("OTHER"));
    load("domain logons = no");
}
