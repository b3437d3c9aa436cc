#include "rpc/transport.h"

#include "base/debug.h"
#include "evhub/evhub_task.h"

NTSTATUS rpc_moved_recv(evhub_req *req, size_t &count) {
    NTSTATUS status;
    if (evhub_req_is_nterror(req, status))
        return status;
    count = evhub_req_data<rpc_moved_state>(req).count;
    return NT_STATUS_OK;
}

NTSTATUS rpc_trans_recv(evhub_req *req, DATA_BLOB &reply) {
    NTSTATUS status;
    if (evhub_req_is_nterror(req, status))
        return status;
    reply = std::move(evhub_req_data<rpc_trans_state>(req).reply);
    return NT_STATUS_OK;
}

NTSTATUS rpc_own_failure(NTSTATUS status) {
    return status == NT_STATUS_ACCESS_DENIED || status == NT_STATUS_UNSUCCESSFUL
               ? NT_STATUS_INVALID_NETWORK_RESPONSE
               : status;
}

// ---- exact amounts

// What a transport says it has moved, of what it was asked for.
static bool plausible(size_t moved, size_t asked) { return moved > 0 && moved <= asked; }

static evhub_task rpc_write_op(evhub_req *req, evhub_context *ev, rpc_cli_transport *transport,
                               std::span<const uint8_t> data) {
    while (!data.empty()) {
        evhub_child write = transport->write_send(req, ev, data);
        co_await write;
        size_t written = 0;
        const NTSTATUS status = rpc_moved_recv(write, written);
        if (status != NT_STATUS_OK)
            co_return status;
        if (!plausible(written, data.size()))
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
        data = data.subspan(written);
    }
    co_return 0;
}

evhub_req *rpc_write_send(HMEM_CTX *ctx, evhub_context *ev, rpc_cli_transport *transport,
                          std::span<const uint8_t> data) {
    DEBUG_CLASS(DEBUG_RPC_CLI, 5, "rpc_write_send: data_to_write: %zu\n", data.size());
    return evhub_run(ctx, ev, rpc_write_op, transport, data);
}

NTSTATUS rpc_write_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }

static evhub_task rpc_read_op(evhub_req *req, evhub_context *ev, rpc_cli_transport *transport,
                              std::span<uint8_t> buffer) {
    while (!buffer.empty()) {
        evhub_child read = transport->read_send(req, ev, buffer);
        co_await read;
        size_t got = 0;
        const NTSTATUS status = rpc_moved_recv(read, got);
        if (status != NT_STATUS_OK)
            co_return status;
        if (!plausible(got, buffer.size()))
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
        buffer = buffer.subspan(got);
    }
    co_return 0;
}

evhub_req *rpc_read_send(HMEM_CTX *ctx, evhub_context *ev, rpc_cli_transport *transport,
                         std::span<uint8_t> buffer) {
    DEBUG_CLASS(DEBUG_RPC_CLI, 5, "rpc_read_send: data_to_read: %zu\n", buffer.size());
    return evhub_run(ctx, ev, rpc_read_op, transport, buffer);
}

NTSTATUS rpc_read_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }
