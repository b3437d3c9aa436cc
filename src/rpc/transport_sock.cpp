#include "rpc/transport_sock.h"

#include "base/nterr.h"
#include "evhub/async_sock.h"
#include "evhub/evhub_task.h"

#include <memory>

struct sock_transport final : rpc_cli_transport {
    // Null from the first failure on. What is under way holds it, too: closed under a write, its
    // number could soon be another peer's.
    std::shared_ptr<unique_fd> fd;
    unsigned timeout = 10000; // milliseconds, for each read and each write

    explicit sock_transport(unique_fd socket)
        : fd(std::make_shared<unique_fd>(std::move(socket))) {}

    evhub_req *read_send(HMEM_CTX *ctx, evhub_context *ev, std::span<uint8_t> buffer) override;
    evhub_req *write_send(HMEM_CTX *ctx, evhub_context *ev, std::span<const uint8_t> data) override;
    bool is_connected() override { return bool(fd); }
    void disconnect() override { fd.reset(); }
    unsigned set_timeout(unsigned milliseconds) override {
        return fd ? std::exchange(timeout, milliseconds) : 0;
    }
    NTSTATUS failed(int error) {
        disconnect();
        return rpc_own_failure(map_nt_error_from_unix(error));
    }
};

template <class Byte> // const: they are written, else read
static evhub_task sock_move_op(evhub_req *req, evhub_context *ev, size_t &moved,
                               sock_transport *transport, std::span<Byte> bytes) {
    constexpr bool writes = std::is_const_v<Byte>;
    if (!transport->is_connected())
        co_return NT_STATUS_CONNECTION_INVALID;
    const auto fd = transport->fd;
    evhub_child move;
    if constexpr (writes)
        move.reset(async_send_send(req, ev, fd->get(), bytes.data(), bytes.size(), 0));
    else
        move.reset(async_recv_send(req, ev, fd->get(), bytes.data(), bytes.size(), 0));
    evhub_req_set_timeout(move, ev, transport->timeout);
    co_await move;
    int error = 0;
    const ssize_t size = writes ? async_send_recv(move, error) : async_recv_recv(move, error);
    if (size < 0)
        co_return transport->failed(error);
    moved = size_t(size);
    co_return 0;
}

evhub_req *sock_transport::read_send(HMEM_CTX *ctx, evhub_context *ev, std::span<uint8_t> buffer) {
    return evhub_run(ctx, ev, sock_move_op<uint8_t>, this, buffer);
}
evhub_req *sock_transport::write_send(HMEM_CTX *ctx, evhub_context *ev,
                                      std::span<const uint8_t> data) {
    return evhub_run(ctx, ev, sock_move_op<const uint8_t>, this, data);
}

rpc_cli_transport *rpc_transport_sock_init(HMEM_CTX *ctx, unique_fd fd) {
    return hmem_make<sock_transport>(ctx, std::move(fd));
}
