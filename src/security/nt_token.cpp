#include "security/nt_token.h"
#include "security/util_sid.h"

NT_USER_TOKEN dup_nt_token(const NT_USER_TOKEN &token) { return token; }

NT_USER_TOKEN merge_nt_token(const NT_USER_TOKEN &first, const NT_USER_TOKEN &second) {
    NT_USER_TOKEN merged;
    for (const NT_USER_TOKEN *token : {&first, &second}) {
        for (const dom_sid &sid : token->user_sids)
            add_sid_to_array_unique(sid, merged.user_sids);
        se_priv_add(merged.privileges, token->privileges);
    }
    return merged;
}

bool token_sid_in_ace(const NT_USER_TOKEN &token, const security_ace &ace) {
    return is_sid_in_token(token, ace.trustee);
}
