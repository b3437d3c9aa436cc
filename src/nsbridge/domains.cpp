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
    found.interface_version = answer.get(NSBR_ANSWER);
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_INFO, {}, &answer))
        return error;
    found.separator = answer.get<char>(nsbr_info::SEPARATOR);
    found.daemon_version = answer.text(nsbr_info::VERSION);
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_NETBIOS_NAME, {}, &answer))
        return error;
    found.netbios_name = answer.text(NSBR_ANSWER);
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_DOMAIN_NAME, {}, &answer))
        return error;
    found.netbios_domain = answer.text(NSBR_ANSWER);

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
    found.short_name = answer.text(nsbr_domain::SHORT_NAME);
    found.dns_name = answer.text(nsbr_domain::DNS_NAME);
    if (nsbcErr error = nsbcStringToSid(answer.text(nsbr_domain::SID), found.sid))
        return error;
    for (int i = 0; i < 3; i++)
        found.domain_flags |= uint32_t(answer.get<uint8_t>(nsbr_domain::FLAGS + i) != 0) << i;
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
    request.put_text(nsbr_find_dc::DOMAIN, domain);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_FIND_DC, request, &answer))
        return error;
    info.dc_name = answer.text(nsbr_dc::UNC);
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcLookupDomainControllerEx(const std::string &domain, const nsbcGuid *domain_guid,
                                     const std::string &site, uint32_t flags,
                                     nsbcDomainControllerInfoEx &info) {
    nsbr_request_record request;
    request.put_text(nsbr_find_dc::DOMAIN, domain);
    if (domain_guid)
        request.put_text(nsbr_find_dc::DOMAIN_GUID, nsbcGuidToString(*domain_guid));
    request.put_text(nsbr_find_dc::SITE, site);
    request.put(nsbr_find_dc::FLAGS, flags);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_FIND_DC, request, &answer))
        return error;
    using namespace nsbr_dc;
    info = {.dc_unc = answer.text(UNC),
            .dc_address = answer.text(ADDRESS),
            .dc_address_type = uint16_t(answer.get(ADDRESS_TYPE)),
            .domain_guid = {},
            .domain_name = answer.text(DOMAIN),
            .forest_name = answer.text(FOREST),
            .dc_flags = answer.get(FLAGS),
            .dc_site_name = answer.text(SITE),
            .client_site_name = answer.text(CLIENT_SITE)};
    if (nsbcGuid guid; nsbcStringToGuid(answer.text(DOMAIN_GUID), guid) == NSBC_ERR_SUCCESS)
        info.domain_guid = guid;
    return NSBC_ERR_SUCCESS;
}

// ---- WINS

static nsbcErr ask_wins(nsbr_command command, const std::string &question, std::string &result) {
    const nsbr_request_record request(question);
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
