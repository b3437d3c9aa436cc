#include "auth/netlogon_creds.h"

NDR_BODY(netlogon_creds_CredentialState)

netlogon_creds_CredentialState netlogon_creds_client_init(std::string_view, std::string_view,
                                                          const netr_Credential &,
                                                          const netr_Credential &, bytes_in<16>,
                                                          netr_Credential &, uint32_t) {
    return {};
}
netlogon_creds_CredentialState netlogon_creds_client_init_session_key(bytes_in<16>) { return {}; }
std::optional<netlogon_creds_CredentialState>
netlogon_creds_server_init(std::string_view, std::string_view, uint16_t, const netr_Credential &,
                           const netr_Credential &, bytes_in<16>, const netr_Credential &,
                           netr_Credential &, uint32_t) {
    return {};
}
void netlogon_creds_client_authenticator(netlogon_creds_CredentialState &, netr_Authenticator &) {}
bool netlogon_creds_client_check(const netlogon_creds_CredentialState &, const netr_Credential *) {
    return false;
}
NTSTATUS netlogon_creds_server_step_check(netlogon_creds_CredentialState *,
                                          const netr_Authenticator *, netr_Authenticator *) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
void netlogon_creds_des_encrypt_LMKey(const netlogon_creds_CredentialState &, bytes_out<8>) {}
void netlogon_creds_des_decrypt_LMKey(const netlogon_creds_CredentialState &, bytes_out<8>) {}
void netlogon_creds_des_encrypt(const netlogon_creds_CredentialState &, samr_Password &) {}
void netlogon_creds_des_decrypt(const netlogon_creds_CredentialState &, samr_Password &) {}
void netlogon_creds_arcfour_crypt(const netlogon_creds_CredentialState &, std::span<uint8_t>) {}
void netlogon_creds_decrypt_samlogon(const netlogon_creds_CredentialState &, uint16_t,
                                     netr_SamBaseInfo *) {}
