// A server that has said everything already, for the programs that play its client.
#pragma once
#include "base/system.h"
#include "fuzz.h"

#include <cerrno>
#include <sys/socket.h>

// A server may send its client elsewhere. From here every other one is out of reach.
extern "C" int connect(int, const sockaddr *, socklen_t) {
    errno = ENETUNREACH;
    return -1;
}

struct recorded_server {
    unique_fd client_end;
    std::string_view said; // what of it fits into the socket

    explicit recorded_server(std::string_view input) {
        int ends[2];
        assert(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0);
        client_end.reset(ends[0]);
        server_end_.reset(ends[1]);
        const ssize_t sent = send(ends[1], input.data(), input.size(), MSG_DONTWAIT);
        said = input.substr(0, size_t(std::max<ssize_t>(sent, 0)));
        shutdown(ends[1], SHUT_WR);
    }

  private:
    unique_fd server_end_;
};
