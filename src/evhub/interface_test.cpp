#include "base/testing.h"
#include "evhub/interface.h"
#include "evhub/socket_names.h"

#include <arpa/inet.h>
#include <linux/ipv6.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>

namespace {

sockaddr_storage addr(const char *text) {
    in_addr v4;
    in6_addr v6;
    if (inet_pton(AF_INET, text, &v4) == 1)
        return in_addr_to_sockaddr_storage(v4);
    EXPECT_EQ(inet_pton(AF_INET6, text, &v6), 1) << text;
    return in6_addr_to_sockaddr_storage(v6);
}

TEST(addresses, predicates) {
    const struct {
        const char *text;
        bool any, loopback, broadcast;
    } cases[] = {{"0.0.0.0", true, false, false},
                 {"::", true, false, false},
                 {"127.0.0.1", false, true, false},
                 {"127.0.0.2", false, false, false},
                 {"::1", false, true, false},
                 {"10.0.0.1", false, false, false},
                 {"255.255.255.255", false, false, true},
                 {"ff02::1", false, false, true}};
    for (const auto &c : cases) {
        EXPECT_EQ(is_address_any(addr(c.text)), c.any) << c.text;
        EXPECT_EQ(is_loopback_addr(addr(c.text)), c.loopback) << c.text;
        EXPECT_EQ(is_broadcast_addr(addr(c.text)), c.broadcast) << c.text;
        EXPECT_EQ(print_sockaddr(addr(c.text)), c.text);
    }
    EXPECT_EQ(print_canonical_sockaddr(addr("::1")), "[::1]");
    EXPECT_EQ(print_canonical_sockaddr(addr("10.1.2.3")), "10.1.2.3");
}

TEST(addresses, comparison_ignores_ports) {
    sockaddr_storage a = addr("192.168.1.5"), b = a;
    set_sockaddr_port(b, 445);
    EXPECT_EQ(get_sockaddr_port(b), 445);
    EXPECT_TRUE(sockaddr_equal(a, b));
    EXPECT_FALSE(sockaddr_equal(a, addr("::1")));
    EXPECT_TRUE(same_net(a, addr("192.168.1.200"), addr("255.255.255.0")));
    EXPECT_FALSE(same_net(a, addr("192.168.2.5"), addr("255.255.255.0")));
    EXPECT_FALSE(same_net(a, addr("::1"), addr("255.255.255.0")));
}

TEST(addresses, texts) {
    EXPECT_TRUE(is_ipaddress("fe80::1%lo"));
    EXPECT_FALSE(is_ipaddress("fe80::1%none"));
    EXPECT_FALSE(is_ipaddress("10.0.0"));
    EXPECT_TRUE(is_ipaddress("10.0.0.1"));
    EXPECT_EQ(interpret_addr("255.255.255.255"), 0u);
    EXPECT_EQ(interpret_addr("10.0.0.1"), htonl(0x0A000001));
    sockaddr_storage address;
    EXPECT_TRUE(interpret_string_addr(address, "10.0.0.1", AI_NUMERICHOST));
    EXPECT_EQ(print_sockaddr(address), "10.0.0.1");
    EXPECT_FALSE(interpret_string_addr(address, "localhost", AI_NUMERICHOST));
}

// Whatever addresses this host has: here an IPv6 one beside the loopback.
TEST(addresses, one_needs_no_other_of_its_family) {
    in_child([] {
        if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0)
            return;
        const unique_fd fd(socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        in6_ifreq own{};
        inet_pton(AF_INET6, "2001:db8::1", &own.ifr6_addr);
        own.ifr6_prefixlen = 128;
        own.ifr6_ifindex = int(if_nametoindex("lo"));
        if (ioctl(fd.get(), SIOCSIFADDR, &own) != 0)
            return;
        sockaddr_storage address;
        EXPECT_TRUE(interpret_string_addr(address, "127.0.0.1", 0));
        EXPECT_EQ(print_sockaddr(address), "127.0.0.1");
    });
}

TEST(addresses, masks) {
    const struct {
        const char *address, *mask, *result; // null: the reason follows
        const char *why = "";
    } cases[] = {
        {"10.0.0.1", "8", "255.0.0.0"},
        {"10.0.0.1", "32", "255.255.255.255"},
        {"10.0.0.1", "0", "0.0.0.0"},
        {"10.0.0.1", "255.255.0.0", "255.255.0.0"},
        {"2001:db8::1", "10", "ffc0::"},
        {"2001:db8::1", "128", "ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff"},
        {"10.0.0.1", "33", nullptr, "can't apply netmask value 33 from 33"},
        {"10.0.0.1", "08", nullptr, "can't determine netmask value from 08"},
        {"10.0.0.1", "", nullptr, "can't determine netmask value from "},
        {"2001:db8::1", "129", nullptr, "can't apply netmask value 129 from 129"},
    };
    for (const auto &c : cases) {
        sockaddr_storage mask;
        std::string why;
        EXPECT_EQ(interpret_netmask(mask, addr(c.address), c.mask, &why), c.result != nullptr)
            << c.mask;
        EXPECT_EQ(why, c.why);
        if (c.result) {
            EXPECT_EQ(print_sockaddr(mask), c.result) << c.mask;
        }
    }
}

class interfaces : public testing::Test {
  protected:
    void TearDown() override { gfree_interfaces(); }
    void load(std::vector<std::string> entries) {
        interfaces_configure(std::move(entries));
        load_interfaces();
    }
    std::string ip(int n) {
        const sockaddr_storage *address = iface_n_sockaddr_storage(n);
        return address ? print_sockaddr(*address) : "none";
    }
};

TEST_F(interfaces, addresses_with_masks) {
    load({"192.0.2.10/24", "192.0.2.10/16", "bad/24", "198.51.100.7/255.255.255.128"});
    ASSERT_EQ(iface_count(), 2); // the same address counts once
    EXPECT_EQ(ip(0), "198.51.100.7");
    EXPECT_EQ(print_sockaddr(*iface_n_bcast(0)), "198.51.100.127");
    EXPECT_EQ(get_interface(1)->name, "192.0.2.10/24");
    EXPECT_EQ(ip(2), "none");
    EXPECT_FALSE(iface_n_ip_v4(-1));

    EXPECT_TRUE(ismyaddr(addr("192.0.2.10")));
    EXPECT_FALSE(ismyaddr(addr("192.0.2.11")));
    EXPECT_TRUE(is_local_net(addr("192.0.2.11")));
    EXPECT_EQ(print_sockaddr(*iface_ip(addr("192.0.2.99"))), "192.0.2.10");
    EXPECT_EQ(print_sockaddr(*iface_ip(addr("203.0.113.1"))), "198.51.100.7"); // of the same family
    EXPECT_EQ(iface_ip(addr("2001:db8::1")), nullptr);
}

TEST_F(interfaces, loopback_must_be_named) {
    load({"lo"});
    ASSERT_GE(iface_count(), 1);
    EXPECT_TRUE(ismyaddr(addr("127.0.0.1")));
    EXPECT_EQ(iface_count_v4_nl(), 0);
    EXPECT_FALSE(interfaces_changed());
    load({"L*"}); // a pattern, in any case
    EXPECT_TRUE(ismyaddr(addr("127.0.0.1")));
    load({"127.0.0.1"});
    EXPECT_EQ(ip(0), "127.0.0.1");
    load({"127.0.0.0/8"}); // the network that it is in
    ASSERT_EQ(iface_count(), 1);
    EXPECT_EQ(get_interface(0)->name, "lo");
}

TEST_F(interfaces, as_the_system_reports_them) {
    const auto found = get_interfaces();
    ASSERT_TRUE(found);
    for (size_t i = 0; i < found->size(); i++) {
        EXPECT_TRUE((*found)[i].flags & IFF_UP);
        if (i > 0) { // IPv6 first
            EXPECT_GE((*found)[i - 1].ip.ss_family, (*found)[i].ip.ss_family);
        }
    }
}

} // namespace
