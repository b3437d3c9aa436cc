#pragma once
// Who may do what with an open file.
#include "security/secdesc.h"
#include "smb/client.h"

std::optional<security_descriptor> cli_query_secdesc(cli_state *cli, uint16_t fnum);
bool cli_set_secdesc(cli_state *cli, uint16_t fnum, const security_descriptor &sd);
