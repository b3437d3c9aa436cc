#pragma once
// A DCE/RPC client whose server has said everything already.
#include "fuzz.h"
#include "rpc/loopback.h"
#include "rpc/transport_sock.h"

#include <sys/socket.h>

struct recorded_client {
    hmem_frame frame;
    rpc_pipe_client *client = hmem_make<rpc_pipe_client>(frame);
    std::string_view said; // what of it fits into the socket

    recorded_client(const ndr_interface_table &table, std::string_view input) {
        int ends[2];
        assert(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0);
        server.reset(ends[1]);
        const ssize_t sent = send(server.get(), input.data(), input.size(), MSG_DONTWAIT);
        said = input.substr(0, size_t(std::max<ssize_t>(sent, 0)));
        shutdown(server.get(), SHUT_WR);
        client->transport = rpc_transport_sock_init(client, unique_fd(ends[0]));
        client->abstract_syntax = table.syntax_id;
    }

  private:
    unique_fd server;
};
