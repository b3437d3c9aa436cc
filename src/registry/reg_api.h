#pragma once
// The registry as its users see it. A key is opened with a token and the rights that will be
// needed; each operation then looks at the rights that were granted. The registry must have been
// started: registry/reg_init.h.
//
// Behind it: reg_dispatcher.h finds the backend of a key, reg_backend_db.h is the one that stores,
// reg_records.h has the bytes that it stores.
#include "base/hmem.h"
#include "base/time.h"
#include "registry/reg_dispatcher.h"

#include <optional>

// An open key; freeing it closes it. The database stays open while a key is.
struct registry_key {
    registry_key() = default;
    registry_key(const registry_key &) = delete;
    ~registry_key();

    registry_key_handle key;
    std::optional<regsubkey_ctr> subkeys; // as last read
    std::optional<regval_ctr> values;
    NT_USER_TOKEN token;
};

// ---- Opening. A missing key gives WERR_BADFILE, and so does a path with slashes.

WERROR reg_openhive(HMEM_CTX *mem, const std::string &hive, uint32_t access,
                    const NT_USER_TOKEN &token, registry_key *&key);
WERROR reg_open_path(HMEM_CTX *mem, std::string_view path, uint32_t access,
                     const NT_USER_TOKEN &token, registry_key *&key);
// With the parent's token. An empty path opens the parent again.
WERROR reg_openkey(HMEM_CTX *mem, const registry_key &parent, std::string_view path,
                   uint32_t access, registry_key *&key);

// ---- Values. The end of an enumeration is WERR_NO_MORE_ITEMS.

WERROR reg_enumvalue(registry_key &key, uint32_t index, std::string *name, registry_value &value);
WERROR reg_queryvalue(registry_key &key, std::string_view name, registry_value &value);
WERROR reg_setvalue(registry_key &key, std::string_view name, const registry_value &value);
WERROR reg_deletevalue(registry_key &key, std::string_view name);
WERROR reg_deleteallvalues(registry_key &key);

// ---- Keys

struct registry_key_info { // lengths in bytes, without terminators
    uint32_t num_subkeys = 0, max_subkeylen = 0, max_subkeysize = 0;
    uint32_t num_values = 0, max_valnamelen = 0, max_valbufsize = 0;
    uint32_t secdescsize = 0;
    NTTIME last_changed_time = 0;
};
WERROR reg_queryinfokey(registry_key &key, registry_key_info &info);
WERROR reg_enumkey(registry_key &key, uint32_t index, std::string &name,
                   NTTIME *last_write_time = nullptr);

enum winreg_CreateAction { REG_CREATED_NEW_KEY = 1, REG_OPENED_EXISTING_KEY = 2 };
// Makes the keys on the way too.
WERROR reg_createkey(HMEM_CTX *mem, const registry_key &parent, std::string_view path,
                     uint32_t access, registry_key *&key, winreg_CreateAction *action = nullptr);
WERROR reg_deletekey(const registry_key &parent, std::string_view path); // without subkeys only
// All or nothing. The second one keeps the key itself.
WERROR reg_deletekey_recursive(const registry_key &parent, std::string_view path);
WERROR reg_deletesubkeys_recursive(const registry_key &parent, std::string_view path);

WERROR reg_getkeysecurity(const registry_key &key, security_descriptor &sd);
WERROR reg_setkeysecurity(const registry_key &key, const security_descriptor &sd);
WERROR reg_getversion(uint32_t &version);

// ---- Hive files. Saving never overwrites a file. What a failed restore has stored by then stays.

WERROR reg_savekey(const registry_key &key, const std::string &filename);
WERROR reg_restorekey(const registry_key &key, const std::string &filename);
