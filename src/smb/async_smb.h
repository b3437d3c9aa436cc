#pragma once
// SMB requests on an event loop. An operation of one round trip needs no state of its own:
//
//     evhub_req *cli_rmdir_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, ...) {
//         return cli_smb_send(ctx, ev, cli, {.command = SMBrmdir, .bytes = ...});
//     }
//     inline constexpr auto &cli_rmdir_recv = cli_smb_status;
#include "base/frame.h"
#include "base/nterr.h"
#include "evhub/evhub_req.h"
#include "smb/transport.h"

evhub_req *cli_smb_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, smb_request request);
// Several commands in one packet. The server stops at the first that fails.
evhub_req *cli_smb_chain_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                              std::vector<smb_request> requests);
// The view lives as long as the request. It is filled for every well-formed reply, errors included,
// and empty after a request that gets none. `member` is the command's place in the chain.
NTSTATUS cli_smb_recv(evhub_req *req, size_t min_words, smb_view &reply, size_t member = 0);
NTSTATUS cli_smb_status(evhub_req *req); // where the reply tells nothing else
// For _recv functions: the connection of a request that succeeded, the words that were sent.
cli_state *cli_smb_connection(evhub_req *req);
le_view cli_smb_sent_words(evhub_req *req, size_t member = 0);
evhub_req *cli_smb_refuse(HMEM_CTX *ctx, evhub_context *ev, NTSTATUS status); // nothing is sent
bool cli_has_async_calls(const cli_state *cli);

// The server wants a lock back that lets us cache a file.
evhub_req *cli_smb_oplock_break_waiter_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli);
NTSTATUS cli_smb_oplock_break_waiter_recv(evhub_req *req, uint16_t &fnum, uint8_t &level);
void cli_oplock_handler(cli_state *cli, cli_oplock_fn handler); // for calls that block
evhub_req *cli_oplock_ack_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                               uint8_t level);
NTSTATUS cli_oplock_ack_recv(evhub_req *req);
NTSTATUS cli_oplock_ack(cli_state *cli, uint16_t fnum, uint8_t level);

// The server sends the data back `count` times.
evhub_req *cli_echo_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t count,
                         std::span<const uint8_t> data);
NTSTATUS cli_echo_recv(evhub_req *req);
NTSTATUS cli_echo(cli_state *cli, uint16_t count, std::span<const uint8_t> data);

// The synchronous form of an operation, on an event context of its own. The request is gone when it
// returns: take copies. Both functions are the caller's; most do with cli_sync_with.
template <class SEND, class RECV>
NTSTATUS cli_sync(cli_state *cli, const SEND &send, const RECV &recv) {
    NTSTATUS status = NT_STATUS_INVALID_PARAMETER;
    if (!cli_has_async_calls(cli)) {
        const hmem_frame frame;
        evhub_context *ev = v3_evhub_context_init(frame);
        evhub_req *req = ev ? send(frame, ev) : nullptr;
        status = !req                      ? NT_STATUS_NO_MEMORY
                 : evhub_req_poll(req, ev) ? recv(req)
                                           : map_nt_error_from_unix(errno);
    }
    if (status != NT_STATUS_OK)
        cli_set_error(cli, status);
    return status;
}
// The same where the send function takes all arguments as they are:
//
//     return cli_sync_with(cli, cli_close_send, cli_close_recv, fnum);
template <class SEND, class RECV, class... A>
NTSTATUS cli_sync_with(cli_state *cli, const SEND &send, const RECV &recv, const A &...args) {
    return cli_sync(
        cli, [&](HMEM_CTX *ctx, evhub_context *ev) { return send(ctx, ev, cli, args...); }, recv);
}
// For receive functions that fill something: cli_into(cli_getatr_recv, found).
template <class RECV, class... OUT> auto cli_into(const RECV &recv, OUT &...out) {
    return [&](evhub_req *req) { return recv(req, out...); };
}
