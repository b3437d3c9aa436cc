#include "config/dynconfig.h"
#include "config/testing.h"
#include "config/util_names.h"
#include "evhub/interface.h"
#include "names/dc_list.h"
#include "names/namecache.h"
#include "names/test_dns.h"
#include "names/testing.h"

#include <fstream>

namespace {

// Controllers of SALES, our own domain, and of OTHER stand in an lmhosts file.
void in_domain(const std::function<void()> &body) {
    in_child([&] {
        const std::string path = suite_directory() + "/lmhosts";
        std::ofstream(path) << "10.0.0.1 sales#1c\n192.0.2.1 sales#1c\n2001:db8::1 sales#1c\n"
                               "192.0.2.2 sales#1c\n192.0.2.7 other#1c\n192.0.2.8 named#20\n";
        set_dyn_LMHOSTSFILE(path);
        lp_set_name_resolve_order("lmhosts");
        set_global_myworkgroup("SALES");
        interfaces_configure({"192.0.2.5/24"});
        load_interfaces();
        body();
    });
}

std::string controllers(const std::string &domain) {
    std::vector<ip_service> list;
    return get_sorted_dc_list(domain, "HQ", list, false) == NT_STATUS_OK ? ipstr_list_make(list)
                                                                         : "none";
}

void set(const char *name, const char *value) { EXPECT_TRUE(lp_do_parameter(-1, name, value)); }

TEST(DcList, WithoutAPreferenceTheNearestComesFirst) {
    in_domain([] {
        EXPECT_EQ(controllers("sales"), "192.0.2.1:0,192.0.2.2:0,10.0.0.1:0,[2001:db8::1]:0");
        set("password server", "");
        EXPECT_EQ(controllers("sales"), "192.0.2.1:0,192.0.2.2:0,10.0.0.1:0,[2001:db8::1]:0");
        EXPECT_EQ(controllers("nobody"), "none");
    });
}

TEST(DcList, TheSettingNamesThemForTheOwnDomainAlone) {
    in_domain([] {
        const std::string found = "10.0.0.1:0,192.0.2.1:0,192.0.2.2:0";
        set("password server", "[::1]:3268, 127.0.0.4, *");
        EXPECT_EQ(controllers("sales"), "127.0.0.4:0," + found + ",[::1]:3268,[2001:db8::1]:0");
        EXPECT_EQ(controllers("other"), "192.0.2.7:0");
        set("password server", "named:389 2001:db8::9 missing 192.0.2.8:389 192.0.2.8");
        EXPECT_EQ(controllers("sales"), "192.0.2.8:389,192.0.2.8:0,[2001:db8::9]:0");
    });
}

TEST(DcList, ServersThatFailedAMomentAgoAreMissing) {
    in_domain([] {
        set("password server", "named *");
        add_failed_connection_entry("sales", "192.0.2.8", NT_STATUS_IO_TIMEOUT);
        add_failed_connection_entry("sales", "192.0.2.1", NT_STATUS_IO_TIMEOUT);
        EXPECT_EQ(controllers("sales"), "192.0.2.2:0,10.0.0.1:0,[2001:db8::1]:0");
    });
}

TEST(DcList, TheServerUsedLastIsTriedFirst) {
    in_domain([] {
        const no_log quiet;
        EXPECT_FALSE(saf_store("other", ""));
        EXPECT_TRUE(saf_store("other", "192.0.2.8"));
        EXPECT_EQ(saf_fetch("OTHER"), "192.0.2.8");
        EXPECT_EQ(controllers("other"), "192.0.2.8:0,192.0.2.7:0");
        EXPECT_TRUE(saf_join_store("other", "192.0.2.9"));
        EXPECT_EQ(saf_fetch("other"), "192.0.2.9");
        saf_delete("Other");
        EXPECT_FALSE(saf_fetch("other"));
    });
}

TEST(DcList, DnsIsAskedOnlyWhereHostsMayBe) {
    in_domain([] {
        udp_peer server("127.0.0.1", 0, [](std::span<const uint8_t> question) {
            DATA_BLOB reply(question.begin(), question.end());
            put_be16(&reply[2], 0x8183); // there is no such name
            return udp_peer::replies{reply};
        });
        use_dns_server(server.port());
        std::vector<ip_service> list;
        lp_set_name_resolve_order("wins bcast");
        EXPECT_EQ(get_sorted_dc_list("sales", {}, list, true), NT_STATUS_NO_LOGON_SERVERS);
        EXPECT_EQ(server.asked(), 0);
        lp_set_name_resolve_order("LMhosts wins"); // counts, too: domains are run with it
        EXPECT_EQ(get_sorted_dc_list("sales", {}, list, true), NT_STATUS_NO_LOGON_SERVERS);
        EXPECT_EQ(server.asked(), 1);
    });
}

} // namespace
