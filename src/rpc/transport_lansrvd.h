#pragma once
// A file server of our own that runs only for us: it serves SMB on its standard input, which is a
// socket of this process, and its named pipes carry packets.
#include "base/system.h"
#include "ndr/ndr_guid.h"
#include "rpc/transport.h"

#include <functional>

struct cli_state;

// Must outlive the transports on it. When one of them fails, the connection ends for all.
struct rpc_cli_lansrvd_conn {
    cli_state *cli = nullptr; // attached to IPC$
    unique_fd stdout_fd;      // what the server says, read only while an operation runs
    std::function<void(std::string_view text)> stdout_fn; // takes it in pieces; may be empty

    ~rpc_cli_lansrvd_conn();
};

// Starts the program SMB_PATH of the environment, else the installed server.
evhub_req *rpc_cli_lansrvd_conn_init_send(HMEM_CTX *ctx, evhub_context *ev,
                                          std::function<void(std::string_view text)> stdout_fn);
NTSTATUS rpc_cli_lansrvd_conn_init_recv(evhub_req *req, HMEM_CTX *ctx, rpc_cli_lansrvd_conn *&conn);
NTSTATUS rpc_cli_lansrvd_conn_init(HMEM_CTX *ctx, rpc_cli_lansrvd_conn *&conn,
                                   std::function<void(std::string_view text)> stdout_fn = {});

// Opens the pipe of an interface.
evhub_req *rpc_transport_lansrvd_init_send(HMEM_CTX *ctx, evhub_context *ev,
                                           rpc_cli_lansrvd_conn *conn,
                                           const ndr_syntax_id &interface);
NTSTATUS rpc_transport_lansrvd_init_recv(evhub_req *req, HMEM_CTX *ctx,
                                         rpc_cli_transport *&transport);
NTSTATUS rpc_transport_lansrvd_init(HMEM_CTX *ctx, rpc_cli_lansrvd_conn *conn,
                                    const ndr_syntax_id &interface, rpc_cli_transport *&transport);
