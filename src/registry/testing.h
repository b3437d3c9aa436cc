#pragma once
// For the tests of this room: a started registry in an empty directory of its own.
#include "base/frame.h"
#include "config/testing.h"
#include "registry/reg_api.h"
#include "registry/reg_init.h"
#include "security/util_sid.h"

struct started_registry {
    started_registry() {
        EXPECT_EQ(registry_init_lanconf(), WERR_OK);
        EXPECT_EQ(regdb_open(), WERR_OK);
    }
    ~started_registry() {
        regdb_close();
        EXPECT_EQ(regdb_db(), nullptr) << "somebody still holds the registry";
    }
    const std::string dir = suite_directory();
};

class RegistryTest : public testing::Test, protected started_registry {
  protected:
    registry_key *open(std::string_view path, uint32_t access = REG_KEY_ALL) {
        registry_key *key = nullptr;
        EXPECT_EQ(reg_open_path(frame, path, access, get_system_token(), key), WERR_OK) << path;
        return key;
    }

    hmem_frame frame; // gone before the registry is closed
};
