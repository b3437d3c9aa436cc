#include "base/module.h"
#include "base/testing.h"
#include "base/util_file.h"

#include <cstdlib>
#include <dlfcn.h>

namespace {

class ModuleTest : public testing::Test {
  protected:
    // Builds a module whose entry point gives this status.
    std::string module(const char *name, const char *status) {
        std::string path = dir_ + "/" + name;
        file_save(path + ".cpp",
                  std::string("extern \"C\" unsigned init_vexil_module() { return ") + status +
                      "; }\n");
        const std::string build = "c++ -shared -fPIC -nostdlib -o " + path + " " + path + ".cpp";
        EXPECT_EQ(0, std::system(build.c_str()));
        return path;
    }
    const std::string dir_ = test_directory();
};

TEST_F(ModuleTest, EntryPointDecides) {
    std::string good = module("good.so", "0"), bad = module("bad.so", "0xC0000022u");
    EXPECT_EQ(NT_STATUS_OK, smb_load_module(good));
    EXPECT_EQ(NT_STATUS_ACCESS_DENIED, smb_load_module(bad));
    EXPECT_EQ(nullptr, dlopen(bad.c_str(), RTLD_LAZY | RTLD_NOLOAD)); // unloaded again
    EXPECT_EQ(1, smb_load_modules({bad, good, dir_ + "/none.so"}));
    EXPECT_EQ(NT_STATUS_UNSUCCESSFUL, smb_load_module("libm.so.6")); // has no entry point
}

} // namespace
