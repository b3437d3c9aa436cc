#pragma once
// What a backend of the account database is. Its callers use passdb/pdb.h.
#include "base/dom_sid.h"
#include "base/ntstatus.h"
#include "base/secret.h"
#include "passdb/groupdb.h"
#include "passdb/pdb_search.h"
#include "passdb/samu.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct pdb_domain_info; // for backends that keep a whole domain; none here does
struct trustdom_info;

inline constexpr int PASSDB_INTERFACE_VERSION = 19;
// A capability: accounts keep their RIDs, new ones come from new_rid.
inline constexpr uint32_t PDB_CAP_STORE_RIDS = 0x1;

// The operations of a backend. What a backend leaves out works on the Unix users and groups and on
// the group mapping, or refuses.
struct pdb_methods {
    std::string name;
    virtual ~pdb_methods() = default;

    virtual pdb_domain_info *get_domain_info() { return nullptr; }
    virtual NTSTATUS getsampwnam(samu *user, const std::string &name);
    virtual NTSTATUS getsampwsid(samu *user, const dom_sid &sid);
    virtual NTSTATUS create_user(const std::string &name, uint32_t acct_ctrl, uint32_t &rid);
    virtual NTSTATUS delete_user(samu *user);
    virtual NTSTATUS add_sam_account(samu *user);
    virtual NTSTATUS update_sam_account(samu *user);
    virtual NTSTATUS delete_sam_account(samu *user);
    virtual NTSTATUS rename_sam_account(samu *user, const std::string &new_name);
    virtual NTSTATUS update_login_attempts(samu *user, bool success);

    virtual NTSTATUS getgrsid(group_map &map, const dom_sid &sid);
    virtual NTSTATUS getgrgid(group_map &map, gid_t gid);
    virtual NTSTATUS getgrnam(group_map &map, const std::string &name);
    virtual NTSTATUS create_dom_group(const std::string &name, uint32_t &rid);
    virtual NTSTATUS delete_dom_group(uint32_t rid);
    virtual NTSTATUS add_group_mapping_entry(const group_map &map);
    virtual NTSTATUS update_group_mapping_entry(const group_map &map);
    virtual NTSTATUS delete_group_mapping_entry(const dom_sid &sid);
    virtual NTSTATUS enum_group_mapping(const dom_sid *domain, lsa_SidType type,
                                        std::vector<group_map> &maps, bool mapped_only);
    virtual NTSTATUS enum_group_members(const dom_sid &group, std::vector<uint32_t> &rids);
    // The primary group comes first; sids and gids have the same order.
    virtual NTSTATUS enum_group_memberships(samu *user, std::vector<dom_sid> &sids,
                                            std::vector<gid_t> &gids);
    virtual NTSTATUS set_unix_primary_group(samu *user);
    virtual NTSTATUS add_groupmem(uint32_t group_rid, uint32_t member_rid);
    virtual NTSTATUS del_groupmem(uint32_t group_rid, uint32_t member_rid);

    virtual NTSTATUS create_alias(const std::string &name, uint32_t &rid);
    virtual NTSTATUS delete_alias(const dom_sid &alias);
    virtual NTSTATUS get_aliasinfo(const dom_sid &alias, alias_info &info);
    virtual NTSTATUS set_aliasinfo(const dom_sid &alias, const alias_info &info);
    virtual NTSTATUS add_aliasmem(const dom_sid &alias, const dom_sid &member);
    virtual NTSTATUS del_aliasmem(const dom_sid &alias, const dom_sid &member);
    virtual NTSTATUS enum_aliasmem(const dom_sid &alias, std::vector<dom_sid> &members);
    virtual NTSTATUS enum_alias_memberships(const dom_sid &domain,
                                            const std::vector<dom_sid> &members,
                                            std::vector<uint32_t> &alias_rids);

    // One name and type for each RID.
    virtual NTSTATUS lookup_rids(const dom_sid &domain, const std::vector<uint32_t> &rids,
                                 std::vector<std::string> &names, std::vector<lsa_SidType> &types);

    virtual NTSTATUS get_account_policy(int policy, uint32_t &value);
    virtual NTSTATUS set_account_policy(int policy, uint32_t value);
    virtual NTSTATUS get_seq_num(time_t &seq_num);

    virtual bool search_users(pdb_search *search, uint32_t acct_ctrl);
    virtual bool search_groups(pdb_search *search);
    virtual bool search_aliases(pdb_search *search, const dom_sid &domain);

    virtual bool uid_to_sid(uid_t uid, dom_sid &sid);
    virtual bool gid_to_sid(gid_t gid, dom_sid &sid);
    virtual bool sid_to_id(const dom_sid &sid, uint32_t &id, lsa_SidType &type);

    virtual uint32_t capabilities();
    virtual bool new_rid(uint32_t &rid);

    virtual bool get_trusteddom_pw(const std::string &domain, secret *password, dom_sid *sid,
                                   time_t *last_set);
    virtual bool set_trusteddom_pw(const std::string &domain, const secret &password,
                                   const dom_sid &sid);
    virtual bool del_trusteddom_pw(const std::string &domain);
    virtual NTSTATUS enum_trusteddoms(std::vector<trustdom_info> &domains);
};

// The same without group mapping.
struct pdb_nop_methods : pdb_methods {
    NTSTATUS getgrsid(group_map &, const dom_sid &) override { return NT_STATUS_UNSUCCESSFUL; }
    NTSTATUS getgrgid(group_map &, gid_t) override { return NT_STATUS_UNSUCCESSFUL; }
    NTSTATUS getgrnam(group_map &, const std::string &) override { return NT_STATUS_UNSUCCESSFUL; }
    NTSTATUS add_group_mapping_entry(const group_map &) override { return NT_STATUS_UNSUCCESSFUL; }
    NTSTATUS update_group_mapping_entry(const group_map &) override {
        return NT_STATUS_UNSUCCESSFUL;
    }
    NTSTATUS delete_group_mapping_entry(const dom_sid &) override { return NT_STATUS_UNSUCCESSFUL; }
    NTSTATUS enum_group_mapping(const dom_sid *, lsa_SidType, std::vector<group_map> &,
                                bool) override {
        return NT_STATUS_UNSUCCESSFUL;
    }
};

// location: null when the parameter names no place ("kvssam"), "" for "kvssam:".
using pdb_init_function = NTSTATUS (*)(pdb_methods *&methods, const char *location);

NTSTATUS smb_register_passdb(int version, const char *name, pdb_init_function init);
pdb_init_function pdb_find_backend_entry(std::string_view name); // null: not registered
NTSTATUS make_pdb_method_name(pdb_methods *&methods, const std::string &selected);

// The backends of this program register themselves.
NTSTATUS pdb_kvssam_init();
NTSTATUS pdb_credtable_init();
NTSTATUS pdb_nsbc_sam_init();
