#pragma once
// Connections in one call.
#include "config/auth_info.h"
#include "evhub/ipstr_list.h"
#include "smb/connect.h"
#include "smb/session.h"

// Connected, logged on and attached to the service; an empty one needs no tree. Null when it fails.
NTSTATUS cli_full_connection(cli_state *&cli, const cli_target &target, const std::string &service,
                             const std::string &service_type, const std::string &user,
                             const std::string &domain, const secret *password,
                             bool *retry = nullptr);

// Asks for a session under the host's name, then on a new connection under "*SMBSERVER". The record
// may be another one afterwards.
bool attempt_netbios_session_request(cli_state *&cli, const std::string &source,
                                     const std::string &dest, sockaddr_storage *address);

// "IPC$" of a server, of a master browser, and of any master browser that answers. Null: none.
cli_state *get_ipc_connect(const std::string &server, const sockaddr_storage &address,
                           const user_auth_info &user);
cli_state *get_ipc_connect_master_ip(const ip_service &browser, const user_auth_info &user,
                                     std::string &workgroup);
cli_state *get_ipc_connect_master_ip_bcast(const user_auth_info &user, std::string &workgroup);
