// A backend that keeps nothing: it asks the name-service bridge and refuses every change.
#include "base/fault.h"
#include "config/loadparm.h"
#include "passdb/nsbridge.h"
#include "passdb/pdb_methods.h"
#include "passdb/secrets.h"
#include "passdb/unix_ids.h"

namespace {

bool is_group(lsa_SidType type) {
    return type == SID_NAME_DOM_GRP || type == SID_NAME_DOMAIN || type == SID_NAME_ALIAS ||
           type == SID_NAME_WKN_GRP;
}

void fill_map(const std::string &domain, const std::string &name, lsa_SidType type, gid_t gid,
              const dom_sid &sid, group_map &map) {
    map.nt_name = (domain + lp_nsbridge_separator().substr(0, 1) + name).substr(0, 255);
    map.sid_name_use = type;
    map.sid = sid;
    map.gid = gid;
}

struct nsbc_sam_methods final : pdb_methods {
    nsbc_sam_methods() { name = "nsbc_sam"; }

    NTSTATUS fill(samu *user, const std::optional<unix_user> &found) {
        if (!found)
            return NT_STATUS_NO_SUCH_USER;
        user->methods = this;
        return samu_set_unix(user, found);
    }
    NTSTATUS getsampwnam(samu *user, const std::string &name) override {
        return fill(user, nsbridge_getpwnam(name));
    }
    NTSTATUS getsampwsid(samu *user, const dom_sid &sid) override {
        return fill(user, nsbridge_getpwsid(sid));
    }

    NTSTATUS getgrsid(group_map &map, const dom_sid &sid) override {
        std::string domain, name;
        lsa_SidType type;
        gid_t gid;
        if (!nsbridge_lookup_sid(sid, domain, name, type) || !is_group(type) ||
            !nsbridge_sid_to_gid(sid, gid))
            return NT_STATUS_NO_SUCH_GROUP;
        fill_map(domain, name, type, gid, sid, map);
        return NT_STATUS_OK;
    }
    NTSTATUS getgrgid(group_map &map, gid_t gid) override {
        dom_sid sid;
        std::string domain, name;
        lsa_SidType type;
        if (!nsbridge_gid_to_sid(sid, gid) || !nsbridge_lookup_sid(sid, domain, name, type) ||
            !is_group(type))
            return NT_STATUS_NO_SUCH_GROUP;
        fill_map(domain, name, type, gid, sid, map);
        return NT_STATUS_OK;
    }
    NTSTATUS getgrnam(group_map &map, const std::string &name) override {
        dom_sid sid;
        lsa_SidType type;
        gid_t gid;
        if (!nsbridge_lookup_name("", name, sid, type) || !is_group(type) ||
            !nsbridge_sid_to_gid(sid, gid))
            return NT_STATUS_NO_SUCH_GROUP;
        fill_map("", name, type, gid, sid, map);
        return NT_STATUS_OK;
    }

    NTSTATUS enum_group_mapping(const dom_sid *, lsa_SidType, std::vector<group_map> &,
                                bool) override {
        return NT_STATUS_NOT_IMPLEMENTED;
    }
    NTSTATUS enum_group_members(const dom_sid &, std::vector<uint32_t> &) override {
        return NT_STATUS_NOT_IMPLEMENTED;
    }
    NTSTATUS get_aliasinfo(const dom_sid &, alias_info &) override {
        return NT_STATUS_NOT_IMPLEMENTED;
    }
    NTSTATUS enum_aliasmem(const dom_sid &, std::vector<dom_sid> &) override {
        return NT_STATUS_NOT_IMPLEMENTED;
    }
    NTSTATUS enum_trusteddoms(std::vector<trustdom_info> &) override {
        return NT_STATUS_NOT_IMPLEMENTED;
    }

    NTSTATUS enum_group_memberships(samu *user, std::vector<dom_sid> &sids,
                                    std::vector<gid_t> &gids) override {
        if (!nsbridge_get_groups(user->username, gids))
            return NT_STATUS_NO_SUCH_USER;
        if (gids.empty())
            smb_panic("primary group missing");
        sids.assign(gids.size(), {});
        for (size_t i = 0; i < gids.size(); i++)
            ::gid_to_sid(sids[i], gids[i]);
        return NT_STATUS_OK;
    }
    NTSTATUS enum_alias_memberships(const dom_sid &domain, const std::vector<dom_sid> &members,
                                    std::vector<uint32_t> &alias_rids) override {
        return nsbridge_get_sid_aliases(domain, members, alias_rids) ? NT_STATUS_OK
                                                                     : NT_STATUS_UNSUCCESSFUL;
    }
    NTSTATUS lookup_rids(const dom_sid &domain, const std::vector<uint32_t> &rids,
                         std::vector<std::string> &names,
                         std::vector<lsa_SidType> &types) override {
        std::string domain_name;
        return nsbridge_lookup_rids(domain, rids, domain_name, names, types)
                   ? NT_STATUS_OK
                   : NT_STATUS_NONE_MAPPED;
    }

    NTSTATUS get_account_policy(int, uint32_t &) override { return NT_STATUS_UNSUCCESSFUL; }
    NTSTATUS set_account_policy(int, uint32_t) override { return NT_STATUS_UNSUCCESSFUL; }
    bool search_groups(pdb_search *) override { return false; }
    bool search_aliases(pdb_search *, const dom_sid &) override { return false; }
    bool uid_to_sid(uid_t uid, dom_sid &sid) override { return nsbridge_uid_to_sid(sid, uid); }
    bool gid_to_sid(gid_t gid, dom_sid &sid) override { return nsbridge_gid_to_sid(sid, gid); }
    bool get_trusteddom_pw(const std::string &, secret *, dom_sid *, time_t *) override {
        return false;
    }
    bool set_trusteddom_pw(const std::string &, const secret &, const dom_sid &) override {
        return false;
    }
    bool del_trusteddom_pw(const std::string &) override { return false; }
};

NTSTATUS init(pdb_methods *&methods, const char *) {
    methods = hmem_make<nsbc_sam_methods>(hmem_autofree_context());
    return NT_STATUS_OK;
}

} // namespace

NTSTATUS pdb_nsbc_sam_init() {
    return smb_register_passdb(PASSDB_INTERFACE_VERSION, "nsbc_sam", init);
}
