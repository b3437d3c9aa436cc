#pragma once
// Packets over a connected stream socket, TCP or local.
#include "base/system.h"
#include "rpc/transport.h"

rpc_cli_transport *rpc_transport_sock_init(HMEM_CTX *ctx, unique_fd fd);
