#pragma once
// The remote administration protocol: transactions on the pipe "\PIPE\LANMAN". A refusal's code
// stays in the connection's rap_error_code, and cli_errstr tells it.
#include "smb/trans.h"

bool cli_api(cli_state *cli, std::span<const uint8_t> params, uint32_t max_params,
             std::span<const uint8_t> data, uint32_t max_data, trans_reply &reply);
bool cli_oem_change_password(cli_state *cli, const std::string &user, const secret &new_password,
                             const secret &old_password);
