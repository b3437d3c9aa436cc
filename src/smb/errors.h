#pragma once
// What went wrong last on a connection. A closed socket comes first, then the last reply or failed
// call.
#include "smb/client.h"

bool cli_is_error(const cli_state *cli);
bool cli_is_nt_error(const cli_state *cli);
bool cli_is_dos_error(const cli_state *cli);
NTSTATUS cli_nt_error(const cli_state *cli); // may well be success: see cli_failure
NTSTATUS cli_get_nt_error(const cli_state *cli);
void cli_dos_error(const cli_state *cli, uint8_t &cls, uint32_t &code);
int cli_errno(const cli_state *cli);          // never 0
std::string cli_errstr(const cli_state *cli); // also tells the codes of RAP
void cli_set_error(cli_state *cli, NTSTATUS status);
void cli_set_nt_error(cli_state *cli, NTSTATUS status);
void cli_reset_error(cli_state *cli);
bool cli_bad_reply(cli_state *cli); // for one that cannot be read: leaves the reason, gives false
// For callers of a step that failed, whether it left an error or not: never success.
NTSTATUS cli_failure(const cli_state *cli, NTSTATUS step = NT_STATUS_UNSUCCESSFUL);
