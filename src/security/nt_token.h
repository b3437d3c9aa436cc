#pragma once
// A user's identity: the SIDs that stand for it and the privileges it holds.
#include "base/dom_sid.h"
#include "security/privileges_basic.h"

#include <vector>

struct nt_user_token {
    std::vector<dom_sid> user_sids;
    SE_PRIV privileges;
};
using NT_USER_TOKEN = nt_user_token;

const NT_USER_TOKEN &get_system_token(); // S-1-5-18 with all privileges
NT_USER_TOKEN dup_nt_token(const NT_USER_TOKEN &token);
// All SIDs of the first, then those of the second that are new; the privileges of both.
NT_USER_TOKEN merge_nt_token(const NT_USER_TOKEN &first, const NT_USER_TOKEN &second);

bool is_sid_in_token(const NT_USER_TOKEN &token, const dom_sid &sid);
struct security_ace;
bool token_sid_in_ace(const NT_USER_TOKEN &token, const security_ace &ace);

struct netr_SamInfo3;
// The SIDs of a user who has logged on: the user's own when asked for, the primary group, the other
// groups, the extra SIDs (those of resource groups can be left out).
NTSTATUS sid_array_from_info3(const netr_SamInfo3 &info3, std::vector<dom_sid> &sids,
                              bool include_user_rid, bool skip_resource_groups);
