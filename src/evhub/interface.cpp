#include "evhub/interface.h"

#include "base/debug.h"
#include "evhub/socket_names.h"
#include "text/ms_fnmatch.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <functional>
#include <ifaddrs.h>
#include <list>
#include <memory>
#include <net/if.h>

static std::vector<std::string> configured_interfaces;
static std::list<local_iface> local_iface_list;
static std::vector<iface_struct> probed_iface_list;

void interfaces_configure(std::vector<std::string> interfaces) {
    configured_interfaces = std::move(interfaces);
}

bool make_netmask(sockaddr_storage &mask, const sockaddr_storage &address, unsigned long bits) {
    mask = address;
    const auto bytes = sockaddr_bytes(mask);
    if (bytes.empty() || bits > bytes.size() * 8)
        return false;
    for (size_t i = 0; i < bytes.size(); i++) {
        const unsigned long left = bits - std::min<unsigned long>(bits, i * 8);
        bytes[i] = left >= 8 ? 0xFF : uint8_t(0xFF00 >> left);
    }
    return true;
}

// Each byte of the address with that of the mask.
template <class Op>
static sockaddr_storage combine(sockaddr_storage address, const sockaddr_storage &mask, Op op) {
    const auto bytes = sockaddr_bytes(address);
    std::ranges::transform(bytes, sockaddr_bytes(mask), bytes.begin(), op);
    return address;
}

void make_bcast(sockaddr_storage &bcast, const sockaddr_storage &address,
                const sockaddr_storage &mask) {
    bcast = combine(address, mask, [](uint8_t byte, uint8_t bits) { return byte | ~bits; });
}

void make_net(sockaddr_storage &net, const sockaddr_storage &address,
              const sockaddr_storage &mask) {
    net = combine(address, mask, std::bit_and<uint8_t>());
}

// IPv6 before IPv4, then by address and netmask.
static int compare_interfaces(const iface_struct &a, const iface_struct &b) {
    if (a.ip.ss_family != b.ip.ss_family)
        return a.ip.ss_family == AF_INET6 ? -1 : 1;
    for (auto field : {&iface_struct::ip, &iface_struct::netmask}) {
        const auto left = sockaddr_bytes(a.*field), right = sockaddr_bytes(b.*field);
        if (const int order =
                memcmp(left.data(), right.data(), std::min(left.size(), right.size())))
            return order;
    }
    return 0;
}

std::optional<std::vector<iface_struct>> get_interfaces() {
    ifaddrs *list;
    if (getifaddrs(&list) < 0)
        return std::nullopt;
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs *)> owner(list, freeifaddrs);

    std::vector<iface_struct> found;
    for (const ifaddrs *entry = list; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || !entry->ifa_netmask || !(entry->ifa_flags & IFF_UP))
            continue;
        const int family = entry->ifa_addr->sa_family;
        if (family != AF_INET && family != AF_INET6)
            continue;
        iface_struct iface;
        memset(&iface, 0, sizeof iface); // compared byte for byte
        const size_t length = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
        iface.flags = entry->ifa_flags;
        memcpy(&iface.ip, entry->ifa_addr, length);
        memcpy(&iface.netmask, entry->ifa_netmask, length);
        if (iface.flags & (IFF_BROADCAST | IFF_LOOPBACK))
            make_bcast(iface.bcast, iface.ip, iface.netmask);
        else if ((iface.flags & IFF_POINTOPOINT) && entry->ifa_dstaddr)
            memcpy(&iface.bcast, entry->ifa_dstaddr, length);
        else
            continue;
        strncpy(iface.name, entry->ifa_name, sizeof iface.name - 1);
        found.push_back(iface);
    }
    const auto less = [](auto &a, auto &b) { return compare_interfaces(a, b) < 0; };
    const auto same = [](auto &a, auto &b) { return compare_interfaces(a, b) == 0; };
    std::sort(found.begin(), found.end(), less);
    found.erase(std::unique(found.begin(), found.end(), same), found.end());
    return found;
}

static const local_iface *find_local_iface(const sockaddr_storage &address, bool networks) {
    for (const local_iface &iface : local_iface_list)
        if (is_address_any(address) || (networks ? same_net(address, iface.ip, iface.netmask)
                                                 : sockaddr_equal(address, iface.ip)))
            return &iface;
    return nullptr;
}

static void add_interface(const iface_struct &from) {
    if (find_local_iface(from.ip, false)) {
        DEBUG(3, "add_interface: not adding duplicate interface %s\n",
              print_sockaddr(from.ip).c_str());
        return;
    }
    if (!(from.flags & (IFF_BROADCAST | IFF_LOOPBACK))) {
        DEBUG(3, "not adding non-broadcast interface %s\n", from.name);
        return;
    }
    local_iface_list.push_front({from.name, from.flags, from.ip, from.netmask, from.bcast});
    DEBUG(2, "added interface %s ip=%s bcast=%s netmask=%s\n", from.name,
          print_sockaddr(from.ip).c_str(), print_sockaddr(from.bcast).c_str(),
          print_sockaddr(from.netmask).c_str());
}

bool interpret_netmask(sockaddr_storage &mask, const sockaddr_storage &address,
                       const std::string &text, std::string *why) {
    const auto fail = [&](std::string reason) {
        if (why)
            *why = std::move(reason);
        return false;
    };
    const bool digits = text.find_first_not_of("0123456789") == std::string::npos;
    if (text.size() > 2 && !(digits && address.ss_family == AF_INET6))
        return (interpret_string_addr(mask, text, 0) && mask.ss_family == address.ss_family) ||
               fail("can't determine netmask from " + text);
    char *end;
    const unsigned long bits = strtoul(text.c_str(), &end, 0);
    if (end == text.c_str() || *end)
        return fail("can't determine netmask value from " + text);
    return make_netmask(mask, address, bits) ||
           fail("can't apply netmask value " + std::to_string(bits) + " from " + text);
}

// The first interface of the system that passes the test.
static const iface_struct *find_probed(const std::function<bool(const iface_struct &)> &test) {
    const auto found = std::ranges::find_if(probed_iface_list, test);
    return found == probed_iface_list.end() ? nullptr : &*found;
}

static void add_by_address(const std::string &token) {
    sockaddr_storage address;
    if (!interpret_string_addr(address, token, 0)) {
        DEBUG(2, "interpret_interface: Can't find address for %s\n", token.c_str());
        return;
    }
    if (auto *iface = find_probed([&](auto &i) { return sockaddr_equal(i.ip, address); }))
        add_interface(*iface);
    else
        DEBUG(2, "interpret_interface: can't determine interface for %s\n", token.c_str());
}

// An address of a network selects the system's interface in that network, any other one is taken as
// it is.
static void add_by_address_and_mask(const std::string &token, size_t slash) {
    sockaddr_storage address;
    if (!interpret_string_addr(address, token.substr(0, slash), 0)) {
        DEBUG(2, "interpret_interface: can't determine interface for %s\n", token.c_str());
        return;
    }
    const std::string mask = token.substr(slash + 1);
    iface_struct made{};
    std::string why;
    if (!interpret_netmask(made.netmask, address, mask, &why)) {
        DEBUG(2, "interpret_interface: %s\n", why.c_str());
        return;
    }
    sockaddr_storage net;
    make_bcast(made.bcast, address, made.netmask);
    make_net(net, address, made.netmask);
    if (sockaddr_equal(address, made.bcast) || sockaddr_equal(address, net)) {
        auto *iface = find_probed([&](auto &i) { return same_net(i.ip, address, made.netmask); });
        if (!iface) {
            DEBUG(2, "interpret_interface: Can't determine ip for broadcast address %s\n",
                  token.c_str());
            return;
        }
        DEBUG(2, "interpret_interface: using netmask value %s from config file on interface %s\n",
              mask.c_str(), iface->name);
        iface_struct copy = *iface;
        copy.netmask = made.netmask;
        add_interface(copy);
        return;
    }
    DEBUG(2, "interpret_interface: Adding interface %s\n", token.c_str());
    strncpy(made.name, token.c_str(), sizeof made.name - 1);
    made.flags = IFF_BROADCAST;
    made.ip = address;
    add_interface(made);
}

// One entry of the setting "interfaces": a name or pattern, an address, or an address with its
// mask.
static void interpret_interface(const std::string &token) {
    bool matched = false;
    for (const iface_struct &iface : probed_iface_list)
        if (gen_fnmatch(token, iface.name) == 0) {
            add_interface(iface);
            matched = true;
        }
    if (matched)
        return;
    const size_t slash = token.find('/');
    if (slash == std::string::npos)
        add_by_address(token);
    else
        add_by_address_and_mask(token, slash);
}

void load_interfaces() {
    gfree_interfaces();
    probed_iface_list = get_interfaces().value_or(std::vector<iface_struct>{});
    if (!configured_interfaces.empty() && !configured_interfaces[0].empty()) {
        for (const std::string &token : configured_interfaces)
            interpret_interface(token);
        if (local_iface_list.empty())
            DEBUG(0, "WARNING: no network interfaces found\n");
        return;
    }
    if (probed_iface_list.empty()) {
        DEBUG(0, "ERROR: Could not determine network interfaces, you must use a interfaces config "
                 "line\n");
        exit(1);
    }
    for (const iface_struct &iface : probed_iface_list)
        if (iface.flags & IFF_BROADCAST)
            add_interface(iface);
}

bool interfaces_changed() {
    const auto now = get_interfaces();
    return now && !now->empty() &&
           (now->size() != probed_iface_list.size() ||
            memcmp(now->data(), probed_iface_list.data(), now->size() * sizeof(iface_struct)) != 0);
}

void gfree_interfaces() {
    local_iface_list.clear();
    probed_iface_list.clear();
}

int iface_count() { return int(local_iface_list.size()); }

int iface_count_v4_nl() {
    return int(std::ranges::count_if(local_iface_list, [](const local_iface &iface) {
        return iface.ip.ss_family == AF_INET && !is_loopback_addr(iface.ip);
    }));
}

const local_iface *get_interface(int n) {
    return n < 0 || n >= iface_count() ? nullptr : &*std::next(local_iface_list.begin(), n);
}

const sockaddr_storage *iface_n_sockaddr_storage(int n) {
    const local_iface *iface = get_interface(n);
    return iface ? &iface->ip : nullptr;
}

const sockaddr_storage *iface_n_bcast(int n) {
    const local_iface *iface = get_interface(n);
    return iface ? &iface->bcast : nullptr;
}

static std::optional<in_addr> v4_of(const sockaddr_storage *address) {
    if (!address || address->ss_family != AF_INET)
        return std::nullopt;
    return reinterpret_cast<const sockaddr_in *>(address)->sin_addr;
}

std::optional<in_addr> iface_n_ip_v4(int n) { return v4_of(iface_n_sockaddr_storage(n)); }

std::optional<in_addr> iface_n_bcast_v4(int n) {
    return iface_n_ip_v4(n) ? v4_of(iface_n_bcast(n)) : std::nullopt;
}

std::optional<in_addr> first_ipv4_iface() {
    for (const local_iface &iface : local_iface_list)
        if (const auto ip = v4_of(&iface.ip); ip && !is_zero_ip_v4(*ip))
            return ip;
    return std::nullopt;
}

bool ismyaddr(const sockaddr_storage &address) {
    return std::ranges::any_of(local_iface_list,
                               [&](auto &i) { return sockaddr_equal(i.ip, address); });
}

bool ismyip_v4(in_addr ip) { return ismyaddr(in_addr_to_sockaddr_storage(ip)); }

bool is_local_net(const sockaddr_storage &address) {
    return std::ranges::any_of(local_iface_list,
                               [&](auto &i) { return same_net(address, i.ip, i.netmask); });
}

bool is_local_net_v4(in_addr ip) { return is_local_net(in_addr_to_sockaddr_storage(ip)); }

bool iface_local(const sockaddr_storage &address) { return find_local_iface(address, true); }

const sockaddr_storage *iface_ip(const sockaddr_storage &address) {
    if (const local_iface *iface = find_local_iface(address, true))
        return &iface->ip;
    for (const local_iface &iface : local_iface_list)
        if (iface.ip.ss_family == address.ss_family)
            return &iface.ip;
    return nullptr;
}

void setup_linklocal_scope_id(sockaddr_storage &address) {
    if (address.ss_family != AF_INET6)
        return;
    for (const local_iface &iface : local_iface_list)
        if (sockaddr_equal(iface.ip, address)) {
            reinterpret_cast<sockaddr_in6 &>(address).sin6_scope_id =
                if_nametoindex(iface.name.c_str());
            return;
        }
}
