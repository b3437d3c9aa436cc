#include "nsbridge/nsbridged.h"
#include "nsbridge/texts.h"

#include <algorithm>
#include <iterator>

nsbcErr nsbcPing() { return nsbcRequestResponse(NSBR_CMD_PING); }

nsbcErr nsbcInterfaceDetails(struct nsbcInterfaceDetails &details) {
    struct nsbcInterfaceDetails found;
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_INTERFACE_VERSION, {}, &answer))
        return error;
    found.interface_version = answer.get(8);
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_INFO, {}, &answer))
        return error;
    found.separator = answer.get<char>(8);
    found.daemon_version = answer.text(9);
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_NETBIOS_NAME, {}, &answer))
        return error;
    found.netbios_name = answer.text(8);
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_DOMAIN_NAME, {}, &answer))
        return error;
    found.netbios_domain = answer.text(8);

    struct nsbcDomainInfo domain;
    const nsbcErr error = nsbcDomainInfo(found.netbios_domain, domain);
    if (error && error != NSBC_ERR_DOMAIN_NOT_FOUND) // not every machine is in one
        return error;
    found.dns_domain = domain.dns_name;
    details = std::move(found);
    return NSBC_ERR_SUCCESS;
}

// ---- domains

nsbcErr nsbcDomainInfo(const std::string &domain, struct nsbcDomainInfo &info) {
    nsbr_request_record request;
    request.put_text(NSBR_DOMAIN, domain);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_DOMAIN_INFO, request, &answer))
        return error;
    struct nsbcDomainInfo found;
    found.short_name = answer.text(8);
    found.dns_name = answer.text(264);
    if (nsbcErr error = nsbcStringToSid(answer.text(520), found.sid))
        return error;
    for (int i = 0; i < 3; i++)
        found.domain_flags |= uint32_t(answer.get<uint8_t>(776 + i) != 0) << i;
    info = std::move(found);
    return NSBC_ERR_SUCCESS;
}

// short name \ DNS name \ SID \ type of trust \ three times "Yes" or not \ "Offline" or not
static nsbcErr read_trust(std::string_view line, struct nsbcDomainInfo &info) {
    static constexpr std::string_view types[] = {"None", "Forest", "In Forest", "External"};
    std::string_view short_name, dns_name, sid, type, answer;
    if (!take_until(line, '\\', short_name) || !take_until(line, '\\', dns_name) ||
        !take_until(line, '\\', sid))
        return NSBC_ERR_INVALID_RESPONSE;
    info.short_name = short_name;
    info.dns_name = dns_name;
    if (nsbcErr error = nsbcStringToSid(sid, info.sid))
        return error;
    if (!take_until(line, '\\', type))
        return NSBC_ERR_INVALID_RESPONSE;
    const auto known = std::ranges::find(types, type);
    if (known == std::end(types))
        return NSBC_ERR_INVALID_RESPONSE;
    info.trust_type = uint32_t(known - types);
    for (int i = 0; i < 3; i++) {
        if (!take_until(line, '\\', answer))
            return NSBC_ERR_INVALID_RESPONSE;
        info.trust_flags |= uint32_t(answer == "Yes") << i;
    }
    info.domain_flags = line == "Offline" ? 8 : 0;
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcListTrusts(std::vector<struct nsbcDomainInfo> &domains) {
    domains.clear();
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_LIST_TRUSTS, {}, &answer))
        return error;
    std::string_view rest = nsbr_text(answer.extra.bytes()), line;
    if (rest.empty())
        return NSBC_ERR_DOMAIN_NOT_FOUND;
    std::vector<struct nsbcDomainInfo> found;
    for (bool more = true; more;) { // the last line ends without a newline
        more = take_until(rest, '\n', line);
        if (nsbcErr error = read_trust(more ? line : rest, found.emplace_back()))
            return error;
    }
    domains = std::move(found);
    return NSBC_ERR_SUCCESS;
}

// ---- domain controllers

nsbcErr nsbcLookupDomainController(const std::string &domain, uint32_t flags,
                                   nsbcDomainControllerInfo &info) {
    nsbr_request_record request;
    request.put(NSBR_FLAGS, flags); // the other call has a field for them
    request.put_text(280, domain);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_FIND_DC, request, &answer))
        return error;
    info.dc_name = answer.text(8);
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcLookupDomainControllerEx(const std::string &domain, const nsbcGuid *domain_guid,
                                     const std::string &site, uint32_t flags,
                                     nsbcDomainControllerInfoEx &info) {
    nsbr_request_record request;
    request.put_text(280, domain);
    if (domain_guid)
        request.put_text(536, nsbcGuidToString(*domain_guid));
    request.put_text(792, site);
    request.put(1048, flags);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_FIND_DC, request, &answer))
        return error;
    info = {.dc_unc = answer.text(8),
            .dc_address = answer.text(264),
            .dc_address_type = uint16_t(answer.get(520)),
            .domain_guid = {},
            .domain_name = answer.text(780),
            .forest_name = answer.text(1036),
            .dc_flags = answer.get(1292),
            .dc_site_name = answer.text(1296),
            .client_site_name = answer.text(1552)};
    if (nsbcGuid guid; nsbcStringToGuid(answer.text(524), guid) == NSBC_ERR_SUCCESS)
        info.domain_guid = guid;
    return NSBC_ERR_SUCCESS;
}

// ---- WINS

static nsbcErr ask_wins(nsbr_command command, const std::string &question, std::string &result) {
    nsbr_request_record request;
    request.put_text(NSBR_PAYLOAD, question);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(command, request, &answer))
        return error;
    result = answer.text(NSBR_ANSWER);
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcResolveWinsByName(const std::string &name, std::string &address) {
    return ask_wins(NSBR_CMD_WINS_BY_NAME, name, address);
}
nsbcErr nsbcResolveWinsByIP(const std::string &address, std::string &name) {
    return ask_wins(NSBR_CMD_WINS_BY_ADDRESS, address, name);
}
