#include "base/frame.h"
#include "evhub/evhub_internal.h"
#include "evhub/testing.h"
#include "evhub/tsocket.h"
#include "evhub/tsocket_queue.h"
#include "evhub/tsocket_stream.h"

#include <cerrno>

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
}

TEST_F(tsocket, a_path_fits_up_to_107_bytes) {
    tsocket_address *local = nullptr;
    EXPECT_EQ(_tsocket_address_unix_from_path(frame, std::string(108, 'x').c_str(), local), -1);
    EXPECT_EQ(errno, ENAMETOOLONG);
    const std::string longest(107, 'x');
    ASSERT_EQ(_tsocket_address_unix_from_path(frame, longest.c_str(), local), 0);
    EXPECT_EQ(tsocket_address_unix_path(local), longest);
    EXPECT_EQ(tsocket_address_inet_set_port(local, 1), -1);
}

TEST_F(tsocket, the_address_of_the_system_must_fit_its_buffer) {
    const tsocket_address *from = address("ipv4", nullptr, 1);
    sockaddr_storage buffer;
    memset(&buffer, 0xff, sizeof buffer);
    auto *plain = reinterpret_cast<sockaddr *>(&buffer);
    EXPECT_EQ(tsocket_address_bsd_sockaddr(from, plain, sizeof buffer), 16);
    EXPECT_EQ(reinterpret_cast<char *>(&buffer)[127], 0); // nothing of before is left
    EXPECT_EQ(tsocket_address_bsd_sockaddr(from, plain, 15), -1);
    tsocket_address *out;
    EXPECT_EQ(_tsocket_address_bsd_from_sockaddr(frame, plain, 15, out), -1);
}

class tdgram : public tsocket {
  protected:
    tdgram() : port(loopback_socket(SOCK_DGRAM).port()) {
        tsocket_address *there = address("ipv4", "127.0.0.1", port);
        EXPECT_EQ(_tdgram_inet_udp_socket(there, nullptr, frame, server), 0);
        EXPECT_EQ(_tdgram_inet_udp_socket(address("ip", nullptr, 0), there, frame, client), 0);
    }
    ssize_t receive(evhub_req *req, int &error) {
        return tdgram_recvfrom_recv(req, error, frame, data, &source);
    }
    const uint16_t port; // that nobody else uses
    tdgram_context *server, *client;
    DATA_BLOB data;
    tsocket_address *source = nullptr;
    const DATA_BLOB hello{'h', 'i'};
};

TEST_F(tdgram, an_empty_one_does_not_hide_the_next) {
    const unique_fd stranger(open_udp_socket("127.0.0.1", port));
    EXPECT_EQ(send(stranger.get(), "", 0, 0), 0);
    evhub_queue *queue = _evhub_queue_create(frame, "queue");
    evhub_req *sent = tdgram_sendto_queue_send(frame, ev, client, queue, hello, nullptr);
    evhub_req *req = tdgram_recvfrom_send(frame, ev, server);
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(receive(req, err), 2);
    EXPECT_EQ(data, hello);
    EXPECT_EQ(tsocket_address_string(source).rfind("ipv4:127.0.0.1:", 0), 0u);
    EXPECT_TRUE(evhub_req_poll(sent, ev));
    EXPECT_EQ(tdgram_sendto_queue_recv(sent, err), 2);
}

TEST_F(tdgram, one_request_in_each_direction) {
    const auto recv = [&](evhub_req *req, int &error) { return receive(req, error); };
    tdgram_recvfrom_send(frame, ev, server);
    EXPECT_EQ(error_of(tdgram_recvfrom_send(frame, ev, server), recv), EBUSY);
    EXPECT_EQ(error_of(tdgram_disconnect_send(frame, ev, server), tdgram_disconnect_recv), EBUSY);
    EXPECT_EQ(error_of(tdgram_sendto_send(frame, ev, client, {}, nullptr), tdgram_sendto_recv),
              EINVAL);
}

TEST_F(tdgram, freeing_the_socket_ends_its_requests_and_calls_nobody) {
    evhub_req *req = tdgram_recvfrom_send(frame, ev, server);
    evhub_req_set_callback(req, [](evhub_req *) { FAIL(); });
    hmem_free(server);
    evhub_req_state state;
    uint64_t error;
    EXPECT_TRUE(evhub_req_is_error(req, state, error));
    EXPECT_EQ(state, EVHUB_REQ_RECEIVED);
    EXPECT_TRUE(ev->fds.empty());
}

TEST_F(tdgram, disconnected_once) {
    EXPECT_EQ(tdgram_disconnect_recv(tdgram_disconnect_send(frame, ev, client), err), 0);
    EXPECT_EQ(error_of(tdgram_disconnect_send(frame, ev, client), tdgram_disconnect_recv),
              ENOTCONN);
    EXPECT_EQ(error_of(tdgram_sendto_send(frame, ev, client, hello, nullptr), tdgram_sendto_recv),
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
        return [this, lengths = std::move(lengths)](tstream_context *,
                                                    std::vector<iovec> &vector) mutable {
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
    loopback_socket server;
    tsocket_address *there = address("ipv4", "127.0.0.1", server.port());
    tsocket_address *any = address("ip", nullptr, 0);
    tstream_context *stream;
    const auto recv = [&](evhub_req *req, int &e) {
        return _tstream_inet_tcp_connect_recv(req, e, frame, stream);
    };
    EXPECT_EQ(error_of(tstream_inet_tcp_connect_send(frame, ev, any, there), recv), ECONNREFUSED);
    EXPECT_EQ(error_of(tstream_unix_connect_send(frame, ev, any, there), recv), EINVAL);
    server.start_listening();
    evhub_req *req = tstream_inet_tcp_connect_send(frame, ev, any, there);
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(recv(req, err), 0);
    EXPECT_EQ(tstream_pending_bytes(stream), 0);
}

TEST_F(tstream, any_request_can_be_freed_after_any_turn) {
    loopback_socket server;
    server.start_listening();
    tsocket_address *there = address("ipv4", "127.0.0.1", server.port());
    tsocket_address *any = address("ip", nullptr, 0);
    evhub_queue *queue = _evhub_queue_create(frame, "queue");
    std::string much(1000000, 'x');
    const iovec large{much.data(), much.size()}, small{buffer, 4};
    const auto unit = [&](tstream_context *, std::vector<iovec> &vector) {
        vector = {small};
        return 0;
    };
    const std::function<evhub_req *()> starts[] = {
        [&] { return tstream_inet_tcp_connect_send(frame, ev, any, there); },
        [&] { return open_socket_out_send(frame, ev, server.address, server.port(), 1000); },
        [&] {
            return open_socket_out_defer_send(frame, ev, {0, 100}, server.address, server.port(),
                                              1000);
        },
        [&] { return tstream_readv_pdu_queue_send(frame, ev, near, queue, unit); },
        [&] { return tstream_writev_queue_send(frame, ev, near, queue, {&large, 1}); },
    };
    const size_t blocks = hmem_total_blocks(nullptr);
    for (const auto &start : starts)
        for (int n = 0; n < 8; n++) {
            evhub_req *req = start();
            for (int turn = 0; turn < n; turn++) {
                HMEM_CTX *limit = hmem_new(frame); // no turn waits for long
                _evhub_add_timer(ev, limit, timeval_current_ofs(0, 300), [](auto...) {}, "limit");
                EXPECT_EQ(_evhub_loop_once(ev), 0);
                hmem_free(limit);
            }
            hmem_free(req);
            EXPECT_TRUE(ev->fds.empty() && ev->timers.empty());
            EXPECT_EQ(evhub_queue_length(queue), 0u);
            EXPECT_EQ(hmem_total_blocks(nullptr), blocks);
        }
}

TEST_F(tsocket, a_local_server_with_a_full_queue) {
    const std::string path = test_directory() + "/socket";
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
}

} // namespace
