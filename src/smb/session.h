#pragma once
// Logging on, and attaching to a share. No password (null) is not an empty one.
#include "smb/async_smb.h"

// Takes the domain off "DOMAIN\user", which may also have "/" or the "nsbridge separator" in it.
// Without one, both stay as they are.
void split_domain(std::string &user, std::string &domain);

// The form of the logon is the one that the server asks for. The user may be "DOMAIN\user". With
// nt_response both are responses that the caller computed for this server's challenge.
NTSTATUS cli_session_setup(cli_state *cli, const std::string &user, const secret *password,
                           const std::string &workgroup, const secret *nt_response = nullptr);
smb_request cli_session_setup_guest_create(const cli_state *cli);
evhub_req *cli_session_setup_guest_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli);
NTSTATUS cli_session_setup_guest_recv(evhub_req *req, size_t member = 0);
bool cli_ulogoff(cli_state *cli);

// The password matters for servers that protect shares instead of users.
NTSTATUS cli_tcon_andx_create(cli_state *cli, const std::string &share,
                              const std::string &service_type, const secret *password,
                              bool is_response, smb_request &request);
evhub_req *cli_tcon_andx_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                              const std::string &share, const std::string &service_type,
                              const secret *password, bool is_response = false);
NTSTATUS cli_tcon_andx_recv(evhub_req *req, size_t member = 0);
NTSTATUS cli_tcon_andx(cli_state *cli, const std::string &share, const std::string &service_type,
                       const secret *password, bool is_response = false);
// The oldest form. The connection keeps the tree that it has.
NTSTATUS cli_raw_tcon(cli_state *cli, const std::string &share, const secret &password,
                      const std::string &service_type, uint16_t &max_xmit, uint16_t &tid);
bool cli_tdis(cli_state *cli);
