/*
 * Builds and queries user tokens, and gathers the SIDs of a logged-on user from a netlogon reply.
 * Membership is a linear search through the token's SID list.
 */
#include "security/nt_token.h"

#include "base/debug.h"
#include "ndr/netlogon.h"
#include "ndr/security.h"
#include "security/util_sid.h"

#include <algorithm>

const NT_USER_TOKEN &get_system_token() {
    // Built on the first call and kept until the program ends, so the returned reference stays
    // valid.
    static const NT_USER_TOKEN system_token{{global_sid_System}, se_priv_all};
    return system_token;
}

NT_USER_TOKEN dup_nt_token(const NT_USER_TOKEN &token) { return token; }

NT_USER_TOKEN merge_nt_token(const NT_USER_TOKEN &first, const NT_USER_TOKEN &second) {
    NT_USER_TOKEN merged;
    // The first token goes first, so its leading SID stays in front: A, B merged with B, C gives
    // A, B, C.
    for (const NT_USER_TOKEN *token : {&first, &second}) {
        for (const dom_sid &sid : token->user_sids)
            add_sid_to_array_unique(sid, merged.user_sids);
        se_priv_add(merged.privileges, token->privileges);
    }
    return merged;
}

bool is_sid_in_token(const NT_USER_TOKEN &token, const dom_sid &sid) {
    return std::ranges::find(token.user_sids, sid) != token.user_sids.end();
}

bool token_sid_in_ace(const NT_USER_TOKEN &token, const security_ace &ace) {
    return is_sid_in_token(token, ace.trustee);
}

NTSTATUS sid_array_from_info3(const netr_SamInfo3 &info3, std::vector<dom_sid> &sids,
                              bool include_user_rid, bool skip_resource_groups) {
    const netr_SamBaseInfo &base = info3.base;
    // Collected separately so that sids is replaced only on success and a failure leaves the
    // caller's list as it was.
    std::vector<dom_sid> found;
    auto add_rid = [&](const char *whose, uint32_t rid) {
        dom_sid sid;
        // A RID means something only within the logon domain, so a missing domain SID fails the
        // whole call.
        if (!base.logondomainid || !sid_compose(sid, *base.logondomainid, rid)) {
            DEBUG(3, "could not compose %s rid 0x%x\n", whose, rid);
            return false;
        }
        add_sid_to_array(sid, found);
        return true;
    };
    if ((include_user_rid && !add_rid("user SID from", base.userid)) ||
        !add_rid("group SID from", base.primarygroupid))
        return NT_STATUS_INVALID_PARAMETER;
    // The primary group was added above and is skipped here to avoid a duplicate.
    for (auto &group : base.groupids)
        if (group.rid != base.primarygroupid && !add_rid("SID from additional group", group.rid))
            return NT_STATUS_INVALID_PARAMETER;
    for (auto &extra : info3.sids)
        if (extra.sid && !(skip_resource_groups && (extra.attributes & SE_GROUP_RESOURCE)))
            add_sid_to_array(*extra.sid, found);
    sids = std::move(found);
    return NT_STATUS_OK;
}
