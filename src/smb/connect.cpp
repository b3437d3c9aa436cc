#include "smb/connect.h"

NTSTATUS cli_connect(cli_state *, const std::string &, sockaddr_storage *) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
bool cli_session_request(cli_state *, const nmb_name &, const nmb_name &) { return false; }
evhub_req *cli_negprot_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *) {
    return cli_smb_refuse(ctx, ev, NT_STATUS_NOT_IMPLEMENTED);
}
NTSTATUS cli_negprot_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }
NTSTATUS cli_negprot(cli_state *) { return NT_STATUS_NOT_IMPLEMENTED; }
NTSTATUS cli_start_connection(cli_state *&cli, const cli_target &, bool *) {
    cli = nullptr;
    return NT_STATUS_NOT_IMPLEMENTED;
}
