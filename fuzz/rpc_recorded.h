#pragma once
// A DCE/RPC client whose server has said everything already.
#include "recorded.h"
#include "rpc/loopback.h"
#include "rpc/transport_sock.h"

struct recorded_client : recorded_server {
    hmem_frame frame;
    rpc_pipe_client *client = hmem_make<rpc_pipe_client>(frame);

    recorded_client(const ndr_interface_table &table, std::string_view input)
        : recorded_server(input) {
        client->transport = rpc_transport_sock_init(client, std::move(client_end));
        client->abstract_syntax = table.syntax_id;
    }
};
