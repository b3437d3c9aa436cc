#include "names/wins_srv.h"

#include "base/debug.h"
#include "config/loadparm.h"
#include "dbwrap/gencache.h"
#include "evhub/socket_names.h"
#include "names/namecache.h"

#include <algorithm>
#include <optional>

constexpr int death_time = 600; // seconds

struct tagged_ip {
    std::string tag, server;
    in_addr ip() const { return interpret_addr2(server); } // may ask the resolver
};

static tagged_ip wins_srv_parse_entry(const std::string &entry) {
    const size_t colon = entry.find(':');
    if (colon == std::string::npos)
        return {"*", entry};
    return {entry.substr(0, std::min<size_t>(colon, 255)), entry.substr(colon + 1)};
}

static std::vector<tagged_ip> servers() {
    if (lp_wins_support())
        return {{"*", "127.0.0.1"}};
    std::vector<tagged_ip> all;
    for (const std::string &entry : lp_wins_server_list())
        all.push_back(wins_srv_parse_entry(entry));
    return all;
}

static std::string wins_srv_keystr(in_addr server, in_addr source) {
    return "WINS_SRV_DEAD/" + print_in_addr(server) + "," + print_in_addr(source);
}

bool wins_srv_is_dead(in_addr server, in_addr source) {
    const bool dead = gencache_get(wins_srv_keystr(server, source).c_str(), nullptr);
    DEBUG(4, "wins_srv_is_dead: %s is %s\n", print_in_addr(server).c_str(),
          dead ? "dead" : "alive");
    return dead;
}

void wins_srv_died(in_addr server, in_addr source) {
    if (is_zero_ip_v4(server) || wins_srv_is_dead(server, source))
        return;
    cache_for(wins_srv_keystr(server, source), "DOWN", death_time);
    DEBUG(4, "Marking wins server %s dead for %u seconds from source %s\n",
          print_in_addr(server).c_str(), unsigned{death_time}, print_in_addr(source).c_str());
}

void wins_srv_alive(in_addr server, in_addr source) {
    gencache_del(wins_srv_keystr(server, source).c_str());
    DEBUG(4, "wins_srv_alive: marking wins server %s alive\n", print_in_addr(server).c_str());
}

unsigned wins_srv_count() { return unsigned(servers().size()); }

unsigned wins_srv_count_tag(const std::string &tag) {
    return lp_wins_support() ? 1 : unsigned(std::ranges::count(servers(), tag, &tagged_ip::tag));
}

std::vector<std::string> wins_srv_tags() {
    std::vector<std::string> tags;
    for (const tagged_ip &server : servers())
        if (std::ranges::count(tags, server.tag) == 0)
            tags.push_back(server.tag);
    return tags;
}

std::vector<in_addr> wins_srv_ips(const std::string &tag) {
    std::vector<in_addr> ips;
    for (const tagged_ip &server : servers())
        if (server.tag == tag)
            ips.push_back(server.ip());
    return ips;
}

in_addr wins_srv_ip_tag(const std::string &tag, in_addr source) {
    if (lp_wins_support())
        return {htonl(INADDR_LOOPBACK)};
    std::optional<in_addr> first; // when all are dead: it may have come back
    for (const tagged_ip &server : servers()) {
        if (server.tag != tag)
            continue;
        const in_addr ip = server.ip();
        if (!first)
            first = ip;
        if (wins_srv_is_dead(ip, source))
            continue;
        DEBUG(6, "Current wins server for tag '%s' with source %s is %s\n", tag.c_str(),
              print_in_addr(source).c_str(), print_in_addr(ip).c_str());
        return ip;
    }
    return first.value_or(in_addr{});
}
