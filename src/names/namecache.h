#pragma once
// What look-ups found out, kept for all processes in the general cache: the addresses of a name,
// the name that a host has, and the servers that did not answer a moment ago.
#include "base/ntstatus.h"
#include "evhub/ipstr_list.h"

// A text in the general cache for so many seconds.
bool cache_for(const std::string &key, const std::string &value, time_t seconds);

// Names, for as long as "name cache timeout" says. Types above 255 are never kept.
bool namecache_store(const std::string &name, int type, const std::vector<ip_service> &list);
bool namecache_fetch(const std::string &name, int type, std::vector<ip_service> &list);
bool namecache_delete(const std::string &name, int type);
void namecache_flush(); // names and node status
bool namecache_enable();

// The name of the wanted type that the host at this address has, when asked for another name.
bool namecache_status_store(const std::string &query_name, int query_type, int wanted_type,
                            const sockaddr_storage &address, const std::string &found);
bool namecache_status_fetch(const std::string &query_name, int query_type, int wanted_type,
                            const sockaddr_storage &address, std::string &found);

// Servers of a domain that failed, for 30 seconds, with the reason.
void add_failed_connection_entry(const std::string &domain, const std::string &server,
                                 NTSTATUS reason);
NTSTATUS check_negative_conn_cache(const std::string &domain, const std::string &server);
void flush_negative_conn_cache_for_domain(const std::string &domain);
std::string negative_conn_cache_keystr(const std::string &domain, const std::string &server);
