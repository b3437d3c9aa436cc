#include "ndr/ndr_guid.h"
#include "nsbridge/nsbridged.h"
#include "nsbridge/texts.h"

#include <iterator>

// ---- SIDs and GUIDs as texts

nsbcErr nsbcStringToSid(std::string_view text, nsbcDomainSid &sid) {
    if (!take(text, "S-") && !take(text, "s-"))
        return NSBC_ERR_INVALID_PARAM;
    nsbcDomainSid parsed;
    uint32_t authority;
    if (!take_number(text, parsed.sid_rev_num) || parsed.sid_rev_num == 0 || !take(text, "-") ||
        !take_number(text, authority) || !take(text, "-"))
        return NSBC_ERR_INVALID_SID;
    put_be32(&parsed.id_auth[2], authority);
    for (uint32_t &sub : parsed.sub_auths) {
        if (!take_number(text, sub))
            break;
        parsed.num_auths++;
        if (!take(text, "-"))
            break;
    }
    if (!text.empty())
        return NSBC_ERR_INVALID_SID;
    sid = parsed;
    return NSBC_ERR_SUCCESS;
}

const char *nsbcSidTypeString(nsbcSidType type) {
    static constexpr const char *texts[] = {
        "SID_NONE",      "SID_USER",    "SID_DOM_GROUP", "SID_DOMAIN",  "SID_ALIAS",
        "SID_WKN_GROUP", "SID_DELETED", "SID_INVALID",   "SID_UNKNOWN", "SID_COMPUTER",
    };
    return type < std::size(texts) ? texts[type] : "Unknown type";
}

std::string nsbcGuidToString(const nsbcGuid &guid) { return GUID_string(guid); }

nsbcErr nsbcStringToGuid(std::string_view text, nsbcGuid &guid) {
    const bool known = text.size() == 36 || text.size() == 38; // GUID_from_string reads other forms
    return known && NT_STATUS_IS_OK(GUID_from_string(text, guid)) ? NSBC_ERR_SUCCESS
                                                                  : NSBC_ERR_UNKNOWN_FAILURE;
}

// ---- names and SIDs

nsbcErr nsbcLookupName(const std::string &domain, const std::string &name, nsbcDomainSid &sid,
                       nsbcSidType &type) {
    nsbr_request_record request;
    request.put_text(nsbr_lookup_name::DOMAIN, domain);
    request.put_text(nsbr_lookup_name::NAME, name);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_LOOKUP_NAME, request, &answer))
        return error;
    if (nsbcErr error = nsbcStringToSid(answer.text(nsbr_sid::SID), sid))
        return error;
    type = answer.get(nsbr_sid::TYPE);
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcLookupSid(const nsbcDomainSid &sid, std::string *domain, std::string *name,
                      nsbcSidType *type) {
    const nsbr_request_record request(nsbcSidToString(sid));
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_LOOKUP_SID, request, &answer))
        return error;
    if (domain)
        *domain = answer.text(nsbr_name::DOMAIN);
    if (name)
        *name = answer.text(nsbr_name::NAME);
    if (type)
        *type = answer.get(nsbr_name::TYPE);
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcLookupRids(const nsbcDomainSid &domain_sid, const std::vector<uint32_t> &rids,
                       std::string &domain, std::vector<std::string> &names,
                       std::vector<nsbcSidType> &types) {
    if (rids.empty())
        return NSBC_ERR_INVALID_PARAM;
    std::string lines;
    for (uint32_t rid : rids)
        lines += std::to_string(rid) + "\n";
    nsbr_request_record request(nsbcSidToString(domain_sid));
    request.extra = secret(lines + '\0');
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_LOOKUP_RIDS, request, &answer))
        return error;

    std::vector<std::string> found_names;
    std::vector<nsbcSidType> found_types;
    std::string_view rest = nsbr_text(answer.extra.bytes()), name;
    for (size_t i = 0; i < rids.size(); i++) {
        nsbcSidType type;
        if (!take_number(rest, type) || !take(rest, " ") || !take_until(rest, '\n', name))
            return NSBC_ERR_INVALID_RESPONSE;
        found_names.emplace_back(name);
        found_types.push_back(type);
    }
    if (!rest.empty())
        return NSBC_ERR_INVALID_RESPONSE;
    domain = answer.text(NSBR_ANSWER);
    names = std::move(found_names);
    types = std::move(found_types);
    return NSBC_ERR_SUCCESS;
}

// Asks for SIDs, which come one on a line.
static nsbcErr ask_for_sids(nsbr_command command, const nsbr_request_record &request,
                            std::vector<nsbcDomainSid> &result) {
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(command, request, &answer))
        return error;
    std::vector<nsbcDomainSid> sids;
    std::string_view rest = nsbr_text(answer.extra.bytes()), line;
    for (uint32_t i = answer.get(NSBR_ANSWER); i > 0; i--) {
        if (!take_until(rest, '\n', line))
            return NSBC_ERR_INVALID_RESPONSE;
        if (nsbcErr error = nsbcStringToSid(line, sids.emplace_back()))
            return error;
    }
    result = std::move(sids);
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcLookupUserSids(const nsbcDomainSid &user, bool domain_groups_only,
                           std::vector<nsbcDomainSid> &sids) {
    const nsbr_request_record request(nsbcSidToString(user));
    return ask_for_sids(domain_groups_only ? NSBR_CMD_USER_DOMAIN_GROUPS : NSBR_CMD_USER_SIDS,
                        request, sids);
}

nsbcErr nsbcGetSidAliases(const nsbcDomainSid &domain, const std::vector<nsbcDomainSid> &sids,
                          std::vector<uint32_t> &rids) {
    std::string lines;
    for (const nsbcDomainSid &sid : sids)
        lines += nsbcSidToString(sid) + "\n";
    nsbr_request_record request(nsbcSidToString(domain));
    request.extra = secret(lines);
    std::vector<nsbcDomainSid> aliases;
    if (nsbcErr error = ask_for_sids(NSBR_CMD_SID_ALIASES, request, aliases))
        return error;
    std::vector<uint32_t> found;
    for (const nsbcDomainSid &alias : aliases) {
        if (alias.num_auths == 0)
            return NSBC_ERR_INVALID_RESPONSE;
        found.push_back(alias.subs().back());
    }
    rids = std::move(found);
    return NSBC_ERR_SUCCESS;
}

static nsbcErr list(nsbr_command command, const std::string &domain,
                    std::vector<std::string> &names) {
    nsbr_request_record request;
    request.put_text(NSBR_DOMAIN, domain);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(command, request, &answer))
        return error;
    names = comma_list(nsbr_text(answer.extra.bytes()));
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcListUsers(const std::string &domain, std::vector<std::string> &names) {
    return list(NSBR_CMD_LIST_USERS, domain, names);
}
nsbcErr nsbcListGroups(const std::string &domain, std::vector<std::string> &names) {
    return list(NSBR_CMD_LIST_GROUPS, domain, names);
}

nsbcErr nsbcGetDisplayName(const nsbcDomainSid &sid, std::string &domain, std::string &name,
                           nsbcSidType &type) {
    std::string found_domain, found_name;
    nsbcSidType found_type;
    if (nsbcErr error = nsbcLookupSid(sid, &found_domain, &found_name, &found_type))
        return error;
    if (found_type == SID_NAME_USER) {
        uid_t uid;
        if (nsbcErr error = nsbcSidToUid(sid, uid))
            return error;
        unix_user user;
        if (nsbcErr error = nsbcGetpwuid(uid, user))
            return error;
        found_name = user.pw_gecos;
    }
    domain = found_domain;
    name = found_name;
    type = found_type;
    return NSBC_ERR_SUCCESS;
}
