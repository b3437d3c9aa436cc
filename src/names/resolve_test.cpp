#include "config/dynconfig.h"
#include "config/testing.h"
#include "evhub/socket_names.h"
#include "names/dns.h"
#include "names/namecache.h"
#include "names/nmb_name.h"
#include "names/resolve.h"

#include <fstream>

namespace {

// Each look-up in a process of its own, with an empty cache and this lmhosts file.
void with_lmhosts(const std::string &text, const std::function<void()> &body) {
    in_child([&] {
        const std::string path = suite_directory() + "/lmhosts";
        std::ofstream(path) << text;
        set_dyn_LMHOSTSFILE(path);
        body();
    });
}

std::string look_up(const std::string &order, const std::string &name, int type = 0x20) {
    std::vector<ip_service> list;
    const NTSTATUS status = internal_resolve_name(name, type, {}, list, order);
    if (status == NT_STATUS_OK)
        return ipstr_list_make(list);
    EXPECT_TRUE(list.empty());
    return status == NT_STATUS_UNSUCCESSFUL ? "not found" : "refused";
}

TEST(Resolve, AsksTheMethodsInTheirOrder) {
    with_lmhosts("192.0.2.1 localhost\n192.0.2.2 pdc#1b\n", [] {
        const no_log quiet;
        EXPECT_EQ(look_up("nonsense;LMHOSTS, host", "localhost"), "192.0.2.1:0");
        EXPECT_TRUE(namecache_delete("localhost", 0x20));
        EXPECT_NE(look_up("", "localhost").find("127.0.0.1:0"), std::string::npos); // as "host"
        EXPECT_EQ(look_up("lmhosts", "pdc"), "not found");
        EXPECT_EQ(look_up("host lmhosts", "PDC", 0x1b), "192.0.2.2:0"); // hosts have no such type
        EXPECT_EQ(look_up("NULL", "other"), "refused");
        EXPECT_EQ(look_up("NULL", "192.0.2.77"), "192.0.2.77:0");
    });
}

TEST(Resolve, RemembersWhatItFound) {
    with_lmhosts("192.0.2.1 fs\n", [] {
        EXPECT_EQ(look_up("lmhosts", "fs"), "192.0.2.1:0");
        set_dyn_LMHOSTSFILE("/nonexistent");
        EXPECT_EQ(look_up("null", "FS"), "192.0.2.1:0");
        EXPECT_EQ(look_up("lmhosts", "fs", 0), "not found");
    });
}

TEST(Resolve, ADomainHasSeveralControllers) {
    with_lmhosts("192.0.2.1 sales#1c\n192.0.2.2 sales\n192.0.2.1 sales\n192.0.2.3 sales#20\n", [] {
        EXPECT_EQ(look_up("lmhosts", "sales", NBT_NAME_LOGON), "192.0.2.1:0,192.0.2.2:0");
        EXPECT_EQ(look_up("lmhosts", "sales", NBT_NAME_SERVER), "192.0.2.2:0");
    });
}

TEST(Resolve, GivesOnlyAddressesThatOneCanConnectTo) {
    const char *table =
        "nowhere lost\n"
        "0.0.0.0 dc#1c\n255.255.255.255 dc#1c\n2001:db8::1 dc#1c\n192.0.2.1 dc#1c\n";
    with_lmhosts(table, [] {
        const no_log quiet;
        lp_set_name_resolve_order("lmhosts host");
        sockaddr_storage address;
        EXPECT_TRUE(resolve_name("dc", address, NBT_NAME_LOGON, false));
        EXPECT_EQ(print_sockaddr(address), "2001:db8::1");
        EXPECT_TRUE(resolve_name("dc", address, NBT_NAME_LOGON, true));
        EXPECT_EQ(print_sockaddr(address), "192.0.2.1");
        std::vector<sockaddr_storage> all;
        EXPECT_EQ(resolve_name_list("dc", NBT_NAME_LOGON, all), NT_STATUS_OK);
        EXPECT_EQ(all.size(), 2u);

        // A bad line of the table hides its name from the methods behind it.
        EXPECT_FALSE(resolve_name("lost", address, NBT_NAME_SERVER, false));
        EXPECT_EQ(resolve_name_list("lost", 0x20, all), NT_STATUS_BAD_NETWORK_NAME);
        EXPECT_EQ(resolve_name_list("dc", NBT_NAME_PDC, all), NT_STATUS_UNSUCCESSFUL);
        EXPECT_EQ(resolve_name_list("::1", 0x20, all), NT_STATUS_OK);
        EXPECT_EQ(all.size(), 1u);
    });
}

TEST(Resolve, ASiteIsRememberedForItsRealm) {
    with_lmhosts("", [] {
        EXPECT_FALSE(stored_sitename_changed("example.lan", {}));
        EXPECT_TRUE(sitename_store("example.lan", "HQ"));
        EXPECT_EQ(sitename_fetch("EXAMPLE.LAN"), "HQ");
        EXPECT_FALSE(stored_sitename_changed("example.lan", "hq"));
        EXPECT_TRUE(stored_sitename_changed("example.lan", {}));
        EXPECT_TRUE(sitename_store("example.lan", ""));
        EXPECT_FALSE(sitename_fetch("example.lan"));
        const no_log quiet;
        EXPECT_FALSE(sitename_store("", "HQ"));
    });
}

} // namespace
