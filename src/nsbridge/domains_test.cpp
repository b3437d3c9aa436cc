#include "nsbridge/nsbclient.h"
#include "nsbridge/testing.h"

#include <gtest/gtest.h>

TEST(Domains, TheDaemonTellsAboutItself) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_NETBIOS_NAME, {.fields = {{8, "BOX"}}});
    daemon.answer(NSBR_CMD_DOMAIN_NAME, {.fields = {{8, "HOME"}}});
    struct nsbcInterfaceDetails details;
    ASSERT_EQ(nsbcInterfaceDetails(details), NSBC_ERR_SUCCESS); // without a domain of its own
    EXPECT_EQ(details.interface_version, 23u);
    EXPECT_EQ(details.separator, '\\');
    EXPECT_EQ(details.daemon_version + details.netbios_name + details.netbios_domain, "1.0BOXHOME");
    EXPECT_EQ(details.dns_domain, "");

    daemon.answer(NSBR_CMD_DOMAIN_INFO, {.fields = {{264, "home.example"}, {520, "S-1-5-21-1"}}});
    ASSERT_EQ(nsbcInterfaceDetails(details), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().text(24), "HOME");
    EXPECT_EQ(details.dns_domain, "home.example");
    daemon.answer(NSBR_CMD_DOMAIN_INFO, {.fields = {{520, "nonsense"}}});
    EXPECT_EQ(nsbcInterfaceDetails(details), NSBC_ERR_INVALID_PARAM);
}

TEST(Domains, ADomainHasFlags) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_DOMAIN_INFO, {.fields = {{8, "HOME"},
                                                    {264, "home.example"},
                                                    {520, "S-1-5-21-1"},
                                                    {776, std::string("\x01\0\xff", 3)}}});
    struct nsbcDomainInfo info;
    ASSERT_EQ(nsbcDomainInfo("HOME", info), NSBC_ERR_SUCCESS);
    EXPECT_EQ(info.short_name + " " + info.dns_name + " " + nsbcSidToString(info.sid),
              "HOME home.example S-1-5-21-1");
    EXPECT_EQ(info.domain_flags, 5u);
}

TEST(Domains, TrustsComeOneOnALine) {
    bridge_daemon daemon;
    std::vector<struct nsbcDomainInfo> trusts;
    const auto list = [&](const std::string &lines) {
        daemon.answer(NSBR_CMD_LIST_TRUSTS, {.extra = lines});
        return nsbcListTrusts(trusts);
    };
    const std::string first = "A\\a.example\\S-1-5-21-1-2-3\\Forest\\Yes\\No\\Yes\\Online";
    const std::string second = "B\\\\S-1-5-21-4\\External\\No\\Yes\\No\\Offline";
    ASSERT_EQ(list(first + "\n" + second), NSBC_ERR_SUCCESS);
    ASSERT_EQ(trusts.size(), 2u);
    EXPECT_EQ(trusts[0].short_name + trusts[0].dns_name + nsbcSidToString(trusts[0].sid),
              "Aa.exampleS-1-5-21-1-2-3");
    EXPECT_EQ(trusts[0].trust_type, 1u);
    EXPECT_EQ(trusts[0].trust_flags, 5u);
    EXPECT_EQ(trusts[0].domain_flags, 0u);
    EXPECT_EQ(trusts[1].trust_type, 3u);
    EXPECT_EQ(trusts[1].trust_flags, 2u);
    EXPECT_EQ(trusts[1].domain_flags, 8u);

    EXPECT_EQ(list(""), NSBC_ERR_DOMAIN_NOT_FOUND);
    EXPECT_EQ(list(first + "\n"), NSBC_ERR_INVALID_RESPONSE);
    EXPECT_EQ(list("A\\a\\S-1-5-21\\Other\\Yes\\No\\Yes\\Online"), NSBC_ERR_INVALID_RESPONSE);
    EXPECT_EQ(list("A\\a\\S-1-5-21\\None\\Yes\\No\\Yes"), NSBC_ERR_INVALID_RESPONSE);
    EXPECT_EQ(list("A\\a\\S-1\\None\\Yes\\No\\Yes\\Online"), NSBC_ERR_INVALID_SID);
    EXPECT_TRUE(trusts.empty());
}

TEST(Domains, TheTwoCallsForAControllerPutTheirFlagsInDifferentPlaces) {
    bridge_daemon daemon;
    const std::string guid = "12345678-9abc-def0-0123-456789abcdef";
    daemon.answer(NSBR_CMD_FIND_DC, {.fields = {{8, "\\\\dc"},
                                                {264, "\\\\192.0.2.1"},
                                                {520, bridge_number(0x10001)},
                                                {524, guid},
                                                {780, "home.example"},
                                                {1292, bridge_number(7)},
                                                {1552, "here"}}});
    nsbcDomainControllerInfo plain;
    ASSERT_EQ(nsbcLookupDomainController("HOME", 0x40, plain), NSBC_ERR_SUCCESS);
    EXPECT_EQ(plain.dc_name, "\\\\dc");
    EXPECT_EQ(daemon.log().back().text(280), "HOME");
    EXPECT_EQ(daemon.log().back().get(20), 0x40u);
    EXPECT_EQ(daemon.log().back().get(1048), 0u);

    nsbcDomainControllerInfoEx more;
    nsbcGuid wanted;
    ASSERT_EQ(nsbcStringToGuid(guid, wanted), NSBC_ERR_SUCCESS);
    ASSERT_EQ(nsbcLookupDomainControllerEx("HOME", &wanted, "site", 0x40, more), NSBC_ERR_SUCCESS);
    const bridge_request request = daemon.log().back();
    EXPECT_EQ(request.text(280) + request.text(536) + request.text(792), "HOME" + guid + "site");
    EXPECT_EQ(request.get(20), 0u);
    EXPECT_EQ(request.get(1048), 0x40u);
    EXPECT_EQ(more.dc_unc + more.dc_address + more.domain_name + more.forest_name +
                  more.dc_site_name + more.client_site_name,
              "\\\\dc\\\\192.0.2.1home.examplehere");
    EXPECT_EQ(more.dc_address_type, 1u);
    EXPECT_EQ(more.domain_guid, wanted);
    EXPECT_EQ(more.dc_flags, 7u);

    daemon.answer(NSBR_CMD_FIND_DC, {.fields = {{524, "1234"}}});
    ASSERT_EQ(nsbcLookupDomainControllerEx("HOME", nullptr, "", 0, more), NSBC_ERR_SUCCESS);
    EXPECT_FALSE(more.domain_guid);
}

TEST(Domains, WinsAnswersBothWays) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_WINS_BY_NAME, {.fields = {{8, "192.0.2.1"}}});
    daemon.answer(NSBR_CMD_WINS_BY_ADDRESS, {.fields = {{8, "BOX"}}});
    std::string address, name;
    EXPECT_EQ(nsbcResolveWinsByName("box", address), NSBC_ERR_SUCCESS);
    EXPECT_EQ(nsbcResolveWinsByIP(address, name), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().text(280), "192.0.2.1");
    EXPECT_EQ(name, "BOX");
}
