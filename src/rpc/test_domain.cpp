#include "rpc/test_domain.h"

#include "base/random.h"
#include "crypto/pw_buffer.h"
#include "ndr/echo.h"
#include "ndr/epmapper.h"
#include "ndr/lsarpc.h"
#include "ndr/netr.h"

#include <unistd.h>

static const dom_sid domain_sid = *dom_sid_parse_hmem("S-1-5-21-1-2-3");
static constexpr const char *domain_name = "DOM";
static constexpr policy_handle known_handle{0, {0x12345678}};

// ---- echo

static void serve_echo(rpc_peer &peer) {
    const ndr_interface_table &table = ndr_table_rpcecho;
    peer.on<echo_AddOne>(table, [](auto &call) { call.out.out_data = call.in.in_data + 1; });
    peer.on<echo_EchoData>(table, [](auto &call) { call.out.out_data = call.in.in_data; });
    peer.on<echo_SinkData>(table, [](auto &) {});
    peer.on<echo_SourceData>(table, [](auto &call) {
        if (call.in.len > 0x100000)
            throw rpc_fault{rpc_peer::bad_stub_data};
        for (uint32_t i = 0; i < call.in.len; i++)
            call.out.data.push_back(uint8_t(i));
    });
    peer.on<echo_TestCall>(table, [](auto &call) { call.out.s2 = call.in.s1; });
    peer.on<echo_TestCall2>(table, [](auto &call) {
        if (call.in.level < 1 || call.in.level > 7)
            throw rpc_fault{rpc_peer::bad_stub_data};
        call.out.info = {{10}, {20}, {30}, {40}, {50, 60}, {70, {80}}, {90, {100}}};
    });
    peer.on<echo_TestSleep>(table, [](auto &call) {
        sleep(call.in.seconds);
        call.out.result = call.in.seconds;
    });
    peer.on<echo_TestEnum>(table, [](auto &call) { call.out = call.in; });
    peer.on<echo_TestSurrounding>(table, [](auto &call) { call.out.data = call.in.data; });
    peer.on<echo_TestDoublePointer>(table, [](auto &call) {
        call.out.result = call.in.data.value_or(std::nullopt).value_or(0);
    });
}

// ---- names. Users have the RIDs from 1000 on, machines those from 2000 on.

using accounts = std::map<std::string, test_account>;

static uint32_t rid_of(const accounts &users, const std::string &name) {
    uint32_t user = 1000, machine = 2000;
    for (const auto &[known, account] : users)
        if (uint32_t &next = known.ends_with('$') ? machine : user; known == name)
            return next;
        else if (!known.empty())
            next++;
    return lsa_no_rid;
}

static std::optional<lsa_RefDomainList> our_domain() {
    lsa_RefDomainList list;
    lsa_DomainInfo &domain = list.domains.entries.emplace_back();
    domain.name.string = domain_name;
    domain.sid = domain_sid;
    return list;
}

static NTSTATUS found(uint32_t count, size_t asked) {
    return count == asked ? NT_STATUS_OK : count ? STATUS_SOME_UNMAPPED : NT_STATUS_NONE_MAPPED;
}

template <class Call> static void serve_lookup_names(rpc_peer &peer, const accounts &users) {
    peer.on<Call>(ndr_table_lsarpc, [&users](Call &call) {
        for (const lsa_String &name : call.in.names) {
            const std::string whole = name.string.value_or("");
            const uint32_t rid = rid_of(users, whole.substr(whole.find('\\') + 1));
            auto &entry = call.out.sids.entries.emplace_back();
            entry.sid_index = lsa_no_domain;
            entry.sid_type = SID_NAME_UNKNOWN;
            if (rid == lsa_no_rid)
                continue;
            entry.sid_index = 0;
            entry.sid_type = SID_NAME_USER;
            if constexpr (requires { entry.rid; })
                entry.rid = rid;
            else
                entry.sid = dom_sid_add_rid(domain_sid, rid);
            call.out.count++;
        }
        call.out.domains = our_domain();
        call.out.result = found(call.out.count, call.in.names.size());
    });
}

template <class Call> static void serve_lookup_sids(rpc_peer &peer, const accounts &users) {
    peer.on<Call>(ndr_table_lsarpc, [&users](Call &call) {
        for (const lsa_SidPtr &wanted : call.in.sids.entries) {
            auto &entry = call.out.names.entries.emplace_back();
            entry.sid_index = lsa_no_domain;
            entry.sid_type = SID_NAME_UNKNOWN;
            for (const auto &[name, account] : users)
                if (const auto sid = dom_sid_add_rid(domain_sid, rid_of(users, name));
                    wanted.sid == sid) {
                    entry.sid_index = 0;
                    entry.sid_type = SID_NAME_USER;
                    entry.name.string = name;
                    call.out.count++;
                }
        }
        call.out.domains = our_domain();
        call.out.result = found(call.out.count, call.in.sids.entries.size());
    });
}

void test_domain::serve_names(rpc_peer &peer) {
    const auto open = [](auto &call) { call.out.handle = known_handle; };
    peer.on<lsa_OpenPolicy>(ndr_table_lsarpc, open);
    peer.on<lsa_OpenPolicy2>(ndr_table_lsarpc, open);
    serve_lookup_names<lsa_LookupNames>(peer, users);
    serve_lookup_names<lsa_LookupNames4>(peer, users);
    serve_lookup_sids<lsa_LookupSids>(peer, users);
    serve_lookup_sids<lsa_LookupSids3>(peer, users);
}

// ---- machines

netlogon_creds_CredentialState *test_domain::chain_of(const std::string &computer) {
    const auto chain = chains.find(computer);
    return chain == chains.end() ? nullptr : &chain->second;
}

std::optional<secret> test_domain::hash_of(const std::string &account) const {
    if (const auto known = hashes_.find(account); known != hashes_.end())
        return known->second;
    const auto user = users.find(account);
    if (user == users.end())
        return std::nullopt;
    return nt_hash_of(user->second.password);
}

void test_domain::serve_machines(rpc_peer &peer) {
    peer.on<netr_ServerReqChallenge>(ndr_table_netlogon, [this](auto &call) {
        generate_random_buffer(call.out.return_credentials.data);
        challenges_[call.in.computer_name] = {call.in.credentials, call.out.return_credentials};
    });
    peer.on<netr_ServerAuthenticate2>(ndr_table_netlogon, [this](auto &call) {
        constexpr uint32_t changes_the_key = NETLOGON_NEG_STRONG_KEYS;
        const uint32_t granted = call.in.negotiate_flags & negotiate_flags;
        call.out.negotiate_flags = granted;
        call.out.result = NT_STATUS_ACCESS_DENIED;
        const auto hash = hash_of(call.in.account_name);
        const auto [client, server] = challenges_[call.in.computer_name];
        chains.erase(call.in.computer_name);
        if (!hash || (call.in.negotiate_flags ^ granted) & changes_the_key)
            return;
        auto chain = netlogon_creds_server_init(
            call.in.account_name, call.in.computer_name, call.in.secure_channel_type, client,
            server, hash->bytes().template first<16>(), call.in.credentials,
            call.out.return_credentials, granted);
        if (!chain)
            return;
        chains.emplace(call.in.computer_name, std::move(*chain));
        call.out.result = NT_STATUS_OK;
    });
    peer.on<netr_ServerPasswordSet>(ndr_table_netlogon, [this](auto &call) {
        auto *chain = chain_of(call.in.computer_name);
        call.out.result = netlogon_creds_server_step_check(chain, &call.in.credential,
                                                           &call.out.return_authenticator);
        if (call.out.result != NT_STATUS_OK)
            return;
        netlogon_creds_des_decrypt(*chain, call.in.new_password);
        hashes_[call.in.account_name] = call.in.new_password.hash;
    });
    peer.on<netr_ServerPasswordSet2>(ndr_table_netlogon, [this](auto &call) {
        auto *chain = chain_of(call.in.computer_name);
        call.out.result = netlogon_creds_server_step_check(chain, &call.in.credential,
                                                           &call.out.return_authenticator);
        if (call.out.result != NT_STATUS_OK)
            return;
        secret buffer = call.in.new_password.data, password;
        buffer.resize(PW_BUFFER_SIZE);
        put_le32(buffer.data() + PW_BUFFER_SIZE - 4, call.in.new_password.length);
        const std::span<uint8_t, PW_BUFFER_SIZE> bytes(buffer.data(), PW_BUFFER_SIZE);
        netlogon_creds_arcfour_crypt(*chain, bytes);
        if (!decode_pw_buffer(bytes, password, CHARSET_UTF16LE)) {
            call.out.result = NT_STATUS_WRONG_PASSWORD;
            return;
        }
        hashes_.erase(call.in.account_name);
        users[call.in.account_name].password = password.text();
    });
}

// ---- logons that machines pass on

NTSTATUS test_domain::check_logon(const netlogon_creds_CredentialState &chain,
                                  const netr_LogonLevel &logon, uint16_t level,
                                  netr_Validation &validation) const {
    const bool network = level == NetlogonNetworkInformation;
    if (network ? !logon.network : !logon.password)
        return NT_STATUS_INVALID_PARAMETER;
    const netr_IdentityInfo &who =
        network ? logon.network->identity_info : logon.password->identity_info;
    const std::string name = who.account_name.string.value_or("");
    const auto hash = hash_of(name);
    if (!hash)
        return NT_STATUS_NO_SUCH_USER;
    if (network) {
        const netr_NetworkInfo &info = *logon.network;
        secret key, lm_key;
        const NTSTATUS status = ntlm_password_check(
            false, true, 0, info.challenge, info.lm.data.value_or(secret()).bytes(),
            info.nt.data.value_or(secret()).bytes(), name, name,
            who.domain_name.string.value_or(""), secret(), *hash, key, lm_key);
        if (status != NT_STATUS_OK)
            return status;
    } else {
        samr_Password sent = logon.password->ntpassword;
        if (chain.negotiate_flags & NETLOGON_NEG_ARCFOUR)
            netlogon_creds_arcfour_crypt(chain, {sent.hash.data(), sent.hash.size()});
        else
            netlogon_creds_des_decrypt(chain, sent);
        if (sent.hash != *hash)
            return NT_STATUS_WRONG_PASSWORD;
    }
    netr_SamBaseInfo &info = validation.sam3.emplace().base;
    info.effectivename.string = name;
    info.logondomainname.string = domain_name;
    info.logondomainid = domain_sid;
    info.userid = rid_of(users, name);
    info.key = secret(std::string_view("SessionKey123456"));
    if (chain.negotiate_flags & NETLOGON_NEG_ARCFOUR)
        netlogon_creds_arcfour_crypt(chain, {info.key.data(), info.key.size()});
    return NT_STATUS_OK;
}

void test_domain::serve_logons(rpc_peer &peer) {
    peer.on<netr_LogonSamLogon>(ndr_table_netlogon, [this](auto &call) {
        auto *chain = chain_of(call.in.computer_name.value_or(""));
        call.out.result = netlogon_creds_server_step_check(
            chain, call.in.credential ? &*call.in.credential : nullptr,
            &call.out.return_authenticator.emplace());
        if (call.out.result == NT_STATUS_OK)
            call.out.result =
                check_logon(*chain, call.in.logon, call.in.logon_level, call.out.validation);
    });
    peer.on<netr_LogonSamLogonEx>(ndr_table_netlogon, [this](auto &call) {
        const auto *chain = chain_of(call.in.computer_name.value_or(""));
        call.out.result =
            chain ? check_logon(*chain, call.in.logon, call.in.logon_level, call.out.validation)
                  : NT_STATUS_ACCESS_DENIED;
    });
}

void test_domain::serve(rpc_peer &peer) {
    peer.chains = &chains;
    serve_echo(peer);
    serve_names(peer);
    serve_machines(peer);
    serve_logons(peer);
    const auto connect = [](auto &call) { call.out.connect_handle = known_handle; };
    peer.on<samr_Connect2>(ndr_table_samr, connect);
    peer.on<samr_Connect4>(ndr_table_samr, connect);
    peer.on<epm_Map>(ndr_table_epmapper, [this](epm_Map &call) { // the tower, with the port
        if (!call.in.map_tower || call.in.map_tower->tower.floors.size() != 5)
            throw rpc_fault{rpc_peer::bad_stub_data};
        call.out.towers = {call.in.map_tower};
        call.out.towers[0]->tower.floors[3].rhs.port = tcp_port;
    });
}
