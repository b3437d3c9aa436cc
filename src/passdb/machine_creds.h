#pragma once
#include "config/auth_info.h"

// With use_machine_account set, puts the name and the stored password of this machine's account
// into the credentials. On failure says why on standard output.
bool set_cmdline_auth_info_machine_account_creds(user_auth_info &info);
