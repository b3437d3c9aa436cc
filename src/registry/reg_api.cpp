#include "registry/reg_api.h"

#include "base/frame.h"
#include "base/nterr.h"
#include "registry/log.h"
#include "registry/reg_backend_db.h"
#include "registry/reg_path.h"
#include "text/util_str.h"

#include <algorithm>

registry_key::~registry_key() { regdb_close(); }

static WERROR need_access(const registry_key &key, uint32_t rights) {
    return (key.key.access_granted & rights) == rights ? WERR_OK : WERR_ACCESS_DENIED;
}

// ---- What was read last, read again when the database has changed

static WERROR refresh_subkey_cache(registry_key &key) {
    if (key.subkeys && !reg_subkeys_need_update(key.key, *key.subkeys))
        return WERR_OK;
    if (fetch_reg_keys(key.key, key.subkeys.emplace()) != -1)
        return WERR_OK;
    key.subkeys.reset();
    return WERR_BADFILE; // not the end of an enumeration
}

static WERROR refresh_value_cache(registry_key &key) {
    if (key.values && !reg_values_need_update(key.key, *key.values))
        return WERR_OK;
    if (fetch_reg_values(key.key, key.values.emplace()) != -1)
        return WERR_OK;
    key.values.reset();
    return WERR_BADFILE;
}

// ---- Opening

static WERROR regkey_open_onelevel(HMEM_CTX *mem, const registry_key *parent, std::string_view name,
                                   const NT_USER_TOKEN &token, uint32_t access,
                                   registry_key *&key) {
    REG_LOG(7, "regkey_open_onelevel: name = [%.*s]\n", int(name.size()), name.data());
    // A slash separates keys in the database, too: the rights on those before it would not count.
    if (name.find('/') != name.npos || (!parent && name.empty()))
        return WERR_BADFILE;
    if (WERROR status = regdb_open(); !W_ERROR_IS_OK(status))
        return status;
    registry_key *opened = hmem_make<registry_key>(nullptr); // closes the database when freed
    registry_key_handle &handle = opened->key;
    handle.name = !parent        ? std::string(name)
                  : name.empty() ? parent->key.name
                                 : reg_join_path(parent->key.name, name);
    handle.type = strnequal(handle.name, "HKPD", 4);
    handle.ops = reghook_cache_find(handle.name);
    opened->token = token;

    WERROR status = WERR_OK;
    if (!handle.ops) {
        REG_LOG(0, "reg_open_onelevel: Failed to assign registry_ops to [%s]\n",
                handle.name.c_str());
        status = WERR_BADFILE;
    } else if (!W_ERROR_IS_OK(refresh_subkey_cache(*opened))) {
        status = WERR_BADFILE;
    } else if (!regkey_access_check(handle, access, handle.access_granted, token)) {
        status = WERR_ACCESS_DENIED;
    }
    if (W_ERROR_IS_OK(status))
        key = hmem_steal(mem, opened);
    else
        hmem_free(opened);
    return status;
}

WERROR reg_openhive(HMEM_CTX *mem, const std::string &hive, uint32_t access,
                    const NT_USER_TOKEN &token, registry_key *&key) {
    if (hive.empty() || hive.find('\\') != hive.npos)
        log_assertion(DEBUG_REGISTRY,
                      hive.empty() ? "hive[0] != '\\0'" : "strchr(hive, '\\\\') == NULL");
    return regkey_open_onelevel(mem, nullptr, hive, token, access, key);
}

WERROR reg_openkey(HMEM_CTX *mem, const registry_key &parent, std::string_view path,
                   uint32_t access, registry_key *&key) {
    if (path.ends_with('\\'))
        path.remove_suffix(1);
    hmem_frame frame;
    const registry_key *current = &parent;
    for (size_t end; (end = path.find('\\')) != path.npos; path.remove_prefix(end + 1)) {
        registry_key *next;
        if (WERROR status = regkey_open_onelevel(frame, current, path.substr(0, end), parent.token,
                                                 KEY_ENUMERATE_SUB_KEYS, next);
            !W_ERROR_IS_OK(status))
            return status;
        current = next;
    }
    return regkey_open_onelevel(mem, current, path, parent.token, access, key);
}

WERROR reg_open_path(HMEM_CTX *mem, std::string_view path, uint32_t access,
                     const NT_USER_TOKEN &token, registry_key *&key) {
    std::string_view hive, rest;
    reg_split_path(path, hive, rest);
    if (rest.empty())
        return reg_openhive(mem, std::string(hive), access, token, key);
    hmem_frame frame;
    registry_key *parent;
    if (WERROR status =
            reg_openhive(frame, std::string(hive), KEY_ENUMERATE_SUB_KEYS, token, parent);
        !W_ERROR_IS_OK(status))
        return status;
    return reg_openkey(mem, *parent, rest, access, key);
}

// ---- Values

static WERROR pull_value(const regval_blob &stored, registry_value &value) {
    return registry_pull_value(value, stored.type, stored.data_p);
}

WERROR reg_enumvalue(registry_key &key, uint32_t index, std::string *name, registry_value &value) {
    if (WERROR status = need_access(key, KEY_QUERY_VALUE); !W_ERROR_IS_OK(status))
        return status;
    if (WERROR status = refresh_value_cache(key); !W_ERROR_IS_OK(status))
        return status;
    const regval_blob *stored = regval_ctr_specific_value(*key.values, index);
    if (!stored)
        return WERR_NO_MORE_ITEMS;
    const WERROR status = pull_value(*stored, value);
    if (W_ERROR_IS_OK(status) && name)
        *name = stored->valuename;
    return status;
}

WERROR reg_queryvalue(registry_key &key, std::string_view name, registry_value &value) {
    if (WERROR status = need_access(key, KEY_QUERY_VALUE); !W_ERROR_IS_OK(status))
        return status;
    if (WERROR status = refresh_value_cache(key); !W_ERROR_IS_OK(status))
        return status;
    const regval_blob *stored = regval_ctr_getvalue(*key.values, name);
    return stored ? pull_value(*stored, value) : WERR_BADFILE;
}

// Changes the values as they are now: another process may have changed them since they were read.
template <class CHANGE> static WERROR change_values(registry_key &key, CHANGE change) {
    if (WERROR status = need_access(key, KEY_SET_VALUE); !W_ERROR_IS_OK(status))
        return status;
    key.values.reset();
    return regdb_trans_do([&] {
        regval_ctr values;
        if (fetch_reg_values(key.key, values) == -1)
            return WERR_BADFILE;
        change(values);
        return store_reg_values(key.key, values) ? WERR_OK : WERR_REG_IO_FAILURE;
    });
}

WERROR reg_setvalue(registry_key &key, std::string_view name, const registry_value &value) {
    if (WERROR status = need_access(key, KEY_SET_VALUE); !W_ERROR_IS_OK(status))
        return status;
    DATA_BLOB data;
    if (WERROR status = registry_push_value(value, data); !W_ERROR_IS_OK(status))
        return status;
    return change_values(
        key, [&](regval_ctr &values) { regval_ctr_addvalue(values, name, value.type, data); });
}

WERROR reg_deletevalue(registry_key &key, std::string_view name) {
    bool found = false;
    const WERROR status = change_values(key, [&](regval_ctr &values) {
        found = regval_ctr_key_exists(values, name);
        regval_ctr_delvalue(values, name);
    });
    return W_ERROR_IS_OK(status) && !found ? WERR_BADFILE : status;
}

WERROR reg_deleteallvalues(registry_key &key) {
    return change_values(key, [](regval_ctr &values) { values.values.clear(); });
}

// ---- Keys

WERROR reg_enumkey(registry_key &key, uint32_t index, std::string &name, NTTIME *last_write_time) {
    if (WERROR status = need_access(key, KEY_ENUMERATE_SUB_KEYS); !W_ERROR_IS_OK(status))
        return status;
    if (WERROR status = refresh_subkey_cache(key); !W_ERROR_IS_OK(status))
        return status;
    const std::string *found = regsubkey_ctr_specific_key(*key.subkeys, index);
    if (!found)
        return WERR_NO_MORE_ITEMS;
    name = *found;
    if (last_write_time)
        *last_write_time = 0;
    return WERR_OK;
}

WERROR reg_queryinfokey(registry_key &key, registry_key_info &info) {
    if (WERROR status = need_access(key, KEY_QUERY_VALUE); !W_ERROR_IS_OK(status))
        return status;
    if (!W_ERROR_IS_OK(refresh_subkey_cache(key)) || !W_ERROR_IS_OK(refresh_value_cache(key)))
        return WERR_BADFILE;
    security_descriptor sd;
    if (WERROR status = regkey_get_secdesc(key.key, sd); !W_ERROR_IS_OK(status))
        return status;

    auto grow = [](uint32_t &greatest, size_t size) {
        greatest = std::max(greatest, uint32_t(size));
    };
    info = {};
    info.num_subkeys = uint32_t(regsubkey_ctr_numkeys(*key.subkeys));
    for (const std::string &name : key.subkeys->subkeys)
        grow(info.max_subkeylen, name.size());
    info.num_values = regval_ctr_numvals(*key.values);
    for (const regval_blob &value : key.values->values) {
        grow(info.max_valnamelen, value.valuename.size());
        grow(info.max_valbufsize, value.data_p.size());
    }
    info.secdescsize = uint32_t(ndr_size_security_descriptor(sd));
    return WERR_OK;
}

// Runs an action while no other process can change the registry. When it fails, an outer
// transaction may still go on.
template <class ACTION> static WERROR undisturbed(ACTION action) {
    WERROR status = WERR_OK;
    const WERROR committed = regdb_trans_do([&] {
        status = action();
        return WERR_OK;
    });
    return W_ERROR_IS_OK(status) ? committed : status;
}

// Opens or makes one key below the parent.
static WERROR create_onelevel(HMEM_CTX *mem, const registry_key &parent, std::string_view name,
                              uint32_t access, registry_key *&key, winreg_CreateAction &action) {
    action = REG_OPENED_EXISTING_KEY;
    WERROR status = reg_openkey(mem, parent, name, access, key);
    if (status != WERR_BADFILE)
        return status;

    hmem_frame frame;
    registry_key *creator; // whether it can be opened is the access check
    status = reg_openkey(frame, parent, "", KEY_CREATE_SUB_KEY, creator);
    if (!W_ERROR_IS_OK(status))
        return status;
    bool made = false; // unless another process was faster
    status = undisturbed([&] {
        regsubkey_ctr subkeys;
        made =
            fetch_reg_keys(creator->key, subkeys) != -1 && !regsubkey_ctr_key_exists(subkeys, name);
        return create_reg_subkey(creator->key, std::string(name));
    });
    if (!W_ERROR_IS_OK(status))
        return status;
    if (made)
        action = REG_CREATED_NEW_KEY;
    return reg_openkey(mem, parent, name, access, key);
}

WERROR reg_createkey(HMEM_CTX *mem, const registry_key &parent, std::string_view path,
                     uint32_t access, registry_key *&key, winreg_CreateAction *action) {
    if (path.find('/') != path.npos) // the database takes it for a separator
        return WERR_INVALID_PARAM;
    if (path.ends_with('\\'))
        path.remove_suffix(1);
    hmem_frame frame;
    const registry_key *current = &parent;
    winreg_CreateAction done;
    for (size_t end; (end = path.find('\\')) != path.npos; path.remove_prefix(end + 1)) {
        registry_key *next;
        if (WERROR status = create_onelevel(frame, *current, path.substr(0, end),
                                            KEY_ENUMERATE_SUB_KEYS, next, done);
            !W_ERROR_IS_OK(status))
            return status;
        current = next;
    }
    const WERROR status = create_onelevel(mem, *current, path, access, key, done);
    if (W_ERROR_IS_OK(status) && action)
        *action = done;
    return status;
}

WERROR reg_deletekey(const registry_key &parent, std::string_view path) {
    hmem_frame frame;
    registry_key *key;
    if (WERROR status = reg_openkey(frame, parent, path, REG_KEY_READ, key); !W_ERROR_IS_OK(status))
        return status;

    std::string_view above, name;
    reg_split_key(path, above, name);
    if (name.empty())
        return WERR_INVALID_PARAM;
    registry_key *direct_parent;
    if (WERROR status = reg_openkey(frame, parent, above, KEY_CREATE_SUB_KEY, direct_parent);
        !W_ERROR_IS_OK(status))
        return status;
    return undisturbed([&] {
        if (WERROR status = refresh_subkey_cache(*key); !W_ERROR_IS_OK(status))
            return status;
        return regsubkey_ctr_numkeys(*key->subkeys) > 0
                   ? WERR_ACCESS_DENIED
                   : delete_reg_subkey(direct_parent->key, std::string(name));
    });
}

static WERROR delete_key_tree(const registry_key &parent, std::string_view path, bool delete_key) {
    hmem_frame frame;
    registry_key *key;
    if (WERROR status = reg_openkey(frame, parent, path, REG_KEY_ALL, key); !W_ERROR_IS_OK(status))
        return status;
    if (WERROR status = refresh_subkey_cache(*key); !W_ERROR_IS_OK(status))
        return status;
    const std::vector<std::string> subkeys = key->subkeys->subkeys;
    for (auto subkey = subkeys.rbegin(); subkey != subkeys.rend(); ++subkey)
        if (WERROR status = delete_key_tree(*key, *subkey, true); !W_ERROR_IS_OK(status))
            return status;
    return delete_key ? reg_deletekey(parent, path) : WERR_OK;
}

static WERROR reg_deletekey_recursive_trans(const registry_key &parent, std::string_view path,
                                            bool delete_key) {
    WERROR status = regdb_transaction_start();
    if (!W_ERROR_IS_OK(status)) {
        REG_LOG(0, "reg_deletekey_recursive_trans: error starting transaction: %s\n",
                win_errstr(status).c_str());
        return status;
    }
    status = delete_key_tree(parent, path, delete_key);
    if (!W_ERROR_IS_OK(status)) {
        REG_LOG(1, "registry/reg_api:1137 failed to delete key '%.*s' from key '%s': %s\n",
                int(path.size()), path.data(), parent.key.name.c_str(), win_errstr(status).c_str());
        const WERROR cancelled = regdb_transaction_cancel();
        if (W_ERROR_IS_OK(cancelled))
            return status;
        REG_LOG(0, "reg_deletekey_recursive_trans: error cancelling transaction: %s\n",
                win_errstr(cancelled).c_str());
        return cancelled;
    }
    status = regdb_transaction_commit();
    if (!W_ERROR_IS_OK(status))
        REG_LOG(0, "reg_deletekey_recursive_trans: error committing transaction: %s\n",
                win_errstr(status).c_str());
    return status;
}

WERROR reg_deletekey_recursive(const registry_key &parent, std::string_view path) {
    return reg_deletekey_recursive_trans(parent, path, true);
}
WERROR reg_deletesubkeys_recursive(const registry_key &parent, std::string_view path) {
    return reg_deletekey_recursive_trans(parent, path, false);
}

// ---- Security and version

WERROR reg_getkeysecurity(const registry_key &key, security_descriptor &sd) {
    const WERROR status = need_access(key, RIGHT_READ_CONTROL);
    return W_ERROR_IS_OK(status) ? regkey_get_secdesc(key.key, sd) : status;
}

WERROR reg_setkeysecurity(const registry_key &key, const security_descriptor &sd) {
    const WERROR status = need_access(key, RIGHT_WRITE_DAC);
    return W_ERROR_IS_OK(status) ? regkey_set_secdesc(key.key, &sd) : status;
}

WERROR reg_getversion(uint32_t &version) {
    version = 5;
    return WERR_OK;
}
