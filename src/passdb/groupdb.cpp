#include "passdb/groupdb.h"

#include "base/fault.h"
#include "base/nterr.h"
#include "base/sys_accounts.h"
#include "base/system.h"
#include "config/loadparm.h"
#include "passdb/admin_script.h"
#include "passdb/local_domain.h"
#include "passdb/log.h"
#include "passdb/lookup.h"
#include "passdb/machine_sid.h"
#include "passdb/nsbridge.h"
#include "passdb/pdb.h"
#include "passdb/unix_ids.h"
#include "security/util_sid.h"

#include <algorithm>
#include <unistd.h>

// ---- the store

static groupdb_backend *backend;

bool init_group_mapping() {
    if (backend)
        return true;
    const std::string name = lp_parm_const_string(-1, "groupdb", "backend", "xdir");
    if (name == "xdir") {
        backend = groupdb_xdir_init();
    } else if (name == "kvs") {
        backend = groupdb_kvs_init();
    } else {
        PASSDB_LOG(0, "Unknown groupdb backend '%s'\n", name.c_str());
        smb_panic("Unknown groupdb backend");
    }
    return backend != nullptr;
}

static bool initialized() {
    if (init_group_mapping())
        return true;
    PASSDB_LOG(3, "failed to initialize group mapping\n"); // the store has said why, once
    return false;
}

static NTSTATUS status_of(bool done) { return done ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL; }
static NTSTATUS status_of_change(bool done) {
    forget_unix_ids();
    return status_of(done);
}

NTSTATUS pdb_methods::getgrsid(group_map &map, const dom_sid &sid) {
    return status_of(initialized() && backend->get_group_map_from_sid(sid, map));
}
NTSTATUS pdb_methods::getgrgid(group_map &map, gid_t gid) {
    return status_of(initialized() && backend->get_group_map_from_gid(gid, map));
}
NTSTATUS pdb_methods::getgrnam(group_map &map, const std::string &name) {
    return status_of(initialized() && backend->get_group_map_from_ntname(name, map));
}
NTSTATUS pdb_methods::add_group_mapping_entry(const group_map &map) {
    return status_of_change(initialized() && backend->add_mapping_entry(map));
}
NTSTATUS pdb_methods::update_group_mapping_entry(const group_map &map) {
    return status_of_change(initialized() && backend->add_mapping_entry(map));
}
NTSTATUS pdb_methods::delete_group_mapping_entry(const dom_sid &sid) {
    return status_of_change(initialized() && backend->group_map_remove(sid));
}
NTSTATUS pdb_methods::enum_group_mapping(const dom_sid *domain, lsa_SidType type,
                                         std::vector<group_map> &maps, bool mapped_only) {
    return status_of(initialized() && backend->enum_group_mapping(domain, type, maps, mapped_only));
}
NTSTATUS pdb_methods::add_aliasmem(const dom_sid &alias, const dom_sid &member) {
    return initialized() ? backend->add_aliasmem(alias, member) : NT_STATUS_UNSUCCESSFUL;
}
NTSTATUS pdb_methods::del_aliasmem(const dom_sid &alias, const dom_sid &member) {
    return initialized() ? backend->del_aliasmem(alias, member) : NT_STATUS_UNSUCCESSFUL;
}
NTSTATUS pdb_methods::enum_aliasmem(const dom_sid &alias, std::vector<dom_sid> &members) {
    return initialized() ? backend->enum_aliasmem(alias, members) : NT_STATUS_UNSUCCESSFUL;
}

NTSTATUS pdb_methods::enum_alias_memberships(const dom_sid &domain,
                                             const std::vector<dom_sid> &members,
                                             std::vector<uint32_t> &alias_rids) {
    if (!initialized())
        return NT_STATUS_UNSUCCESSFUL;
    std::vector<dom_sid> aliases;
    for (const dom_sid &member : members) {
        const NTSTATUS status = backend->one_alias_membership(member, aliases);
        if (!NT_STATUS_IS_OK(status))
            return status;
    }
    alias_rids.clear();
    for (const dom_sid &alias : aliases)
        if (uint32_t rid; sid_peek_check_rid(domain, alias, rid))
            alias_rids.push_back(rid);
    return NT_STATUS_OK;
}

// ---- aliases

NTSTATUS pdb_methods::create_alias(const std::string &name, uint32_t &rid) {
    PASSDB_LOG(10, "Trying to create alias %s\n", name.c_str());
    if (lookup_name(name, LOOKUP_LOCAL, nullptr, nullptr, nullptr, nullptr))
        return NT_STATUS_ALIAS_EXISTS;
    group_map map;
    if (!nsbridge_allocate_gid(map.gid)) {
        PASSDB_LOG(3, "Could not get a gid out of nsbridge\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    if (!pdb_new_rid(rid)) {
        PASSDB_LOG(0, "Could not allocate a RID -- wasted a gid :-(\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    PASSDB_LOG(10, "Creating alias %s with gid %u and rid %u\n", name.c_str(), map.gid, rid);
    map.sid = local_sid(rid);
    map.sid_name_use = SID_NAME_ALIAS;
    map.nt_name = name;
    const NTSTATUS status = pdb_add_group_mapping_entry(map);
    if (!NT_STATUS_IS_OK(status))
        PASSDB_LOG(0, "Could not add group mapping entry for alias %s (%s)\n", name.c_str(),
                   nt_errstr(status).c_str());
    return status;
}

NTSTATUS pdb_create_builtin_alias(uint32_t rid) {
    PASSDB_LOG(10, "Trying to create builtin alias %u\n", rid);
    group_map map;
    lsa_SidType type;
    if (!sid_compose(map.sid, global_sid_Builtin, rid) ||
        !lookup_sid(map.sid, nullptr, &map.nt_name, &type))
        return NT_STATUS_NO_SUCH_ALIAS;
    if (!nsbridge_allocate_gid(map.gid)) {
        PASSDB_LOG(3, "pdb_create_builtin_alias: Could not get a gid out of nsbridge\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    PASSDB_LOG(10, "Creating alias %s with gid %u\n", map.nt_name.c_str(), map.gid);
    map.sid_name_use = SID_NAME_ALIAS;
    const NTSTATUS status = pdb_add_group_mapping_entry(map);
    if (!NT_STATUS_IS_OK(status))
        PASSDB_LOG(0,
                   "pdb_create_builtin_alias: Could not add group mapping entry for alias %u "
                   "(%s)\n",
                   rid, nt_errstr(status).c_str());
    return status;
}

NTSTATUS pdb_methods::delete_alias(const dom_sid &alias) {
    return pdb_delete_group_mapping_entry(alias);
}

static alias_info info_of(const group_map &map) {
    uint32_t rid = 0;
    sid_peek_rid(map.sid, rid);
    return {map.nt_name, map.comment, rid};
}

NTSTATUS pdb_methods::get_aliasinfo(const dom_sid &alias, alias_info &info) {
    group_map map;
    if (!pdb_getgrsid(map, alias))
        return NT_STATUS_NO_SUCH_ALIAS;
    if (!is_alias(map)) {
        PASSDB_LOG(2, "%s is a %s, expected an alias\n", dom_sid_string(alias).c_str(),
                   sid_type_lookup(map.sid_name_use));
        return NT_STATUS_NO_SUCH_ALIAS;
    }
    info = info_of(map);
    return NT_STATUS_OK;
}

NTSTATUS pdb_methods::set_aliasinfo(const dom_sid &alias, const alias_info &info) {
    group_map map;
    if (!pdb_getgrsid(map, alias))
        return NT_STATUS_NO_SUCH_ALIAS;
    map.nt_name = info.name;
    map.comment = info.description;
    return pdb_update_group_mapping_entry(map);
}

// ---- domain groups

bool get_domain_group_from_sid(const dom_sid &sid, group_map &map) {
    if (!initialized())
        return false;
    PASSDB_LOG(10, "get_domain_group_from_sid\n");
    uint32_t rid;
    const bool is_none = sid_peek_rid(sid, rid) && rid == RID_USERS; // it needs no Unix group
    if (!pdb_getgrsid(map, sid)) {
        if (!is_none)
            return false;
        map = {GROUP_NOT_MAPPED, sid, SID_NAME_DOM_GRP, "None", "Ordinary Users"};
        return true;
    }
    PASSDB_LOG(10, "get_domain_group_from_sid: SID found in the KVS\n");
    if (map.sid_name_use != SID_NAME_DOM_GRP)
        return false;
    PASSDB_LOG(10, "get_domain_group_from_sid: SID is a domain group\n");
    if (map.gid == GROUP_NOT_MAPPED)
        return is_none;
    PASSDB_LOG(10, "get_domain_group_from_sid: SID is mapped to gid:%lu\n", (unsigned long)map.gid);
    const bool exists = sys_getgrgid(map.gid) != nullptr;
    PASSDB_LOG(10, "get_domain_group_from_sid: gid %s in UNIX security\n",
               exists ? "exists" : "DOESN'T exist");
    return exists;
}

bool pdb_get_dom_grp_info(const dom_sid &sid, alias_info &info) {
    group_map map;
    if (!get_domain_group_from_sid(sid, map))
        return false;
    info = info_of(map);
    return true;
}

bool pdb_set_dom_grp_info(const dom_sid &sid, const alias_info &info) {
    group_map map;
    if (!get_domain_group_from_sid(sid, map))
        return false;
    map.nt_name = info.name;
    map.comment = info.description;
    return NT_STATUS_IS_OK(pdb_update_group_mapping_entry(map));
}

NTSTATUS add_initial_entry(gid_t gid, const std::string &sid, lsa_SidType type,
                           const std::string &name, const std::string &comment) {
    if (!initialized())
        return NT_STATUS_UNSUCCESSFUL;
    group_map map{gid, {}, type, name, comment};
    if (!string_to_sid(map.sid, sid)) {
        PASSDB_LOG(0, "string_to_sid failed: %s", sid.c_str());
        return NT_STATUS_UNSUCCESSFUL;
    }
    return pdb_add_group_mapping_entry(map);
}

// ---- the administrator's scripts

// The script may print the id of the new group.
static gid_t read_gid(int fd) {
    char text[257];
    const ssize_t length = read(fd, text, sizeof text - 1);
    text[std::max<ssize_t>(length, 0)] = '\0';
    return gid_t(strtoul(text, nullptr, 10));
}

int smb_create_group(const std::string &unix_group, gid_t &new_gid) {
    new_gid = 0;
    int out = -1;
    const auto result =
        run_admin_script("smb_create_group: ", lp_addgroup_script(), {{"%g", unix_group}}, &out);
    const unique_fd output(out);
    if (result && *result != 0)
        return *result;
    if (output)
        new_gid = read_gid(output.get());
    if (new_gid == 0)
        if (const auto *group = sys_getgrnam(unix_group.c_str()))
            new_gid = group->gr_gid;
    return result.value_or(-1);
}

int smb_delete_group(const std::string &unix_group) {
    return run_admin_script("smb_delete_group: ", lp_delgroup_script(), {{"%g", unix_group}})
        .value_or(-1);
}

int smb_set_primary_group(const std::string &unix_group, const std::string &unix_user) {
    // The group last: its name stays as it is and may hold "%u".
    return run_admin_script("smb_set_primary_group: ", lp_setprimarygroup_script(),
                            {{"%u", unix_user}, {"%g", unix_group, true}})
        .value_or(-1);
}

int smb_add_user_group(const std::string &unix_group, const std::string &unix_user) {
    return run_admin_script("smb_add_user_group: ", lp_addusertogroup_script(),
                            {{"%g", unix_group}, {"%u", unix_user}})
        .value_or(-1);
}

int smb_delete_user_group(const std::string &unix_group, const std::string &unix_user) {
    return run_admin_script("smb_delete_user_group: ", lp_deluserfromgroup_script(),
                            {{"%g", unix_group}, {"%u", unix_user}})
        .value_or(-1);
}
