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

// What a backend does. Each operation has the answer of a backend that lacks it.
class registry_ops {
  public:
    virtual ~registry_ops() = default;
    // The number of subkeys or values, or -1.
    virtual int op_fetch_keys(const std::string &, regsubkey_ctr &) { return -1; }
    virtual int op_fetch_values(const std::string &, regval_ctr &) { return -1; }
    virtual bool op_store_keys(const std::string &, const regsubkey_ctr &) { return false; }
    virtual WERROR op_create_subkey(const std::string &, const std::string &) {
        return WERR_NOT_SUPPORTED;
    }
    virtual WERROR op_delete_subkey(const std::string &, const std::string &) {
        return WERR_NOT_SUPPORTED;
    }
    virtual bool op_store_values(const std::string &, const regval_ctr &) { return false; }
    // By the key's descriptor.
    virtual bool op_access_check(const std::string &key, uint32_t requested, uint32_t &granted,
                                 const NT_USER_TOKEN &token);
    // WERR_BADFILE when none is stored: the default one counts.
    virtual WERROR op_get_secdesc(const std::string &, security_descriptor &) {
        return WERR_BADFILE;
    }
    // Null deletes it.
    virtual WERROR op_set_secdesc(const std::string &, const security_descriptor *) {
        return WERR_ACCESS_DENIED;
    }
    virtual bool op_keys_need_update(const regsubkey_ctr &) { return false; }
    virtual bool op_values_need_update(const regval_ctr &) { return false; }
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
