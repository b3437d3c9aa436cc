#pragma once
// Domain controllers and other servers of a domain as DNS knows them (RFC 2782), and the site of
// this host.
#include "base/guid.h"
#include "base/ntstatus.h"

#include <optional>
#include <span>
#include <string>
#include <sys/socket.h>
#include <vector>

struct dns_rr_srv {
    std::string hostname;
    uint16_t priority = 0, weight = 0, port = 0;
    std::vector<sockaddr_storage> ss_s; // those that came with the answer
};
struct dns_rr_ns {
    std::string hostname;
    sockaddr_storage ss{}; // AF_UNSPEC when none came
};

// The lower priority first, then the higher weight. Where a site has no server, those of the whole
// domain answer. After a time-out all look-ups fail at once for 30 seconds.
using dns_site = std::optional<std::string>;
NTSTATUS ads_dns_query_dcs(const std::string &realm, const dns_site &site,
                           std::vector<dns_rr_srv> &list);
NTSTATUS ads_dns_query_gcs(const std::string &forest, const dns_site &site,
                           std::vector<dns_rr_srv> &list);
NTSTATUS ads_dns_query_kdcs(const std::string &realm, const dns_site &site,
                            std::vector<dns_rr_srv> &list);
NTSTATUS ads_dns_query_pdc(const std::string &domain, std::vector<dns_rr_srv> &list);
NTSTATUS ads_dns_query_dcs_guid(const std::string &forest, const GUID &domain,
                                std::vector<dns_rr_srv> &list);
NTSTATUS ads_dns_lookup_ns(const std::string &domain, std::vector<dns_rr_ns> &list);

// The answers in a reply; false when it cannot be understood.
bool read_srv_reply(std::span<const uint8_t> reply, std::vector<dns_rr_srv> &list);
bool read_ns_reply(std::span<const uint8_t> reply, std::vector<dns_rr_ns> &list);

// The site of this host in a realm: remembered for good. An empty site deletes the entry.
bool sitename_store(const std::string &realm, const std::string &site);
std::optional<std::string> sitename_fetch(const std::string &realm); // empty: the configured realm
bool stored_sitename_changed(const std::string &realm, const std::optional<std::string> &site);
