#include "auth/ntlmssp_sign.h"

NTSTATUS ntlmssp_sign_init(NTLMSSP_STATE &) { return NT_STATUS_NOT_IMPLEMENTED; }
NTSTATUS ntlmssp_sign_packet(NTLMSSP_STATE &, std::span<const uint8_t>, std::span<const uint8_t>,
                             ntlmssp_signature &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS ntlmssp_check_packet(NTLMSSP_STATE &, std::span<const uint8_t>, std::span<const uint8_t>,
                              std::span<const uint8_t>) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS ntlmssp_seal_packet(NTLMSSP_STATE &, std::span<uint8_t>, std::span<const uint8_t>,
                             ntlmssp_signature &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS ntlmssp_unseal_packet(NTLMSSP_STATE &, std::span<uint8_t>, std::span<const uint8_t>,
                               std::span<const uint8_t>) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
