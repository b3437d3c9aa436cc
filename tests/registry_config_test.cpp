// A configuration in the registry, read by the built tool.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <unistd.h>

#include "base/frame.h"
#include "config/loadparm.h"
#include "registry/lanconf_init.h"

namespace {

std::string content(const std::string &path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

class RegistryConfig : public ::testing::Test {
  protected:
    void SetUp() override {
        if (geteuid() != 0)
            GTEST_SKIP() << "only root stores a directory password";
        char path[] = "/tmp/registry-config-test-XXXXXX";
        dir = mkdtemp(path);
        std::ofstream(dir + "/lan.conf")
            << "[global]\nlock directory = " << dir << "\nprivate dir = " << dir
            << "\nldap admin dn = cn=file\ninclude = registry\n";
    }
    ~RegistryConfig() override {
        if (!dir.empty())
            std::filesystem::remove_all(dir);
    }
    // The tool's exit status and all its output.
    std::string run(const std::string &options) {
        const std::string tool =
            std::filesystem::read_symlink("/proc/self/exe").parent_path() / "credtable";
        const int status = system(
            (tool + " -c " + dir + "/lan.conf " + options + " > " + dir + "/out 2>&1").c_str());
        return std::to_string(WEXITSTATUS(status)) + ": " + content(dir + "/out");
    }
    std::string dir;
};

} // namespace

TEST_F(RegistryConfig, IsIncluded) {
    {
        hmem_frame frame;
        lp_do_parameter(-1, "lock directory", dir);
        lp_do_parameter(-1, "state directory", dir);
        lanconf_ctx *conf;
        ASSERT_EQ(lanconf_init(frame, conf, "registry:"), WERR_OK);
        ASSERT_EQ(lanconf_set_global_parameter(*conf, "LDAPAdminDN", "cn=registry"), WERR_OK);
    }
    EXPECT_EQ(run("-w x"), "0: Setting stored password for \"cn=registry\" in secrets.kvs\n");
}

TEST_F(RegistryConfig, AForeignFileStaysAsItIs) {
    std::ofstream(dir + "/registry.kvs") << "a line of text\n";
    const std::string answer = run("-w x");
    EXPECT_TRUE(answer.starts_with("1: regdb_init: Failed to open registry " + dir)) << answer;
    EXPECT_TRUE(answer.ends_with("Can't load " + dir + "/lan.conf - run cfgcheck to debug it\n"));
    EXPECT_EQ(content(dir + "/registry.kvs"), "a line of text\n");
}
