#include "evhub/util_addr.h"

#include "base/debug.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <net/if.h>
#include <sys/un.h>

static const sockaddr_in &v4(const sockaddr_storage &address) {
    return reinterpret_cast<const sockaddr_in &>(address);
}
static const sockaddr_in6 &v6(const sockaddr_storage &address) {
    return reinterpret_cast<const sockaddr_in6 &>(address);
}

// An IPv6 address without its zone, when that names an interface of this host.
static std::string without_zone(const std::string &text, unsigned &interface_index) {
    const size_t percent = text.find('%', 1);
    if (text.find(':') != std::string::npos && percent != std::string::npos)
        interface_index = if_nametoindex(text.c_str() + percent + 1);
    return interface_index ? text.substr(0, std::min<size_t>(percent, INET6_ADDRSTRLEN - 1)) : text;
}

bool is_ipaddress_v4(const std::string &text) {
    in_addr ip;
    return inet_pton(AF_INET, text.c_str(), &ip) == 1;
}

bool is_ipaddress(const std::string &text) {
    unsigned interface_index = 0;
    in6_addr ip;
    return inet_pton(AF_INET6, without_zone(text, interface_index).c_str(), &ip) == 1 ||
           is_ipaddress_v4(text);
}

int interpret_string_addr_internal(addrinfo *&results, const std::string &text, int flags) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    // AI_ADDRCONFIG leaves out the family of which this host has only the loopback address: right
    // for the addresses of a name, but not for 127.0.0.1 itself.
    hints.ai_flags = is_ipaddress(text) ? flags & ~AI_ADDRCONFIG : flags;
    results = nullptr;
    const int error = getaddrinfo(text.c_str(), nullptr, &hints, &results);
    if (error)
        DEBUG(3, "interpret_string_addr_internal: getaddrinfo failed for name %s [%s]\n",
              text.c_str(), gai_strerror(error));
    return error;
}

static const addrinfo *first_ipv4(const addrinfo *results) {
    while (results && results->ai_family != AF_INET)
        results = results->ai_next;
    return results;
}

static bool interpret(sockaddr_storage &address, const std::string &text, int flags, bool want_v4) {
    unsigned interface_index = 0;
    const std::string name = without_zone(text, interface_index);
    zero_sockaddr(address);
    addrinfo *results;
    if (interpret_string_addr_internal(results, name, flags | AI_ADDRCONFIG) != 0)
        return false;
    const addrinfo *ipv4 = want_v4 ? first_ipv4(results) : nullptr;
    const addrinfo *found = ipv4 ? ipv4 : results;
    memcpy(&address, found->ai_addr, found->ai_addrlen);
    freeaddrinfo(results);

    auto &ip6 = reinterpret_cast<sockaddr_in6 &>(address);
    if (address.ss_family == AF_INET6 && IN6_IS_ADDR_LINKLOCAL(&ip6.sin6_addr) &&
        ip6.sin6_scope_id == 0)
        ip6.sin6_scope_id = interface_index;
    return true;
}

bool interpret_string_addr(sockaddr_storage &address, const std::string &text, int flags) {
    return interpret(address, text, flags, false);
}

bool interpret_string_addr_prefer_ipv4(sockaddr_storage &address, const std::string &text,
                                       int flags) {
    return interpret(address, text, flags, true);
}

uint32_t interpret_addr(const std::string &text) {
    in_addr ip{};
    if (inet_pton(AF_INET, text.c_str(), &ip) != 1) {
        addrinfo *results;
        if (const int error = interpret_string_addr_internal(results, text, AI_ADDRCONFIG)) {
            DEBUG(3, "interpret_addr: Unknown host. %s\n", gai_strerror(error));
            return 0;
        }
        if (const addrinfo *found = first_ipv4(results))
            ip = reinterpret_cast<const sockaddr_in *>(found->ai_addr)->sin_addr;
        else
            DEBUG(3, "interpret_addr: host address is invalid for host %s\n", text.c_str());
        freeaddrinfo(results);
    }
    return ip.s_addr == INADDR_BROADCAST ? 0 : ip.s_addr;
}

in_addr interpret_addr2(const std::string &text) { return {interpret_addr(text)}; }

bool is_zero_ip_v4(in_addr ip) { return ip.s_addr == INADDR_ANY; }
bool is_loopback_ip_v4(in_addr ip) { return ip.s_addr == htonl(INADDR_LOOPBACK); }

bool is_loopback_addr(const sockaddr_storage &address) {
    return (address.ss_family == AF_INET && is_loopback_ip_v4(v4(address).sin_addr)) ||
           (address.ss_family == AF_INET6 && IN6_IS_ADDR_LOOPBACK(&v6(address).sin6_addr));
}

bool is_zero_addr(const sockaddr_storage &address) {
    return (address.ss_family == AF_INET && is_zero_ip_v4(v4(address).sin_addr)) ||
           (address.ss_family == AF_INET6 && IN6_IS_ADDR_UNSPECIFIED(&v6(address).sin6_addr));
}

bool is_address_any(const sockaddr_storage &address) { return is_zero_addr(address); }

bool is_broadcast_addr(const sockaddr_storage &address) {
    return (address.ss_family == AF_INET && v4(address).sin_addr.s_addr == INADDR_BROADCAST) ||
           (address.ss_family == AF_INET6 && v6(address).sin6_addr.s6_addr[0] == 0xFF);
}

std::span<uint8_t> sockaddr_bytes(sockaddr_storage &address) {
    if (address.ss_family == AF_INET)
        return {reinterpret_cast<uint8_t *>(&reinterpret_cast<sockaddr_in &>(address).sin_addr), 4};
    if (address.ss_family == AF_INET6)
        return reinterpret_cast<sockaddr_in6 &>(address).sin6_addr.s6_addr;
    return {};
}

std::span<const uint8_t> sockaddr_bytes(const sockaddr_storage &address) {
    return sockaddr_bytes(const_cast<sockaddr_storage &>(address));
}

bool sockaddr_equal(const sockaddr_storage &a, const sockaddr_storage &b) {
    const auto left = sockaddr_bytes(a), right = sockaddr_bytes(b);
    return a.ss_family == b.ss_family && !left.empty() && std::ranges::equal(left, right);
}

bool same_net_v4(in_addr a, in_addr b, in_addr mask) {
    return ((a.s_addr ^ b.s_addr) & mask.s_addr) == 0;
}

bool same_net(const sockaddr_storage &a, const sockaddr_storage &b, const sockaddr_storage &mask) {
    const auto left = sockaddr_bytes(a), right = sockaddr_bytes(b), bits = sockaddr_bytes(mask);
    if (left.empty() || left.size() != right.size() || left.size() != bits.size())
        return false;
    for (size_t i = 0; i < left.size(); i++)
        if ((left[i] ^ right[i]) & bits[i])
            return false;
    return true;
}

void set_sockaddr_port(sockaddr_storage &address, uint16_t port) {
    if (address.ss_family == AF_INET || address.ss_family == AF_INET6) // in the same place
        reinterpret_cast<sockaddr_in &>(address).sin_port = htons(port);
}

socklen_t sockaddr_length(const sockaddr_storage &address) {
    switch (address.ss_family) {
    case AF_INET:
        return sizeof(sockaddr_in);
    case AF_INET6:
        return sizeof(sockaddr_in6);
    case AF_UNIX:
        return sizeof(sockaddr_un);
    }
    return sizeof address;
}

void zero_ip_v4(in_addr &ip) { ip = {}; }

void zero_sockaddr(sockaddr_storage &address) {
    address = {};
    address.ss_family = AF_INET;
}

sockaddr_storage in_addr_to_sockaddr_storage(in_addr ip) {
    sockaddr_storage address{};
    address.ss_family = AF_INET;
    reinterpret_cast<sockaddr_in &>(address).sin_addr = ip;
    return address;
}

sockaddr_storage in6_addr_to_sockaddr_storage(const in6_addr &ip) {
    sockaddr_storage address{};
    address.ss_family = AF_INET6;
    reinterpret_cast<sockaddr_in6 &>(address).sin6_addr = ip;
    return address;
}
