#include "config/access.h"
#include "evhub/testing.h"

TEST(HostAccess, Lists) {
    using list = std::vector<std::string>;
    const struct {
        list allow, deny;
        const char *name, *address;
        bool allowed;
    } cases[] = {
        {{"192.168.1."}, {}, "", "192.168.1.77", true},
        {{"192.168.1."}, {}, "", "192.168.10.7", false},
        {{"ALL", "except", "10.0.0.1"}, {}, "", "10.0.0.1", false},
        {{"ALL", "except", "10.0.0.1"}, {}, "", "10.0.0.2", true},
        {{}, {"ALL"}, "", "127.0.0.1", false},
        {{"127."}, {"ALL"}, "", "127.0.0.1", true},
        {{}, {"10."}, "", "127.0.0.1", true},
        {{"10.0.0.0/8"}, {}, "", "10.1.2.3", true},
        {{"10.0.0.0/255.0.0.0"}, {}, "", "10.1.2.3", true},
        {{"10.0.0.0/8"}, {}, "", "11.1.2.3", false},
        {{"10.0.0.0/8"}, {}, "", "::ffff:10.1.2.3", true},
        {{"[fe80::]/10"}, {}, "", "fe80::1", true},
        {{"fe80::1/128"}, {}, "", "fe80::1", true},
        {{"fe80::1/128"}, {}, "", "fe80::2", false},
        {{}, {"fe80::1"}, "", "fe80::1%lo", false},
        {{"fe80::1%eth1"}, {}, "", "fe80::1%lo", false},
        {{}, {"2001:DB8:0::1"}, "", "2001:db8::1", false},
        {{"10.0.0.0/x"}, {}, "", "10.1.2.3", false},
        {{"LOCAL"}, {}, "host", "1.2.3.4", true},
        {{"LOCAL"}, {}, "host.example", "1.2.3.4", false},
        {{"LOCAL"}, {}, "host.example", "2001:db8::1", false},
        {{"LOCAL"}, {}, "2001_db8__1", "2001:db8::1", false}, // the "name" of one without a name
        {{".example"}, {}, "host.EXAMPLE", "1.2.3.4", true},
        {{"host."}, {}, "host.example", "1.2.3.4", true},
        // Whoever has a domain of his own can name a host like an address.
        {{"192.168.1."}, {}, "192.168.1.example", "1.2.3.4", false},
        {{"192.168.*"}, {}, "192.168.1.example", "1.2.3.4", false},
        {{"h*t"}, {}, "host", "1.2.3.4", true},
        {{"a"}, {"b"}, "c", "1.2.3.4", true},
        {{"a"}, {"b"}, "b", "1.2.3.4", false},
        {{"b"}, {"b"}, "b", "1.2.3.4", true},
    };
    for (const auto &one : cases)
        EXPECT_EQ(allow_access(one.deny, one.allow, one.name, one.address), one.allowed)
            << (one.allow.empty() ? "-" : one.allow[0]) << " " << one.name << " " << one.address;
}

// A socket that serves IPv6 as well sees the client as ::ffff:127.0.0.1.
TEST(HostAccess, ByNameWhateverTheSocketServes) {
    for (const char *any : {"0.0.0.0", "::"}) {
        sockaddr_storage address, server;
        ASSERT_TRUE(interpret_string_addr(address, any, AI_NUMERICHOST));
        const unique_fd listening(open_socket_in(SOCK_STREAM, 0, 0, address, false));
        if (!listening)
            GTEST_SKIP() << "no IPv6 here";
        ASSERT_EQ(listen(listening.get(), 1), 0);
        ASSERT_TRUE(interpret_string_addr(server, "127.0.0.1", AI_NUMERICHOST));
        int near = -1;
        ASSERT_EQ(open_socket_out(server, uint16_t(get_socket_port(listening.get())), 1000, near),
                  NT_STATUS_OK);
        const unique_fd client(near), peer(accept(listening.get(), nullptr, nullptr));
        const no_log quiet;
        EXPECT_FALSE(check_access(peer.get(), {}, {"localhost"})) << any;
        EXPECT_TRUE(check_access(peer.get(), {"localhost"}, {"ALL"})) << any;
        EXPECT_TRUE(check_access(peer.get(), {}, {"elsewhere"})) << any;
    }
}
