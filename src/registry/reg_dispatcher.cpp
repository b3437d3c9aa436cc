#include "registry/reg_dispatcher.h"

#include "registry/log.h"
#include "registry/pathtree.h"
#include "registry/reg_backend_db.h"
#include "registry/reg_path.h"
#include "security/secdesc.h"
#include "security/util_sid.h"
#include "text/charcnv.h"

#include <optional>

// ---- Finding the backend

static std::optional<SORTED_TREE> cache_tree; // of registry_ops, for the life of the process

WERROR reghook_cache_init() {
    if (!cache_tree) {
        cache_tree = pathtree_init(&regdb_ops);
        REG_LOG(10, "reghook_cache_init: new tree with default ops %p for key [%s]\n", &regdb_ops,
                "");
    }
    return WERR_OK;
}

// In upper case, as the database has it: a byte that the charset lacks is the same as "_" there.
static std::string hook_path(const std::string &keyname) {
    return strupper_hmem(keyname_to_path(keyname));
}

WERROR reghook_cache_add(const std::string &keyname, registry_ops *ops) {
    if (!ops || !cache_tree)
        return WERR_INVALID_PARAM;
    const std::string path = hook_path(keyname);
    REG_LOG(10, "reghook_cache_add: Adding ops %p for key [%s]\n", ops, path.c_str());
    return pathtree_add(*cache_tree, path, ops);
}

registry_ops *reghook_cache_find(const std::string &keyname) {
    if (!cache_tree)
        return nullptr;
    const std::string path = hook_path(keyname);
    REG_LOG(10, "reghook_cache_find: Searching for keyname [%s]\n", path.c_str());
    void *ops = pathtree_find(*cache_tree, path);
    REG_LOG(10, "reghook_cache_find: found ops %p for key [%s]\n", ops, path.c_str());
    return static_cast<registry_ops *>(ops);
}

void reghook_dump_cache(int level) {
    REG_LOG(level, "reghook_dump_cache: Starting cache dump now...\n");
    if (cache_tree)
        pathtree_print_keys(*cache_tree, level);
}

// ---- Security

static security_descriptor default_secdesc() {
    std::vector<security_ace> aces;
    for (const auto &[sid, mask] : {std::pair(global_sid_World, uint32_t{REG_KEY_READ}),
                                    {global_sid_Builtin_Administrators, REG_KEY_ALL},
                                    {global_sid_System, REG_KEY_ALL}})
        init_sec_ace(aces.emplace_back(), sid, SEC_ACE_TYPE_ACCESS_ALLOWED, mask, 0);
    size_t size;
    return make_sec_desc(SECURITY_DESCRIPTOR_REVISION_1, SEC_DESC_SELF_RELATIVE,
                         global_sid_Builtin_Administrators, global_sid_System, std::nullopt,
                         make_sec_acl(SECURITY_ACL_REVISION_NT4, aces), size);
}

// ---- Operations on an open key

template <class RESULT, class... PARAMS, class... ARGS>
static RESULT call(const registry_key_handle &key, RESULT (*registry_ops::*operation)(PARAMS...),
                   RESULT without, ARGS &&...args) {
    return key.ops && key.ops->*operation ? (key.ops->*operation)(args...) : without;
}

int fetch_reg_keys(const registry_key_handle &key, regsubkey_ctr &subkeys) {
    return call(key, &registry_ops::op_fetch_keys, -1, key.name, subkeys);
}
int fetch_reg_values(const registry_key_handle &key, regval_ctr &values) {
    REG_LOG(10, "fetch_reg_values called for key '%s' (ops %p)\n", key.name.c_str(), key.ops);
    return call(key, &registry_ops::op_fetch_values, -1, key.name, values);
}
bool store_reg_keys(const registry_key_handle &key, const regsubkey_ctr &subkeys) {
    return call(key, &registry_ops::op_store_keys, false, key.name, subkeys);
}
bool store_reg_values(const registry_key_handle &key, const regval_ctr &values) {
    return call(key, &registry_ops::op_store_values, false, key.name, values);
}
WERROR create_reg_subkey(const registry_key_handle &key, const std::string &subkey) {
    return call(key, &registry_ops::op_create_subkey, WERR_NOT_SUPPORTED, key.name, subkey);
}
WERROR delete_reg_subkey(const registry_key_handle &key, const std::string &subkey) {
    return call(key, &registry_ops::op_delete_subkey, WERR_NOT_SUPPORTED, key.name, subkey);
}
bool reg_subkeys_need_update(const registry_key_handle &key, const regsubkey_ctr &subkeys) {
    return call(key, &registry_ops::op_keys_need_update, false, subkeys);
}
bool reg_values_need_update(const registry_key_handle &key, const regval_ctr &values) {
    return call(key, &registry_ops::op_values_need_update, false, values);
}

// Only a missing descriptor gives the default: one that cannot be read may forbid what that allows.
WERROR regkey_get_secdesc(const registry_key_handle &key, security_descriptor &sd) {
    const WERROR status = call(key, &registry_ops::op_get_secdesc, WERR_BADFILE, key.name, sd);
    if (status != WERR_BADFILE)
        return status;
    sd = default_secdesc();
    return WERR_OK;
}
WERROR regkey_set_secdesc(const registry_key_handle &key, const security_descriptor *sd) {
    return call(key, &registry_ops::op_set_secdesc, WERR_ACCESS_DENIED, key.name, sd);
}
bool regkey_access_check(const registry_key_handle &key, uint32_t requested, uint32_t &granted,
                         const NT_USER_TOKEN &token) {
    if (key.ops && key.ops->op_access_check)
        return key.ops->op_access_check(key.name, requested, granted, token);
    security_descriptor sd;
    if (!W_ERROR_IS_OK(regkey_get_secdesc(key, sd)))
        return false;
    se_map_generic(requested, registry_generic_mapping);
    return NT_STATUS_IS_OK(se_access_check(sd, token, requested, granted));
}
