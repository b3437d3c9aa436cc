#pragma once
// The privileges that each SID holds, kept beside the account policies. With privileges disabled
// nothing is held and nothing can be granted.
#include "base/dom_sid.h"
#include "security/privileges_basic.h"

#include <span>
#include <string_view>
#include <vector>

bool is_privileged_sid(const dom_sid &sid);
bool get_privileges_for_sids(SE_PRIV &privileges, std::span<const dom_sid> sids); // of all together

bool grant_privilege(const dom_sid &sid, const SE_PRIV &mask);
bool grant_privilege_by_name(const dom_sid &sid, std::string_view name);
bool grant_all_privileges(const dom_sid &sid);
bool revoke_privilege(const dom_sid &sid, const SE_PRIV &mask); // true also when there was none
bool revoke_privilege_by_name(const dom_sid &sid, std::string_view name);
bool revoke_all_privileges(const dom_sid &sid);

NTSTATUS privilege_create_account(const dom_sid &sid); // a record, holding nothing yet
NTSTATUS privilege_delete_account(const dom_sid &sid);
NTSTATUS privilege_enumerate_accounts(std::vector<dom_sid> &sids);
NTSTATUS privilege_enum_sids(const SE_PRIV &mask, std::vector<dom_sid> &sids); // holders of any

// Lists of privileges as they are handed to clients begin and end empty.
inline void privilege_set_init(PRIVILEGE_SET &set) { set = {}; }
inline void privilege_set_init_by_ctx(PRIVILEGE_SET &set) { privilege_set_init(set); }
inline void privilege_set_free(PRIVILEGE_SET &set) { set = {}; }
inline std::vector<LUID_ATTR> dup_luid_attr(std::span<const LUID_ATTR> entries) {
    return {entries.begin(), entries.end()};
}
