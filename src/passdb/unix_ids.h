#pragma once
// Unix ids to SIDs and back, and the Unix groups of a user.
#include "base/dom_sid.h"

#include <string>
#include <sys/types.h>
#include <vector>

void uid_to_sid(dom_sid &sid, uid_t uid); // there is always a SID
void gid_to_sid(dom_sid &sid, gid_t gid);
bool sid_to_uid(const dom_sid &sid, uid_t &uid);
bool sid_to_gid(const dom_sid &sid, gid_t &gid);

// The primary group comes first.
bool getgroups_unix_user(const std::string &user, gid_t primary_gid, std::vector<gid_t> &groups);
int sys_getgrouplist(const char *user, gid_t gid, gid_t *groups, int *count);

// Process-wide memory of both directions.
void store_uid_sid_cache(const dom_sid &sid, uid_t uid);
void store_gid_sid_cache(const dom_sid &sid, gid_t gid);
void forget_unix_ids(); // accounts or group mappings change
