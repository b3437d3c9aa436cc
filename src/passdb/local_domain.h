#pragma once
// The local account domain: its name, its names and RIDs, and the Unix users and groups as SIDs.
#include "base/dom_sid.h"

#include <cstdint>
#include <string>
#include <sys/types.h>

// Accounts and groups that every domain has.
inline constexpr uint32_t RID_ADMINISTRATOR = 500, RID_GUEST = 501, RID_ADMINS = 512,
                          RID_USERS = 513;

std::string my_sam_name();

// With LOOKUP_GROUP (passdb/lookup.h) accounts are passed over.
bool lookup_global_sam_name(const std::string &name, int flags, uint32_t &rid, lsa_SidType &type);
// With an id asked for, only names with a Unix id are found.
bool lookup_global_sam_rid(uint32_t rid, std::string &name, lsa_SidType &type,
                           uint32_t *unix_id = nullptr);

bool lookup_unix_user_name(const std::string &name, dom_sid &sid);
bool lookup_unix_group_name(const std::string &name, dom_sid &sid);

// RIDs that follow from Unix ids: even ones are users, odd ones groups.
uint32_t algorithmic_rid_base();
uint32_t algorithmic_pdb_uid_to_user_rid(uid_t uid);
uid_t algorithmic_pdb_user_rid_to_uid(uint32_t rid);
uid_t max_algorithmic_uid();
uint32_t algorithmic_pdb_gid_to_group_rid(gid_t gid);
gid_t pdb_group_rid_to_gid(uint32_t rid);
gid_t max_algorithmic_gid();
bool algorithmic_pdb_rid_is_user(uint32_t rid);
