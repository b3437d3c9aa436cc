#include "auth/response_check.h"

NTSTATUS ntlm_password_check(bool, bool, uint32_t, std::span<const uint8_t>,
                             std::span<const uint8_t>, std::span<const uint8_t>,
                             const std::string &, const std::string &, const std::string &,
                             const secret &, const secret &, secret &, secret &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS hash_password_check(bool, const secret &, const secret &, const std::string &,
                             const secret &, const secret &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
