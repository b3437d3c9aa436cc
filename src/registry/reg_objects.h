#pragma once
// What travels between the registry and its backends: the subkeys of a key, its values, and single
// values in typed form. Names are found whatever their case.
#include "base/data_blob.h"
#include "base/werror.h"
#include "registry/reg_types.h"

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

struct regsubkey_ctr {
    std::vector<std::string> subkeys;
    std::unordered_map<std::string, uint32_t> subkeys_hash; // places by name in upper case
    int seqnum = 0; // of the database when the list was read; 0: it will be read again
};

inline regsubkey_ctr regsubkey_ctr_init() { return {}; }
inline void regsubkey_ctr_reinit(regsubkey_ctr &ctr) { ctr = {}; }
void regsubkey_ctr_addkey(regsubkey_ctr &ctr, std::string_view name);   // a known name: no change
WERROR regsubkey_ctr_delkey(regsubkey_ctr &ctr, std::string_view name); // WERR_NOT_FOUND
bool regsubkey_ctr_key_exists(const regsubkey_ctr &ctr, std::string_view name);
inline size_t regsubkey_ctr_numkeys(const regsubkey_ctr &ctr) { return ctr.subkeys.size(); }
const std::string *regsubkey_ctr_specific_key(const regsubkey_ctr &ctr, size_t index); // or null
inline void regsubkey_ctr_set_seqnum(regsubkey_ctr &ctr, int seqnum) { ctr.seqnum = seqnum; }
inline int regsubkey_ctr_get_seqnum(const regsubkey_ctr &ctr) { return ctr.seqnum; }

// A value as it is stored.
struct regval_blob {
    std::string valuename; // at most 255 bytes
    uint16_t type = REG_NONE;
    DATA_BLOB data_p;
};
struct regval_ctr {
    std::vector<regval_blob> values;
    int seqnum = 0; // as above
};

regval_blob regval_compose(std::string_view name, uint32_t type, std::span<const uint8_t> data);
// These give the number of values, or -1 when a text has no form in UTF-16. Adding replaces a value
// of that name; the new one stands last.
int regval_ctr_addvalue(regval_ctr &ctr, std::string_view name, uint32_t type,
                        std::span<const uint8_t> data);
int regval_ctr_addvalue_sz(regval_ctr &ctr, std::string_view name, std::string_view text);
int regval_ctr_addvalue_multi_sz(regval_ctr &ctr, std::string_view name,
                                 const std::vector<std::string> &texts);
int regval_ctr_copyvalue(regval_ctr &ctr, const regval_blob &value);
int regval_ctr_delvalue(regval_ctr &ctr, std::string_view name);
inline int regval_ctr_numvals(const regval_ctr &ctr) { return int(ctr.values.size()); }
const regval_blob *regval_ctr_getvalue(const regval_ctr &ctr, std::string_view name); // or null
const regval_blob *regval_ctr_specific_value(const regval_ctr &ctr, size_t index);
inline bool regval_ctr_key_exists(const regval_ctr &ctr, std::string_view name) {
    return regval_ctr_getvalue(ctr, name) != nullptr;
}

inline const std::string &regval_name(const regval_blob &value) { return value.valuename; }
inline uint32_t regval_type(const regval_blob &value) { return value.type; }
inline uint32_t regval_size(const regval_blob &value) { return uint32_t(value.data_p.size()); }
inline const uint8_t *regval_data_p(const regval_blob &value) { return value.data_p.data(); }
uint32_t regval_dword(const regval_blob &value); // 0 for less than four bytes
std::string regval_sz(const regval_blob &value);
inline regval_blob dup_registry_value(const regval_blob &value) { return value; }
inline void free_registry_value(regval_blob &value) { value = {}; }

// A value as callers handle it. The type tells which member counts.
struct registry_value {
    uint32_t type = REG_NONE;
    uint32_t dword = 0;                // REG_DWORD
    std::string sz;                    // REG_SZ, REG_EXPAND_SZ
    std::vector<std::string> multi_sz; // REG_MULTI_SZ
    DATA_BLOB binary;                  // REG_BINARY
};

// From one form to the other. Types without a member give WERR_INVALID_PARAM.
WERROR registry_push_value(const registry_value &value, DATA_BLOB &data);
WERROR registry_pull_value(registry_value &value, uint32_t type, std::span<const uint8_t> data);
