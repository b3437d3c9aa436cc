#include "nsbridge/nsbridged.h"
#include "nsbridge/texts.h"

nsbcErr nsbcStringToSid(const std::string &text, nsbcDomainSid &sid) {
    std::string_view rest = text;
    if (!take(rest, "S-") && !take(rest, "s-"))
        return NSBC_ERR_INVALID_PARAM;
    nsbcDomainSid parsed;
    uint32_t authority;
    if (!take_number(rest, parsed.sid_rev_num) || parsed.sid_rev_num == 0 || !take(rest, "-") ||
        !take_number(rest, authority) || !take(rest, "-"))
        return NSBC_ERR_INVALID_SID;
    put_be32(&parsed.id_auth[2], authority);
    for (uint32_t &sub : parsed.sub_auths) {
        if (!take_number(rest, sub))
            break;
        parsed.num_auths++;
        if (!take(rest, "-"))
            break;
    }
    if (!rest.empty())
        return NSBC_ERR_INVALID_SID;
    sid = parsed;
    return NSBC_ERR_SUCCESS;
}
