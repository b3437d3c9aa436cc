#pragma once
// IPv4 and IPv6 socket addresses, and names turned into them. Ports are in host order.
#include <cstdint>
#include <netdb.h>
#include <netinet/in.h>
#include <span>
#include <string>
#include <sys/socket.h>

bool is_ipaddress_v4(const std::string &text);
bool is_ipaddress(const std::string &text); // an IPv6 address may carry a zone: fe80::1%eth0

// Names and numeric addresses, with flags of getaddrinfo (AI_NUMERICHOST: no look-up).
bool interpret_string_addr(sockaddr_storage &address, const std::string &text, int flags);
bool interpret_string_addr_prefer_ipv4(sockaddr_storage &address, const std::string &text,
                                       int flags);
uint32_t interpret_addr(const std::string &text); // IPv4 in network order, 0 on failure
in_addr interpret_addr2(const std::string &text);
// All results of the resolver, for freeaddrinfo; gives its error code.
int interpret_string_addr_internal(addrinfo *&results, const std::string &text, int flags);

bool is_zero_ip_v4(in_addr ip);
bool is_loopback_ip_v4(in_addr ip); // 127.0.0.1 only
bool is_loopback_addr(const sockaddr_storage &address);
bool is_zero_addr(const sockaddr_storage &address);
bool is_address_any(const sockaddr_storage &address);
bool is_broadcast_addr(const sockaddr_storage &address);
bool sockaddr_equal(const sockaddr_storage &a, const sockaddr_storage &b); // ports do not count
bool same_net_v4(in_addr a, in_addr b, in_addr mask);
bool same_net(const sockaddr_storage &a, const sockaddr_storage &b, const sockaddr_storage &mask);

void set_sockaddr_port(sockaddr_storage &address, uint16_t port);
socklen_t sockaddr_length(const sockaddr_storage &address); // what connect and bind want to know
// The address itself, without family and port; empty for other families.
std::span<uint8_t> sockaddr_bytes(sockaddr_storage &address);
std::span<const uint8_t> sockaddr_bytes(const sockaddr_storage &address);
void zero_ip_v4(in_addr &ip);
void zero_sockaddr(sockaddr_storage &address);
sockaddr_storage in_addr_to_sockaddr_storage(in_addr ip);
sockaddr_storage in6_addr_to_sockaddr_storage(const in6_addr &ip);
