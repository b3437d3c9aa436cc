#pragma once
// A user's identity: the SIDs that stand for it and the privileges it holds.
#include "base/dom_sid.h"
#include "ndr/security.h"
#include "security/privileges_basic.h"
#include <optional>
#include <vector>

struct nt_user_token {
    std::vector<dom_sid> user_sids;
    SE_PRIV privileges;
};
using NT_USER_TOKEN = nt_user_token;

NT_USER_TOKEN dup_nt_token(const NT_USER_TOKEN &token);
// All SIDs of the first, then those of the second that are new; the privileges of both.
NT_USER_TOKEN merge_nt_token(const NT_USER_TOKEN &first, const NT_USER_TOKEN &second);
bool token_sid_in_ace(const NT_USER_TOKEN &token, const security_ace &ace);
