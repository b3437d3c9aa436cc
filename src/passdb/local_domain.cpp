#include "passdb/local_domain.h"

#include "base/frame.h"
#include "base/sys_accounts.h"
#include "base/util_str.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "crypto/password_hash.h"
#include "passdb/log.h"
#include "passdb/lookup.h"
#include "passdb/machine_sid.h"
#include "passdb/pdb.h"
#include "passdb/secrets.h"
#include "security/util_sid.h"

bool is_domain_controller() {
    const int role = lp_server_role();
    return role == ROLE_DOMAIN_PDC || role == ROLE_DOMAIN_BDC;
}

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
    const dom_sid sid = *dom_sid_add_rid(get_global_sam_sid(), rid);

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

// ---- RIDs of account records

static uint32_t local_rid(const dom_sid *sid) {
    uint32_t rid;
    return sid && sid_peek_check_rid(get_global_sam_sid(), *sid, rid) ? rid : 0;
}

uint32_t pdb_get_user_rid(const samu *sam) { return sam ? local_rid(&sam->user_sid) : 0; }
uint32_t pdb_get_group_rid(samu *sam) { return sam ? local_rid(pdb_get_group_sid(sam)) : 0; }

bool pdb_set_user_sid_from_rid(samu *sam, uint32_t rid, samu_value_state state) {
    dom_sid sid;
    if (!sam || !sid_compose(sid, get_global_sam_sid(), rid) || !pdb_set_user_sid(sam, sid, state))
        return false;
    PASSDB_LOG(10, "pdb_set_user_sid_from_rid:\n\tsetting user sid %s from rid %u\n",
               dom_sid_string(sid).c_str(), rid);
    return true;
}

bool pdb_set_group_sid_from_rid(samu *sam, uint32_t rid, samu_value_state state) {
    dom_sid sid;
    if (!sam || !sid_compose(sid, get_global_sam_sid(), rid) || !pdb_set_group_sid(sam, sid, state))
        return false;
    PASSDB_LOG(10, "pdb_set_group_sid_from_rid:\n\tsetting group sid %s from rid %u\n",
               dom_sid_string(sid).c_str(), rid);
    return true;
}

// ---- the password by which this machine is trusted

static constexpr uint32_t SEC_CHAN_DOMAIN = 4;

bool is_dc_trusted_domain_situation(const std::string &domain) {
    return is_domain_controller() && !strequal(domain, lp_workgroup());
}

bool get_trust_pw_clear(const std::string &domain, secret &password, std::string *account,
                        uint32_t *channel) {
    if (is_dc_trusted_domain_situation(domain)) {
        if (!lp_allow_trusted_domains())
            return false;
        if (!pdb_get_trusteddom_pw(domain, &password, nullptr, nullptr)) {
            PASSDB_LOG(0,
                       "get_trust_pw: could not fetch trust account password for trusted domain "
                       "%s\n",
                       domain.c_str());
            return false;
        }
        if (channel)
            *channel = SEC_CHAN_DOMAIN;
        if (account)
            *account = lp_workgroup();
        return true;
    }
    auto own = secrets_fetch_machine_password(lp_workgroup(), nullptr, channel);
    if (!own) {
        PASSDB_LOG(5,
                   "get_trust_pw_clear: could not fetch clear text trust account password for "
                   "domain %s\n",
                   domain.c_str());
        return false;
    }
    password = std::move(*own);
    if (account)
        *account = global_myname();
    return true;
}

bool get_trust_pw_hash(const std::string &domain, secret &hash, std::string *account,
                       uint32_t *channel) {
    secret password;
    if (get_trust_pw_clear(domain, password, account, channel)) {
        hash = secret(size_t(16));
        E_md4hash(password.text(), std::span<uint8_t, 16>(hash.data(), 16));
        return true;
    }
    if (is_dc_trusted_domain_situation(domain))
        return false;
    if (!secrets_fetch_trust_account_password_legacy(domain, hash, nullptr, channel)) {
        PASSDB_LOG(5, "get_trust_pw_hash: could not fetch trust account password for domain %s\n",
                   domain.c_str());
        return false;
    }
    if (account)
        *account = global_myname();
    return true;
}
