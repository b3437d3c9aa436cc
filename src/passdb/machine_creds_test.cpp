#include "passdb/machine_creds.h"

#include "config/testing.h"
#include "config/util_names.h"
#include "passdb/secrets.h"

TEST(MachineCredentials, ComeFromTheSecrets) {
    const std::string before = lp_private_dir();
    secrets_shutdown();
    lp_do_parameter(-1, "private dir", test_directory());
    set_global_myname("server");

    user_auth_info info = user_auth_info_init();
    EXPECT_FALSE(set_cmdline_auth_info_machine_account_creds(info)); // not asked for
    info.use_machine_account = true;
    EXPECT_FALSE(set_cmdline_auth_info_machine_account_creds(info)); // none stored
    EXPECT_FALSE(info.got_pass);
    ASSERT_TRUE(secrets_store_machine_password(secret("pass"), lp_workgroup(), SEC_CHAN_WKSTA));
    EXPECT_TRUE(set_cmdline_auth_info_machine_account_creds(info));
    EXPECT_EQ(info.username, "SERVER$@");
    EXPECT_EQ(info.password, secret("pass"));

    secrets_shutdown();
    lp_do_parameter(-1, "private dir", before);
}
