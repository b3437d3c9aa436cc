// A configuration in the registry, read by the built tool.
#include "base/frame.h"
#include "registry/lanconf_init.h"
#include "run_tool.h"

class RegistryConfig : public ToolTest {
  protected:
    void SetUp() override {
        ToolTest::SetUp();
        configure("  ldap admin dn = cn=file\n  include = registry\n");
    }
};

TEST_F(RegistryConfig, IsIncluded) {
    {
        hmem_frame frame;
        use_files_of_tool();
        lanconf_ctx *conf;
        ASSERT_EQ(lanconf_init(frame, conf, "registry:"), WERR_OK);
        ASSERT_EQ(lanconf_set_global_parameter(*conf, "LDAPAdminDN", "cn=registry"), WERR_OK);
    }
    expect("-w x", 0, "Setting stored password for \"cn=registry\" in secrets.kvs\n");
}

TEST_F(RegistryConfig, AForeignFileStaysAsItIs) {
    std::ofstream(T + "/lock/registry.kvs") << "a line of text\n";
    EXPECT_EQ(run("-w x"), 1);
    EXPECT_TRUE(out.starts_with("regdb_init: Failed to open registry " + T)) << out;
    EXPECT_EQ(err, "Can't load " + T + "/lan.conf - run cfgcheck to debug it\n");
    EXPECT_EQ(content(T + "/lock/registry.kvs"), "a line of text\n");
}
