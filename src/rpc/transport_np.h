#pragma once
// Packets over a named pipe of an SMB connection.
#include "ndr/ndr_guid.h"
#include "rpc/transport.h"

struct cli_state;
struct rpc_pipe_client;

// Opens the pipe of an interface. It is closed with the transport.
evhub_req *rpc_transport_np_init_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                      const ndr_syntax_id &interface);
NTSTATUS rpc_transport_np_init_recv(evhub_req *req, HMEM_CTX *ctx, rpc_cli_transport *&transport);
NTSTATUS rpc_transport_np_init(HMEM_CTX *ctx, cli_state *cli, const ndr_syntax_id &interface,
                               rpc_cli_transport *&transport);

// The connection below a client; null when it uses another transport, or when its pipe has failed.
cli_state *rpc_pipe_np_smb_conn(const rpc_pipe_client *client);
