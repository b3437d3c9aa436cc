// What a server answers on the interfaces for echo, names, machines and ports. The first byte of an
// input chooses the interface, the rest waits in a socket.
#include "crypto/hash16.h"
#include "crypto/responses.h"
#include "ndr/echo.h"
#include "ndr/lsarpc.h"
#include "rpc/binding.h"
#include "rpc/cli_lsarpc.h"
#include "rpc/cli_netlogon.h"
#include "rpc/test_domain.h"
#include "rpc_recorded.h"

static void echo_all(rpc_pipe_client *client) {
    const auto ask = [&](auto call) { return rpc_call(client, ndr_table_rpcecho, call); };
    NTSTATUS status = ask(echo_EchoData{.in = {0, {1, 2, 3}}, .out = {}});
    if (status == NT_STATUS_OK)
        status = ask(echo_SourceData{.in = {3}, .out = {}});
    if (status == NT_STATUS_OK)
        status = ask(echo_TestCall{.in = {"ab"}, .out = {}});
    for (uint16_t level = 1; level <= 7 && status == NT_STATUS_OK; level++) {
        echo_TestCall2 call;
        call.in.level = level;
        status = ask(call);
    }
    if (status == NT_STATUS_OK)
        status = ask(echo_TestEnum());
    if (status == NT_STATUS_OK)
        (void)ask(echo_TestSurrounding());
}

static void look_up(rpc_pipe_client *client) {
    const auto found = [](NTSTATUS status, const auto &entries) {
        const bool some = status == NT_STATUS_OK || status == STATUS_SOME_UNMAPPED;
        assert(entries.size() == (some ? 2 : 0));
        return some;
    };
    const dom_sid alice = *dom_sid_parse_hmem("S-1-5-21-1-2-3-1000");
    std::vector<lsa_found_sid> sids;
    std::vector<lsa_found_name> names;
    for (auto ask : {rpccli_lsa_lookup_names, rpccli_lsa_lookup_names4})
        if (!found(ask(client, {}, {"alice", "nobody"}, 1, sids), sids))
            return;
    for (auto ask : {rpccli_lsa_lookup_sids, rpccli_lsa_lookup_sids3})
        if (!found(ask(client, {}, std::vector{alice, dom_sid()}, names), names))
            return;
}

static void prove_machine(rpc_pipe_client *client) {
    hash16 hash;
    E_md4hash("secret", hash.out());
    uint32_t flags = NETLOGON_NEG_ALL;
    NTSTATUS status = rpccli_netlogon_setup_creds(client, "BOX", "BOX", hash, 2, flags);
    assert((status == NT_STATUS_OK) == client->dc.has_value());
    if (status != NT_STATUS_OK)
        return;
    client->dc->sequence = 1000; // would be the time
    status = rpccli_netlogon_set_trust_password(client, "BOX", hash, secret("secret"), hash, 2);
    netlogon_network_logon logon;
    logon.user = "alice";
    logon.nt_response = secret(size_t{24});
    SMBNTencrypt("Word1", logon.challenge, bytes_out<24>(logon.nt_response.data(), 24));
    netr_SamInfo3 info;
    if (status == NT_STATUS_OK)
        status = rpccli_netlogon_sam_network_logon(client, logon, info);
}

static void find_port(rpc_pipe_client *client) {
    epm_Map call;
    dcerpc_binding binding{
        .transport = 2, .object = ndr_table_rpcecho.syntax_id, .host = "10.0.0.1"};
    assert(dcerpc_binding_build_tower(binding, call.in.map_tower.emplace().tower) == NT_STATUS_OK);
    if (rpc_call(client, ndr_table_epmapper, call) == NT_STATUS_OK)
        for (const auto &tower : call.out.towers)
            if (tower)
                (void)dcerpc_binding_from_tower(tower->tower, binding);
}

// On a pipe that the machine's credentials protect.
static netlogon_creds_CredentialState machine() {
    auto creds = netlogon_creds_client_init_session_key(bytes_of("0123456789abcdef").first<16>());
    creds.computer_name = "BOX";
    return creds;
}

static const struct {
    const ndr_interface_table &table;
    void (*talk)(rpc_pipe_client *client);
    bool schannel = false;
} talks[] = {{ndr_table_rpcecho, echo_all},
             {ndr_table_lsarpc, look_up},
             {ndr_table_netlogon, prove_machine},
             {ndr_table_epmapper, find_port},
             {ndr_table_rpcecho, echo_all, true}};

static void talk(rpc_pipe_client *client, size_t which) {
    leave_nothing_to_chance();
    const auto &chosen = talks[which];
    if (rpc_pipe_bind(client,
                      chosen.schannel
                          ? rpccli_schannel_bind_data("DOM", DCERPC_AUTH_LEVEL_PRIVACY, machine())
                          : std::make_unique<cli_pipe_auth_data>()) == NT_STATUS_OK)
        chosen.talk(client);
}

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    lp_do_parameter(-1, "netbios name", "BOX");
    for (size_t which = 0; which < std::size(talks); which++)
        for (bool big_endian : {false, true}) {
            std::map<std::string, test_account> users{{"BOX$", {"secret"}}, {"alice", {"Word1"}}};
            test_domain domain(users);
            domain.chains.emplace("BOX", machine());
            rpc_peer peer;
            domain.serve(peer);
            hmem_frame frame;
            std::string &said = all.emplace_back(1, char(which));
            peer.tamper = [&](DATA_BLOB &packet) { said += text_of(packet); };
            peer.big_endian = big_endian;
            talk(loopback_client(frame, peer, talks[which].table), which);
        }
    return all;
}

void try_input(std::string_view input) {
    if (input.empty())
        return;
    const size_t which = uint8_t(input[0]) % std::size(talks);
    const recorded_client recorded(talks[which].table, input.substr(1));
    talk(recorded.client, which);
}
