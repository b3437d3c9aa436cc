#pragma once
// The account database. Every access goes through the operations of one backend, chosen by the
// parameter "passdb backend".
#include "passdb/pdb_methods.h"

struct evhub_context;

// A backend that can't be had ends the process.
bool initialize_password_db(bool reload, evhub_context *event_ctx);
evhub_context *pdb_get_event_context();
pdb_methods *pdb_get_methods();
pdb_methods *pdb_get_methods_reload(bool reload); // reads the parameter again

// Operations with work of their own around the backend's.
bool pdb_getsampwnam(samu *user, const std::string &name);
bool pdb_getsampwsid(samu *user, const dom_sid &sid);
NTSTATUS pdb_add_sam_account(samu *user);
// An update or a new name gives NT_STATUS_RETRY when another process has changed the account since
// it was read: read it again.
NTSTATUS pdb_update_sam_account(samu *user);
NTSTATUS pdb_delete_sam_account(samu *user);
NTSTATUS pdb_rename_sam_account(samu *user, const std::string &new_name); // not that of user id 0
NTSTATUS pdb_delete_user(samu *user);                                     // not that one either
NTSTATUS pdb_enum_group_members(const dom_sid &group, std::vector<uint32_t> &rids);
bool pdb_new_rid(uint32_t &rid); // one that no account and no group uses
bool guest_user_info(samu *user);

// The rest hands its arguments to the backend.
inline pdb_domain_info *pdb_get_domain_info() { return pdb_get_methods()->get_domain_info(); }
inline NTSTATUS pdb_create_user(const std::string &name, uint32_t acct_ctrl, uint32_t &rid) {
    return pdb_get_methods()->create_user(name, acct_ctrl, rid);
}
inline NTSTATUS pdb_update_login_attempts(samu *user, bool success) {
    return pdb_get_methods()->update_login_attempts(user, success);
}
inline bool pdb_getgrsid(group_map &map, const dom_sid &sid) {
    return NT_STATUS_IS_OK(pdb_get_methods()->getgrsid(map, sid));
}
inline bool pdb_getgrgid(group_map &map, gid_t gid) {
    return NT_STATUS_IS_OK(pdb_get_methods()->getgrgid(map, gid));
}
inline bool pdb_getgrnam(group_map &map, const std::string &name) {
    return NT_STATUS_IS_OK(pdb_get_methods()->getgrnam(map, name));
}
inline NTSTATUS pdb_create_dom_group(const std::string &name, uint32_t &rid) {
    return pdb_get_methods()->create_dom_group(name, rid);
}
inline NTSTATUS pdb_delete_dom_group(uint32_t rid) {
    return pdb_get_methods()->delete_dom_group(rid);
}
inline NTSTATUS pdb_add_group_mapping_entry(const group_map &map) {
    return pdb_get_methods()->add_group_mapping_entry(map);
}
inline NTSTATUS pdb_update_group_mapping_entry(const group_map &map) {
    return pdb_get_methods()->update_group_mapping_entry(map);
}
inline NTSTATUS pdb_delete_group_mapping_entry(const dom_sid &sid) {
    return pdb_get_methods()->delete_group_mapping_entry(sid);
}
inline bool pdb_enum_group_mapping(const dom_sid *domain, lsa_SidType type,
                                   std::vector<group_map> &maps, bool mapped_only) {
    return NT_STATUS_IS_OK(pdb_get_methods()->enum_group_mapping(domain, type, maps, mapped_only));
}
inline NTSTATUS pdb_enum_group_memberships(samu *user, std::vector<dom_sid> &sids,
                                           std::vector<gid_t> &gids) {
    return pdb_get_methods()->enum_group_memberships(user, sids, gids);
}
inline NTSTATUS pdb_set_unix_primary_group(samu *user) {
    return pdb_get_methods()->set_unix_primary_group(user);
}
inline NTSTATUS pdb_add_groupmem(uint32_t group_rid, uint32_t member_rid) {
    return pdb_get_methods()->add_groupmem(group_rid, member_rid);
}
inline NTSTATUS pdb_del_groupmem(uint32_t group_rid, uint32_t member_rid) {
    return pdb_get_methods()->del_groupmem(group_rid, member_rid);
}
inline NTSTATUS pdb_create_alias(const std::string &name, uint32_t &rid) {
    return pdb_get_methods()->create_alias(name, rid);
}
inline NTSTATUS pdb_delete_alias(const dom_sid &alias) {
    return pdb_get_methods()->delete_alias(alias);
}
inline NTSTATUS pdb_get_aliasinfo(const dom_sid &alias, alias_info &info) {
    return pdb_get_methods()->get_aliasinfo(alias, info);
}
inline NTSTATUS pdb_set_aliasinfo(const dom_sid &alias, const alias_info &info) {
    return pdb_get_methods()->set_aliasinfo(alias, info);
}
inline NTSTATUS pdb_add_aliasmem(const dom_sid &alias, const dom_sid &member) {
    return pdb_get_methods()->add_aliasmem(alias, member);
}
inline NTSTATUS pdb_del_aliasmem(const dom_sid &alias, const dom_sid &member) {
    return pdb_get_methods()->del_aliasmem(alias, member);
}
inline NTSTATUS pdb_enum_aliasmem(const dom_sid &alias, std::vector<dom_sid> &members) {
    return pdb_get_methods()->enum_aliasmem(alias, members);
}
inline NTSTATUS pdb_enum_alias_memberships(const dom_sid &domain,
                                           const std::vector<dom_sid> &members,
                                           std::vector<uint32_t> &alias_rids) {
    return pdb_get_methods()->enum_alias_memberships(domain, members, alias_rids);
}
inline NTSTATUS pdb_lookup_rids(const dom_sid &domain, const std::vector<uint32_t> &rids,
                                std::vector<std::string> &names, std::vector<lsa_SidType> &types) {
    return pdb_get_methods()->lookup_rids(domain, rids, names, types);
}
inline bool pdb_get_account_policy(int policy, uint32_t &value) {
    return NT_STATUS_IS_OK(pdb_get_methods()->get_account_policy(policy, value));
}
inline bool pdb_set_account_policy(int policy, uint32_t value) {
    return NT_STATUS_IS_OK(pdb_get_methods()->set_account_policy(policy, value));
}
inline bool pdb_get_seq_num(time_t &seq_num) {
    return NT_STATUS_IS_OK(pdb_get_methods()->get_seq_num(seq_num));
}
inline bool pdb_uid_to_sid(uid_t uid, dom_sid &sid) {
    return pdb_get_methods()->uid_to_sid(uid, sid);
}
inline bool pdb_gid_to_sid(gid_t gid, dom_sid &sid) {
    return pdb_get_methods()->gid_to_sid(gid, sid);
}
inline bool pdb_sid_to_id(const dom_sid &sid, uint32_t &id, lsa_SidType &type) {
    return pdb_get_methods()->sid_to_id(sid, id, type);
}
inline uint32_t pdb_capabilities() { return pdb_get_methods()->capabilities(); }
inline bool pdb_get_trusteddom_pw(const std::string &domain, secret *password, dom_sid *sid,
                                  time_t *last_set) {
    return pdb_get_methods()->get_trusteddom_pw(domain, password, sid, last_set);
}
inline bool pdb_set_trusteddom_pw(const std::string &domain, const secret &password,
                                  const dom_sid &sid) {
    return pdb_get_methods()->set_trusteddom_pw(domain, password, sid);
}
inline bool pdb_del_trusteddom_pw(const std::string &domain) {
    return pdb_get_methods()->del_trusteddom_pw(domain);
}
inline NTSTATUS pdb_enum_trusteddoms(std::vector<trustdom_info> &domains) {
    return pdb_get_methods()->enum_trusteddoms(domains);
}
