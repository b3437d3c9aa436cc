#pragma once
// The local account domain: its name, its names and RIDs, and the Unix users and groups as SIDs.
// Here is also the password by which this machine is trusted.
#include <cstdint>
#include <string>

#include "base/dom_sid.h"
#include "base/secret.h"
#include "passdb/samu.h"

// Accounts and groups that every domain has.
inline constexpr uint32_t RID_ADMINISTRATOR = 500, RID_GUEST = 501, RID_ADMINS = 512,
                          RID_USERS = 513;

bool is_domain_controller();
std::string my_sam_name();
bool lookup_global_sam_name(const std::string &name, int flags, uint32_t &rid, lsa_SidType &type);
// With an id asked for, only names with a Unix id are found.
bool lookup_global_sam_rid(uint32_t rid, std::string &name, lsa_SidType &type,
                           uint32_t *unix_id = nullptr);

bool lookup_unix_user_name(const std::string &name, dom_sid &sid);
bool lookup_unix_group_name(const std::string &name, dom_sid &sid);

// The RID of an account or of its group; 0 outside the local domain.
uint32_t pdb_get_user_rid(const samu *sam);
uint32_t pdb_get_group_rid(samu *sam);
bool pdb_set_user_sid_from_rid(samu *sam, uint32_t rid, samu_value_state state);
bool pdb_set_group_sid_from_rid(samu *sam, uint32_t rid, samu_value_state state);

bool is_dc_trusted_domain_situation(const std::string &domain);
// The password this machine shares with a domain; account and channel may be null.
bool get_trust_pw_clear(const std::string &domain, secret &password, std::string *account,
                        uint32_t *channel);
bool get_trust_pw_hash(const std::string &domain, secret &hash, std::string *account,
                       uint32_t *channel);
