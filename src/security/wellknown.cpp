#include "security/wellknown.h"

#include "base/debug.h"
#include "security/util_sid.h"
#include "text/util_str.h"

#include <span>

namespace {

struct rid_name {
    uint32_t rid;
    const char *name;
};

constexpr rid_name world[] = {{0, "Everyone"}};
constexpr rid_name creator[] = {{0, "Creator Owner"}, {1, "Creator Group"}};
constexpr rid_name nt_authority[] = {{1, "Dialup"},
                                     {2, "Network"},
                                     {3, "Batch"},
                                     {4, "Interactive"},
                                     {6, "Service"},
                                     {7, "AnonymousLogon"}, // the name shown
                                     {7, "Anonymous Logon"},
                                     {8, "Proxy"},
                                     {9, "ServerLogon"},
                                     {10, "Self"},
                                     {11, "Authenticated Users"},
                                     {12, "Restricted"},
                                     {13, "Terminal Server User"},
                                     {14, "Remote Interactive Logon"},
                                     {15, "This Organization"},
                                     {18, "SYSTEM"},
                                     {19, "Local Service"},
                                     {20, "Network Service"}};
constexpr struct {
    const dom_sid &sid;
    const char *name;
    std::span<const rid_name> accounts;
} special_domains[] = {{global_sid_World_Domain, "", world},
                       {global_sid_Creator_Owner_Domain, "", creator},
                       {global_sid_NT_Authority, "NT Authority", nt_authority}};

constexpr rid_name builtin_aliases[] = {{544, "Administrators"},
                                        {545, "Users"},
                                        {546, "Guests"},
                                        {547, "Power Users"},
                                        {548, "Account Operators"},
                                        {549, "Server Operators"},
                                        {550, "Print Operators"},
                                        {551, "Backup Operators"},
                                        {552, "Replicator"},
                                        {553, "RAS Servers"},
                                        {554, "Pre-Windows 2000 Compatible Access"}};

const rid_name *find(std::span<const rid_name> list, uint32_t rid) {
    for (const rid_name &entry : list)
        if (entry.rid == rid)
            return &entry;
    return nullptr;
}
const rid_name *find(std::span<const rid_name> list, std::string_view name) {
    for (const rid_name &entry : list)
        if (strequal(entry.name, name))
            return &entry;
    return nullptr;
}

} // namespace

bool lookup_wellknown_sid(const dom_sid &sid, std::string &domain, std::string &name) {
    dom_sid domain_sid = sid;
    uint32_t rid;
    if (!sid_split_rid(domain_sid, rid)) {
        DEBUG(2, "Could not split rid from SID\n");
        return false;
    }
    for (auto &special : special_domains) {
        if (!sid_equal(special.sid, domain_sid))
            continue;
        domain = special.name;
        const rid_name *account = find(special.accounts, rid);
        if (account)
            name = account->name;
        else
            DEBUG(10, "RID of special SID %s not found\n", sid_string_dbg(sid).c_str());
        return account;
    }
    DEBUG(10, "SID %s is no special sid\n", sid_string_dbg(sid).c_str());
    return false;
}

bool lookup_wellknown_name(std::string_view name, dom_sid &sid, std::string &domain) {
    DEBUG(10, "map_name_to_wellknown_sid: looking up %.*s\n", int(name.size()), name.data());
    for (auto &special : special_domains)
        if (const rid_name *account = find(special.accounts, name)) {
            domain = special.name;
            return sid_compose(sid, special.sid, account->rid);
        }
    return false;
}

bool sid_check_is_wellknown_domain(const dom_sid &sid, const char **name) {
    for (auto &special : special_domains)
        if (sid_equal(special.sid, sid)) {
            if (name)
                *name = special.name;
            return true;
        }
    return false;
}

bool sid_check_is_in_wellknown_domain(const dom_sid &sid) {
    return sid_check_is_wellknown_domain(sid_domain(sid), nullptr);
}

const char *builtin_domain_name() { return "BUILTIN"; }
bool sid_check_is_builtin(const dom_sid &sid) { return sid_equal(sid, global_sid_Builtin); }
bool sid_check_is_in_builtin(const dom_sid &sid) { return sid_check_is_builtin(sid_domain(sid)); }

bool lookup_builtin_name(std::string_view name, uint32_t &rid) {
    const rid_name *alias = find(builtin_aliases, name);
    if (alias)
        rid = alias->rid;
    return alias;
}

bool lookup_builtin_rid(uint32_t rid, std::string &name) {
    const rid_name *alias = find(builtin_aliases, rid);
    if (alias)
        name = alias->name;
    return alias;
}

const char *unix_users_domain_name() { return "Unix User"; }
const char *unix_groups_domain_name() { return "Unix Group"; }
bool uid_to_unix_users_sid(uid_t uid, dom_sid &sid) {
    return sid_compose(sid, global_sid_Unix_Users, uid);
}
bool gid_to_unix_groups_sid(gid_t gid, dom_sid &sid) {
    return sid_compose(sid, global_sid_Unix_Groups, gid);
}
bool sid_check_is_unix_users(const dom_sid &sid) { return sid_equal(sid, global_sid_Unix_Users); }
bool sid_check_is_unix_groups(const dom_sid &sid) { return sid_equal(sid, global_sid_Unix_Groups); }
bool sid_check_is_in_unix_users(const dom_sid &sid) {
    return sid_check_is_unix_users(sid_domain(sid));
}
bool sid_check_is_in_unix_groups(const dom_sid &sid) {
    return sid_check_is_unix_groups(sid_domain(sid));
}
