#pragma once
// For the tests of this room.
#include "base/system.h"
#include "base/testing.h"
#include "evhub/socket_names.h"
#include "evhub/util_sock.h"

// A socket on a free port of 127.0.0.1. Connections are refused until somebody listens.
struct loopback_socket {
    unique_fd fd;
    sockaddr_storage address;

    explicit loopback_socket(int type = SOCK_STREAM) {
        EXPECT_TRUE(interpret_string_addr(address, "127.0.0.1", AI_NUMERICHOST));
        fd.reset(open_socket_in(type, 0, 0, address, false));
        set_sockaddr_port(address, uint16_t(get_socket_port(fd.get())));
    }
    uint16_t port() const { return get_sockaddr_port(address); }
    void start_listening(int backlog = 5) { EXPECT_EQ(listen(fd.get(), backlog), 0); }
};
