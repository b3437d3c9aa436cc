#include "smb/encryption.h"

#include "auth/ntlmssp_sign.h"
#include "base/debug.h"
#include "smb/fsinfo.h"
#include "smb/trans2.h"
#include "text/display.h"

#include <cstring>

// A sealed packet: the header of 8 bytes, a signature of 16, then what followed the header in
// clear.
constexpr size_t header = 8, sealed_at = 24;

// ---- packets

bool common_encryption_on(const smb_enc_context *context) { return context && context->enc_on; }
bool cli_encryption_on(const cli_state *cli) { return common_encryption_on(cli->trans_enc); }

NTSTATUS get_enc_ctx_num(std::span<const uint8_t> packet, uint16_t &context_number) {
    if (packet.size() < 12)
        return NT_STATUS_INVALID_BUFFER_SIZE;
    if (memcmp(&packet[4], "\xFFSMB", 4) == 0)
        return NT_STATUS_NOT_FOUND;
    if (memcmp(&packet[4],
               "\xFF"
               "E",
               2) != 0)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    context_number = get_le16(&packet[6]);
    return NT_STATUS_OK;
}

NTSTATUS common_encrypt_buffer(const smb_enc_context *context, DATA_BLOB &packet) {
    if (!common_encryption_on(context))
        return NT_STATUS_OK;
    if (packet.size() <= header)
        return NT_STATUS_BUFFER_TOO_SMALL;
    DATA_BLOB out(packet.size() + sealed_at - header);
    const auto length = uint32_t(out.size() - 4);
    smb_set_enclen(out.data(), length, context->enc_ctx_num);
    out[1] = uint8_t(length >> 16); // large writes need more than the usual 17 bits
    const auto sealed = std::span(out).subspan(sealed_at);
    std::ranges::copy(std::span(packet).subspan(header), sealed.begin());
    ntlmssp_signature signature;
    const NTSTATUS status = ntlmssp_seal_packet(*context->ntlmssp_state, sealed, sealed, signature);
    if (status == NT_STATUS_OK) {
        std::ranges::copy(signature, &out[header]);
        packet.swap(out);
    }
    data_blob_clear(out); // in clear, one way or the other
    return status;
}

NTSTATUS common_decrypt_buffer(const smb_enc_context *context, DATA_BLOB &packet) {
    if (!common_encryption_on(context))
        return NT_STATUS_OK;
    if (packet.size() < sealed_at)
        return NT_STATUS_BUFFER_TOO_SMALL;
    DATA_BLOB clear(packet.begin() + sealed_at - header, packet.end());
    const auto sealed = std::span(clear).subspan(header);
    const NTSTATUS status =
        ntlmssp_unseal_packet(*context->ntlmssp_state, sealed, sealed,
                              std::span(packet).subspan(header, sealed_at - header));
    if (status != NT_STATUS_OK)
        return status;
    smb_setlen(clear.data(), uint32_t(clear.size() - 4));
    packet = std::move(clear);
    return status;
}

NTSTATUS cli_encrypt_message(cli_state *cli, DATA_BLOB &packet) {
    return packet[0] == 0 ? common_encrypt_buffer(cli->trans_enc, packet) : NT_STATUS_OK;
}

NTSTATUS cli_decrypt_message(cli_state *cli, DATA_BLOB &packet) {
    if (packet[0] != 0 || !cli_encryption_on(cli))
        return NT_STATUS_OK;
    uint16_t number;
    NTSTATUS status = get_enc_ctx_num(packet, number);
    if (status != NT_STATUS_OK) {
        DEBUG(10, "get_enc_ctx_num returned %s\n", nt_errstr(status).c_str());
        return status;
    }
    if (const uint16_t expected = cli->trans_enc->enc_ctx_num; number != expected) {
        DEBUG(10, "wrong enc_ctx %d, expected %d\n", number, expected);
        return NT_STATUS_INVALID_HANDLE;
    }
    status = common_decrypt_buffer(cli->trans_enc, packet);
    if (status != NT_STATUS_OK)
        DEBUG(10, "common_decrypt_buffer returned %s\n", nt_errstr(status).c_str());
    return status;
}

// ---- its start

void cli_free_encryption_context(cli_state *cli) {
    hmem_free(std::exchange(cli->trans_enc, nullptr));
}

// One token each way. The server's NT_STATUS_MORE_PROCESSING_REQUIRED comes with a token, too.
static NTSTATUS exchange_tokens(cli_state *cli, std::span<const uint8_t> token,
                                trans_reply &reply) {
    constexpr uint16_t SMB_REQUEST_TRANSPORT_ENCRYPTION = 0x203;
    smb_writer params;
    params.u16(0).u16(SMB_REQUEST_TRANSPORT_ENCRYPTION);
    if (!cli_send_trans(cli, {.command = SMBtrans2,
                              .setup = {TRANS2_SETFSINFO},
                              .params = params,
                              .data = token,
                              .max_data = 0xFFFF}) ||
        !cli_receive_trans(cli, reply))
        return cli_failure(cli);
    return cli_is_error(cli) ? cli_nt_error(cli) : NT_STATUS_OK;
}

NTSTATUS cli_raw_ntlm_smb_encryption_start(cli_state *cli, const std::string &user,
                                           const secret *password, const std::string &domain) {
    const auto ntlmssp = ntlmssp_client_start();
    ntlmssp_want_feature(*ntlmssp, NTLMSSP_FEATURE_SESSION_KEY);
    ntlmssp->neg_flags |= NTLMSSP_NEGOTIATE_SIGN | NTLMSSP_NEGOTIATE_SEAL;
    ntlmssp_set_username(*ntlmssp, user);
    ntlmssp_set_domain(*ntlmssp, domain);
    ntlmssp_set_password(*ntlmssp, password);

    uint16_t context_number = 0;
    DATA_BLOB token;
    NTSTATUS status = NT_STATUS_MORE_PROCESSING_REQUIRED;
    while (status == NT_STATUS_MORE_PROCESSING_REQUIRED) {
        status = ntlmssp_update(*ntlmssp, token, token);
        if (status != NT_STATUS_OK && status != NT_STATUS_MORE_PROCESSING_REQUIRED)
            return status;
        trans_reply reply;
        const NTSTATUS answer = exchange_tokens(cli, token, reply);
        if (answer != NT_STATUS_OK && answer != NT_STATUS_MORE_PROCESSING_REQUIRED)
            return answer;
        if (reply.params.size() == 2)
            context_number = get_le16(reply.params.data());
        token = std::move(reply.data);
    }
    cli_free_encryption_context(cli);
    cli->trans_enc = hmem_make<smb_enc_context>(cli, context_number, true, ntlmssp);
    if (!(ntlmssp->neg_flags & NTLMSSP_NEGOTIATE_NTLM2))
        cli->max_mpx = 1; // both directions share a key stream: requests must not cross answers
    return status;
}

NTSTATUS cli_gss_smb_encryption_start(cli_state *) { return NT_STATUS_NOT_SUPPORTED; }

NTSTATUS cli_force_encryption(cli_state *cli, const std::string &user, const secret *password,
                              const std::string &domain) {
    if (!(cli->capabilities & CAP_UNIX))
        return NT_STATUS_NOT_SUPPORTED;
    unix_extensions extensions;
    const NTSTATUS status = cli_unix_extensions_version(cli, extensions);
    if (status != NT_STATUS_OK) {
        DEBUG(10, "cli_force_encryption: cli_unix_extensions_version returned %s\n",
              nt_errstr(status).c_str());
        return NT_STATUS_UNKNOWN_REVISION;
    }
    if (!(extensions.capabilities_low & CIFS_UNIX_TRANSPORT_ENCRYPTION_CAP))
        return NT_STATUS_UNSUPPORTED_COMPRESSION;
    if (cli->use_kerberos)
        return cli_gss_smb_encryption_start(cli);
    return cli_raw_ntlm_smb_encryption_start(cli, user, password, domain);
}

NTSTATUS cli_cm_force_encryption(cli_state *cli, const std::string &user, const secret *password,
                                 const std::string &domain, const std::string &share) {
    const NTSTATUS status = cli_force_encryption(cli, user, password, domain);
    if (status == NT_STATUS_NOT_SUPPORTED)
        d_printf("Encryption required and server that doesn't support UNIX extensions - failing "
                 "connect\n");
    else if (status == NT_STATUS_UNKNOWN_REVISION)
        d_printf("Encryption required and can't get UNIX CIFS extensions version from server.\n");
    else if (status == NT_STATUS_UNSUPPORTED_COMPRESSION)
        d_printf("Encryption required and share %s doesn't support encryption.\n", share.c_str());
    else if (status != NT_STATUS_OK)
        d_printf("Encryption required and setup failed with error %s.\n",
                 nt_errstr(status).c_str());
    return status;
}
