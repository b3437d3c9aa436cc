#include "evhub/socket_names.h"

#include "base/debug.h"
#include "text/util_str.h"

#include <climits>
#include <cstring>
#include <memory>
#include <unistd.h>

static bool hostname_lookups;
void socket_names_configure(bool lookups) { hostname_lookups = lookups; }

std::string print_sockaddr(const sockaddr_storage &address) {
    char text[NI_MAXHOST];
    const auto *plain = reinterpret_cast<const sockaddr *>(&address);
    if (getnameinfo(plain, sizeof address, text, sizeof text, nullptr, 0, NI_NUMERICHOST) != 0)
        return {};
    return text;
}

std::optional<std::string> print_canonical_sockaddr(const sockaddr_storage &address) {
    const std::string text = print_sockaddr(address);
    if (text.empty())
        return std::nullopt;
    return address.ss_family == AF_INET ? text : "[" + text + "]";
}

uint16_t get_sockaddr_port(const sockaddr_storage &address) {
    return ntohs(reinterpret_cast<const sockaddr_in &>(address).sin_port); // IPv6 has it there too
}

// One end of a connection by getpeername or getsockname; none, after a log line, when there is
// none.
static std::optional<sockaddr_storage> socket_end(int fd, const char *name,
                                                  int (*get)(int, sockaddr *, socklen_t *)) {
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    if (fd == -1)
        return std::nullopt;
    if (get(fd, reinterpret_cast<sockaddr *>(&address), &length) < 0) {
        DEBUG(0, "%s failed. Error was %s\n", name, strerror(errno));
        return std::nullopt;
    }
    return address;
}

std::string get_peer_addr(int fd) {
    const auto peer = socket_end(fd, "getpeername", getpeername);
    return peer ? print_sockaddr(*peer) : "0.0.0.0";
}

std::string client_addr(int fd) { return get_peer_addr(fd); }

std::string client_socket_addr(int fd) {
    const auto own = socket_end(fd, "getsockname", getsockname);
    return own ? print_sockaddr(*own) : "0.0.0.0";
}

int get_socket_port(int fd) {
    const auto own = socket_end(fd, "getsockname", getsockname);
    return own && (own->ss_family == AF_INET || own->ss_family == AF_INET6)
               ? get_sockaddr_port(*own)
               : -1;
}

bool is_a_socket(int fd) {
    int type;
    socklen_t length = sizeof type;
    return getsockopt(fd, SOL_SOCKET, SO_TYPE, &type, &length) == 0;
}

// Does the name that an address claims lead back to that address?
static bool matchname(const std::string &name, const sockaddr_storage &peer) {
    addrinfo *results;
    if (const int error =
            interpret_string_addr_internal(results, name, AI_ADDRCONFIG | AI_CANONNAME)) {
        DEBUG(3, "matchname: getaddrinfo failed for name %s [%s]\n", name.c_str(),
              gai_strerror(error));
        return false;
    }
    const std::unique_ptr<addrinfo, void (*)(addrinfo *)> owner(results, freeaddrinfo);
    const char *canonical = results->ai_canonname;
    if (!canonical || (!strequal(name, canonical) && !strequal(name, "localhost"))) {
        DEBUG(0, "matchname: host name/name mismatch: %s != %s\n", name.c_str(),
              canonical ? canonical : "(NULL)");
        return false;
    }
    for (const addrinfo *next = results; next; next = next->ai_next) {
        sockaddr_storage address{};
        memcpy(&address, next->ai_addr, next->ai_addrlen);
        if (sockaddr_equal(address, peer))
            return true;
    }
    DEBUG(0, "matchname: host name/address mismatch: %s != %s\n", print_sockaddr(peer).c_str(),
          canonical);
    return false;
}

// Names lead to the IPv4 address that a socket for both families sees as ::ffff:10.0.0.1.
static sockaddr_storage without_mapping(const sockaddr_storage &address) {
    const in6_addr &ip = reinterpret_cast<const sockaddr_in6 &>(address).sin6_addr;
    if (address.ss_family != AF_INET6 || !IN6_IS_ADDR_V4MAPPED(&ip))
        return address;
    return in_addr_to_sockaddr_storage({ip.s6_addr32[3]});
}

static std::string checked_peer_name(const sockaddr_storage &seen, const std::string &numeric) {
    const sockaddr_storage peer = without_mapping(seen);
    char claimed[256], clean[256];
    const auto *plain = reinterpret_cast<const sockaddr *>(&peer);
    std::string name;
    if (const int error = getnameinfo(plain, sizeof peer, claimed, sizeof claimed, nullptr, 0, 0)) {
        DEBUG(1, "get_peer_name: getnameinfo failed for %s with error %s\n", numeric.c_str(),
              gai_strerror(error));
        name = numeric;
    } else if (matchname(claimed, peer)) {
        name = claimed;
    } else {
        DEBUG(0, "Matchname failed on %s %s\n", claimed, numeric.c_str());
        name = "UNKNOWN";
    }
    alpha_strcpy_fn(clean, name.c_str(), "_-.", sizeof clean);
    return strstr(clean, "..") ? "UNKNOWN" : clean;
}

std::string get_peer_name(int fd, bool force_lookup) {
    static struct {
        sockaddr_storage peer{};
        std::string name;
    } last; // one look-up for each peer

    const auto peer = socket_end(fd, "getpeername", getpeername);
    std::string numeric = peer ? print_sockaddr(*peer) : "0.0.0.0";
    if (!hostname_lookups && !force_lookup)
        return numeric;
    if (!peer)
        return "UNKNOWN";
    if (!sockaddr_equal(*peer, last.peer))
        last = {*peer, checked_peer_name(*peer, numeric)};
    return last.name;
}

std::string client_name(int fd) { return get_peer_name(fd, false); }

static std::optional<std::string> my_dns_name;

void set_mydnsfullname(const std::string &name) { my_dns_name = name; }

std::optional<std::string> get_mydnsfullname() {
    if (my_dns_name)
        return my_dns_name;
    char host[HOST_NAME_MAX + 1] = {};
    if (gethostname(host, sizeof host - 1) != 0) {
        DEBUG(0, "get_mydnsfullname: gethostname failed\n");
        return std::nullopt;
    }
    addrinfo *results;
    if (const int error =
            interpret_string_addr_internal(results, host, AI_ADDRCONFIG | AI_CANONNAME)) {
        DEBUG(3, "get_mydnsfullname: getaddrinfo failed for name %s [%s]\n", host,
              gai_strerror(error));
        return std::nullopt;
    }
    if (results->ai_canonname)
        my_dns_name = results->ai_canonname;
    else
        DEBUG(3, "get_mydnsfullname: failed to get canonical name for %s\n", host);
    freeaddrinfo(results);
    return my_dns_name;
}

std::optional<std::string> get_mydnsdomname() {
    auto name = get_mydnsfullname();
    if (name) {
        const size_t dot = name->find('.');
        name->erase(0, dot == std::string::npos ? dot : dot + 1);
    }
    return name;
}
