#include "names/dc_list.h"

#include "base/debug.h"
#include "base/tokens.h"
#include "config/loadparm.h"
#include "dbwrap/gencache.h"
#include "evhub/socket_names.h"
#include "evhub/util_addr.h"
#include "names/name_query.h"
#include "names/namecache.h"
#include "names/nmb_name.h"
#include "names/resolve.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <utility>

// ---- the server used last

static std::string saf_key(const std::string &domain) { return upper_name("SAF/DOMAIN/" + domain); }
static std::string saf_join_key(const std::string &domain) {
    return upper_name("SAFJOIN/DOMAIN/" + domain);
}

static bool store(const char *caller, const std::string &key, const std::string &domain,
                  const std::string &server, int seconds) {
    if (domain.empty() || server.empty()) {
        DEBUG(0, "%s: refusing to store 0 length domain or servername!\n", caller);
        return false;
    }
    DEBUG(10, "%s: domain = [%s], server = [%s], expire = [%u]\n", caller, domain.c_str(),
          server.c_str(), unsigned(time(nullptr) + seconds));
    return cache_for(key, server, seconds);
}

bool saf_store(const std::string &domain, const std::string &server) {
    return store("saf_store", saf_key(domain), domain, server, lp_parm_int(-1, "saf", "ttl", 900));
}

bool saf_join_store(const std::string &domain, const std::string &server) {
    return store("saf_join_store", saf_join_key(domain), domain, server,
                 lp_parm_int(-1, "saf", "join ttl", 3600));
}

std::optional<std::string> saf_fetch(const std::string &domain) {
    if (domain.empty()) {
        DEBUG(2, "saf_fetch: Empty domain name!\n");
        return {};
    }
    std::string server;
    if (gencache_get(saf_join_key(domain).c_str(), &server)) {
        DEBUG(5, "saf_fetch[join]: Returning \"%s\" for \"%s\" domain\n", server.c_str(),
              domain.c_str());
        return server;
    }
    if (gencache_get(saf_key(domain).c_str(), &server)) {
        DEBUG(5, "saf_fetch: Returning \"%s\" for \"%s\" domain\n", server.c_str(), domain.c_str());
        return server;
    }
    DEBUG(5, "saf_fetch: failed to find server for \"%s\" domain\n", domain.c_str());
    return {};
}

void saf_delete(const std::string &domain) {
    if (gencache_del(saf_join_key(domain).c_str()))
        DEBUG(10, "saf_delete[join]: domain = [%s]\n", domain.c_str());
    if (gencache_del(saf_key(domain).c_str()))
        DEBUG(10, "saf_delete: domain = [%s]\n", domain.c_str());
}

// ---- the lists

static const char separators[] = " \t,;\n\r";

// Takes the port off "HOST:PORT" or "[IPv6]:PORT". An address alone is whole.
static std::string split_port(std::string server, int &port) {
    if (is_ipaddress(server))
        return server;
    const size_t bracket = server.starts_with('[') ? server.find(']') : std::string::npos;
    const size_t colon = server.find(':', bracket == std::string::npos ? 0 : bracket);
    if (colon != std::string::npos) {
        port = atoi(server.c_str() + colon + 1);
        server.resize(colon);
    }
    return bracket == std::string::npos ? server : server.substr(1, bracket - 1);
}

static bool failed_lately(const std::string &domain, const ip_service &server,
                          const std::string &shown) {
    if (NT_STATUS_IS_OK(check_negative_conn_cache(domain, print_sockaddr(server.ss))))
        return false;
    DEBUG(5, "get_dc_list: negative entry %s removed from DC list\n", shown.c_str());
    return true;
}

NTSTATUS get_dc_list(const std::string &domain, const std::optional<std::string> &site,
                     std::vector<ip_service> &list, dc_lookup_type type, bool &ordered) {
    list.clear();
    std::string order = strlower_hmem(lp_name_resolve_order());
    if (type == DC_ADS_ONLY) // "lmhosts" allows DNS, too
        order = order.find("host") != std::string::npos ? "ads" : "NULL";
    if (type == DC_KDC_ONLY)
        order = "kdc";
    // What is remembered for the domain are its controllers, with the ports of another service.
    const int name_type = type == DC_KDC_ONLY ? KDC_NAME_TYPE : NBT_NAME_LOGON;
    ordered = type != DC_NORMAL_LOOKUP && order != "NULL"; // DNS sorts by preference

    const bool own = strequal(domain, lp_workgroup()) || strequal(domain, lp_realm());
    const std::string preferred =
        saf_fetch(domain).value_or("") + ", " + (own ? lp_passwordserver() : "*");
    DEBUG(3, "get_dc_list: preferred server list: \"%s\"\n", preferred.c_str());

    bool looked_up = false;
    size_t known = 0; // also those that are left out
    std::string_view rest = preferred;
    for (std::string token; next_token_hmem(rest, token, separators);) {
        if (token == "*") {
            if (std::exchange(looked_up, true))
                continue;
            std::vector<ip_service> found;
            if (!NT_STATUS_IS_OK(internal_resolve_name(domain, name_type, site, found, order)))
                found.clear();
            DEBUG(8, "Adding %d DC's from auto lookup\n", int(found.size()));
            known += found.size();
            for (const ip_service &server : found)
                if (!failed_lately(domain, server, print_sockaddr(server.ss)))
                    list.push_back(server);
            continue;
        }
        known++;
        ip_service server;
        server.port = lp_security() == SEC_ADS ? 389 : 0;
        const std::string host = split_port(token, server.port);
        if (resolve_name(host, server.ss, NBT_NAME_SERVER, true) &&
            !failed_lately(domain, server, token)) {
            list.push_back(server);
            ordered = true;
        }
    }
    if (known == 0 && looked_up) {
        DEBUG(4, "get_dc_list: no servers found\n");
        return NT_STATUS_NO_LOGON_SERVERS;
    }
    if (known == 0)
        return internal_resolve_name(domain, name_type, site, list, order);

    remove_duplicate_addrs2(list);
    std::ranges::stable_partition(
        list, [](const ip_service &server) { return server.ss.ss_family == AF_INET; });
    DEBUG(4, "get_dc_list: returning %d ip addresses in an %sordered list\n", int(list.size()),
          ordered ? "" : "un");
    DEBUG(4, "get_dc_list: ");
    for (const ip_service &server : list)
        DEBUG_MORE(4, "%s:%d ", print_sockaddr(server.ss).c_str(), server.port);
    DEBUG_MORE(4, "\n");
    return list.empty() ? NT_STATUS_NO_LOGON_SERVERS : NT_STATUS_OK;
}

static NTSTATUS sorted(NTSTATUS status, std::vector<ip_service> &list, bool ordered) {
    if (!NT_STATUS_IS_OK(status))
        list.clear();
    else if (!ordered)
        sort_ip_services(list);
    return status;
}

NTSTATUS get_sorted_dc_list(const std::string &domain, const std::optional<std::string> &site,
                            std::vector<ip_service> &list, bool ads_only) {
    DEBUG(8, "get_sorted_dc_list: attempting lookup for name %s (sitename %s) using [%s]\n",
          domain.c_str(), site ? site->c_str() : "NULL",
          ads_only ? "ads" : lp_name_resolve_order().c_str());
    const dc_lookup_type type = ads_only ? DC_ADS_ONLY : DC_NORMAL_LOOKUP;
    bool ordered;
    NTSTATUS status = get_dc_list(domain, site, list, type, ordered);
    if (status == NT_STATUS_NO_LOGON_SERVERS && site) {
        DEBUG(3,
              "get_sorted_dc_list: no server for name %s available in site %s, fallback to all "
              "servers\n",
              domain.c_str(), site->c_str());
        namecache_delete(domain, NBT_NAME_LOGON); // where those of the site are remembered
        status = get_dc_list(domain, {}, list, type, ordered);
    }
    return sorted(status, list, ordered);
}

NTSTATUS get_kdc_list(const std::string &realm, const std::optional<std::string> &site,
                      std::vector<ip_service> &list) {
    bool ordered;
    const NTSTATUS status = get_dc_list(realm, site, list, DC_KDC_ONLY, ordered);
    return sorted(status, list, ordered);
}
