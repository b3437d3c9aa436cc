#pragma once
// The domain controllers of a domain in the order in which to try them, and the one that was used
// last.
#include "base/ntstatus.h"
#include "evhub/ipstr_list.h"

#include <optional>
#include <string>
#include <vector>

// Without a controller in the site, those of the whole domain. ads_only: only what DNS knows.
NTSTATUS get_sorted_dc_list(const std::string &domain, const std::optional<std::string> &site,
                            std::vector<ip_service> &list, bool ads_only);
NTSTATUS get_kdc_list(const std::string &realm, const std::optional<std::string> &site,
                      std::vector<ip_service> &list);

enum dc_lookup_type { DC_NORMAL_LOOKUP, DC_ADS_ONLY, DC_KDC_ONLY };
// The server used last, the setting "password server", then what a look-up finds, without those
// that failed a moment ago. Ordered: the list is in order of preference already.
NTSTATUS get_dc_list(const std::string &domain, const std::optional<std::string> &site,
                     std::vector<ip_service> &list, dc_lookup_type type, bool &ordered);

// The controller that a domain was last served by (for 15 minutes, "saf:ttl") and the one that it
// was joined through (for an hour, "saf:join ttl"), which comes first.
bool saf_store(const std::string &domain, const std::string &server);
bool saf_join_store(const std::string &domain, const std::string &server);
std::optional<std::string> saf_fetch(const std::string &domain);
void saf_delete(const std::string &domain);
