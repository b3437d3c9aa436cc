#include "rpc/pipe_auth.h"

#include "auth/ntlmssp_sign.h"
#include "auth/schannel.h"
#include "auth/spnego.h"
#include "base/debug.h"
#include "base/hexdump.h"
#include "base/nterr.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "ndr/ndr_error.h"

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

class ntlmssp_auth final : public cli_pipe_auth_data { // as it is, or in SPNEGO
  public:
    ntlmssp_auth(pipe_auth_type type, dcerpc_AuthLevel level) : cli_pipe_auth_data(type, level) {}
    const std::shared_ptr<NTLMSSP_STATE> ntlmssp = ntlmssp_client_start();

    uint8_t wire_type() const override { return spnego ? 9 : 10; }
    NTSTATUS next_token(std::span<const uint8_t> in, DATA_BLOB &out) override;
    uint16_t signature_size() const override {
        return auth_level >= DCERPC_AUTH_LEVEL_INTEGRITY ? sizeof(ntlmssp_signature) : 0;
    }
    NTSTATUS protect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                     DATA_BLOB &signature) override;
    NTSTATUS unprotect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                       std::span<const uint8_t> signature) override;
    const secret &session_key() const override { return ntlmssp->session_key; }
    const secret *nt_hash() const override { return &ntlmssp->nt_hash; }

  private:
    const bool spnego = auth_type == PIPE_AUTH_TYPE_SPNEGO_NTLMSSP;
    bool proved = false; // the server has got all it needs

    NTSTATUS negotiate(DATA_BLOB &out);
    NTSTATUS authenticate(std::span<const uint8_t> in, DATA_BLOB &out);
};

NTSTATUS ntlmssp_auth::negotiate(DATA_BLOB &out) {
    const char *maker =
        spnego ? "create_spnego_ntlmssp_auth_rpc_bind_req" : "create_ntlmssp_auth_rpc_bind_req";
    LOG(5, "%s: Processing NTLMSSP Negotiate\n", maker);
    const NTSTATUS status = ntlmssp_update(*ntlmssp, {}, out);
    if (status != NT_STATUS_MORE_PROCESSING_REQUIRED)
        return status == NT_STATUS_OK ? NT_STATUS_INTERNAL_ERROR : status;
    LOG(5, "%s: NTLMSSP Negotiate:\n", maker);
    dump_data(5, out);
    if (spnego)
        out = gen_negTokenInit(MECH_NTLMSSP, out);
    return status;
}

NTSTATUS ntlmssp_auth::authenticate(std::span<const uint8_t> in, DATA_BLOB &out) {
    DATA_BLOB challenge(in.begin(), in.end()), unused;
    if (spnego && !spnego_parse_challenge(in, challenge, unused))
        return NT_STATUS_INVALID_PARAMETER;
    const NTSTATUS status = ntlmssp_update(*ntlmssp, challenge, out);
    if (status != NT_STATUS_OK) {
        if (spnego)
            LOG(0, "rpc_finish_spnego_ntlmssp_bind: NTLMSSP update using server blob failed.\n");
        else
            LOG(0, "rpc_finish_auth3_bind: NTLMSSP update using server blob failed: %s.\n",
                nt_errstr(status).c_str());
        return status == NT_STATUS_MORE_PROCESSING_REQUIRED ? NT_STATUS_INVALID_NETWORK_RESPONSE
                                                            : status;
    }
    proved = true;
    if (!spnego)
        return NT_STATUS_OK;
    out = spnego_gen_auth(out);
    return NT_STATUS_MORE_PROCESSING_REQUIRED;
}

NTSTATUS ntlmssp_auth::next_token(std::span<const uint8_t> in, DATA_BLOB &out) {
    if (in.empty())
        return negotiate(out);
    if (!proved)
        return authenticate(in, out);
    out.clear();
    DATA_BLOB unused;
    return spnego_parse_auth_response(in, NT_STATUS_OK, MECH_NTLMSSP, unused)
               ? NT_STATUS_OK
               : NT_STATUS_INVALID_PARAMETER;
}

NTSTATUS ntlmssp_auth::protect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                               DATA_BLOB &signature) {
    ntlmssp_signature made;
    const NTSTATUS status = auth_level == DCERPC_AUTH_LEVEL_PRIVACY
                                ? ntlmssp_seal_packet(*ntlmssp, body, packet, made)
                                : ntlmssp_sign_packet(*ntlmssp, body, packet, made);
    signature.assign(made.begin(), made.end());
    return status;
}

NTSTATUS ntlmssp_auth::unprotect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                                 std::span<const uint8_t> signature) {
    return auth_level == DCERPC_AUTH_LEVEL_PRIVACY
               ? ntlmssp_unseal_packet(*ntlmssp, body, packet, signature)
               : ntlmssp_check_packet(*ntlmssp, body, packet, signature);
}

std::unique_ptr<cli_pipe_auth_data>
rpccli_ntlmssp_bind_data(pipe_auth_type type, dcerpc_AuthLevel level, const std::string &domain,
                         const std::string &user, const secret *password) {
    auto auth = std::make_unique<ntlmssp_auth>(type, level);
    auth->domain = domain;
    auth->user_name = user;
    NTLMSSP_STATE &ntlmssp = *auth->ntlmssp;
    ntlmssp_set_username(ntlmssp, user);
    ntlmssp_set_domain(ntlmssp, domain);
    ntlmssp_set_password(ntlmssp, password);
    ntlmssp.neg_flags &= ~(NTLMSSP_NEGOTIATE_SIGN | NTLMSSP_NEGOTIATE_SEAL);
    if (level >= DCERPC_AUTH_LEVEL_INTEGRITY)
        ntlmssp.neg_flags |= NTLMSSP_NEGOTIATE_SIGN;
    if (level == DCERPC_AUTH_LEVEL_PRIVACY)
        ntlmssp.neg_flags |= NTLMSSP_NEGOTIATE_SEAL;
    return auth;
}

// ---- schannel

class schannel_auth final : public cli_pipe_auth_data {
  public:
    schannel_auth(dcerpc_AuthLevel level, const netlogon_creds_CredentialState &creds)
        : cli_pipe_auth_data(PIPE_AUTH_TYPE_SCHANNEL, level) {
        state.creds = creds;
    }
    uint8_t wire_type() const override { return 68; }
    NTSTATUS next_token(std::span<const uint8_t> in, DATA_BLOB &out) override;
    uint16_t signature_size() const override {
        return auth_level >= DCERPC_AUTH_LEVEL_INTEGRITY ? 32 : 0;
    }
    NTSTATUS protect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                     DATA_BLOB &signature) override;
    NTSTATUS unprotect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                       std::span<const uint8_t> signature) override;
    const secret &session_key() const override { return state.creds.session_key; }

  private:
    const bool seals = auth_level == DCERPC_AUTH_LEVEL_PRIVACY;
    schannel_state state;
};

// The only token names the chain; that its key is known, every packet proves.
NTSTATUS schannel_auth::next_token(std::span<const uint8_t>, DATA_BLOB &out) {
    if (domain.empty())
        domain = lp_workgroup();
    NL_AUTH_MESSAGE message;
    message.MessageType = NL_NEGOTIATE_REQUEST;
    message.Flags = NL_FLAG_OEM_NETBIOS_DOMAIN_NAME | NL_FLAG_OEM_NETBIOS_COMPUTER_NAME;
    message.oem_netbios_domain = domain;
    message.oem_netbios_computer = global_myname();
    if (debug_enabled(DEBUG_RPC_CLI, 10))
        ndr_print_debug("NL_AUTH_MESSAGE", message);
    const ndr_error_code code = ndr_push_struct_blob(out, message);
    if (code != NDR_ERR_SUCCESS)
        LOG(0, "Failed to marshall NL_AUTH_MESSAGE.\n");
    return ndr_map_error2ntstatus(code);
}

static void log_signature(std::span<const uint8_t> signature) {
    if (debug_enabled(DEBUG_RPC_CLI, 10))
        dump_NL_AUTH_SIGNATURE(signature);
}

NTSTATUS schannel_auth::protect(std::span<uint8_t> body, std::span<const uint8_t>,
                                DATA_BLOB &signature) {
    LOG(10, "add_schannel_auth_footer: SCHANNEL seq_num=%d\n", int(state.seq_num));
    const NTSTATUS status = netsec_outgoing_packet(state, seals, body, signature);
    if (status != NT_STATUS_OK)
        LOG(1, "add_schannel_auth_footer: failed to process packet: %s\n",
            nt_errstr(status).c_str());
    log_signature(signature);
    return status;
}

NTSTATUS schannel_auth::unprotect(std::span<uint8_t> body, std::span<const uint8_t>,
                                  std::span<const uint8_t> signature) {
    log_signature(signature);
    return netsec_incoming_packet(state, seals, body, signature);
}

std::unique_ptr<cli_pipe_auth_data>
rpccli_schannel_bind_data(const std::string &domain, dcerpc_AuthLevel level,
                          const netlogon_creds_CredentialState &creds) {
    auto auth = std::make_unique<schannel_auth>(level, creds);
    auth->domain = domain;
    return auth;
}
