#pragma once
// Connections in one call.
#include "smb/connect.h"
#include "smb/session.h"

// Connected, logged on and attached to the service; an empty one needs no tree. Null when it fails.
NTSTATUS cli_full_connection(cli_state *&cli, const cli_target &target, const std::string &service,
                             const std::string &service_type, const std::string &user,
                             const std::string &domain, const secret *password,
                             bool *retry = nullptr);
