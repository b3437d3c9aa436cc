#include "smb/trans2.h"

#include "base/smberr.h"
#include "base/util_misc.h"
#include "evhub/evhub_task.h"

static trans_request request_of(const trans2_call &call) {
    return {.command = SMBtrans2,
            .fid = 0xFFFF,
            .setup = {call.setup},
            .params = call.params,
            .data = call.data,
            .max_params = call.max_params,
            .max_data = std::min(call.max_data, 0xFFFFu)};
}

static bool can_be_sent(const trans2_call &call) { return call.params.ok() && call.data.ok(); }

smb_writer path_params(const cli_state *cli, uint16_t level, const std::string &path) {
    smb_writer params;
    params.u16(level).u32(0);
    append_wire_string(params, cli_ucs2(cli), path);
    return params;
}

smb_writer file_params(uint16_t fnum, uint16_t level, size_t zeros) {
    smb_writer params;
    return params.u16(fnum).u16(level).zeros(zeros);
}

static evhub_task trans2_op(evhub_req *req, evhub_context *ev, trans_reply &reply, cli_state *cli,
                            trans2_call call) {
    if (!can_be_sent(call))
        co_return NT_STATUS_NO_MEMORY;
    evhub_child trans = cli_trans_send(req, ev, cli, request_of(call));
    co_await trans;
    co_return cli_trans_recv(trans, reply);
}

evhub_req *cli_trans2_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, trans2_call call) {
    return evhub_run(ctx, ev, trans2_op, cli, std::move(call));
}

NTSTATUS cli_trans2_recv(evhub_req *req, trans_reply &reply) { return evhub_req_take(req, reply); }

bool cli_trans2(cli_state *cli, const trans2_call &call, trans_reply &reply) {
    if (can_be_sent(call))
        return cli_send_trans(cli, request_of(call)) && cli_receive_trans(cli, reply) &&
               !cli_is_error(cli);
    cli_set_error(cli, NT_STATUS_NO_MEMORY);
    return false;
}

bool cli_is_busy(const cli_state *cli) {
    return cli->fd && cli->last_error == NT_STATUS_DOS(ERRSRV, 1);
}

bool cli_trans2_patiently(cli_state *cli, const trans2_call &call, trans_reply &reply, int sends) {
    while (!cli_trans2(cli, call, reply)) {
        if (--sends == 0 || !cli_is_busy(cli))
            return false;
        smb_msleep(100);
    }
    return true;
}
