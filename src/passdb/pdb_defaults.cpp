// How a backend that says nothing else creates and deletes users, maps ids and manages groups: the
// Unix users and groups are the truth, and the administrator's scripts keep them in step.
#include "base/frame.h"
#include "base/nterr.h"
#include "base/sys_accounts.h"
#include "config/loadparm.h"
#include "passdb/admin_script.h"
#include "passdb/local_domain.h"
#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/nsbridge.h"
#include "passdb/pdb.h"
#include "passdb/unix_ids.h"
#include "security/flag_mapping.h" // the ACB_ flags
#include "security/util_sid.h"
#include "security/wellknown.h"
#include "text/util_str.h"

// ---- users

NTSTATUS pdb_methods::create_user(const std::string &name, uint32_t acct_ctrl, uint32_t &rid) {
    auto unix_user = Get_Pwnam_alloc(name);
    if (!unix_user) {
        const bool person = acct_ctrl & ACB_NORMAL && !name.ends_with('$');
        if (!run_admin_script(
                "_samr_create_user: ", person ? lp_adduser_script() : lp_addmachine_script(),
                {{"%u", script_user_name(name), true}})) {
            PASSDB_LOG(3, "Could not find user %s and no add script defined\n", name.c_str());
            return NT_STATUS_NO_SUCH_USER;
        }
        unix_user = Get_Pwnam_alloc(name);
    }

    hmem_frame frame;
    samu *sam = samu_new(frame);
    const NTSTATUS status = samu_alloc_rid_unix(sam, unix_user);
    if (!NT_STATUS_IS_OK(status)) {
        PASSDB_LOG(3, "pdb_default_create_user: failed to create a new user structure: %s\n",
                   nt_errstr(status).c_str());
        return status;
    }
    if (!sid_peek_check_rid(get_global_sam_sid(), sam->user_sid, rid)) {
        PASSDB_LOG(0, "Could not get RID of fresh user\n");
        return NT_STATUS_INTERNAL_ERROR;
    }
    pdb_set_username(sam, name, SAMU_VALUE_SET);
    pdb_set_acct_ctrl(sam, acct_ctrl | ACB_DISABLED, SAMU_VALUE_CHANGED);
    return pdb_add_sam_account(sam);
}

// The account is gone whatever becomes of the Unix user.
NTSTATUS pdb_methods::delete_user(samu *user) {
    const NTSTATUS status = pdb_delete_sam_account(user);
    if (!NT_STATUS_IS_OK(status))
        return status;
    const std::string name = script_user_name(user->username);
    if (strequal(name, "root"))
        PASSDB_LOG(0, "smb_delete_user: Refusing to delete local system root account!\n");
    else
        run_admin_script("smb_delete_user: ", lp_deluser_script(), {{"%u", name, true}});
    return NT_STATUS_OK;
}

bool guest_user_info(samu *user) {
    const std::string name = lp_guestaccount();
    const auto guest = getpwnam_alloc(name);
    if (!guest) {
        PASSDB_LOG(0, "guest_user_info: Unable to locate guest account [%s]!\n", name.c_str());
        return false;
    }
    return NT_STATUS_IS_OK(samu_set_unix(user, guest));
}

// ---- ids and SIDs

bool pdb_methods::uid_to_sid(uid_t uid, dom_sid &sid) {
    const auto unix_user = getpwuid_alloc(uid);
    if (!unix_user) {
        PASSDB_LOG(4, "pdb_default_uid_to_sid: host has no idea of uid %lu\n", (unsigned long)uid);
        return false;
    }
    hmem_frame frame;
    samu *user = samu_new(frame);
    if (!NT_STATUS_IS_OK(getsampwnam(user, unix_user->pw_name))) {
        PASSDB_LOG(5, "pdb_default_uid_to_sid: Did not find user %s (%u)\n",
                   unix_user->pw_name.c_str(), uid);
        return false;
    }
    sid = user->user_sid;
    return true;
}

bool pdb_methods::gid_to_sid(gid_t gid, dom_sid &sid) {
    group_map map;
    if (!NT_STATUS_IS_OK(getgrgid(map, gid)))
        return false;
    sid = map.sid;
    return true;
}

bool pdb_methods::sid_to_id(const dom_sid &sid, uint32_t &id, lsa_SidType &type) {
    uint32_t rid;
    if (sid_peek_check_rid(get_global_sam_sid(), sid, rid)) {
        std::string name;
        return lookup_global_sam_rid(rid, name, type, &id);
    }
    if (sid_peek_check_rid(global_sid_Unix_Users, sid, id)) {
        type = SID_NAME_USER;
        return true;
    }
    if (sid_peek_check_rid(global_sid_Unix_Groups, sid, id)) {
        type = SID_NAME_ALIAS;
        return true;
    }
    if (!sid_check_is_in_builtin(sid) && !sid_check_is_in_wellknown_domain(sid)) {
        PASSDB_LOG(5, "Sid %s is neither ours, a Unix SID, nor builtin\n",
                   dom_sid_string(sid).c_str());
        return false;
    }
    group_map map;
    if (!NT_STATUS_IS_OK(getgrsid(map, sid)) || map.gid == GROUP_NOT_MAPPED) {
        PASSDB_LOG(10, "Could not find map for sid %s\n", dom_sid_string(sid).c_str());
        return false;
    }
    if (!is_alias(map)) {
        PASSDB_LOG(10, "Map for sid %s is a %s, expected an alias\n", dom_sid_string(sid).c_str(),
                   sid_type_lookup(map.sid_name_use));
        return false;
    }
    id = map.gid;
    type = SID_NAME_ALIAS;
    return true;
}

NTSTATUS pdb_methods::lookup_rids(const dom_sid &domain, const std::vector<uint32_t> &rids,
                                  std::vector<std::string> &names,
                                  std::vector<lsa_SidType> &types) {
    const bool builtin = sid_check_is_builtin(domain);
    if (!builtin && !sid_check_is_domain(domain))
        return NT_STATUS_INVALID_HANDLE;
    names.assign(rids.size(), {});
    types.assign(rids.size(), SID_NAME_UNKNOWN);
    size_t mapped = 0;
    for (size_t i = 0; i < rids.size(); i++) {
        bool found;
        if (builtin) {
            found = lookup_builtin_rid(rids[i], names[i]);
            types[i] = found ? SID_NAME_ALIAS : SID_NAME_UNKNOWN;
        } else {
            found = lookup_global_sam_rid(rids[i], names[i], types[i]);
        }
        if (found) {
            PASSDB_LOG(5, "lookup_rids: %s:%d\n", names[i].c_str(), types[i]);
            mapped++;
        } else {
            types[i] = SID_NAME_UNKNOWN;
        }
    }
    return mapped == 0            ? NT_STATUS_NONE_MAPPED
           : mapped < rids.size() ? STATUS_SOME_UNMAPPED
                                  : NT_STATUS_OK;
}

// ---- groups

// The user ids whose primary group this is, then the listed members.
static bool unix_members(gid_t gid, std::vector<uid_t> &uids) {
    no_nsbridged quiet;
    const auto *group = sys_getgrgid(gid);
    if (!group)
        return false;
    // The lookups below reuse the record.
    std::vector<std::string> members;
    for (char **member = group->gr_mem; *member && **member; member++)
        members.push_back(*member);

    const auto add = [&](uid_t uid) {
        if (std::find(uids.begin(), uids.end(), uid) == uids.end())
            uids.push_back(uid);
    };
    sys_setpwent();
    while (const auto *user = sys_getpwent())
        if (user->pw_gid == gid)
            add(user->pw_uid);
    sys_endpwent();
    for (const auto &member : members)
        if (const auto user = getpwnam_alloc(member))
            add(user->pw_uid);
    return true;
}

NTSTATUS pdb_methods::enum_group_members(const dom_sid &group, std::vector<uint32_t> &rids) {
    rids.clear();
    gid_t gid;
    std::vector<uid_t> uids;
    if (!sid_to_gid(group, gid) || !unix_members(gid, uids))
        return NT_STATUS_NO_SUCH_GROUP;
    for (uid_t uid : uids) {
        dom_sid sid;
        ::uid_to_sid(sid, uid);
        if (sid_check_is_in_our_domain(sid))
            rids.push_back(sid.subs().back());
        else
            PASSDB_LOG(5, "Inconsistent SAM -- group member uid not in our domain\n");
    }
    return NT_STATUS_OK;
}

NTSTATUS pdb_methods::enum_group_memberships(samu *user, std::vector<dom_sid> &sids,
                                             std::vector<gid_t> &gids) {
    const auto unix_user = getpwnam_alloc(user->username);
    if (!unix_user || !getgroups_unix_user(user->username, unix_user->pw_gid, gids))
        return NT_STATUS_NO_SUCH_USER;
    sids.assign(gids.size(), {});
    for (size_t i = 0; i < gids.size(); i++)
        ::gid_to_sid(sids[i], gids[i]);
    return NT_STATUS_OK;
}

static bool is_member(samu *user, const dom_sid &group) {
    std::vector<dom_sid> sids;
    std::vector<gid_t> gids;
    return NT_STATUS_IS_OK(pdb_enum_group_memberships(user, sids, gids)) &&
           std::find(sids.begin(), sids.end(), group) != sids.end();
}

static std::string unix_group_name(gid_t gid) { // "" when there is none
    const auto *group = gid == GROUP_NOT_MAPPED ? nullptr : sys_getgrgid(gid);
    return group ? group->gr_name : "";
}

NTSTATUS pdb_methods::set_unix_primary_group(samu *user) {
    const dom_sid *group = pdb_get_group_sid(user);
    gid_t gid;
    std::string name;
    if (!group || !sid_to_gid(*group, gid) || (name = unix_group_name(gid)).empty())
        return NT_STATUS_INVALID_PRIMARY_GROUP;
    return smb_set_primary_group(name, user->username) == 0 ? NT_STATUS_OK
                                                            : NT_STATUS_ACCESS_DENIED;
}

// Runs a script that should change a membership. What counts is the membership afterwards.
static NTSTATUS change_membership(uint32_t group_rid, uint32_t member_rid, bool adding) {
    const dom_sid group = local_sid(group_rid), member = local_sid(member_rid);
    group_map map;
    std::string group_name;
    if (!get_domain_group_from_sid(group, map) || (group_name = unix_group_name(map.gid)).empty())
        return NT_STATUS_NO_SUCH_GROUP;

    hmem_frame frame;
    samu *user = samu_new(frame);
    uid_t uid;
    if (!pdb_getsampwsid(user, member) || !sid_to_uid(member, uid))
        return NT_STATUS_NO_SUCH_USER;
    const auto unix_user = getpwuid_alloc(uid);
    if (!unix_user)
        return NT_STATUS_NO_SUCH_USER;

    if (is_member(user, group) == adding)
        return adding ? NT_STATUS_MEMBER_IN_GROUP : NT_STATUS_MEMBER_NOT_IN_GROUP;
    (adding ? smb_add_user_group : smb_delete_user_group)(group_name, unix_user->pw_name);
    return is_member(user, group) == adding ? NT_STATUS_OK : NT_STATUS_ACCESS_DENIED;
}

NTSTATUS pdb_methods::add_groupmem(uint32_t group_rid, uint32_t member_rid) {
    return change_membership(group_rid, member_rid, true);
}

NTSTATUS pdb_methods::del_groupmem(uint32_t group_rid, uint32_t member_rid) {
    return change_membership(group_rid, member_rid, false);
}

NTSTATUS pdb_methods::create_dom_group(const std::string &name, uint32_t &rid) {
    const auto *group = sys_getgrnam(name.c_str());
    gid_t gid;
    if (group)
        gid = group->gr_gid;
    else if (smb_create_group(name, gid) != 0 || gid == 0 || !sys_getgrgid(gid)) // 0: not found
        return NT_STATUS_ACCESS_DENIED;
    if (group_map known; pdb_getgrgid(known, gid)) // with two mappings it would have none
        return NT_STATUS_GROUP_EXISTS;

    const bool stores_rids = pdb_capabilities() & PDB_CAP_STORE_RIDS;
    rid = algorithmic_pdb_gid_to_group_rid(gid);
    if (stores_rids ? !pdb_new_rid(rid) : gid > max_algorithmic_gid()) // that of another group
        return NT_STATUS_ACCESS_DENIED;
    return add_initial_entry(gid, dom_sid_string(local_sid(rid)), SID_NAME_DOM_GRP, name, "");
}

NTSTATUS pdb_methods::delete_dom_group(uint32_t rid) {
    const dom_sid sid = local_sid(rid);
    group_map map;
    if (!get_domain_group_from_sid(sid, map)) {
        PASSDB_LOG(10, "Could not find group for rid %u\n", rid);
        return NT_STATUS_NO_SUCH_GROUP;
    }
    const std::string name = unix_group_name(map.gid);
    if (name.empty())
        return NT_STATUS_NO_SUCH_GROUP;
    const NTSTATUS status = pdb_delete_group_mapping_entry(sid);
    if (NT_STATUS_IS_OK(status))
        smb_delete_group(name);
    return status;
}
