#pragma once
// The fixed names: well-known principals, the aliases of BUILTIN, and the SIDs that stand for plain
// Unix users and groups. Names are found whatever their case.
#include "base/dom_sid.h"

#include <string>
#include <string_view>
#include <sys/types.h>

// The domain is set also when only the account is unknown.
bool lookup_wellknown_sid(const dom_sid &sid, std::string &domain, std::string &name);
bool lookup_wellknown_name(std::string_view name, dom_sid &sid, std::string &domain);
bool sid_check_is_wellknown_domain(const dom_sid &sid, const char **name); // name may be null
bool sid_check_is_in_wellknown_domain(const dom_sid &sid);

const char *builtin_domain_name();
bool sid_check_is_builtin(const dom_sid &sid);
bool sid_check_is_in_builtin(const dom_sid &sid);
bool lookup_builtin_name(std::string_view name, uint32_t &rid);
bool lookup_builtin_rid(uint32_t rid, std::string &name);

const char *unix_users_domain_name();
const char *unix_groups_domain_name();
bool uid_to_unix_users_sid(uid_t uid, dom_sid &sid);  // S-1-22-1-uid
bool gid_to_unix_groups_sid(gid_t gid, dom_sid &sid); // S-1-22-2-gid
bool sid_check_is_unix_users(const dom_sid &sid);
bool sid_check_is_unix_groups(const dom_sid &sid);
bool sid_check_is_in_unix_users(const dom_sid &sid);
bool sid_check_is_in_unix_groups(const dom_sid &sid);
