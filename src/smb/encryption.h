#pragma once
// Encryption of whole packets, a UNIX extension of the server: each is sealed by a logon of its
// own.
#include "auth/ntlmssp.h"
#include "smb/client.h"

struct smb_enc_context {
    uint16_t enc_ctx_num = 0; // the server's number for it, in every packet
    bool enc_on = false;
    std::shared_ptr<NTLMSSP_STATE> ntlmssp_state = {};
};

// Starts it, once a tree is connected. It cannot be turned off.
NTSTATUS cli_force_encryption(cli_state *cli, const std::string &user, const secret *password,
                              const std::string &domain);
NTSTATUS cli_cm_force_encryption(cli_state *cli, const std::string &user, const secret *password,
                                 const std::string &domain, const std::string &share); // and tells
NTSTATUS cli_raw_ntlm_smb_encryption_start(cli_state *cli, const std::string &user,
                                           const secret *password, const std::string &domain);
NTSTATUS cli_gss_smb_encryption_start(cli_state *cli); // with Kerberos: not supported
void cli_free_encryption_context(cli_state *cli);

bool common_encryption_on(const smb_enc_context *context);
bool cli_encryption_on(const cli_state *cli);
// In place; nothing happens while it is off. After a failure the packet is as it was.
NTSTATUS common_encrypt_buffer(const smb_enc_context *context, DATA_BLOB &packet);
NTSTATUS common_decrypt_buffer(const smb_enc_context *context, DATA_BLOB &packet);
// The same for a connection. Messages of the session layer, keepalives for example, stay as they
// are; any other packet in clear is refused while encryption is on.
NTSTATUS cli_encrypt_message(cli_state *cli, DATA_BLOB &packet);
NTSTATUS cli_decrypt_message(cli_state *cli, DATA_BLOB &packet);
// NT_STATUS_NOT_FOUND: the packet is in clear.
NTSTATUS get_enc_ctx_num(std::span<const uint8_t> packet, uint16_t &context_number);
