#include "rpc/transport_np.h"

#include "base/debug.h"
#include "evhub/evhub_task.h"
#include "rpc/cli_pipe.h"
#include "rpc/interfaces.h"
#include "smb/file.h"
#include "smb/readwrite.h"
#include "smb/trans.h"

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

struct np_transport final : rpc_cli_transport {
    cli_state *cli = nullptr; // null from the first failure on
    // Closes the file in the end. Null when the last operation was refused or not answered: nobody
    // waits once more for a server that is silent.
    cli_state *closer = nullptr;
    std::string pipe_name;
    uint16_t fnum = 0;

    ~np_transport() override;
    evhub_req *read_send(HMEM_CTX *ctx, evhub_context *ev, std::span<uint8_t> buffer) override;
    evhub_req *write_send(HMEM_CTX *ctx, evhub_context *ev, std::span<const uint8_t> data) override;
    evhub_req *trans_send(HMEM_CTX *ctx, evhub_context *ev, std::span<const uint8_t> packet,
                          uint32_t max_reply) override;
    bool is_connected() override {
        if (cli && !cli_state_is_connected(cli))
            cli = nullptr;
        return cli;
    }
    void disconnect() override { cli = nullptr; }
    unsigned set_timeout(unsigned milliseconds) override {
        return is_connected() ? unsigned(cli_set_timeout(cli, int(milliseconds))) : 0;
    }

    // The beginning of an operation; false when disconnected.
    bool begin() {
        if (!is_connected())
            return false;
        closer = nullptr;
        return true;
    }
    // The end of an operation. A refusal counts as the server's only while the connection lives.
    NTSTATUS ended(NTSTATUS status) {
        if (status == NT_STATUS_OK) {
            closer = cli;
            return status;
        }
        const bool lives = is_connected();
        disconnect();
        return lives ? status : rpc_own_failure(status);
    }
    // The same for what brought bytes; more of a message may be left in the pipe.
    NTSTATUS received(NTSTATUS status, size_t size, size_t asked) {
        if (status != NT_STATUS_OK && status != NT_STATUS_BUFFER_TOO_SMALL)
            return ended(status);
        return ended(size > asked ? NT_STATUS_INVALID_NETWORK_RESPONSE
                     : size == 0  ? NT_STATUS_PIPE_BROKEN
                                  : NT_STATUS_OK);
    }
};

np_transport::~np_transport() {
    if (!cli_state_is_connected(closer)) {
        LOG(10, "socket was closed, no need to send close request.\n");
        return;
    }
    if (cli_close(closer, fnum) != NT_STATUS_OK)
        LOG(1, "rpc_transport_np_state_destructor: cli_close failed on pipe %s. Error was %s\n",
            pipe_name.c_str(), cli_errstr(closer).c_str());
    LOG(10, "rpc_pipe_destructor: closed %s\n", pipe_name.c_str());
}

static evhub_task np_read_op(evhub_req *req, evhub_context *ev, size_t &moved, np_transport *pipe,
                             std::span<uint8_t> buffer) {
    if (!pipe->begin())
        co_return NT_STATUS_CONNECTION_INVALID;
    buffer = buffer.first(std::min<size_t>(buffer.size(), cli_read_andx_max_size(pipe->cli)));
    evhub_child read =
        cli_read_andx_send(req, ev, pipe->cli, pipe->fnum, 0, uint32_t(buffer.size()));
    co_await read;
    std::span<const uint8_t> data;
    NTSTATUS status = cli_read_andx_recv(read, data);
    status = pipe->received(status, data.size(), buffer.size());
    if (status != NT_STATUS_OK)
        co_return status;
    std::ranges::copy(data, buffer.begin());
    moved = data.size();
    co_return 0;
}

static evhub_task np_write_op(evhub_req *req, evhub_context *ev, size_t &moved, np_transport *pipe,
                              std::span<const uint8_t> data) {
    if (!pipe->begin())
        co_return NT_STATUS_CONNECTION_INVALID;
    evhub_child write =
        cli_write_andx_send(req, ev, pipe->cli, pipe->fnum, PIPE_START_MESSAGE, data, 0);
    co_await write;
    uint32_t written = 0;
    const NTSTATUS status = pipe->ended(cli_write_andx_recv(write, written));
    moved = written;
    co_return status;
}

static evhub_task np_trans_op(evhub_req *req, evhub_context *ev, DATA_BLOB &reply,
                              np_transport *pipe, std::span<const uint8_t> packet,
                              uint32_t max_reply) {
    constexpr uint16_t transact_pipe = 0x26;
    if (!pipe->begin())
        co_return NT_STATUS_CONNECTION_INVALID;
    trans_request request{.command = SMBtrans,
                          .name = "\\PIPE\\",
                          .setup = {transact_pipe, pipe->fnum},
                          .data = packet,
                          .max_data = max_reply};
    evhub_child trans = cli_trans_send(req, ev, pipe->cli, request);
    co_await trans;
    trans_reply answer;
    const NTSTATUS status = cli_trans_recv(trans, answer);
    reply = std::move(answer.data);
    co_return pipe->received(status, reply.size(), max_reply);
}

evhub_req *np_transport::read_send(HMEM_CTX *ctx, evhub_context *ev, std::span<uint8_t> buffer) {
    return evhub_run(ctx, ev, np_read_op, this, buffer);
}
evhub_req *np_transport::write_send(HMEM_CTX *ctx, evhub_context *ev,
                                    std::span<const uint8_t> data) {
    return evhub_run(ctx, ev, np_write_op, this, data);
}
evhub_req *np_transport::trans_send(HMEM_CTX *ctx, evhub_context *ev,
                                    std::span<const uint8_t> packet, uint32_t max_reply) {
    return evhub_run(ctx, ev, np_trans_op, this, packet, max_reply);
}

// ---- opening

struct np_open_state {
    cli_state *cli = nullptr;
    std::string pipe_name;
    uint16_t fnum = 0;
};

static evhub_task np_open_op(evhub_req *req, evhub_context *ev, np_open_state &state,
                             cli_state *cli, ndr_syntax_id interface) {
    if (!cli_state_is_connected(cli))
        co_return NT_STATUS_CONNECTION_INVALID;
    state.cli = cli;
    state.pipe_name = get_pipe_name_from_syntax(interface);
    const ntcreate_args args{.name = state.pipe_name,
                             .desired_access = 0x2019F, // read, write, attributes, read control
                             .share_access = 3,         // read, write
                             .create_disposition = 1};  // an existing one
    evhub_child open = cli_ntcreate_send(req, ev, cli, args);
    co_await open;
    co_return cli_ntcreate_recv(open, state.fnum);
}

evhub_req *rpc_transport_np_init_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                      const ndr_syntax_id &interface) {
    return evhub_run(ctx, ev, np_open_op, cli, interface);
}

NTSTATUS rpc_transport_np_init_recv(evhub_req *req, HMEM_CTX *ctx, rpc_cli_transport *&transport) {
    const NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (status != NT_STATUS_OK)
        return status;
    const np_open_state &opened = evhub_req_data<np_open_state>(req);
    auto *pipe = hmem_make<np_transport>(ctx);
    pipe->cli = pipe->closer = opened.cli;
    pipe->pipe_name = opened.pipe_name;
    pipe->fnum = opened.fnum;
    transport = pipe;
    return status;
}

NTSTATUS rpc_transport_np_init(HMEM_CTX *ctx, cli_state *cli, const ndr_syntax_id &interface,
                               rpc_cli_transport *&transport) {
    return rpc_sync(
        [&](HMEM_CTX *frame, evhub_context *ev) {
            return rpc_transport_np_init_send(frame, ev, cli, interface);
        },
        [&](evhub_req *req) { return rpc_transport_np_init_recv(req, ctx, transport); });
}

cli_state *rpc_pipe_np_smb_conn(const rpc_pipe_client *client) {
    const auto *pipe = dynamic_cast<const np_transport *>(client->transport);
    return pipe ? pipe->cli : nullptr;
}
