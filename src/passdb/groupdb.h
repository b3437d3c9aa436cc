#pragma once
// Group mapping ties a group or alias SID to a Unix group, a name and a comment. The entries stand
// in one of two stores, chosen by the option "groupdb:backend". Here are also the administrator's
// group scripts.
#include "base/dom_sid.h"
#include "base/ntstatus.h"

#include <cstdint>
#include <string>
#include <vector>

inline constexpr gid_t GROUP_NOT_MAPPED = gid_t(-1); // an entry without a Unix group

struct group_map {
    gid_t gid = GROUP_NOT_MAPPED;
    dom_sid sid{};
    lsa_SidType sid_name_use = SID_NAME_UNKNOWN;
    std::string nt_name; // at most 255 bytes, like the comment
    std::string comment;
};

inline bool is_alias(const group_map &map) {
    return map.sid_name_use == SID_NAME_ALIAS || map.sid_name_use == SID_NAME_WKN_GRP;
}

struct alias_info {
    std::string name;
    std::string description;
    uint32_t rid = 0;
};

// A store of group-map entries.
struct groupdb_backend {
    virtual ~groupdb_backend() = default;
    // Replaces an entry of the same SID.
    virtual bool add_mapping_entry(const group_map &map) = 0;
    virtual bool get_group_map_from_sid(const dom_sid &sid, group_map &map) = 0;
    virtual bool get_group_map_from_gid(gid_t gid, group_map &map) = 0;
    virtual bool get_group_map_from_ntname(const std::string &name, group_map &map) = 0;
    virtual bool group_map_remove(const dom_sid &sid) = 0;
    // Without a domain: all domains. SID_NAME_UNKNOWN: all types.
    virtual bool enum_group_mapping(const dom_sid *domain, lsa_SidType type,
                                    std::vector<group_map> &maps, bool mapped_only) = 0;
    // Adds to aliases.
    virtual NTSTATUS one_alias_membership(const dom_sid &member, std::vector<dom_sid> &aliases) = 0;
    virtual NTSTATUS add_aliasmem(const dom_sid &alias, const dom_sid &member) = 0;
    virtual NTSTATUS del_aliasmem(const dom_sid &alias, const dom_sid &member) = 0;
    virtual NTSTATUS enum_aliasmem(const dom_sid &alias, std::vector<dom_sid> &members) = 0;
};

// The two stores. Null when the file cannot be opened; the next call tries again.
groupdb_backend *groupdb_xdir_init();
groupdb_backend *groupdb_kvs_init();

bool init_group_mapping();

NTSTATUS pdb_create_builtin_alias(uint32_t rid);
// Only a domain group with a living Unix group, and the group "None".
bool get_domain_group_from_sid(const dom_sid &sid, group_map &map);
bool pdb_get_dom_grp_info(const dom_sid &sid, alias_info &info);
bool pdb_set_dom_grp_info(const dom_sid &sid, const alias_info &info);
NTSTATUS add_initial_entry(gid_t gid, const std::string &sid, lsa_SidType type,
                           const std::string &name, const std::string &comment);

// The group scripts: the script's exit status, -1 when none is set.
int smb_create_group(const std::string &unix_group, gid_t &new_gid);
int smb_delete_group(const std::string &unix_group);
int smb_set_primary_group(const std::string &unix_group, const std::string &unix_user);
int smb_add_user_group(const std::string &unix_group, const std::string &unix_user);
int smb_delete_user_group(const std::string &unix_group, const std::string &unix_user);
