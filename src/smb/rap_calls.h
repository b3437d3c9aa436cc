#pragma once
// Calls of old servers that any client needs. A refusal's code stays in the connection's
// rap_error_code, and cli_errstr tells it. Administration stands in smb/rap_admin.h.
#include "smb/rap.h"

// Nothing is sent when one of the passwords has no form in the DOS charset: its hash, which
// protects the other one, would be known to everybody.
bool cli_oem_change_password(cli_state *cli, const std::string &user, const secret &new_password,
                             const secret &old_password);

using rap_listing =
    std::function<void(const std::string &name, uint32_t type, const std::string &comment)>;
// The number of shares that the server announces, or -1.
int cli_RNetShareEnum(cli_state *cli, const rap_listing &share);
// Servers of the workgroup of any of these types. False, with a reason in errno, when there are
// none.
bool cli_NetServerEnum(cli_state *cli, const std::string &workgroup, uint32_t types,
                       const rap_listing &server);
bool cli_NetWkstaUserLogon(cli_state *cli, const std::string &user, const std::string &workstation);
