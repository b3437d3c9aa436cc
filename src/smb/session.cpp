#include "smb/session.h"

NTSTATUS cli_session_setup(cli_state *, const std::string &, const secret *, const std::string &,
                           const secret *) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
evhub_req *cli_session_setup_guest_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *) {
    return cli_smb_refuse(ctx, ev, NT_STATUS_NOT_IMPLEMENTED);
}
NTSTATUS cli_session_setup_guest_recv(evhub_req *req) {
    return evhub_req_simple_recv_ntstatus(req);
}
evhub_req *cli_tcon_andx_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *, const std::string &,
                              const std::string &, const secret *, bool) {
    return cli_smb_refuse(ctx, ev, NT_STATUS_NOT_IMPLEMENTED);
}
NTSTATUS cli_tcon_andx_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }
NTSTATUS cli_tcon_andx(cli_state *, const std::string &, const std::string &, const secret *,
                       bool) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
bool cli_tdis(cli_state *) { return false; }
