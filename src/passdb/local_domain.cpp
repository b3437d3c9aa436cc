#include "passdb/local_domain.h"

#include "base/frame.h"
#include "base/sys_accounts.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "passdb/log.h"
#include "passdb/lookup.h"
#include "passdb/machine_sid.h"
#include "passdb/pdb.h"
#include "security/util_sid.h"
#include "text/util_str.h"

std::string my_sam_name() {
    return lp_server_role() == ROLE_STANDALONE ? global_myname() : lp_workgroup();
}

// ---- names and RIDs: accounts first, then mapped groups, then the group "None", which is always
// there

bool lookup_global_sam_name(const std::string &name, int flags, uint32_t &rid, lsa_SidType &type) {
    if (strequal(name, "None")) {
        rid = RID_USERS;
        type = SID_NAME_DOM_GRP;
        return true;
    }
    hmem_frame frame;
    samu *user = samu_new(frame);
    if (!(flags & LOOKUP_GROUP) && pdb_getsampwnam(user, name)) {
        type = SID_NAME_USER;
        if (sid_peek_check_rid(get_global_sam_sid(), user->user_sid, rid))
            return true;
        PASSDB_LOG(0, "User %s with invalid SID %s in passdb\n", name.c_str(),
                   dom_sid_string(user->user_sid).c_str());
        return false;
    }
    group_map map;
    if (!pdb_getgrnam(map, name))
        return false;
    type = map.sid_name_use;
    if (sid_peek_check_rid(get_global_sam_sid(), map.sid, rid))
        return true;
    PASSDB_LOG(10, "Found group %s (%s) not in our domain -- ignoring.", name.c_str(),
               dom_sid_string(map.sid).c_str());
    return false;
}

bool lookup_global_sam_rid(uint32_t rid, std::string &name, lsa_SidType &type, uint32_t *unix_id) {
    type = SID_NAME_UNKNOWN;
    PASSDB_LOG(5, "lookup_global_sam_rid: looking up RID %u.\n", rid);
    const dom_sid sid = local_sid(rid);

    hmem_frame frame;
    samu *user = samu_new(frame);
    if (pdb_getsampwsid(user, sid)) {
        name = user->username;
        type = SID_NAME_USER;
        if (!unix_id)
            return true;
        const auto unix_user = Get_Pwnam_alloc(name);
        if (unix_user)
            *unix_id = unix_user->pw_uid;
        return unix_user.has_value();
    }
    group_map map;
    if (pdb_getgrsid(map, sid) && map.gid != GROUP_NOT_MAPPED) {
        name = map.nt_name;
        type = map.sid_name_use;
        if (unix_id)
            *unix_id = map.gid;
        return true;
    }
    if (unix_id) {
        PASSDB_LOG(5, "Can't find a unix id for an unmapped group\n");
        return false;
    }
    if (rid != RID_USERS)
        return false;
    name = "None";
    type = SID_NAME_DOM_GRP;
    return true;
}

// ---- Unix users and groups as SIDs

bool lookup_unix_user_name(const std::string &name, dom_sid &sid) {
    const auto user = getpwnam_alloc(name);
    return user && sid_compose(sid, global_sid_Unix_Users, user->pw_uid);
}

bool lookup_unix_group_name(const std::string &name, dom_sid &sid) {
    const auto *group = sys_getgrnam(name.c_str());
    return group && sid_compose(sid, global_sid_Unix_Groups, group->gr_gid);
}

// ---- RIDs that follow from Unix ids

static constexpr uint32_t BASE_RID = 1000; // below stand the accounts that every domain has

uint32_t algorithmic_rid_base() {
    const int base = lp_algorithmic_rid_base();
    if (base < int(BASE_RID)) {
        PASSDB_LOG(0, "'algorithmic rid base' must be equal to or above %ld\n", long(BASE_RID));
        return BASE_RID;
    }
    if (base & 1) {
        PASSDB_LOG(0, "algorithmic rid base must be even\n");
        return uint32_t(base) + 1;
    }
    return uint32_t(base);
}

uint32_t algorithmic_pdb_uid_to_user_rid(uid_t uid) { return algorithmic_rid_base() + 2 * uid; }
uid_t algorithmic_pdb_user_rid_to_uid(uint32_t rid) { return (rid - algorithmic_rid_base()) / 2; }
uid_t max_algorithmic_uid() { return algorithmic_pdb_user_rid_to_uid(0xfffffffe); }

uint32_t algorithmic_pdb_gid_to_group_rid(gid_t gid) {
    return (algorithmic_rid_base() + 2 * gid) | 1;
}
gid_t pdb_group_rid_to_gid(uint32_t rid) { return ((rid & ~1u) - algorithmic_rid_base()) / 2; }
gid_t max_algorithmic_gid() { return pdb_group_rid_to_gid(0xffffffff); }

bool algorithmic_pdb_rid_is_user(uint32_t rid) {
    return rid < BASE_RID ? rid == RID_ADMINISTRATOR || rid == RID_GUEST : rid % 2 == 0;
}
