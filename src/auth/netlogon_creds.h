#pragma once
// The credential chain between a member machine and a domain controller (MS-NRPC 3.1.4). Both know
// the machine's password. Each call carries an authenticator that only they can compute, and each
// authenticator moves the chain on, so that none is good for a second call.
#include "base/ntstatus.h"
#include "crypto/des.h"
#include "ndr/netlogon.h"
#include "ndr/samr.h"

#include <string_view>

enum : uint32_t { // negotiate_flags
    NETLOGON_NEG_ARCFOUR = 0x00000004,
    NETLOGON_NEG_STRONG_KEYS = 0x00004000,
};

struct netlogon_creds_CredentialState {
    uint32_t negotiate_flags = 0; // the client puts here what the server granted
    secret session_key;           // 16 bytes
    uint32_t sequence = 0;
    netr_Credential seed, client, server;
    uint16_t secure_channel_type = 0;
    std::string computer_name, account_name;
    std::optional<dom_sid> sid;

    static constexpr auto ndr_name = "netlogon_creds_CredentialState";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_PRINT_HEX;
    static void ndr(auto &v, auto &r) {
        v("negotiate_flags", r.negotiate_flags);
        v("session_key", r.session_key, wire::secret{16});
        v("sequence", r.sequence);
        v("seed", r.seed);
        v("client", r.client);
        v("server", r.server);
        v("secure_channel_type", r.secure_channel_type);
        v("computer_name", r.computer_name, wire::text{CHARSET_UTF8});
        v("account_name", r.account_name, wire::text{CHARSET_UTF8});
        v("sid", r.sid);
    }
};
NDR_PUBLIC(netlogon_creds_CredentialState)

// initial is what proves the client to the server.
netlogon_creds_CredentialState
netlogon_creds_client_init(std::string_view account, std::string_view computer,
                           const netr_Credential &client_challenge,
                           const netr_Credential &server_challenge, bytes_in<16> machine_password,
                           netr_Credential &initial, uint32_t negotiate_flags);
netlogon_creds_CredentialState netlogon_creds_client_init_session_key(bytes_in<16> session_key);
// None when the client's credential is wrong.
std::optional<netlogon_creds_CredentialState>
netlogon_creds_server_init(std::string_view account, std::string_view computer,
                           uint16_t secure_channel_type, const netr_Credential &client_challenge,
                           const netr_Credential &server_challenge, bytes_in<16> machine_password,
                           const netr_Credential &received, netr_Credential &answer,
                           uint32_t negotiate_flags);

// The client makes an authenticator for each call and checks the credential that comes back.
void netlogon_creds_client_authenticator(netlogon_creds_CredentialState &creds,
                                         netr_Authenticator &next);
bool netlogon_creds_client_check(const netlogon_creds_CredentialState &creds,
                                 const netr_Credential *received); // null: none came
// The server's half; null: none came, no chain. The answer is zeros after a failure.
NTSTATUS netlogon_creds_server_step_check(netlogon_creds_CredentialState *creds,
                                          const netr_Authenticator *received,
                                          netr_Authenticator *answer);

// Keys and hashes that travel under the session key, in place.
void netlogon_creds_des_encrypt_LMKey(const netlogon_creds_CredentialState &creds,
                                      bytes_out<8> key);
void netlogon_creds_des_decrypt_LMKey(const netlogon_creds_CredentialState &creds,
                                      bytes_out<8> key);
void netlogon_creds_des_encrypt(const netlogon_creds_CredentialState &creds, samr_Password &hash);
void netlogon_creds_des_decrypt(const netlogon_creds_CredentialState &creds, samr_Password &hash);
void netlogon_creds_arcfour_crypt(const netlogon_creds_CredentialState &creds,
                                  std::span<uint8_t> data);
// The two keys in the answer to a logon: base is the part that levels 2 and 3 share, null without
// an answer.
void netlogon_creds_decrypt_samlogon(const netlogon_creds_CredentialState &creds, uint16_t level,
                                     netr_SamBaseInfo *base);
