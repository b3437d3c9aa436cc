#include "rpc/cli_netlogon.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "base/random.h"
#include "config/util_names.h"
#include "crypto/password_hash.h"
#include "crypto/responses.h"
#include "ndr/netr.h"
#include "rpc/init_samr.h"

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

static constexpr size_t hash_size = 16;

// ---- the machine's account

static void introduce(const rpc_pipe_client *client, const netlogon_creds_CredentialState &dc,
                      uint32_t secure_channel_type, netr_machine &in) {
    in.server_name = client->srv_name_slash;
    in.account_name = dc.account_name;
    in.secure_channel_type = uint16_t(secure_channel_type);
    in.computer_name = dc.computer_name;
}

NTSTATUS rpccli_netlogon_setup_creds(rpc_pipe_client *client, const std::string &computer,
                                     const std::string &account, const secret &machine_password,
                                     uint32_t secure_channel_type, uint32_t &negotiate_flags) {
    if (client->abstract_syntax != ndr_table_netlogon.syntax_id ||
        machine_password.size() != hash_size)
        return NT_STATUS_INVALID_PARAMETER;
    client->dc.reset();
    uint32_t flags = negotiate_flags;
    for (bool first_try = true;; first_try = false) {
        netr_ServerReqChallenge hello;
        hello.in.server_name = client->srv_name_slash;
        hello.in.computer_name = computer;
        generate_random_buffer(hello.in.credentials.data);
        NTSTATUS status = rpc_call(client, ndr_table_netlogon, hello);
        if (status != NT_STATUS_OK)
            return status;

        netr_ServerAuthenticate2 proof;
        netlogon_creds_CredentialState dc = netlogon_creds_client_init(
            account + "$", computer, hello.in.credentials, hello.out.return_credentials,
            machine_password.bytes().first<hash_size>(), proof.in.credentials, flags);
        introduce(client, dc, secure_channel_type, proof.in);
        proof.in.negotiate_flags = proof.out.negotiate_flags = flags;
        status = rpc_call(client, ndr_table_netlogon, proof);
        flags = proof.out.negotiate_flags;
        if (status == NT_STATUS_ACCESS_DENIED && first_try) { // perhaps we asked for too much
            LOG(3, "rpccli_netlogon_setup_creds: server %s refuses and offers the flags 0x%08x\n",
                client->desthost.c_str(), flags);
            continue;
        }
        if (status != NT_STATUS_OK)
            return status;

        if (!netlogon_creds_client_check(dc, &proof.out.return_credentials)) {
            LOG(0, "rpccli_netlogon_setup_creds: server %s replied with bad credential\n",
                client->desthost.c_str());
            return NT_STATUS_ACCESS_DENIED;
        }
        LOG(5, "rpccli_netlogon_setup_creds: server %s credential chain established.\n",
            client->desthost.c_str());
        dc.negotiate_flags = negotiate_flags = flags;
        client->dc = std::move(dc);
        return status;
    }
}

// A call with the next authenticator of the chain. It is used up unless no server has worked on the
// call: it was not sent, or came back as a fault. The call's own result is in `call`.
template <class Call>
static NTSTATUS call_in_chain(rpc_pipe_client *client, Call &call, netr_Authenticator &next) {
    const netlogon_creds_CredentialState before = *client->dc;
    netlogon_creds_client_authenticator(*client->dc, next);
    const NTSTATUS status = cli_do_rpc_ndr(client, ndr_table_netlogon, Call::opnum, &call);
    if (status != NT_STATUS_OK && client->answered)
        client->dc = before;
    return status;
}

template <class Call>
static NTSTATUS set_password(rpc_pipe_client *client, uint32_t secure_channel_type, Call &call) {
    introduce(client, *client->dc, secure_channel_type, call.in);
    NTSTATUS status = call_in_chain(client, call, call.in.credential);
    if (status == NT_STATUS_OK)
        status = call.out.result;
    if (status != NT_STATUS_OK) {
        LOG(0, "rpccli_%s failed: %s\n", Call::ndr_name, nt_errstr(status).c_str());
        return status;
    }
    if (!netlogon_creds_client_check(*client->dc, &call.out.return_authenticator.cred)) {
        LOG(0, "credentials chain check failed\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    return status;
}

NTSTATUS rpccli_netlogon_set_trust_password(rpc_pipe_client *client, const std::string &account,
                                            const secret &old_hash, const secret &new_password,
                                            const secret &new_hash, uint32_t secure_channel_type) {
    if (new_hash.size() != hash_size)
        return NT_STATUS_INVALID_PARAMETER;
    if (!client->dc) {
        uint32_t flags = NETLOGON_NEG_ALL;
        const NTSTATUS status = rpccli_netlogon_setup_creds(client, global_myname(), account,
                                                            old_hash, secure_channel_type, flags);
        if (status != NT_STATUS_OK) {
            LOG(3, "rpccli_netlogon_set_trust_password: unable to setup creds (%s)!\n",
                nt_errstr(status).c_str());
            return status;
        }
    }
    if (client->dc->negotiate_flags & NETLOGON_NEG_PASSWORD_SET2) {
        netr_ServerPasswordSet2 call;
        const NTSTATUS status =
            init_netr_CryptPassword(new_password, client->dc->session_key, call.in.new_password);
        return status == NT_STATUS_OK ? set_password(client, secure_channel_type, call) : status;
    }
    netr_ServerPasswordSet call;
    call.in.new_password.hash = new_hash;
    netlogon_creds_des_encrypt(*client->dc, call.in.new_password);
    return set_password(client, secure_channel_type, call);
}

// ---- logons

static netr_IdentityInfo identity(const std::string &domain, uint32_t logon_parameters,
                                  const std::string &user, const std::string &workstation) {
    netr_IdentityInfo info;
    info.domain_name.string = domain;
    info.parameter_control = logon_parameters;
    info.account_name.string = user;
    info.workstation.string = workstation;
    return info;
}

static netr_PasswordInfo password_info(const netlogon_creds_CredentialState &dc,
                                       const secret &password) {
    netr_PasswordInfo info;
    secret &lm = info.lmpassword.hash = secret(hash_size);
    secret &nt = info.ntpassword.hash = secret(hash_size);
    nt_lm_owf_gen(password.text(), bytes_out<hash_size>(nt.data(), hash_size),
                  bytes_out<hash_size>(lm.data(), hash_size));
    for (samr_Password *hash : {&info.lmpassword, &info.ntpassword})
        if (dc.negotiate_flags & NETLOGON_NEG_ARCFOUR)
            netlogon_creds_arcfour_crypt(dc, {hash->hash.data(), hash_size});
        else
            netlogon_creds_des_encrypt(dc, *hash);
    return info;
}

static netr_NetworkInfo network_info(const secret &password) {
    constexpr size_t response_size = 24;
    netr_NetworkInfo info;
    generate_random_buffer(info.challenge);
    secret &lm = info.lm.data.emplace(response_size), &nt = info.nt.data.emplace(response_size);
    SMBencrypt(password.text(), info.challenge, bytes_out<response_size>(lm.data(), lm.size()));
    SMBNTencrypt(password.text(), info.challenge, bytes_out<response_size>(nt.data(), nt.size()));
    return info;
}

NTSTATUS rpccli_netlogon_sam_logon(rpc_pipe_client *client, uint32_t logon_parameters,
                                   const std::string &domain, const std::string &user,
                                   const secret &password, const std::string &workstation,
                                   uint16_t logon_type) {
    if (logon_type != NetlogonInteractiveInformation && logon_type != NetlogonNetworkInformation) {
        LOG(0, "switch value %d not supported\n", logon_type);
        return NT_STATUS_INVALID_INFO_CLASS;
    }
    if (!client->dc)
        return NT_STATUS_INVALID_PARAMETER;
    netr_LogonSamLogon call;
    const auto who = identity(domain, logon_parameters, user,
                              "\\\\" + (workstation.empty() ? global_myname() : workstation));
    if (logon_type == NetlogonInteractiveInformation)
        call.in.logon.password.emplace(password_info(*client->dc, password)).identity_info = who;
    else
        call.in.logon.network.emplace(network_info(password)).identity_info = who;
    call.in.logon_level = logon_type;
    call.in.validation_level = 3;
    call.in.server_name = client->srv_name_slash;
    call.in.computer_name = global_myname();
    call.in.return_authenticator.emplace();

    const NTSTATUS status = call_in_chain(client, call, call.in.credential.emplace());
    if (status != NT_STATUS_OK) // no answer, or a fault
        return status;
    const auto &answer = call.out.return_authenticator;
    if (!netlogon_creds_client_check(*client->dc, answer ? &answer->cred : nullptr)) {
        LOG(0, "rpccli_netlogon_sam_logon: credentials chain check failed\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    return call.out.result;
}

static std::string with_backslashes(const std::string &name) {
    return name.substr(0, 2).find('\\') == name.npos ? "\\\\" + name : name;
}

// What both ways to pass a logon on have in common.
template <class Call> static void pass_on(const netlogon_network_logon &logon, Call &call) {
    netr_NetworkInfo &info = call.in.logon.network.emplace();
    info.identity_info = identity(logon.domain, logon.logon_parameters, logon.user,
                                  with_backslashes(logon.workstation));
    info.challenge = logon.challenge;
    if (!logon.lm_response.empty())
        info.lm.data = logon.lm_response;
    if (!logon.nt_response.empty())
        info.nt.data = logon.nt_response;
    call.in.logon_level = NetlogonNetworkInformation;
    call.in.validation_level = 3;
    call.in.server_name = with_backslashes(logon.server);
    call.in.computer_name = global_myname();
}

static NTSTATUS take_validation(const rpc_pipe_client *client, netr_Validation &validation,
                                netr_SamInfo3 &info) {
    if (!validation.sam3)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    info = std::move(*validation.sam3);
    netlogon_creds_decrypt_samlogon(*client->dc, 3, &info.base);
    return NT_STATUS_OK;
}

NTSTATUS rpccli_netlogon_sam_network_logon(rpc_pipe_client *client,
                                           const netlogon_network_logon &logon,
                                           netr_SamInfo3 &info) {
    if (!client->dc)
        return NT_STATUS_INVALID_PARAMETER;
    netr_LogonSamLogon call;
    pass_on(logon, call);
    call.in.return_authenticator.emplace();
    NTSTATUS status = call_in_chain(client, call, call.in.credential.emplace());
    if (status == NT_STATUS_OK)
        status = call.out.result;
    if (status != NT_STATUS_OK)
        return status;
    const auto &answer = call.out.return_authenticator;
    if (!netlogon_creds_client_check(*client->dc, answer ? &answer->cred : nullptr)) {
        LOG(0, "rpccli_netlogon_sam_network_logon: credentials chain check failed\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    return take_validation(client, call.out.validation, info);
}

NTSTATUS rpccli_netlogon_sam_network_logon_ex(rpc_pipe_client *client,
                                              const netlogon_network_logon &logon,
                                              netr_SamInfo3 &info) {
    if (!client->dc)
        return NT_STATUS_INVALID_PARAMETER;
    netr_LogonSamLogonEx call;
    pass_on(logon, call);
    const NTSTATUS status = rpc_call(client, ndr_table_netlogon, call);
    return status == NT_STATUS_OK ? take_validation(client, call.out.validation, info) : status;
}
