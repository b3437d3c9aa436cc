#pragma once
// Which backend serves a key, and the operations on it. The database serves every key for which no
// other backend was added.
#include "registry/reg_objects.h"
#include "security/util_seaccess.h"

#include <string>

enum : uint32_t { // rights on a key
    KEY_QUERY_VALUE = 0x1,
    KEY_SET_VALUE = 0x2,
    KEY_CREATE_SUB_KEY = 0x4,
    KEY_ENUMERATE_SUB_KEYS = 0x8,
    REG_KEY_READ = 0x20019,
    REG_KEY_WRITE = 0xD0006,
    REG_KEY_ALL = 0xF003F,
};
inline constexpr generic_mapping registry_generic_mapping{REG_KEY_READ, REG_KEY_WRITE, REG_KEY_READ,
                                                          REG_KEY_ALL};

// What a backend does. Where it lacks an operation, the dispatcher answers that it failed, that
// nothing is stale, or by the key's descriptor.
struct registry_ops {
    // The number of subkeys or values, or -1.
    int (*op_fetch_keys)(const std::string &key, regsubkey_ctr &subkeys) = nullptr;
    int (*op_fetch_values)(const std::string &key, regval_ctr &values) = nullptr;
    bool (*op_store_keys)(const std::string &key, const regsubkey_ctr &subkeys) = nullptr;
    WERROR (*op_create_subkey)(const std::string &key, const std::string &subkey) = nullptr;
    WERROR (*op_delete_subkey)(const std::string &key, const std::string &subkey) = nullptr;
    bool (*op_store_values)(const std::string &key, const regval_ctr &values) = nullptr;
    bool (*op_access_check)(const std::string &key, uint32_t requested, uint32_t &granted,
                            const NT_USER_TOKEN &token) = nullptr;
    // WERR_BADFILE when none is stored: the default one counts.
    WERROR (*op_get_secdesc)(const std::string &key, security_descriptor &sd) = nullptr;
    // Null deletes it.
    WERROR (*op_set_secdesc)(const std::string &key, const security_descriptor *sd) = nullptr;
    bool (*op_keys_need_update)(const regsubkey_ctr &subkeys) = nullptr;
    bool (*op_values_need_update)(const regval_ctr &values) = nullptr;
};

// ---- Finding the backend

WERROR reghook_cache_init();
WERROR reghook_cache_add(const std::string &keyname, registry_ops *ops); // for everything below too
registry_ops *reghook_cache_find(const std::string &keyname); // null before reghook_cache_init
void reghook_dump_cache(int level);

// ---- Operations on an open key

struct registry_key_handle {
    uint32_t type = 0; // 1: performance data
    std::string name;  // the whole path
    uint32_t access_granted = 0;
    registry_ops *ops = nullptr;
};

int fetch_reg_keys(const registry_key_handle &key, regsubkey_ctr &subkeys);
int fetch_reg_values(const registry_key_handle &key, regval_ctr &values);
bool store_reg_keys(const registry_key_handle &key, const regsubkey_ctr &subkeys);
bool store_reg_values(const registry_key_handle &key, const regval_ctr &values);
WERROR create_reg_subkey(const registry_key_handle &key, const std::string &subkey);
WERROR delete_reg_subkey(const registry_key_handle &key, const std::string &subkey);
bool regkey_access_check(const registry_key_handle &key, uint32_t requested, uint32_t &granted,
                         const NT_USER_TOKEN &token);
// The default descriptor, which lets everyone read, where none is stored.
WERROR regkey_get_secdesc(const registry_key_handle &key, security_descriptor &sd);
WERROR regkey_set_secdesc(const registry_key_handle &key, const security_descriptor *sd);
bool reg_subkeys_need_update(const registry_key_handle &key, const regsubkey_ctr &subkeys);
bool reg_values_need_update(const registry_key_handle &key, const regval_ctr &values);
