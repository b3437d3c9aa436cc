#include "names/namecache.h"

#include "base/debug.h"
#include "config/loadparm.h"
#include "dbwrap/gencache.h"
#include "evhub/socket_names.h"
#include "text/util_str.h"

#include <charconv>
#include <cstring>
#include <ctime>

constexpr time_t failed_connection_time = 30; // seconds

bool cache_for(const std::string &key, const std::string &value, time_t seconds) {
    return gencache_set(key.c_str(), value.c_str(), time(nullptr) + seconds);
}

static std::vector<std::string> matching_keys(const std::string &pattern) {
    std::vector<std::string> keys;
    gencache_iterate([&](const char *key, const char *, time_t) { keys.emplace_back(key); },
                     pattern.c_str());
    return keys;
}

// ---- names

static std::string name_key(const std::string &name, int type) {
    return upper_name(format_string("NBT/%s#%02X", name.c_str(), type));
}

bool namecache_store(const std::string &name, int type, const std::vector<ip_service> &list) {
    if (type > 255 || list.empty())
        return false;
    DEBUG(5, "namecache_store: storing %d address%s for %s#%02x: ", int(list.size()),
          list.size() == 1 ? "" : "es", name.c_str(), type);
    for (const ip_service &entry : list)
        DEBUG_MORE(5, "%s%s", print_canonical_sockaddr(entry.ss).value_or("").c_str(),
                   &entry == &list.back() ? "\n" : ",");
    return cache_for(name_key(name, type), ipstr_list_make(list), lp_name_cache_timeout());
}

bool namecache_fetch(const std::string &name, int type, std::vector<ip_service> &list) {
    list.clear();
    std::string value;
    if (type > 255)
        return false;
    const bool found = gencache_get(name_key(name, type).c_str(), &value);
    DEBUG(5, found ? "name %s#%02X found.\n" : "no entry for %s#%02X found.\n", name.c_str(), type);
    if (found)
        list = ipstr_list_parse(value);
    // An address may have lost its meaning, as one that names an interface which is gone.
    std::erase_if(list, [](const ip_service &one) { return sockaddr_bytes(one.ss).empty(); });
    return !list.empty();
}

bool namecache_delete(const std::string &name, int type) {
    return type <= 255 && gencache_del(name_key(name, type).c_str());
}

void namecache_flush() {
    for (const std::string &key : matching_keys("NBT/*")) {
        DEBUG(5, "Deleting entry %s\n", key.c_str());
        gencache_del(key.c_str());
    }
    DEBUG(5, "Namecache flushed\n");
}

bool namecache_enable() {
    const int timeout = lp_name_cache_timeout();
    if (timeout == 0)
        DEBUG(5, "namecache_enable: disabling netbios name cache\n");
    else
        DEBUG(5, "namecache_enable: enabling netbios namecache, timeout %d seconds\n", timeout);
    return timeout != 0;
}

// ---- node status

static std::string status_key(const std::string &query_name, int query_type, int wanted_type,
                              const sockaddr_storage &address) {
    return upper_name(format_string("NBT/%s#%02X.%02X.%s", query_name.c_str(), query_type,
                                    wanted_type, print_sockaddr(address).c_str()));
}

bool namecache_status_store(const std::string &query_name, int query_type, int wanted_type,
                            const sockaddr_storage &address, const std::string &found) {
    const std::string key = status_key(query_name, query_type, wanted_type, address);
    const bool stored = cache_for(key, found, lp_name_cache_timeout());
    if (stored)
        DEBUG(5, "namecache_status_store: entry %s -> %s\n", key.c_str(), found.c_str());
    else
        DEBUG(5, "namecache_status_store: entry %s store failed.\n", key.c_str());
    return stored;
}

bool namecache_status_fetch(const std::string &query_name, int query_type, int wanted_type,
                            const sockaddr_storage &address, std::string &found) {
    const std::string key = status_key(query_name, query_type, wanted_type, address);
    if (!gencache_get(key.c_str(), &found)) {
        DEBUG(5, "namecache_status_fetch: no entry for %s found.\n", key.c_str());
        return false;
    }
    DEBUG(5, "namecache_status_fetch: key %s -> %s\n", key.c_str(), found.c_str());
    return true;
}

// ---- failed connections

std::string negative_conn_cache_keystr(const std::string &domain, const std::string &server) {
    return "NEG_CONN_CACHE/" + domain + "," + server;
}

void add_failed_connection_entry(const std::string &domain, const std::string &server,
                                 NTSTATUS reason) {
    if (NT_STATUS_IS_OK(reason))
        return;
    const std::string value = format_string("%x", NT_STATUS_V(reason));
    if (cache_for(negative_conn_cache_keystr(domain, server), value, failed_connection_time))
        DEBUG(9, "add_failed_connection_entry: added domain %s (%s) to failed conn cache\n",
              domain.c_str(), server.c_str());
    else
        DEBUG(1, "add_failed_connection_entry: failed to add domain %s (%s) to failed conn cache\n",
              domain.c_str(), server.c_str());
}

NTSTATUS check_negative_conn_cache(const std::string &domain, const std::string &server) {
    NTSTATUS result = NT_STATUS_OK;
    std::string value;
    if (gencache_get(negative_conn_cache_keystr(domain, server).c_str(), &value)) {
        uint32_t code;
        const char *const last = value.data() + value.size();
        const auto [end, error] = std::from_chars(value.data(), last, code, 16);
        if (error == std::errc() && end == last) {
            result = NTSTATUS(code);
        } else {
            DEBUG(0, "negative_conn_cache_valuedecode: unable to parse value field '%s'\n",
                  value.c_str());
            result = NT_STATUS_INTERNAL_ERROR;
        }
    }
    DEBUG(9, "check_negative_conn_cache returning result %d for domain %s server %s\n",
          int(NT_STATUS_V(result)), domain.c_str(), server.c_str());
    return result;
}

void flush_negative_conn_cache_for_domain(const std::string &domain) {
    std::string pattern; // in which the domain means itself
    for (char c : domain) {
        if (strchr("*?[\\", c))
            pattern += '\\';
        pattern += c;
    }
    for (const std::string &key : matching_keys(negative_conn_cache_keystr(pattern, "*")))
        gencache_del(key.c_str());
    DEBUG(8, "flush_negative_conn_cache_for_domain: flushed domain %s\n", domain.c_str());
}
