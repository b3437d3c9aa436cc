#include "config/testing.h"
#include "evhub/util_addr.h"
#include "names/wins_srv.h"

#include <arpa/inet.h>

namespace {

void set(const char *name, const char *value) { EXPECT_TRUE(lp_do_parameter(-1, name, value)); }

std::string server(const char *tag, const char *source) {
    return inet_ntoa(wins_srv_ip_tag(tag, interpret_addr2(source)));
}

TEST(WinsSrv, TheDeadArePassedOver) {
    in_child([] {
        suite_directory();
        const in_addr one = interpret_addr2("192.0.2.1"), two = interpret_addr2("192.0.2.2");
        const in_addr source = interpret_addr2("10.0.0.5");
        set("wins server", "192.0.2.1 192.0.2.2");
        EXPECT_EQ(wins_srv_count(), 2u);
        EXPECT_EQ(server("*", "10.0.0.5"), "192.0.2.1");
        wins_srv_died(one, source);
        EXPECT_EQ(server("*", "10.0.0.5"), "192.0.2.2");
        EXPECT_EQ(server("*", "10.0.0.6"), "192.0.2.1"); // alive for others
        wins_srv_died(two, source);
        EXPECT_EQ(server("*", "10.0.0.5"), "192.0.2.1");
        wins_srv_alive(two, source);
        EXPECT_EQ(server("*", "10.0.0.5"), "192.0.2.2");
        wins_srv_died({}, source);
        EXPECT_FALSE(wins_srv_is_dead({}, source));
    });
}

TEST(WinsSrv, ServersOfOneTagStandTogether) {
    in_child([] {
        suite_directory();
        set("wins server", "one:192.0.2.1 two:192.0.2.2 one:192.0.2.3");
        EXPECT_EQ(wins_srv_tags(), (std::vector<std::string>{"one", "two"}));
        EXPECT_EQ(wins_srv_count_tag("one"), 2u);
        ASSERT_EQ(wins_srv_ips("one").size(), 2u);
        EXPECT_STREQ(inet_ntoa(wins_srv_ips("one")[1]), "192.0.2.3");
        EXPECT_EQ(server("two", "10.0.0.5"), "192.0.2.2");
        EXPECT_EQ(server("*", "10.0.0.5"), "0.0.0.0");
        set("wins support", "yes");
        EXPECT_EQ(wins_srv_tags(), std::vector<std::string>{"*"});
        EXPECT_EQ(wins_srv_count_tag("one"), 1u);
        EXPECT_EQ(server("two", "10.0.0.5"), "127.0.0.1");
    });
}

} // namespace
