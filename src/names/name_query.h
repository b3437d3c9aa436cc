#pragma once
// Questions of the NetBIOS name service over a socket that the caller has opened. Answers are
// believed only when they come from where the question went.
#include "evhub/ipstr_list.h"
#include "names/nmb_name.h"

#include <array>
#include <netinet/in.h>
#include <span>

enum : int {            // how the answers were marked
    NM_FLAGS_RS = 0x80, // response
    NM_FLAGS_AA = 0x40, // authoritative
    NM_FLAGS_TC = 0x20, // truncated
    NM_FLAGS_RD = 0x10, // recursion desired
    NM_FLAGS_RA = 0x08, // recursion available
    NM_FLAGS_B = 0x01,  // broadcast
};

// The addresses of a name, the nearest first. A broadcast collects the answers of many, another
// question ends with the first; timed_out says that there was none at all.
std::vector<sockaddr_storage> name_query(int fd, const std::string &name, int name_type, bool bcast,
                                         bool recurse, const sockaddr_storage &to, int &flags,
                                         bool *timed_out = nullptr);

struct node_status {
    std::string name; // in the DOS charset
    uint8_t type = 0;
    uint8_t flags = 0;
    bool is_group() const { return flags & 0x80; }
};
struct node_status_extra {
    std::array<uint8_t, 6> mac_addr{};
};
// The names that a host has registered.
std::vector<node_status> node_status_query(int fd, const nmb_name &name, const sockaddr_storage &to,
                                           node_status_extra *extra = nullptr);

std::vector<node_status> parse_node_status(std::span<const uint8_t> data, node_status_extra *extra);

// ---- what is near

int matching_len_bits(std::span<const uint8_t> a, std::span<const uint8_t> b);
// Entries of an answer: 2 bytes of flags, then an address. Those nearest to the given one go first.
void sort_query_replies(std::span<uint8_t> entries, in_addr ip);
// IPv4 before IPv6, then the nearest network, then the lower port.
bool ip_service_compare(const ip_service &a, const ip_service &b);
void sort_ip_services(std::vector<ip_service> &list); // in that order
