#include "smb/trans.h"

evhub_req *cli_trans_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *, trans_request) {
    return cli_smb_refuse(ctx, ev, NT_STATUS_NOT_IMPLEMENTED);
}
NTSTATUS cli_trans_recv(evhub_req *req, trans_reply &) {
    return evhub_req_simple_recv_ntstatus(req);
}
NTSTATUS cli_trans(cli_state *, const trans_request &, trans_reply &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
bool cli_send_trans(cli_state *, const trans_request &) { return false; }
bool cli_receive_trans(cli_state *, trans_reply &) { return false; }
