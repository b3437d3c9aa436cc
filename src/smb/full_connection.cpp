#include "smb/full_connection.h"

NTSTATUS cli_full_connection(cli_state *&cli, const cli_target &, const std::string &,
                             const std::string &, const std::string &, const std::string &,
                             const secret *, bool *) {
    cli = nullptr;
    return NT_STATUS_NOT_IMPLEMENTED;
}
