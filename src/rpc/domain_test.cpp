// Talks with a domain controller: names, machines, logons, and pipes that machines protect.
#include "base/test_server.h"
#include "base/testing.h"
#include "config/util_names.h"
#include "crypto/password_hash.h"
#include "crypto/responses.h"
#include "ndr/echo.h"
#include "ndr/lsarpc.h"
#include "ndr/netr.h"
#include "rpc/binding.h"
#include "rpc/cli_lsarpc.h"
#include "rpc/cli_netlogon.h"
#include "rpc/cli_pipe_open.h"
#include "rpc/loopback.h"
#include "rpc/test_domain.h"

class Domain : public testing::Test {
  protected:
    std::map<std::string, test_account> users{{"BOX$", {"secret"}}, {"alice", {"OldPass1"}}};
    test_domain domain{users};
    rpc_peer peer;
    hmem_frame frame;
    rpc_pipe_client *client = nullptr;

    Domain() { domain.serve(peer); }
    ~Domain() { EXPECT_EQ(peer.faults, ""); }

    void open(const ndr_interface_table &table,
              std::unique_ptr<cli_pipe_auth_data> auth = std::make_unique<cli_pipe_auth_data>()) {
        client = loopback_client(frame, peer, table);
        ASSERT_EQ(rpc_pipe_bind(client, std::move(auth)), NT_STATUS_OK);
    }
    NTSTATUS set_up(uint32_t &flags) {
        return rpccli_netlogon_setup_creds(client, global_myname(), "BOX", nt_hash_of("secret"), 2,
                                           flags);
    }
};

// ---- names

TEST_F(Domain, NamesAndSidsAreFoundWithAndWithoutAHandle) {
    open(ndr_table_lsarpc);
    policy_handle policy;
    EXPECT_EQ(rpccli_lsa_open_policy(client, true, 1, policy), NT_STATUS_OK);
    EXPECT_EQ(rpccli_lsa_open_policy2(client, false, 1, policy), NT_STATUS_OK);
    EXPECT_FALSE(policy_handle_empty(policy));

    for (auto look_up : {rpccli_lsa_lookup_names, rpccli_lsa_lookup_names4}) {
        std::vector<lsa_found_sid> found;
        EXPECT_EQ(look_up(client, policy, {"DOM\\alice", "nobody"}, 1, found),
                  STATUS_SOME_UNMAPPED);
        ASSERT_EQ(found.size(), 2u);
        EXPECT_EQ(dom_sid_string(found[0].sid), "S-1-5-21-1-2-3-1000");
        EXPECT_EQ(found[0].domain, "DOM");
        EXPECT_EQ(found[0].type, SID_NAME_USER);
        EXPECT_EQ(found[1].sid, dom_sid());
        EXPECT_EQ(found[1].type, SID_NAME_UNKNOWN);
        EXPECT_EQ(look_up(client, policy, {"alice"}, 1, found), NT_STATUS_OK);
        EXPECT_EQ(look_up(client, policy, {"nobody"}, 1, found), NT_STATUS_NONE_MAPPED);
        EXPECT_TRUE(found.empty());
    }
    const dom_sid alice = *dom_sid_parse_hmem("S-1-5-21-1-2-3-1000");
    for (auto look_up : {rpccli_lsa_lookup_sids, rpccli_lsa_lookup_sids3}) {
        std::vector<lsa_found_name> found;
        EXPECT_EQ(look_up(client, policy, std::vector{alice}, found), NT_STATUS_OK);
        EXPECT_EQ(look_up(client, policy, std::vector{dom_sid(), alice}, found),
                  STATUS_SOME_UNMAPPED);
        ASSERT_EQ(found.size(), 2u);
        EXPECT_EQ(found[0].type, SID_NAME_UNKNOWN);
        EXPECT_EQ(found[1].domain + "\\" + found[1].name, "DOM\\alice");
        EXPECT_EQ(found[1].type, SID_NAME_USER);
        EXPECT_EQ(look_up(client, policy, std::vector{dom_sid()}, found), STATUS_SOME_UNMAPPED);
    }
}

TEST_F(Domain, AServerMayKnowOtherTypes) {
    peer.on<lsa_LookupSids>(ndr_table_lsarpc, [](auto &call) {
        call.out.count = 1;
        call.out.domains.emplace().domains.entries.resize(1);
        call.out.names.entries = {{0xFFFF, {}, 0}};
    });
    open(ndr_table_lsarpc);
    std::vector<lsa_found_name> found;
    ASSERT_EQ(rpccli_lsa_lookup_sids(client, {}, std::vector<dom_sid>(1), found), NT_STATUS_OK);
    EXPECT_EQ(found[0].type, 0xFFFFu);
}

TEST_F(Domain, AnUnknownNameInAKnownDomainSpoilsNoOther) {
    peer.on<lsa_LookupNames4>(ndr_table_lsarpc, [](auto &call) {
        call.out.count = 1;
        call.out.domains.emplace().domains.entries.resize(1);
        call.out.sids.entries = {{SID_NAME_USER, dom_sid(), 0, 0}, {SID_NAME_UNKNOWN, {}, 0, 0}};
        call.out.result = STATUS_SOME_UNMAPPED;
    });
    open(ndr_table_lsarpc);
    std::vector<lsa_found_sid> found;
    EXPECT_EQ(rpccli_lsa_lookup_names4(client, {}, {"alice", "nobody"}, 1, found),
              STATUS_SOME_UNMAPPED);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[1].sid, dom_sid());
    EXPECT_EQ(found[1].type, SID_NAME_UNKNOWN);
}

TEST_F(Domain, ManySidsGoInSeveralRequests) {
    std::vector<size_t> requests;
    peer.on<lsa_LookupSids3>(ndr_table_lsarpc, [&](auto &call) {
        requests.push_back(call.in.sids.entries.size());
        call.out.result = NT_STATUS_NONE_MAPPED;
    });
    open(ndr_table_lsarpc);
    std::vector<lsa_found_name> found;
    EXPECT_EQ(rpccli_lsa_lookup_sids3(client, {}, std::vector<dom_sid>(2500), found),
              STATUS_SOME_UNMAPPED);
    EXPECT_EQ(requests, (std::vector<size_t>{1000, 1000, 500}));
    EXPECT_EQ(found.size(), 2500u);
}

TEST_F(Domain, AnAnswerThatPointsBeyondItselfGivesNothing) {
    no_log quiet;
    struct {
        const char *what;
        size_t entries;
        uint32_t index;
        std::optional<lsa_RefDomainList> domains;
        std::optional<NTSTATUS> fault = {};
    } cases[] = {
        {"no domains", 1, 0, {}},
        {"a domain behind the last", 1, 1, lsa_RefDomainList{{0, {{}}}, 0}},
        {"a domain without a SID", 1, 0, lsa_RefDomainList{{0, {{}}}, 0}},
        {"no entry", 0, 0, lsa_RefDomainList{{0, {{}}}, 0}},
        {"one too many", 2, lsa_no_domain, lsa_RefDomainList{{0, {{}}}, 0}},
        {"a fault that looks like a result", 1, 0, {}, STATUS_SOME_UNMAPPED},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        peer.on<lsa_LookupNames>(ndr_table_lsarpc, [&](auto &call) {
            if (c.fault)
                throw rpc_fault{uint32_t(*c.fault)};
            call.out.count = 1;
            call.out.domains = c.domains;
            call.out.sids.entries.assign(c.entries, {SID_NAME_USER, 1000, c.index});
        });
        peer.on<lsa_LookupSids>(ndr_table_lsarpc, [&](auto &call) {
            if (c.fault)
                throw rpc_fault{uint32_t(*c.fault)};
            call.out.count = 1;
            call.out.domains = c.domains;
            call.out.names.entries.assign(c.entries, {SID_NAME_USER, {}, c.index});
        });
        open(ndr_table_lsarpc);
        std::vector<lsa_found_sid> sids(3);
        EXPECT_EQ(rpccli_lsa_lookup_names(client, {}, {"alice"}, 1, sids),
                  NT_STATUS_INVALID_NETWORK_RESPONSE);
        EXPECT_TRUE(sids.empty());
        std::vector<lsa_found_name> names(3);
        const bool needs_sid = std::string_view(c.what) != "a domain without a SID";
        EXPECT_EQ(rpccli_lsa_lookup_sids(client, {}, std::vector<dom_sid>(1), names),
                  needs_sid ? NT_STATUS_INVALID_NETWORK_RESPONSE : NT_STATUS_OK);
        EXPECT_EQ(names.empty(), needs_sid);
    }
}

// ---- machines

TEST_F(Domain, AMachineProvesItselfAndChangesItsPassword) {
    for (uint32_t offer : {NETLOGON_NEG_ALL, NETLOGON_NEG_ALL & ~NETLOGON_NEG_PASSWORD_SET2,
                           NETLOGON_NEG_ALL & ~NETLOGON_NEG_STRONG_KEYS, 0u}) {
        SCOPED_TRACE(offer);
        users["BOX$"].password = "secret";
        domain.negotiate_flags = offer;
        open(ndr_table_netlogon);
        uint32_t flags = NETLOGON_NEG_ALL;
        ASSERT_EQ(set_up(flags), NT_STATUS_OK);
        EXPECT_EQ(flags, offer);

        std::string password = "secret";
        for (const std::string next : {"Second1", "Third1"}) {
            EXPECT_EQ(rpccli_netlogon_set_trust_password(client, "BOX", nt_hash_of(password),
                                                         secret(next), nt_hash_of(next), 2),
                      NT_STATUS_OK);
            password = next;
        }
        const bool in_clear = offer & NETLOGON_NEG_PASSWORD_SET2;
        EXPECT_EQ(users["BOX$"].password, in_clear ? password : "secret");
        open(ndr_table_netlogon); // with the new one
        EXPECT_EQ(rpccli_netlogon_set_trust_password(client, "BOX", nt_hash_of(password),
                                                     secret("secret"), nt_hash_of("secret"), 2),
                  NT_STATUS_OK);
    }
}

TEST_F(Domain, ARefusedMachineTriesOnceMore) {
    no_log quiet;
    int tries = 0;
    peer.on<netr_ServerAuthenticate2>(ndr_table_netlogon, [&](auto &call) {
        tries++;
        EXPECT_EQ(call.in.negotiate_flags, tries == 1 ? NETLOGON_NEG_ALL : 0x1234u);
        call.out.negotiate_flags = 0x1234;
        call.out.result = NT_STATUS_ACCESS_DENIED;
    });
    open(ndr_table_netlogon);
    uint32_t flags = NETLOGON_NEG_ALL;
    EXPECT_EQ(set_up(flags), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(tries, 2);
    EXPECT_EQ(flags, NETLOGON_NEG_ALL);
    EXPECT_FALSE(client->dc);

    open(ndr_table_lsarpc);
    const size_t sent = loopback_of(client).sent.size();
    EXPECT_EQ(set_up(flags), NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(loopback_of(client).sent.size(), sent);
}

TEST_F(Domain, AControllerMustKnowThePasswordToo) {
    no_log quiet;
    peer.on<netr_ServerAuthenticate2>(
        ndr_table_netlogon, [](auto &call) { call.out.negotiate_flags = call.in.negotiate_flags; });
    open(ndr_table_netlogon);
    uint32_t flags = NETLOGON_NEG_ALL;
    EXPECT_EQ(set_up(flags), NT_STATUS_ACCESS_DENIED);
    EXPECT_FALSE(client->dc);
}

// ---- logons

TEST_F(Domain, LogonsArePassedOnAndTheChainHolds) {
    no_log quiet;
    for (uint32_t offer : {NETLOGON_NEG_ALL, 0u}) {
        domain.negotiate_flags = offer;
        open(ndr_table_netlogon);
        const auto log_on = [&](uint16_t type, std::string_view password) {
            return rpccli_netlogon_sam_logon(client, 0, "DOM", "alice", secret(password), "", type);
        };
        EXPECT_EQ(log_on(1, "OldPass1"), NT_STATUS_INVALID_PARAMETER); // no chain yet
        uint32_t flags = NETLOGON_NEG_ALL;
        ASSERT_EQ(set_up(flags), NT_STATUS_OK);
        for (uint16_t type : {1, 2}) {
            EXPECT_EQ(log_on(type, "OldPass1"), NT_STATUS_OK);
            EXPECT_EQ(log_on(3, "OldPass1"), NT_STATUS_INVALID_INFO_CLASS);
            EXPECT_EQ(log_on(type, "wrong"), NT_STATUS_WRONG_PASSWORD);
        }

        netlogon_network_logon logon{0, "srv", "alice", "DOM", "\\\\WS", {1, 2, 3}, {}, {}};
        logon.nt_response = secret(size_t{24});
        SMBNTencrypt("OldPass1", logon.challenge,
                     std::span<uint8_t, 24>(logon.nt_response.data(), 24));
        for (auto pass_on :
             {rpccli_netlogon_sam_network_logon, rpccli_netlogon_sam_network_logon_ex}) {
            netr_SamInfo3 info;
            EXPECT_EQ(pass_on(client, logon, info), NT_STATUS_OK);
            EXPECT_EQ(info.base.effectivename.string, "alice");
            EXPECT_EQ(info.base.key.text(), "SessionKey123456");
        }
    }
}

TEST_F(Domain, OnlyAnAnswerCanBreakTheChain) {
    no_log quiet;
    open(ndr_table_netlogon);
    uint32_t flags = NETLOGON_NEG_ALL;
    ASSERT_EQ(set_up(flags), NT_STATUS_OK);
    const auto log_on = [&] {
        return rpccli_netlogon_sam_logon(client, 0, "DOM", "alice", secret("OldPass1"), "", 1);
    };
    peer.on<netr_LogonSamLogon>(ndr_table_netlogon, [](auto &) { throw rpc_fault{0x6F7}; });
    EXPECT_EQ(log_on(), NTSTATUS{0x6F7});
    for (bool with_one : {false, true}) { // an authenticator, but a wrong one
        peer.on<netr_LogonSamLogon>(ndr_table_netlogon, [with_one](auto &call) {
            if (with_one)
                call.out.return_authenticator.emplace();
            call.out.result = NT_STATUS_WRONG_PASSWORD;
        });
        EXPECT_EQ(log_on(), NT_STATUS_ACCESS_DENIED);
    }
    peer.tamper = [](DATA_BLOB &packet) { packet.clear(); };
    EXPECT_EQ(log_on(), NT_STATUS_PIPE_BROKEN);
}

TEST_F(Domain, ACallThatNoServerHasWorkedOnLeavesTheChainWhereItWas) {
    open(ndr_table_netlogon);
    uint32_t flags = NETLOGON_NEG_ALL;
    ASSERT_EQ(set_up(flags), NT_STATUS_OK);
    const auto log_on = [&](const std::string &user) {
        return rpccli_netlogon_sam_logon(client, 0, "DOM", user, secret("OldPass1"), "", 1);
    };
    EXPECT_EQ(log_on("no \xFF text"), NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(log_on("alice"), NT_STATUS_OK);
    no_log quiet;
    peer.on<netr_LogonSamLogon>(ndr_table_netlogon, [](auto &) { throw rpc_fault{0x6F7}; });
    EXPECT_EQ(log_on("alice"), NTSTATUS{0x6F7});
    domain.serve(peer);
    EXPECT_EQ(log_on("alice"), NT_STATUS_OK);
    EXPECT_EQ(rpccli_netlogon_set_trust_password(client, "BOX", nt_hash_of("secret"),
                                                 secret("Second1"), nt_hash_of("Second1"), 2),
              NT_STATUS_OK);
}

TEST_F(Domain, ASuccessWithoutARecordIsNone) {
    open(ndr_table_netlogon);
    uint32_t flags = NETLOGON_NEG_ALL;
    ASSERT_EQ(set_up(flags), NT_STATUS_OK);
    std::optional<std::string> server;
    peer.on<netr_LogonSamLogonEx>(ndr_table_netlogon,
                                  [&](auto &call) { server = call.in.server_name; });
    for (const auto &[given, sent] : {std::pair("srv", "\\\\srv"), {"\\\\srv", "\\\\srv"}}) {
        netlogon_network_logon logon;
        logon.server = given;
        netr_SamInfo3 info;
        EXPECT_EQ(rpccli_netlogon_sam_network_logon_ex(client, logon, info),
                  NT_STATUS_INVALID_NETWORK_RESPONSE);
        EXPECT_EQ(server, sent);
    }
}

// ---- schannel

TEST_F(Domain, AMachinesCredentialsProtectAnotherPipe) {
    open(ndr_table_netlogon);
    uint32_t flags = NETLOGON_NEG_ALL;
    ASSERT_EQ(set_up(flags), NT_STATUS_OK);
    const netlogon_creds_CredentialState creds = *client->dc;
    offer_reverse(peer);
    for (dcerpc_AuthLevel level : {DCERPC_AUTH_LEVEL_INTEGRITY, DCERPC_AUTH_LEVEL_PRIVACY}) {
        open(reversing, rpccli_schannel_bind_data("DOM", level, creds));
        for (size_t size : {0, 1, 5, 10000})
            EXPECT_EQ(call_reverse(client, size), NT_STATUS_OK) << level << " " << size;
        const DATA_BLOB &last = loopback_of(client).sent.back();
        const std::string all(last.begin(), last.end());
        EXPECT_EQ(all.find("\x15\x1c\x23") == all.npos, level == DCERPC_AUTH_LEVEL_PRIVACY);
        secret key;
        EXPECT_EQ(cli_get_session_key(client, key), NT_STATUS_OK);
        EXPECT_TRUE(key == creds.session_key);

        no_log quiet;
        size_t bits = 8;
        for (size_t bit = 0; bit < bits; bit++) {
            rpc_peer another;
            domain.serve(another);
            offer_reverse(another);
            client = loopback_client(frame, another, reversing);
            ASSERT_EQ(rpc_pipe_bind(client, rpccli_schannel_bind_data("", level, creds)),
                      NT_STATUS_OK);
            another.tamper = [&](DATA_BLOB &packet) {
                bits = 8 * packet.size();
                packet[bit / 8] ^= uint8_t(1 << bit % 8);
            };
            const NTSTATUS status = call_reverse(client, 3);
            EXPECT_NE(status, NT_STATUS_ACCESS_DENIED) << bit;
            const size_t data = 24 * 8, end = data + 8 * 8;
            EXPECT_TRUE(status == NT_STATUS_INVALID_PARAMETER || bit < data || bit >= end) << bit;
        }
        EXPECT_GT(bits, 8 * 64u);
    }
}

// ---- ports

TEST(EndpointMapper, AnInterfaceOpensOnThePortThatTheMapperNames) {
    const auto serve = [](int fd, uint16_t port, const std::function<void(epm_Map &)> &spoil) {
        std::map<std::string, test_account> users;
        test_domain domain(users);
        domain.tcp_port = port;
        rpc_peer peer;
        domain.serve(peer);
        if (spoil)
            peer.on<epm_Map>(ndr_table_epmapper, spoil);
        peer.serve(fd);
    };
    const auto tower = [](uint32_t transport, const std::string &endpoint) {
        epm_twr_t made;
        EXPECT_EQ(
            dcerpc_binding_build_tower(
                {.transport = transport, .host = "10.0.0.1", .endpoint = endpoint}, made.tower),
            NT_STATUS_OK);
        return made;
    };
    struct {
        const char *what;
        std::function<void(epm_Map &)> answer; // none: the usual one
    } cases[] = {
        {"a port", {}},
        {"no tower", [](epm_Map &) {}},
        {"two", [&](epm_Map &call) { call.out.towers.assign(2, tower(2, "1")); }},
        {"a null pointer", [](epm_Map &call) { call.out.towers.resize(1); }},
        {"port 0", [&](epm_Map &call) { call.out.towers = {tower(2, "0")}; }},
        {"a named pipe", [&](epm_Map &call) { call.out.towers = {tower(1, "\\pipe\\x")}; }},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        hmem_frame frame;
        uint16_t port = 0;
        test_server server([&](int fd, std::string &) { serve(fd, port, c.answer); }, port);
        rpc_pipe_client *client;
        EXPECT_EQ(rpc_pipe_open_tcp(frame, "127.0.0.1", ndr_table_rpcecho.syntax_id, client, port),
                  c.answer ? NT_STATUS_UNSUCCESSFUL : NT_STATUS_OK);
        EXPECT_EQ(client == nullptr, bool(c.answer));
        if (!client)
            continue;
        echo_AddOne call{.in = {41}, .out = {}};
        ASSERT_EQ(rpc_pipe_bind(client, std::make_unique<cli_pipe_auth_data>()), NT_STATUS_OK);
        EXPECT_EQ(rpc_call(client, ndr_table_rpcecho, call), NT_STATUS_OK);
        EXPECT_EQ(call.out.out_data, 42u);
    }
}
