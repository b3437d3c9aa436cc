#include "config/testing.h"
#include "dbwrap/gencache.h"
#include "evhub/util_addr.h"
#include "names/namecache.h"

#include <ctime>

namespace {

// The cache stays open for the life of a process: each test has one of its own.
void with_cache(const std::function<void()> &body) {
    in_child([&] {
        suite_directory();
        body();
    });
}

TEST(Namecache, RemembersAddressesWhateverTheCase) {
    with_cache([] {
        const std::string text = "192.0.2.1:0,192.0.2.2:389,[2001:db8::1]:445";
        EXPECT_TRUE(namecache_store("fred", 0x20, ipstr_list_parse(text)));
        std::string value;
        time_t timeout;
        EXPECT_TRUE(gencache_get("NBT/FRED#20", &value, &timeout));
        EXPECT_EQ(value, text);
        EXPECT_NEAR(double(timeout), double(time(nullptr) + 660), 5);

        std::vector<ip_service> list;
        EXPECT_FALSE(namecache_store("fred", 0x20, {}));
        EXPECT_TRUE(namecache_fetch("Fred", 0x20, list));
        EXPECT_EQ(ipstr_list_make(list), text);
        EXPECT_FALSE(namecache_fetch("Fred", 0x1b, list));

        EXPECT_FALSE(namecache_store("fred", 0xDCDC, ipstr_list_parse(text)));
        EXPECT_FALSE(namecache_fetch("fred", 0xDCDC, list));
        EXPECT_TRUE(namecache_store("m\xf6ller", 0x20, ipstr_list_parse(text)));
        EXPECT_FALSE(namecache_fetch("m\xfcller", 0x20, list));
        EXPECT_TRUE(namecache_delete("FRED", 0x20));
        EXPECT_FALSE(namecache_fetch("fred", 0x20, list));
    });
}

TEST(Namecache, AnAddressThatCannotBeReadIsNone) {
    with_cache([] {
        const time_t later = time(nullptr) + 60;
        std::vector<ip_service> list;
        gencache_set("NBT/FRED#20", "[fe80::1%gone]:0,192.0.2.1:0", later);
        EXPECT_TRUE(namecache_fetch("fred", 0x20, list));
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.1:0");
        gencache_set("NBT/FRED#20", "[fe80::1%gone]:0", later);
        EXPECT_FALSE(namecache_fetch("fred", 0x20, list));
    });
}

TEST(Namecache, AFlushTakesNamesAndStatusButNothingElse) {
    with_cache([] {
        sockaddr_storage host;
        ASSERT_TRUE(interpret_string_addr(host, "192.0.2.7", AI_NUMERICHOST));
        namecache_store("fred", 0, ipstr_list_parse("192.0.2.1:0"));
        EXPECT_TRUE(namecache_status_store("*", 0, 0x20, host, "FRED"));
        add_failed_connection_entry("SALES", "dc1", NT_STATUS_IO_TIMEOUT);
        std::string name;
        EXPECT_TRUE(namecache_status_fetch("*", 0, 0x20, host, name));
        EXPECT_EQ(name, "FRED");
        EXPECT_FALSE(namecache_status_fetch("*", 0, 0x1b, host, name));

        namecache_flush();
        std::vector<ip_service> list;
        EXPECT_FALSE(namecache_fetch("fred", 0, list));
        EXPECT_FALSE(namecache_status_fetch("*", 0, 0x20, host, name));
        EXPECT_EQ(check_negative_conn_cache("SALES", "dc1"), NT_STATUS_IO_TIMEOUT);
    });
}

TEST(Namecache, ATimeoutOfZeroRemembersNothing) {
    with_cache([] {
        EXPECT_TRUE(lp_do_parameter(-1, "name cache timeout", "0"));
        EXPECT_FALSE(namecache_enable());
        namecache_store("fred", 0x20, ipstr_list_parse("192.0.2.1:0"));
        std::vector<ip_service> list;
        EXPECT_FALSE(namecache_fetch("fred", 0x20, list));
    });
}

TEST(Namecache, FailedServersAreForgottenByTheDomainAlone) {
    with_cache([] {
        add_failed_connection_entry("S*", "dc1", NT_STATUS_IO_TIMEOUT);
        add_failed_connection_entry("SALES", "dc1", NT_STATUS_ACCESS_DENIED);
        add_failed_connection_entry("SALES", "dc2", NT_STATUS_OK);
        EXPECT_EQ(check_negative_conn_cache("SALES", "dc2"), NT_STATUS_OK);
        flush_negative_conn_cache_for_domain("S*"); // a name, no pattern
        EXPECT_EQ(check_negative_conn_cache("S*", "dc1"), NT_STATUS_OK);
        EXPECT_EQ(check_negative_conn_cache("SALES", "dc1"), NT_STATUS_ACCESS_DENIED);

        time_t timeout;
        EXPECT_TRUE(gencache_get("NEG_CONN_CACHE/SALES,dc1", nullptr, &timeout));
        EXPECT_NEAR(double(timeout), double(time(nullptr) + 30), 5);
        gencache_set("NEG_CONN_CACHE/SALES,dc3", "c0000022x", timeout);
        const no_log quiet;
        EXPECT_EQ(check_negative_conn_cache("SALES", "dc3"), NT_STATUS_INTERNAL_ERROR);
    });
}

} // namespace
