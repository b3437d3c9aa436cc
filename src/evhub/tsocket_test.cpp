#include "evhub/tsocket.h"

#include <cerrno>
#include <gtest/gtest.h>
#include <netinet/in.h>

#include "base/frame.h"
#include "evhub/evhub_internal.h"
#include "evhub/tsocket_queue.h"
#include "evhub/tsocket_stream.h"

namespace {

class tsocket : public testing::Test {
  protected:
    tsocket_address *address(const char *family, const char *text, uint16_t port) {
        tsocket_address *out = nullptr;
        EXPECT_EQ(_tsocket_address_inet_from_strings(frame, family, text, port, out), 0);
        return out;
    }
    // The error of a request that must fail.
    template <class Recv> int error_of(evhub_req *req, Recv recv) {
        int err = 0;
        EXPECT_TRUE(evhub_req_poll(req, ev));
        EXPECT_EQ(recv(req, err), -1);
        return err;
    }

    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    int err = 0;
};

TEST_F(tsocket, addresses) {
    const struct {
        const char *family, *text;
        uint16_t port;
        const char *result; // or null and the error
        int error = 0;
    } cases[] = {{"IPV4", nullptr, 389, "ipv4:0.0.0.0:389"},
                 {"ip", nullptr, 0, "ipv6::::0"},
                 {"ip", "10.0.0.1", 65535, "ipv4:10.0.0.1:65535"},
                 {"ipv6", "::1", 1, "ipv6:::1:1"},
                 {"ipx", "::1", 1, nullptr, EAFNOSUPPORT},
                 {"ipv4", "localhost", 1, nullptr, EINVAL},
                 {"ipv4", "::1", 1, nullptr, EINVAL}};
    for (const auto &c : cases) {
        tsocket_address *out = nullptr;
        const int result = _tsocket_address_inet_from_strings(frame, c.family, c.text, c.port, out);
        if (!c.result) {
            EXPECT_EQ(result, -1);
            EXPECT_EQ(errno, c.error);
            continue;
        }
        EXPECT_EQ(tsocket_address_string(out), c.result);
        EXPECT_EQ(tsocket_address_string(_tsocket_address_copy(out, frame)), c.result);
        EXPECT_EQ(tsocket_address_inet_port(out), c.port);
    }
    EXPECT_EQ(tsocket_address_string(nullptr), "NULL");

    tsocket_address *local = nullptr;
    EXPECT_EQ(_tsocket_address_unix_from_path(frame, std::string(108, 'x').c_str(), local), -1);
    EXPECT_EQ(errno, ENAMETOOLONG);
    const std::string longest(107, 'x');
    ASSERT_EQ(_tsocket_address_unix_from_path(frame, longest.c_str(), local), 0);
    EXPECT_EQ(tsocket_address_unix_path(local), longest);
    EXPECT_EQ(tsocket_address_inet_set_port(local, 1), -1);

    sockaddr_storage buffer;
    memset(&buffer, 0xff, sizeof buffer);
    auto *plain = reinterpret_cast<sockaddr *>(&buffer);
    EXPECT_EQ(tsocket_address_bsd_sockaddr(address("ipv4", nullptr, 1), plain, sizeof buffer), 16);
    EXPECT_EQ(reinterpret_cast<char *>(&buffer)[127], 0);
    EXPECT_EQ(tsocket_address_bsd_sockaddr(address("ipv4", nullptr, 1), plain, 15), -1);
    tsocket_address *out;
    EXPECT_EQ(_tsocket_address_bsd_from_sockaddr(frame, plain, 15, out), -1);
}

TEST_F(tsocket, datagrams) {
    tdgram_context *server, *client;
    sockaddr_in probe{}; // finds a port that nobody uses
    socklen_t length = sizeof probe;
    unique_fd any(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    probe.sin_family = AF_INET;
    ASSERT_EQ(bind(any.get(), reinterpret_cast<sockaddr *>(&probe), length), 0);
    getsockname(any.get(), reinterpret_cast<sockaddr *>(&probe), &length);
    any.reset();
    tsocket_address *there = address("ipv4", "127.0.0.1", ntohs(probe.sin_port));
    ASSERT_EQ(_tdgram_inet_udp_socket(there, nullptr, frame, server), 0);
    ASSERT_EQ(_tdgram_inet_udp_socket(address("ip", nullptr, 0), there, frame, client), 0);

    evhub_req *receive = tdgram_recvfrom_send(frame, ev, server);
    EXPECT_EQ(error_of(tdgram_recvfrom_send(frame, ev, server),
                       [&](evhub_req *req, int &e) {
                           DATA_BLOB data;
                           return tdgram_recvfrom_recv(req, e, frame, data);
                       }),
              EBUSY);
    EXPECT_EQ(error_of(tdgram_sendto_send(frame, ev, client, {}, nullptr), tdgram_sendto_recv),
              EINVAL);

    // Through a queue, behind an empty datagram that somebody else sent.
    unique_fd stranger(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    probe.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(sendto(stranger.get(), "", 0, 0, reinterpret_cast<sockaddr *>(&probe), sizeof probe),
              0);
    evhub_queue *queue = _evhub_queue_create(frame, "queue");
    const uint8_t hello[] = {'h', 'i'};
    evhub_req *send = tdgram_sendto_queue_send(frame, ev, client, queue, hello, nullptr);
    EXPECT_TRUE(evhub_req_poll(receive, ev));
    DATA_BLOB data;
    tsocket_address *source = nullptr;
    EXPECT_EQ(tdgram_recvfrom_recv(receive, err, frame, data, &source), 2);
    EXPECT_EQ(data, DATA_BLOB(hello, hello + 2));
    EXPECT_EQ(tsocket_address_string(source).rfind("ipv4:127.0.0.1:", 0), 0u);
    EXPECT_TRUE(evhub_req_poll(send, ev));
    EXPECT_EQ(tdgram_sendto_queue_recv(send, err), 2);

    // Freeing the socket ends its requests, and calls nobody.
    receive = tdgram_recvfrom_send(frame, ev, server);
    evhub_req_set_callback(receive, [](evhub_req *) { FAIL(); });
    EXPECT_EQ(error_of(tdgram_disconnect_send(frame, ev, server), tdgram_disconnect_recv), EBUSY);
    hmem_free(server);
    evhub_req_state state;
    uint64_t error;
    EXPECT_TRUE(evhub_req_is_error(receive, state, error));
    EXPECT_EQ(state, EVHUB_REQ_RECEIVED);
    EXPECT_TRUE(ev->fds.empty());

    evhub_req *stop = tdgram_disconnect_send(frame, ev, client);
    EXPECT_EQ(tdgram_disconnect_recv(stop, err), 0);
    EXPECT_EQ(error_of(tdgram_disconnect_send(frame, ev, client), tdgram_disconnect_recv),
              ENOTCONN);
}

TEST_F(tsocket, descriptors_stay_clear_of_the_standard_ones) {
    const int saved = dup(0);
    close(0);
    tstream_context *a, *b;
    EXPECT_EQ(_tstream_unix_socketpair(frame, a, frame, b), 0);
    EXPECT_EQ(fcntl(0, F_GETFD), -1);
    dup2(saved, 0);
    close(saved);
}

class tstream : public tsocket {
  protected:
    tstream() { EXPECT_EQ(_tstream_unix_socketpair(frame, near, frame, far), 0); }
    void say(std::string text) {
        const iovec part{text.data(), text.size()};
        evhub_req *req = tstream_writev_send(frame, ev, far, {&part, 1});
        EXPECT_TRUE(evhub_req_poll(req, ev));
        EXPECT_EQ(tstream_writev_recv(req, err), ssize_t(text.size()));
    }
    tstream_context *near, *far;
    char buffer[200] = {};
};

TEST_F(tstream, a_vector_is_filled_whole) {
    const iovec parts[] = {{buffer, 10}, {nullptr, 0}, {buffer + 10, 20}, {nullptr, 0}};
    evhub_req *req = tstream_readv_send(frame, ev, near, parts);
    say("0123456");
    say("789abcdefghijklmnopqrstuvwxyz");
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(tstream_readv_recv(req, err), 30);
    EXPECT_STREQ(buffer, "0123456789abcdefghijklmnopqrst");
    EXPECT_EQ(tstream_pending_bytes(near), 6);

    req = tstream_readv_send(frame, ev, near, parts);
    hmem_free(far);
    EXPECT_EQ(error_of(req, tstream_readv_recv), EPIPE);
    EXPECT_EQ(error_of(tstream_writev_send(frame, ev, near, parts), tstream_writev_recv), EPIPE);
}

TEST_F(tstream, vectors_that_cannot_be) {
    const iovec empty{nullptr, 0}, half{nullptr, 0x40000000};
    const auto refused = [&](std::vector<iovec> vector) {
        return error_of(tstream_writev_send(frame, ev, near, vector), tstream_writev_recv);
    };
    EXPECT_EQ(refused(std::vector<iovec>(1025, empty)), EMSGSIZE);
    EXPECT_EQ(refused(std::vector<iovec>(1024, empty)), EINVAL);
    EXPECT_EQ(refused({half, half}), EMSGSIZE);
    EXPECT_EQ(refused({half, half, half, half}), EMSGSIZE);
}

TEST_F(tstream, units) {
    evhub_queue *queue = _evhub_queue_create(frame, "queue");
    const auto unit = [&](std::vector<size_t> lengths) -> tstream_next_vector {
        return [=, this](tstream_context *, std::vector<iovec> &vector) mutable {
            if (lengths.empty())
                return 0;
            if (lengths[0] == 99)
                return -1; // without an errno
            vector.push_back({buffer, lengths[0]});
            lengths.erase(lengths.begin());
            return 0;
        };
    };
    evhub_req *first = tstream_readv_pdu_queue_send(frame, ev, near, queue, unit({4, 100}));
    evhub_req *second = tstream_readv_pdu_queue_send(frame, ev, near, queue, unit({1}));
    say(std::string(105, 'x'));
    EXPECT_TRUE(evhub_req_poll(first, ev));
    EXPECT_EQ(tstream_readv_pdu_queue_recv(first, err), 104);
    hmem_free(first);
    EXPECT_TRUE(evhub_req_poll(second, ev));
    EXPECT_EQ(tstream_readv_pdu_queue_recv(second, err), 1);

    evhub_req *nothing = tstream_readv_pdu_send(frame, ev, near, unit({}));
    EXPECT_EQ(tstream_readv_pdu_recv(nothing, err), 0);
    EXPECT_EQ(error_of(tstream_readv_pdu_send(frame, ev, near, unit({0})), tstream_readv_pdu_recv),
              EINVAL);
    EXPECT_EQ(error_of(tstream_readv_pdu_send(frame, ev, near, unit({99})), tstream_readv_pdu_recv),
              EIO);
}

TEST_F(tstream, connecting) {
    unique_fd server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in in{};
    socklen_t length = sizeof in;
    in.sin_family = AF_INET;
    in.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    ASSERT_EQ(bind(server.get(), reinterpret_cast<sockaddr *>(&in), length), 0);
    getsockname(server.get(), reinterpret_cast<sockaddr *>(&in), &length);
    tsocket_address *there = address("ipv4", "127.0.0.1", ntohs(in.sin_port));
    tstream_context *stream;
    const auto recv = [&](evhub_req *req, int &e) {
        return _tstream_inet_tcp_connect_recv(req, e, frame, stream);
    };
    tsocket_address *any = address("ip", nullptr, 0);
    EXPECT_EQ(error_of(tstream_inet_tcp_connect_send(frame, ev, any, there), recv), ECONNREFUSED);
    EXPECT_EQ(error_of(tstream_unix_connect_send(frame, ev, any, there), recv), EINVAL);
    listen(server.get(), 5);
    evhub_req *req = tstream_inet_tcp_connect_send(frame, ev, any, there);
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(recv(req, err), 0);
    EXPECT_EQ(tstream_pending_bytes(stream), 0);
}

TEST_F(tsocket, a_local_server_with_a_full_queue) {
    const std::string path = "/tmp/evhub_test_" + std::to_string(getpid());
    tsocket_address *there, *any;
    ASSERT_EQ(_tsocket_address_unix_from_path(frame, path.c_str(), there), 0);
    ASSERT_EQ(_tsocket_address_unix_from_path(frame, nullptr, any), 0);
    unique_fd server;
    ASSERT_EQ(tsocket_bsd_open(SOCK_STREAM, there, nullptr, server), 0);
    ASSERT_EQ(listen(server.get(), 0), 0);
    tstream_context *stream;
    for (const int expected : {0, EAGAIN}) {
        evhub_req *req = tstream_unix_connect_send(frame, ev, any, there);
        EXPECT_TRUE(evhub_req_poll(req, ev));
        err = 0;
        _tstream_unix_connect_recv(req, err, frame, stream);
        EXPECT_EQ(err, expected);
    }
    unlink(path.c_str());
}

} // namespace
