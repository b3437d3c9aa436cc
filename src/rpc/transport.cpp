#include "rpc/transport.h"

#include "base/debug.h"
#include "evhub/evhub_task.h"

NTSTATUS rpc_own_failure(NTSTATUS status) {
    return status == NT_STATUS_ACCESS_DENIED || status == NT_STATUS_UNSUCCESSFUL
               ? NT_STATUS_INVALID_NETWORK_RESPONSE
               : status;
}

// ---- exact amounts

// Whatever came next would pass for the rest of a packet that was given up half-way.
template <class Byte> struct half_moved {
    rpc_cli_transport *transport;
    const std::span<Byte> &left;
    ~half_moved() {
        if (!left.empty())
            transport->disconnect();
    }
};

template <class Byte> // const: they are written, else read
static evhub_task rpc_exact_op(evhub_req *req, evhub_context *ev, rpc_cli_transport *transport,
                               std::span<Byte> bytes) {
    const half_moved<Byte> guard{transport, bytes};
    while (!bytes.empty()) {
        evhub_child step;
        if constexpr (std::is_const_v<Byte>)
            step.reset(transport->write_send(req, ev, bytes));
        else
            step.reset(transport->read_send(req, ev, bytes));
        co_await step;
        size_t moved = 0;
        const NTSTATUS status = evhub_req_take(step, moved);
        if (status != NT_STATUS_OK)
            co_return status;
        if (moved == 0 || moved > bytes.size())
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
        bytes = bytes.subspan(moved);
    }
    co_return 0;
}

evhub_req *rpc_write_send(HMEM_CTX *ctx, evhub_context *ev, rpc_cli_transport *transport,
                          std::span<const uint8_t> data) {
    DEBUG_CLASS(DEBUG_RPC_CLI, 5, "rpc_write_send: data_to_write: %zu\n", data.size());
    return evhub_run(ctx, ev, rpc_exact_op<const uint8_t>, transport, data);
}

NTSTATUS rpc_write_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }

evhub_req *rpc_read_send(HMEM_CTX *ctx, evhub_context *ev, rpc_cli_transport *transport,
                         std::span<uint8_t> buffer) {
    DEBUG_CLASS(DEBUG_RPC_CLI, 5, "rpc_read_send: data_to_read: %zu\n", buffer.size());
    return evhub_run(ctx, ev, rpc_exact_op<uint8_t>, transport, buffer);
}

NTSTATUS rpc_read_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }
