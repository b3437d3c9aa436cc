#pragma once
// Names of machines and domains turned into addresses. The methods of "name resolve order" are
// tried in their order, and what one of them finds is remembered for a while.
//
// Lists hold what was found, usable or not; resolve_name and resolve_name_list give only addresses
// that one can connect to.
#include "base/ntstatus.h"
#include "evhub/ipstr_list.h"

#include <optional>
#include <string>
#include <vector>

bool resolve_name(const std::string &name, sockaddr_storage &address, int name_type,
                  bool prefer_ipv4);
NTSTATUS resolve_name_list(const std::string &name, int name_type,
                           std::vector<sockaddr_storage> &addresses);

constexpr int KDC_NAME_TYPE = 0xDCDC; // for the method "kdc" alone; never cached
// The order is a list of methods: host, lmhosts, wins, bcast, ads, kdc. "NULL" allows none.
NTSTATUS internal_resolve_name(const std::string &name, int name_type,
                               const std::optional<std::string> &site,
                               std::vector<ip_service> &list, const std::string &resolve_order);
NTSTATUS name_resolve_bcast(const std::string &name, int name_type, std::vector<ip_service> &list);
NTSTATUS resolve_wins(const std::string &name, int name_type, std::vector<ip_service> &list);

// The name of the wanted type that the host at this address has registered.
bool name_status_find(const std::string &query_name, int query_type, int wanted_type,
                      const sockaddr_storage &host, std::string &name);
// The local master browser of a workgroup, else its domain master.
bool find_master_ip(const std::string &workgroup, sockaddr_storage &address);
bool get_pdc_ip(const std::string &domain, sockaddr_storage &address);

// Keeps the first of entries with equal address and port, and drops those without an address.
size_t remove_duplicate_addrs2(std::vector<ip_service> &list);
// The same addresses without ports; false when there are none.
bool convert_ss2service(std::vector<ip_service> &list,
                        const std::vector<sockaddr_storage> &addresses);
