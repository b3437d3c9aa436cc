#include "names/dns.h"

#include "base/bytes.h"
#include "base/data_blob.h"
#include "base/debug.h"
#include "base/nterr.h"
#include "base/time.h"
#include "config/loadparm.h"
#include "dbwrap/gencache.h"
#include "evhub/util_addr.h"
#include "ndr/ndr_guid.h"
#include "text/util_str.h"

#include <algorithm>
#include <arpa/nameser.h>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <resolv.h>

using std::chrono::steady_clock;

// ---- asking

static bool server_is_away(NTSTATUS status) {
    return status == NT_STATUS_IO_TIMEOUT || status == NT_STATUS_CONNECTION_REFUSED;
}

// The size of a reply may be that of a larger one, of which the buffer holds the beginning.
static NTSTATUS ask_resolver(const std::string &name, int type, DATA_BLOB &reply) {
    for (size_t size = 512;;) {
        reply.assign(size, 0);
        errno = 0; // a plain "no such name" leaves it alone
        const auto start = steady_clock::now();
        const int length = res_query(name.c_str(), ns_c_in, type, reply.data(), int(size));
        if (length < 0) {
            DEBUG(3, "ads_dns_lookup_srv: Failed to resolve %s (%s)\n", name.c_str(),
                  strerror(errno));
            // The C library makes a time-out of a refusal, too, which says nothing about other
            // domains. One that took longer is right: another server was silent.
            const bool answered =
                reply[2] & 0x80 && steady_clock::now() - start < std::chrono::seconds(1);
            return answered                ? NT_STATUS_UNSUCCESSFUL
                   : errno == ETIMEDOUT    ? NT_STATUS_IO_TIMEOUT
                   : errno == ECONNREFUSED ? NT_STATUS_CONNECTION_REFUSED
                                           : NT_STATUS_UNSUCCESSFUL;
        }
        if (size_t(length) < size) {
            reply.resize(size_t(length));
            return NT_STATUS_OK;
        }
        if (size == 65535) {
            DEBUG(1, "dns_send_req: DNS reply too large when resolving %s\n", name.c_str());
            return NT_STATUS_BUFFER_TOO_SMALL;
        }
        size = std::min<size_t>(size_t(length) > size ? size_t(length) + 1 : 2 * size, 65535);
    }
}

static NTSTATUS dns_send_req(const std::string &name, int type, DATA_BLOB &reply) {
    static NTSTATUS last_status = NT_STATUS_OK;
    static time_t last_check;
    const time_t now = time(nullptr);
    if (now < last_check)
        last_check = 0; // somebody set the clock back
    if (server_is_away(last_status) && now < last_check + 30) {
        DEBUG(10, "last_dns_check: Returning cached status (%s)\n", nt_errstr(last_status).c_str());
        return last_status;
    }
    last_status = ask_resolver(name, type, reply);
    last_check = time(nullptr);
    return last_status;
}

// ---- reading

// The two kinds of records that are asked for: where the name of the host stands in their data, and
// what is said when a reply cannot be read.
struct record_kind {
    const char *name;
    int type;
    size_t hostname_offset;
    const char *no_query, *no_answer, *no_authority, *no_additional;
};
static constexpr record_kind srv_records{
    "srv",
    ns_t_srv,
    6,
    "ads_dns_lookup_srv: Failed to parse query record [%d]!\n",
    "ads_dns_lookup_srv: Failed to parse answer recordi [%d]!\n",
    "ads_dns_lookup_srv: Failed to parse authority record! [%d]\n",
    "ads_dns_lookup_srv: Failed to parse additional records section! [%d]\n",
};
static constexpr record_kind ns_records{
    "ns",
    ns_t_ns,
    0,
    "ads_dns_lookup_ns:  Failed to parse query record!\n",
    "ads_dns_lookup_ns: Failed to parse answer record!\n",
    "ads_dns_lookup_ns: Failed to parse authority record!\n",
    "ads_dns_lookup_ns: Failed to parse additional records section!\n",
};

namespace {

struct resource_record {
    std::string owner;
    int type = 0;
    std::span<const uint8_t> data;
};

struct answer {
    std::string hostname;
    std::span<const uint8_t> data;
    std::vector<sockaddr_storage> addresses; // from the additional records
};

struct reply_reader {
    std::span<const uint8_t> reply;
    size_t place = NS_HFIXEDSZ;

    // The name at a place, and how many bytes it takes there; -1 when there is none.
    int expand(size_t from, std::string &name) const {
        char text[256];
        const uint8_t *start = reply.data();
        const int size = from < reply.size() ? dn_expand(start, start + reply.size(), start + from,
                                                         text, sizeof text)
                                             : -1;
        name = size < 0 ? "" : text;
        return size;
    }

    // A name, then so many bytes; null when they do not lie inside the reply.
    const uint8_t *name_and(size_t size, std::string &name) {
        const int length = expand(place, name);
        if (length < 0 || place + size_t(length) + size > reply.size())
            return nullptr;
        place += size_t(length) + size;
        return reply.data() + place - size;
    }

    bool record(resource_record &record) {
        const uint8_t *head = name_and(10, record.owner); // type, class, time to live, length
        if (!head || get_be16(head + 8) > reply.size() - place)
            return false;
        record.type = get_be16(head);
        record.data = reply.subspan(place, get_be16(head + 8));
        place += record.data.size();
        return true;
    }
};

} // namespace

static bool read_answer(reply_reader &in, const record_kind &kind, answer &answer) {
    resource_record record;
    const char *name = kind.name;
    if (!in.record(record)) {
        DEBUG(1, "ads_dns_parse_rr_%s: Failed to parse RR record\n", name);
    } else if (record.type != kind.type) {
        DEBUG(1, "ads_dns_parse_rr_%s: Bad answer type (%d)\n", name, record.type);
    } else if (record.data.size() <= kind.hostname_offset) {
        DEBUG(1, "ads_dns_parse_rr_%s: Failed to parse RR record\n", name);
    } else if (in.expand(size_t(record.data.data() - in.reply.data()) + kind.hostname_offset,
                         answer.hostname) < 0) {
        DEBUG(1, "ads_dns_parse_rr_%s: Failed to uncompress name!\n", name);
    } else {
        answer.data = record.data;
        return true;
    }
    return false;
}

static bool read_address(const resource_record &record, sockaddr_storage &address) {
    address = {};
    if (record.type == ns_t_a)
        address.ss_family = AF_INET;
    if (record.type == ns_t_aaaa)
        address.ss_family = AF_INET6;
    const auto bytes = sockaddr_bytes(address);
    if (bytes.empty() || bytes.size() != record.data.size())
        return false;
    std::ranges::copy(record.data, bytes.begin());
    return true;
}

static bool read_reply(std::span<const uint8_t> reply, const record_kind &kind,
                       std::vector<answer> &answers) {
    if (reply.size() < NS_HFIXEDSZ)
        return false;
    const auto count = [&](size_t offset) { return int(get_be16(&reply[offset])); };
    DEBUG(4, "ads_dns_lookup_%s: %d records returned in the answer section.\n", kind.name,
          count(6));
    reply_reader in{reply};
    const auto each = [](int number, const char *failure, const auto &read) {
        for (int i = 0; i < number; i++)
            if (!read()) {
                DEBUG(1, failure, i);
                return false;
            }
        return true;
    };
    std::string name;
    resource_record record;
    size_t room = 4096; // for addresses: the largest reply has no more when each fits one answer
    return each(count(4), kind.no_query, [&] { return in.name_and(4, name) != nullptr; }) &&
           each(count(6), kind.no_answer,
                [&] { return read_answer(in, kind, answers.emplace_back()); }) &&
           each(count(8), kind.no_authority, [&] { return in.record(record); }) &&
           each(count(10), kind.no_additional, [&] {
               if (!in.record(record))
                   return false;
               if (sockaddr_storage address; read_address(record, address))
                   for (answer &one : answers)
                       if (one.hostname == record.owner && room > 0) {
                           one.addresses.push_back(address);
                           room--;
                       }
               return true;
           });
}

bool read_srv_reply(std::span<const uint8_t> reply, std::vector<dns_rr_srv> &list) {
    list.clear();
    std::vector<answer> answers;
    if (!read_reply(reply, srv_records, answers))
        return false;
    for (answer &one : answers) {
        const uint8_t *data = one.data.data();
        list.push_back({one.hostname, get_be16(data), get_be16(data + 2), get_be16(data + 4),
                        std::move(one.addresses)});
        DEBUG(10, "ads_dns_parse_rr_srv: Parsed %s [%u, %u, %u]\n", one.hostname.c_str(),
              list.back().priority, list.back().weight, list.back().port);
    }
    std::ranges::stable_sort(list, {}, [](const dns_rr_srv &one) {
        return std::pair(int(one.priority), -int(one.weight));
    });
    return true;
}

bool read_ns_reply(std::span<const uint8_t> reply, std::vector<dns_rr_ns> &list) {
    list.clear();
    std::vector<answer> answers;
    if (!read_reply(reply, ns_records, answers))
        return false;
    for (const answer &one : answers)
        list.push_back(
            {one.hostname, one.addresses.empty() ? sockaddr_storage{} : one.addresses.back()});
    return true;
}

// ---- the look-ups

template <class Record>
static NTSTATUS look_up(const std::string &name, const record_kind &kind,
                        bool (*read)(std::span<const uint8_t>, std::vector<Record> &),
                        std::vector<Record> &list) {
    list.clear();
    if (name.empty())
        return NT_STATUS_INVALID_PARAMETER;
    DATA_BLOB reply;
    const NTSTATUS status = dns_send_req(name, kind.type, reply);
    if (!NT_STATUS_IS_OK(status)) {
        DEBUG(3, "ads_dns_lookup_%s: Failed to send DNS query (%s)\n", kind.name,
              nt_errstr(status).c_str());
        return status;
    }
    if (read(reply, list))
        return NT_STATUS_OK;
    list.clear();
    return NT_STATUS_UNSUCCESSFUL;
}

static NTSTATUS query_service(const char *service, const std::string &kind,
                              const std::string &domain, const dns_site &site,
                              std::vector<dns_rr_srv> &list) {
    if (domain.empty())
        return NT_STATUS_INVALID_PARAMETER;
    const std::string zone = kind + "._msdcs." + domain, prefix = std::string(service) + "._tcp.";
    if (site && !site->empty()) {
        const NTSTATUS status =
            look_up(prefix + *site + "._sites." + zone, srv_records, read_srv_reply, list);
        if (server_is_away(status) || (NT_STATUS_IS_OK(status) && !list.empty()))
            return status;
    }
    return look_up(prefix + zone, srv_records, read_srv_reply, list);
}

NTSTATUS ads_dns_query_dcs(const std::string &realm, const dns_site &site,
                           std::vector<dns_rr_srv> &list) {
    return query_service("_ldap", "dc", realm, site, list);
}
NTSTATUS ads_dns_query_gcs(const std::string &forest, const dns_site &site,
                           std::vector<dns_rr_srv> &list) {
    return query_service("_ldap", "gc", forest, site, list);
}
NTSTATUS ads_dns_query_kdcs(const std::string &realm, const dns_site &site,
                            std::vector<dns_rr_srv> &list) {
    return query_service("_kerberos", "dc", realm, site, list);
}
NTSTATUS ads_dns_query_pdc(const std::string &domain, std::vector<dns_rr_srv> &list) {
    return query_service("_ldap", "pdc", domain, {}, list);
}
NTSTATUS ads_dns_query_dcs_guid(const std::string &forest, const GUID &domain,
                                std::vector<dns_rr_srv> &list) {
    return query_service("_ldap", GUID_string(domain) + ".domains", forest, {}, list);
}
NTSTATUS ads_dns_lookup_ns(const std::string &domain, std::vector<dns_rr_ns> &list) {
    return look_up(domain, ns_records, read_ns_reply, list);
}

// ---- the site

static std::string sitename_key(const std::string &realm) {
    return hmem_asprintf_strupper_m("AD_SITENAME/DOMAIN/%s", realm.c_str());
}

bool sitename_store(const std::string &realm, const std::string &site) {
    if (realm.empty()) {
        DEBUG(0, "sitename_store: no realm\n");
        return false;
    }
    const std::string key = sitename_key(realm);
    if (site.empty()) {
        DEBUG(5, "sitename_store: deleting empty sitename!\n");
        return gencache_del(key.c_str());
    }
    DEBUG(10, "sitename_store: realm = [%s], sitename = [%s], expire = [%u]\n", realm.c_str(),
          site.c_str(), unsigned(get_time_t_max()));
    return gencache_set(key.c_str(), site.c_str(), get_time_t_max());
}

std::optional<std::string> sitename_fetch(const std::string &realm) {
    const std::string asked = realm.empty() ? lp_realm() : realm;
    std::string site;
    if (!gencache_get(sitename_key(asked).c_str(), &site)) {
        DEBUG(5, "sitename_fetch: No stored sitename for %s\n", asked.c_str());
        return {};
    }
    DEBUG(5, "sitename_fetch: Returning sitename for %s: \"%s\"\n", asked.c_str(), site.c_str());
    return site;
}

bool stored_sitename_changed(const std::string &realm, const std::optional<std::string> &site) {
    if (realm.empty()) {
        DEBUG(0, "stored_sitename_changed: no realm\n");
        return false;
    }
    const std::optional<std::string> stored = sitename_fetch(realm);
    return stored && site ? !strequal(*stored, *site) : stored.has_value() != site.has_value();
}
