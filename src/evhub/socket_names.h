#pragma once
// Names and numeric texts of the two ends of a connection and of this host.
#include "evhub/util_addr.h"

#include <optional>
#include <string>

void socket_names_configure(bool hostname_lookups); // by the loader of the configuration

std::string print_sockaddr(const sockaddr_storage &address); // empty when it has no numeric form
inline std::string print_in_addr(in_addr ip) {
    return print_sockaddr(in_addr_to_sockaddr_storage(ip));
}
// In brackets unless it is IPv4: [::1], 10.0.0.1
std::optional<std::string> print_canonical_sockaddr(const sockaddr_storage &address);
uint16_t get_sockaddr_port(const sockaddr_storage &address);

// "0.0.0.0" (port -1) when there is no connection.
std::string get_peer_addr(int fd);
std::string client_addr(int fd);
std::string client_socket_addr(int fd);
int get_socket_port(int fd);
bool is_a_socket(int fd);

// The peer's DNS name, checked forwards and backwards; its numeric address unless look-ups are on
// or forced; "UNKNOWN" when the names disagree.
std::string get_peer_name(int fd, bool force_lookup);
std::string client_name(int fd);

// This machine's. It is looked up once, and not at all when it has been told.
std::optional<std::string> get_mydnsfullname();
std::optional<std::string> get_mydnsdomname();
void set_mydnsfullname(const std::string &name);
