#pragma once
// For tests that look at single packets: both ends of a connection in one process. What the server
// will say is written before the client asks; what the client said is read afterwards.
#include "base/testing.h"
#include "smb/async_smb.h"
#include "text/testing.h"

#include <sys/socket.h>

struct told { // a packet of the server, in hexadecimal
    uint16_t mid;
    uint8_t command;
    std::string words = {}, bytes = {};
    uint32_t status = 0;
    uint8_t flags = 0x80;
    uint16_t flags2 = 0xC801;
};

class smb_socket_pair : public testing::Test {
  protected:
    smb_socket_pair() { connect(); }
    ~smb_socket_pair() override { cli_shutdown(cli); }

    void connect() { // a new record; who needs it has released the old one
        cli = cli_initialise_ex(0);
        cli->timeout = 2000;
        connect_again();
    }
    void connect_again() {
        int fd[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fd), 0);
        cli->fd.reset(fd[0]);
        server.reset(fd[1]);
    }

    static DATA_BLOB packet(const told &reply) {
        const DATA_BLOB words = unhex(reply.words), bytes = unhex(reply.bytes);
        DATA_BLOB out(37);
        put_be32(&out[0], uint32_t(35 + words.size() + bytes.size()));
        put_be32(&out[4], 0xFF534D42);
        out[8] = reply.command;
        put_le32(&out[9], reply.status);
        out[13] = reply.flags;
        put_le16(&out[14], reply.flags2);
        put_le16(&out[34], reply.mid);
        out[36] = uint8_t(words.size() / 2);
        out.insert(out.end(), words.begin(), words.end());
        out.resize(out.size() + 2);
        put_le16(&out[out.size() - 2], uint16_t(bytes.size()));
        out.insert(out.end(), bytes.begin(), bytes.end());
        return out;
    }
    void say(std::span<const uint8_t> bytes) {
        EXPECT_EQ(send(server.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL),
                  ssize_t(bytes.size()));
    }
    void say(const told &reply) { say(packet(reply)); }

    DATA_BLOB heard() { // the next packet; empty when there is none
        DATA_BLOB out(4);
        if (recv(server.get(), out.data(), 4, MSG_DONTWAIT) != 4)
            return {};
        const size_t length = get_be32(out.data()) & 0xFFFFFF;
        out.resize(4 + length);
        if (length != 0) { // a keepalive has none
            EXPECT_EQ(recv(server.get(), &out[4], length, MSG_DONTWAIT), ssize_t(length));
        }
        return out;
    }
    std::string heard_words() {
        const DATA_BLOB out = heard();
        return out.size() < 39 ? "" : hex(std::span(out).subspan(37, 2 * size_t(out[36])));
    }
    std::string heard_bytes() {
        const DATA_BLOB out = heard();
        return out.size() < 39 ? "" : hex(std::span(out).subspan(39 + 2 * size_t(out[36])));
    }

    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    cli_state *cli = nullptr;
    unique_fd server;
};
