#pragma once
// The network interfaces that this program uses: those that the setting "interfaces" selects, or
// all that can broadcast. The list is built by load_interfaces; position 0 is the one added last.
#include "evhub/util_addr.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct iface_struct { // as the system reports them
    char name[16];
    uint32_t flags; // IFF_ of <net/if.h>
    sockaddr_storage ip, netmask, bcast;
};

struct local_iface {
    std::string name;
    uint32_t flags = 0;
    sockaddr_storage ip, netmask, bcast;
};

// By the loader of the configuration.
void interfaces_configure(std::vector<std::string> interfaces);
void load_interfaces(); // ends the process when there is no interface at all
bool interfaces_changed();
void gfree_interfaces();

// Those that are up, IPv6 first, without duplicates; none and errno when the system cannot tell.
std::optional<std::vector<iface_struct>> get_interfaces();

int iface_count();
int iface_count_v4_nl(); // IPv4 without loopback
const local_iface *get_interface(int n);
const sockaddr_storage *iface_n_sockaddr_storage(int n);
const sockaddr_storage *iface_n_bcast(int n);
std::optional<in_addr> iface_n_ip_v4(int n);
std::optional<in_addr> iface_n_bcast_v4(int n);
std::optional<in_addr> first_ipv4_iface();

bool ismyaddr(const sockaddr_storage &address);
bool ismyip_v4(in_addr ip);
bool is_local_net(const sockaddr_storage &address);
bool is_local_net_v4(in_addr ip);
bool iface_local(const sockaddr_storage &address);
const sockaddr_storage *iface_ip(const sockaddr_storage &address); // ours to talk to that address
void setup_linklocal_scope_id(sockaddr_storage &address);

bool make_netmask(sockaddr_storage &mask, const sockaddr_storage &address, unsigned long bits);
void make_bcast(sockaddr_storage &bcast, const sockaddr_storage &address,
                const sockaddr_storage &mask);
void make_net(sockaddr_storage &net, const sockaddr_storage &address, const sockaddr_storage &mask);

// The part after the "/" of ADDRESS/MASK: a netmask in address form, or a number of bits, which
// digits alone always are with an IPv6 address. `why` says what is wrong with it.
bool interpret_netmask(sockaddr_storage &mask, const sockaddr_storage &address,
                       const std::string &text, std::string *why = nullptr);
