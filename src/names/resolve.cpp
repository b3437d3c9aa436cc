#include "names/resolve.h"

#include "base/debug.h"
#include "base/server_stubs.h"
#include "base/system.h"
#include "base/tokens.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"
#include "evhub/interface.h"
#include "evhub/socket_names.h"
#include "evhub/util_sock.h"
#include "names/dns.h"
#include "names/lmhosts.h"
#include "names/name_query.h"
#include "names/namecache.h"
#include "names/nmb_name.h"
#include "names/wins_srv.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <functional>
#include <resolv.h>

using std::chrono::steady_clock;

static bool is_usable(const ip_service &entry) {
    return !sockaddr_bytes(entry.ss).empty() && !is_zero_addr(entry.ss) &&
           !is_broadcast_addr(entry.ss);
}

size_t remove_duplicate_addrs2(std::vector<ip_service> &list) {
    DEBUG(10, "remove_duplicate_addrs2: looking for duplicate address/port pairs\n");
    std::vector<ip_service> kept;
    for (const ip_service &entry : list)
        if (!sockaddr_bytes(entry.ss).empty() && !is_zero_addr(entry.ss) &&
            std::ranges::none_of(kept, [&](const ip_service &one) {
                return one.port == entry.port && sockaddr_equal(one.ss, entry.ss);
            }))
            kept.push_back(entry);
    list = std::move(kept);
    return list.size();
}

// ---- the methods; they append what they find

static NTSTATUS resolve_hosts(const std::string &name, int name_type,
                              const std::optional<std::string> &, std::vector<ip_service> &list) {
    if (name_type != NBT_NAME_SERVER && name_type != NBT_NAME_CLIENT) {
        DEBUG(5, "resolve_hosts: not appropriate for name type <0x%x>\n", name_type);
        return NT_STATUS_INVALID_PARAMETER;
    }
    DEBUG(3, "resolve_hosts: Attempting host lookup for name %s<0x%x>\n", name.c_str(), name_type);
    addrinfo *results;
    if (const int error = interpret_string_addr_internal(results, name, AI_ADDRCONFIG)) {
        DEBUG(3, "resolve_hosts: getaddrinfo failed for name %s [%s]\n", name.c_str(),
              gai_strerror(error));
        return NT_STATUS_UNSUCCESSFUL;
    }
    for (const addrinfo *result = results; result; result = result->ai_next)
        if (result->ai_addr && result->ai_addrlen <= sizeof(sockaddr_storage))
            memcpy(&list.emplace_back().ss, result->ai_addr, result->ai_addrlen);
    freeaddrinfo(results);
    return list.empty() ? NT_STATUS_UNSUCCESSFUL : NT_STATUS_OK;
}

static NTSTATUS resolve_lmhosts(const std::string &name, int name_type,
                                const std::optional<std::string> &, std::vector<ip_service> &list) {
    DEBUG(3, "resolve_lmhosts: Attempting lmhosts lookup for name %s<0x%x>\n", name.c_str(),
          name_type);
    const std::unique_ptr<XFILE> file = startlmhosts(get_dyn_LMHOSTSFILE());
    if (!file)
        return NT_STATUS_UNSUCCESSFUL;
    std::string entry;
    int type;
    for (ip_service found; getlmhostsent(*file, entry, type, found.ss);) {
        if (!strequal(entry, name) || (type != -1 && type != name_type))
            continue;
        list.push_back(found);
        if (name_type != NBT_NAME_LOGON) // a domain may have several controllers
            break;
    }
    return list.empty() ? NT_STATUS_UNSUCCESSFUL : NT_STATUS_OK;
}

static NTSTATUS resolve_ads(const std::string &name, int name_type,
                            const std::optional<std::string> &site, std::vector<ip_service> &list) {
    std::vector<dns_rr_srv> servers;
    NTSTATUS status = NT_STATUS_INVALID_PARAMETER;
    if (name_type == NBT_NAME_PDC) {
        DEBUG(5, "resolve_ads: Attempting to resolve PDC for %s using DNS\n", name.c_str());
        status = ads_dns_query_pdc(name, servers);
    } else if (name_type == NBT_NAME_LOGON) {
        DEBUG(5, "resolve_ads: Attempting to resolve DCs for %s using DNS\n", name.c_str());
        status = ads_dns_query_dcs(name, site, servers);
    } else if (name_type == KDC_NAME_TYPE) {
        DEBUG(5, "resolve_ads: Attempting to resolve KDCs for %s using DNS\n", name.c_str());
        status = ads_dns_query_kdcs(name, site, servers);
    }
    // The best come first. There may be thousands, and a silent name takes two tries: the more
    // there are, the shorter.
    const auto end = steady_clock::now() + std::chrono::seconds(30);
    const int names =
        int(std::ranges::count_if(servers, [](auto &one) { return one.ss_s.empty(); }));
    const int seconds = std::clamp(15 / (names + 1), 2, 5);
    const int retrans = std::exchange(_res.retrans, std::min(_res.retrans, seconds));
    for (dns_rr_srv &server : servers) {
        if (sockaddr_storage address; server.ss_s.empty() && steady_clock::now() < end &&
                                      interpret_string_addr(address, server.hostname, 0))
            server.ss_s = {address};
        for (const sockaddr_storage &address : server.ss_s)
            if (!is_zero_addr(address))
                list.push_back({address, server.port});
    }
    _res.retrans = retrans;
    return status;
}

static sockaddr_storage query_source() {
    sockaddr_storage source;
    if (!interpret_string_addr(source, lp_socket_address(), AI_NUMERICHOST | AI_PASSIVE))
        zero_sockaddr(source);
    return source;
}

// The socket that NetBIOS questions leave from, on a free port which nobody else can bind.
static unique_fd open_query_socket() {
    unique_fd fd(open_socket_in(SOCK_DGRAM, 0, 3, query_source(), false));
    if (fd)
        set_socket_options(fd.get(), "SO_BROADCAST");
    return fd;
}

bool convert_ss2service(std::vector<ip_service> &list,
                        const std::vector<sockaddr_storage> &addresses) {
    list.clear();
    for (const sockaddr_storage &address : addresses)
        list.push_back({address, 0});
    return !list.empty();
}

NTSTATUS name_resolve_bcast(const std::string &name, int name_type, std::vector<ip_service> &list) {
    list.clear();
    if (lp_disable_netbios()) {
        DEBUG(5, "name_resolve_bcast(%s#%02x): netbios is disabled\n", name.c_str(), name_type);
        return NT_STATUS_INVALID_PARAMETER;
    }
    DEBUG(3, "name_resolve_bcast: Attempting broadcast lookup for name %s<0x%x>\n", name.c_str(),
          name_type);
    const unique_fd fd = open_query_socket();
    if (!fd)
        return NT_STATUS_UNSUCCESSFUL;
    for (int i = iface_count() - 1; i >= 0; i--) {
        const sockaddr_storage *bcast = iface_n_bcast(i);
        int flags;
        if (bcast && convert_ss2service(
                         list, name_query(fd.get(), name, name_type, true, true, *bcast, flags)))
            return NT_STATUS_OK;
    }
    return NT_STATUS_UNSUCCESSFUL;
}

// Asks the servers of a tag, which stand in for one another: an answer of any kind is the last word
// of all of them, a silent server counts as dead for a while, one out of reach is passed over.
static bool ask_wins_servers(const std::string &tag, const std::string &name, int name_type,
                             const sockaddr_storage &source, std::vector<ip_service> &list) {
    const in_addr source_ip = reinterpret_cast<const sockaddr_in &>(source).sin_addr;
    for (const in_addr server : wins_srv_ips(tag)) {
        if (is_zero_ip_v4(server) || // its name leads nowhere
            (global_in_nbnamed && ismyip_v4(server)) || wins_srv_is_dead(server, source_ip))
            continue;
        const sockaddr_storage address = in_addr_to_sockaddr_storage(server);
        DEBUG(3, "resolve_wins: using WINS server %s and tag '%s'\n",
              print_sockaddr(address).c_str(), tag.c_str());
        const unique_fd fd = open_query_socket();
        if (!fd)
            continue;
        int flags;
        bool timed_out;
        if (convert_ss2service(list, name_query(fd.get(), name, name_type, false, true, address,
                                                flags, &timed_out)))
            return true;
        if (flags & NM_FLAGS_RS)
            return false;
        if (timed_out)
            wins_srv_died(server, source_ip);
    }
    return false;
}

NTSTATUS resolve_wins(const std::string &name, int name_type, std::vector<ip_service> &list) {
    list.clear();
    if (lp_disable_netbios()) {
        DEBUG(5, "resolve_wins(%s#%02x): netbios is disabled\n", name.c_str(), name_type);
        return NT_STATUS_INVALID_PARAMETER;
    }
    DEBUG(3, "resolve_wins: Attempting wins lookup for name %s<0x%x>\n", name.c_str(), name_type);
    if (wins_srv_count() < 1) {
        DEBUG(3, "resolve_wins: WINS server resolution selected and no WINS servers listed.\n");
        return NT_STATUS_INVALID_PARAMETER;
    }
    const sockaddr_storage source = query_source();
    if (source.ss_family != AF_INET) {
        DEBUG(3, "resolve_wins: cannot receive WINS replies on IPv6 address %s\n",
              print_sockaddr(source).c_str());
        return NT_STATUS_INVALID_PARAMETER;
    }
    for (const std::string &tag : wins_srv_tags())
        if (ask_wins_servers(tag, name, name_type, source, list))
            return NT_STATUS_OK;
    return NT_STATUS_NO_LOGON_SERVERS;
}

// Master browsers do not register with WINS servers.
static NTSTATUS ask_wins(const std::string &name, int name_type, const std::optional<std::string> &,
                         std::vector<ip_service> &list) {
    return name_type == NBT_NAME_MASTER ? NT_STATUS_INVALID_PARAMETER
                                        : resolve_wins(name, name_type, list);
}

static NTSTATUS ask_all(const std::string &name, int name_type, const std::optional<std::string> &,
                        std::vector<ip_service> &list) {
    return name_resolve_bcast(name, name_type, list);
}

static constexpr struct {
    const char *name;
    NTSTATUS(*resolve)
    (const std::string &, int, const std::optional<std::string> &, std::vector<ip_service> &);
    std::optional<int> name_type = {}; // in place of the caller's, for the cache as well
} methods[] = {
    {"host", resolve_hosts}, {"hosts", resolve_hosts},     {"kdc", resolve_ads, KDC_NAME_TYPE},
    {"ads", resolve_ads},    {"lmhosts", resolve_lmhosts}, {"wins", ask_wins},
    {"bcast", ask_all},
};

// ---- the look-up

static bool interpret_literal(const std::string &name, std::vector<ip_service> &list) {
    ip_service entry;
    if (!interpret_string_addr(entry.ss, name, AI_NUMERICHOST))
        return false;
    list = {entry};
    return true;
}

// Runs the methods until one succeeds. The name type becomes the one that it asked for.
static bool try_methods(std::string_view order, const std::string &name, int &name_type,
                        const std::optional<std::string> &site, std::vector<ip_service> &list) {
    if (order.empty())
        order = "host";
    for (std::string token; next_token_hmem(order, token, " \t,;\n\r");) {
        const auto method = std::ranges::find_if(
            methods, [&](const auto &one) { return strequal(one.name, token); });
        if (method == std::end(methods)) {
            DEBUG(0, "resolve_name: unknown name switch type %s\n", token.c_str());
            continue;
        }
        const int asked = method->name_type.value_or(name_type);
        list.clear();
        if (NT_STATUS_IS_OK(method->resolve(name, asked, site, list))) {
            name_type = asked;
            return true;
        }
    }
    list.clear();
    return false;
}

NTSTATUS internal_resolve_name(const std::string &name, int name_type,
                               const std::optional<std::string> &site,
                               std::vector<ip_service> &list, const std::string &resolve_order) {
    list.clear();
    DEBUG(10, "internal_resolve_name: looking up %s#%x (sitename %s)\n", name.c_str(), name_type,
          site ? site->c_str() : "(null)");
    if (is_ipaddress(name)) {
        if (interpret_literal(name, list))
            return NT_STATUS_OK;
        DEBUG(1, "internal_resolve_name: interpret_string_addr failed on %s\n", name.c_str());
        return NT_STATUS_INVALID_PARAMETER;
    }
    if (namecache_fetch(name, name_type, list))
        return NT_STATUS_OK;
    if (strequal(resolve_order, "NULL")) {
        DEBUG(8, "internal_resolve_name: all lookups disabled\n");
        return NT_STATUS_INVALID_PARAMETER;
    }
    if (!try_methods(resolve_order, name, name_type, site, list))
        return NT_STATUS_UNSUCCESSFUL;

    remove_duplicate_addrs2(list);
    namecache_store(name, name_type, list);
    DEBUG(10, "internal_resolve_name: returning %d addresses: ", int(list.size()));
    for (const ip_service &entry : list)
        DEBUG_MORE(10, "%s:%d ", print_sockaddr(entry.ss).c_str(), entry.port);
    DEBUG_MORE(10, "\n");
    return NT_STATUS_OK;
}

// As the settings say, with the addresses that one can connect to.
static NTSTATUS resolve_usable(const std::string &name, int name_type,
                               std::vector<ip_service> &list) {
    const NTSTATUS status = internal_resolve_name(name, name_type, sitename_fetch(lp_realm()), list,
                                                  lp_name_resolve_order());
    std::erase_if(list, std::not_fn(is_usable));
    return status;
}

bool resolve_name(const std::string &name, sockaddr_storage &address, int name_type,
                  bool prefer_ipv4) {
    if (is_ipaddress(name))
        return interpret_string_addr(address, name, AI_NUMERICHOST);
    std::vector<ip_service> list;
    if (!NT_STATUS_IS_OK(resolve_usable(name, name_type, list)) || list.empty())
        return false;
    const auto ipv4 = std::ranges::find_if(
        list, [](const ip_service &entry) { return entry.ss.ss_family == AF_INET; });
    address = prefer_ipv4 && ipv4 != list.end() ? ipv4->ss : list.front().ss;
    return true;
}

NTSTATUS resolve_name_list(const std::string &name, int name_type,
                           std::vector<sockaddr_storage> &addresses) {
    addresses.clear();
    std::vector<ip_service> list;
    if (is_ipaddress(name))
        interpret_literal(name, list);
    else if (const NTSTATUS status = resolve_usable(name, name_type, list);
             !NT_STATUS_IS_OK(status))
        return status;
    for (const ip_service &entry : list)
        addresses.push_back(entry.ss);
    return list.empty() ? NT_STATUS_BAD_NETWORK_NAME : NT_STATUS_OK;
}

// ---- who is who

bool name_status_find(const std::string &query_name, int query_type, int wanted_type,
                      const sockaddr_storage &host, std::string &name) {
    if (lp_disable_netbios()) {
        DEBUG(5, "name_status_find(%s#%02x): netbios is disabled\n", query_name.c_str(),
              query_type);
        return false;
    }
    const std::string ip = print_sockaddr(host);
    DEBUG(10, "name_status_find: looking up %s#%02x at %s\n", query_name.c_str(), query_type,
          ip.c_str());
    if (namecache_status_fetch(query_name, query_type, wanted_type, host, name))
        return true;
    if (host.ss_family != AF_INET)
        return false;
    const unique_fd fd = open_query_socket();
    if (!fd)
        return false;
    const auto names = node_status_query(fd.get(), make_nmb_name(query_name, query_type), host);
    const auto found = std::ranges::find_if(
        names, [&](const node_status &one) { return one.type == wanted_type && !one.is_group(); });
    if (found == names.end()) {
        DEBUG(10, "name_status_find: name not found\n");
        return false;
    }
    pull_ascii_hmem(name, found->name);
    if (query_type != NBT_NAME_LOGON)
        namecache_status_store(query_name, query_type, wanted_type, host, name);
    DEBUG(10, "name_status_find: name found, name %s ip address is %s\n", name.c_str(), ip.c_str());
    return true;
}

// An empty list is no find.
static bool look_up(const std::string &name, int name_type, std::vector<ip_service> &list,
                    const std::string &order) {
    return NT_STATUS_IS_OK(internal_resolve_name(name, name_type, {}, list, order)) &&
           !list.empty();
}

bool find_master_ip(const std::string &workgroup, sockaddr_storage &address) {
    if (lp_disable_netbios()) {
        DEBUG(5, "find_master_ip(%s): netbios is disabled\n", workgroup.c_str());
        return false;
    }
    std::vector<ip_service> list;
    if (!look_up(workgroup, NBT_NAME_MASTER, list, lp_name_resolve_order()) &&
        !look_up(workgroup, NBT_NAME_PDC, list, lp_name_resolve_order()))
        return false;
    address = list.front().ss;
    return true;
}

bool get_pdc_ip(const std::string &domain, sockaddr_storage &address) {
    std::vector<ip_service> list;
    if (!(lp_security() == SEC_ADS && look_up(domain, NBT_NAME_PDC, list, "ads")) &&
        !look_up(domain, NBT_NAME_PDC, list, lp_name_resolve_order()))
        return false;
    if (list.size() > 1) {
        DEBUG(6, "get_pdc_ip: PDC has %d IP addresses!\n", int(list.size()));
        sort_ip_services(list);
    }
    address = list.front().ss;
    return true;
}
