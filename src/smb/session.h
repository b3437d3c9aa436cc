#pragma once
// Logging on, and attaching to a share. No password (null) is not an empty one.
#include "smb/async_smb.h"

// The user may be "DOMAIN\user". With nt_response both are responses that the caller computed for
// this server's challenge.
NTSTATUS cli_session_setup(cli_state *cli, const std::string &user, const secret *password,
                           const std::string &workgroup, const secret *nt_response = nullptr);
evhub_req *cli_session_setup_guest_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli);
NTSTATUS cli_session_setup_guest_recv(evhub_req *req);

evhub_req *cli_tcon_andx_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                              const std::string &share, const std::string &service_type,
                              const secret *password, bool is_response = false);
NTSTATUS cli_tcon_andx_recv(evhub_req *req);
NTSTATUS cli_tcon_andx(cli_state *cli, const std::string &share, const std::string &service_type,
                       const secret *password, bool is_response = false);
bool cli_tdis(cli_state *cli);
