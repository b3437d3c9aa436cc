#include "rpc/transport_lansrvd.h"

#include "base/child.h"
#include "base/debug.h"
#include "base/nterr.h"
#include "config/dynconfig.h"
#include "evhub/evhub_task.h"
#include "rpc/transport_np.h"
#include "smb/connect.h"
#include "smb/exchange.h"
#include "smb/session.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/socket.h>

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

rpc_cli_lansrvd_conn::~rpc_cli_lansrvd_conn() { cli_shutdown(cli); }

// Keeps the server's output flowing as long as it lives, or the server would stop at a full pipe.
class output_reader {
  public:
    output_reader(evhub_req *req, evhub_context *ev, rpc_cli_lansrvd_conn *conn)
        : event_(_evhub_add_fd(
              ev, req, conn->stdout_fd.get(), EVHUB_FD_READ,
              [this, conn](evhub_context *, evhub_fd *, uint16_t) { read(*conn); },
              "rpc_cli_lansrvd_stdout_reader")) {}
    output_reader(const output_reader &) = delete;
    ~output_reader() { hmem_free(event_); }

  private:
    evhub_fd *event_;

    void read(const rpc_cli_lansrvd_conn &conn) {
        char text[1023];
        const ssize_t size = sys_read(conn.stdout_fd.get(), text, sizeof text);
        if (size > 0) {
            if (conn.stdout_fn)
                conn.stdout_fn({text, size_t(size)});
            return;
        }
        if (size < 0)
            LOG(0, "Could not read from lansrvd stdout: %s\n", strerror(errno));
        else
            LOG(0, "EOF from lansrvd stdout\n");
        hmem_free(std::exchange(event_, nullptr));
    }
};

// ---- the connection

static NTSTATUS start_server(rpc_cli_lansrvd_conn &conn) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return map_nt_error_from_unix(errno);
    unique_fd ours(ends[0]);
    const unique_fd theirs(ends[1]);
    if (pipe2(ends, O_CLOEXEC) != 0)
        return map_nt_error_from_unix(errno);
    unique_fd reader(ends[0]);
    const unique_fd writer(ends[1]);

    const char *path = secure_getenv("SMB_PATH");
    const std::string program = path ? path : std::string(get_dyn_SBINDIR()) + "/lansrvd";
    const std::vector<std::string> argv{program, "-F", "-S", "-d",
                                        std::to_string(debug_level[DEBUG_ALL])};
    if (start_child(argv, {.in = theirs.get(), .out = writer.get(), .redirect_failed = 1}) == -1)
        return map_nt_error_from_unix(errno);
    conn.cli->fd = std::move(ours);
    conn.stdout_fd = std::move(reader);
    return NT_STATUS_OK;
}

static evhub_task lansrvd_conn_op(evhub_req *req, evhub_context *ev, rpc_cli_lansrvd_conn *&conn,
                                  std::function<void(std::string_view)> stdout_fn) {
    conn = hmem_make<rpc_cli_lansrvd_conn>(req);
    cli_state *cli = conn->cli = cli_initialise();
    if (!cli)
        co_return NT_STATUS_NO_MEMORY;
    conn->stdout_fn = std::move(stdout_fn);
    NTSTATUS status = start_server(*conn);
    if (status != NT_STATUS_OK)
        co_return status;

    output_reader output(req, ev, conn);
    evhub_child step = cli_negprot_send(req, ev, cli);
    co_await step;
    status = cli_negprot_recv(step);
    if (status != NT_STATUS_OK)
        co_return status;
    step.reset(cli_session_setup_guest_send(req, ev, cli));
    co_await step;
    status = cli_session_setup_guest_recv(step);
    if (status != NT_STATUS_OK)
        co_return status;
    step.reset(cli_tcon_andx_send(req, ev, cli, "IPC$", "IPC", nullptr));
    co_await step;
    co_return cli_tcon_andx_recv(step);
}

evhub_req *rpc_cli_lansrvd_conn_init_send(HMEM_CTX *ctx, evhub_context *ev,
                                          std::function<void(std::string_view text)> stdout_fn) {
    return evhub_run(ctx, ev, lansrvd_conn_op, std::move(stdout_fn));
}

NTSTATUS rpc_cli_lansrvd_conn_init_recv(evhub_req *req, HMEM_CTX *ctx,
                                        rpc_cli_lansrvd_conn *&conn) {
    const NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (status == NT_STATUS_OK)
        conn = hmem_move(ctx, evhub_req_data<rpc_cli_lansrvd_conn *>(req));
    return status;
}

NTSTATUS rpc_cli_lansrvd_conn_init(HMEM_CTX *ctx, rpc_cli_lansrvd_conn *&conn,
                                   std::function<void(std::string_view text)> stdout_fn) {
    conn = nullptr;
    return rpc_sync(
        [&](HMEM_CTX *frame, evhub_context *ev) {
            return rpc_cli_lansrvd_conn_init_send(frame, ev, std::move(stdout_fn));
        },
        [&](evhub_req *req) { return rpc_cli_lansrvd_conn_init_recv(req, ctx, conn); });
}

// ---- a pipe

struct lansrvd_transport final : rpc_cli_transport {
    rpc_cli_lansrvd_conn *conn; // null from the first failure on
    rpc_cli_transport *pipe = nullptr;

    explicit lansrvd_transport(rpc_cli_lansrvd_conn *connection) : conn(connection) {}

    evhub_req *read_send(HMEM_CTX *ctx, evhub_context *ev, std::span<uint8_t> buffer) override;
    evhub_req *write_send(HMEM_CTX *ctx, evhub_context *ev, std::span<const uint8_t> data) override;
    bool is_connected() override {
        if (conn && !pipe->is_connected())
            disconnect();
        return conn;
    }
    void disconnect() override { // for all that wait on the connection, too
        if (conn)
            cli_connection_failed(conn->cli, NT_STATUS_CONNECTION_INVALID);
        conn = nullptr;
    }
    unsigned set_timeout(unsigned milliseconds) override {
        return is_connected() ? pipe->set_timeout(milliseconds) : 0;
    }
};

// Reads or writes, as `start` says.
template <class Start>
static evhub_task lansrvd_move_op(evhub_req *req, evhub_context *ev, size_t &moved,
                                  lansrvd_transport *transport, Start start) {
    if (!transport->is_connected())
        co_return NT_STATUS_CONNECTION_INVALID;
    output_reader output(req, ev, transport->conn);
    evhub_child move = start(transport->pipe, req, ev);
    co_await move;
    const NTSTATUS status = evhub_req_take(move, moved);
    if (status != NT_STATUS_OK)
        transport->disconnect();
    co_return status;
}

evhub_req *lansrvd_transport::read_send(HMEM_CTX *ctx, evhub_context *ev,
                                        std::span<uint8_t> buffer) {
    const auto start = [buffer](rpc_cli_transport *pipe, evhub_req *req, evhub_context *loop) {
        return pipe->read_send(req, loop, buffer);
    };
    return evhub_run(ctx, ev, lansrvd_move_op<decltype(start)>, this, start);
}
evhub_req *lansrvd_transport::write_send(HMEM_CTX *ctx, evhub_context *ev,
                                         std::span<const uint8_t> data) {
    const auto start = [data](rpc_cli_transport *pipe, evhub_req *req, evhub_context *loop) {
        return pipe->write_send(req, loop, data);
    };
    return evhub_run(ctx, ev, lansrvd_move_op<decltype(start)>, this, start);
}

static evhub_task lansrvd_open_op(evhub_req *req, evhub_context *ev, lansrvd_transport *&transport,
                                  rpc_cli_lansrvd_conn *conn, ndr_syntax_id interface) {
    transport = hmem_make<lansrvd_transport>(req, conn);
    output_reader output(req, ev, conn);
    evhub_child open = rpc_transport_np_init_send(req, ev, conn->cli, interface);
    co_await open;
    co_return rpc_transport_np_init_recv(open, transport, transport->pipe);
}

evhub_req *rpc_transport_lansrvd_init_send(HMEM_CTX *ctx, evhub_context *ev,
                                           rpc_cli_lansrvd_conn *conn,
                                           const ndr_syntax_id &interface) {
    return evhub_run(ctx, ev, lansrvd_open_op, conn, interface);
}

NTSTATUS rpc_transport_lansrvd_init_recv(evhub_req *req, HMEM_CTX *ctx,
                                         rpc_cli_transport *&transport) {
    const NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (status == NT_STATUS_OK)
        transport = hmem_move(ctx, evhub_req_data<lansrvd_transport *>(req));
    return status;
}

NTSTATUS rpc_transport_lansrvd_init(HMEM_CTX *ctx, rpc_cli_lansrvd_conn *conn,
                                    const ndr_syntax_id &interface, rpc_cli_transport *&transport) {
    return rpc_sync(
        [&](HMEM_CTX *frame, evhub_context *ev) {
            return rpc_transport_lansrvd_init_send(frame, ev, conn, interface);
        },
        [&](evhub_req *req) { return rpc_transport_lansrvd_init_recv(req, ctx, transport); });
}
