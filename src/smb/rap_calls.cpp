#include "smb/rap_calls.h"

bool cli_api(cli_state *, std::span<const uint8_t>, uint32_t, std::span<const uint8_t>, uint32_t,
             trans_reply &) {
    return false;
}
bool cli_oem_change_password(cli_state *, const std::string &, const secret &, const secret &) {
    return false;
}
