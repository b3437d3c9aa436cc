#include "auth/ntlmssp.h"

std::shared_ptr<NTLMSSP_STATE> ntlmssp_client_start() { return std::make_shared<NTLMSSP_STATE>(); }
std::shared_ptr<NTLMSSP_STATE> ntlmssp_server_start() { return std::make_shared<NTLMSSP_STATE>(); }
void ntlmssp_set_username(NTLMSSP_STATE &, std::string_view) {}
void ntlmssp_set_domain(NTLMSSP_STATE &, std::string_view) {}
void ntlmssp_set_workstation(NTLMSSP_STATE &, std::string_view) {}
void ntlmssp_set_password(NTLMSSP_STATE &, const secret *) {}
void ntlmssp_set_hashes(NTLMSSP_STATE &, bytes_in<16>, bytes_in<16>) {}
void ntlmssp_want_feature(NTLMSSP_STATE &, uint32_t) {}
void ntlmssp_want_feature_list(NTLMSSP_STATE &, std::string_view) {}
NTSTATUS ntlmssp_update(NTLMSSP_STATE &, std::span<const uint8_t>, DATA_BLOB &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
void ntlmssp_store_response(NTLMSSP_STATE &, std::span<const uint8_t>) {}
void debug_ntlmssp_flags(uint32_t) {}
