/*
 * Tests the socket requests in a single thread, mostly over a connected pair of Unix sockets where
 * the test plays the peer. A case starts a request, writes or shuts down at the other end, and
 * turns the loop until the request is done. Connecting is tried against a TCP socket on the
 * loopback and a path that does not exist. The vector and file cases call their functions
 * directly, without a loop.
 */
#include "base/frame.h"
#include "evhub/async_sock.h"
#include "evhub/testing.h"

#include <cerrno>
#include <sys/un.h>

namespace {

class async_sock : public testing::Test {
  protected:
    async_sock() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fd), 0); }
    ~async_sock() override {
        close(fd[0]);
        close(fd[1]);
    }
    void say(std::string text) {
        EXPECT_EQ(write(fd[1], text.data(), text.size()), ssize_t(text.size()));
    }

    // Declared before `ev`, whose initializer uses it: members are set up in the order of their
    // declaration.
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    int fd[2];
    int err = 0;
    DATA_BLOB packet;
};

// The byte at `at` says how many more are to come, 0 is the end.
std::function<ssize_t(std::span<const uint8_t>)> more_by_last_byte() {
    return [](std::span<const uint8_t> so_far) -> ssize_t {
        // A digit gives its value, so '2' asks for two more bytes and '0' ends the packet. An 'x'
        // gives -1, the answer for a malformed packet.
        return so_far.back() == 'x' ? -1 : so_far.back() - '0';
    };
}

TEST_F(async_sock, a_packet_in_pieces) {
    evhub_req *req = read_packet_send(frame, ev, fd[0], 4, more_by_last_byte());
    // Two of the four initial bytes: the request must keep them and go on waiting.
    say("ab");
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    // Completes "abc2", whose last byte asks for two more. The 'd' is the first of these.
    say("c2d");
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    // The '0' is the sixth byte and ends the packet. "next" must stay in the socket, which the
    // length of 6 below confirms.
    say("0next");
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(read_packet_recv(req, packet, err), 6);
    EXPECT_EQ(std::string(packet.begin(), packet.end()), "abc2d0");
}

TEST_F(async_sock, odd_peers) {
    evhub_req *req = read_packet_send(frame, ev, fd[0], 4, more_by_last_byte());
    say("abcx");
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(read_packet_recv(req, packet, err), -1);
    EXPECT_EQ(err, EIO);

    // The same socket can be used again, since the failed request took exactly its four bytes.
    req = read_packet_send(frame, ev, fd[0], 4, more_by_last_byte());
    say("ab");
    // Two bytes have come and two are missing, so the end of the stream cuts the packet short and
    // gives EPIPE.
    shutdown(fd[1], SHUT_WR);
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(read_packet_recv(req, packet, err), -1);
    EXPECT_EQ(err, EPIPE);
}

TEST_F(async_sock, one_send_and_one_recv) {
    char buffer[8];
    evhub_req *in = async_recv_send(frame, ev, fd[1], buffer, sizeof buffer, 0);
    evhub_req *out = async_send_send(frame, ev, fd[0], "hello", 5, 0);
    // Polling the reader is enough: it cannot finish before the other request has sent its bytes.
    EXPECT_TRUE(evhub_req_poll(in, ev));
    EXPECT_EQ(async_send_recv(out, err), 5);
    // Five bytes satisfy a request for eight, because one recv takes what is there.
    EXPECT_EQ(async_recv_recv(in, err), 5);
    in = async_recv_send(frame, ev, fd[1], buffer, sizeof buffer, 0);
    shutdown(fd[0], SHUT_WR);
    EXPECT_TRUE(evhub_req_poll(in, ev));
    EXPECT_EQ(async_recv_recv(in, err), -1);
    EXPECT_EQ(err, EPIPE);
}

// The peer reads slowly, so the socket takes the vector in pieces of its own choosing.
TEST_F(async_sock, a_large_vector_is_written_whole) {
    // The empty part checks that an element without bytes does not hold up the write. The total is
    // 800007 bytes.
    std::vector<std::string> parts = {std::string(300000, 'a'), "", std::string(7, 'b'),
                                      std::string(500000, 'c')};
    std::vector<iovec> vector;
    std::string expected, got;
    for (std::string &part : parts) {
        vector.push_back({part.data(), part.size()});
        expected += part;
    }
    evhub_queue *queue = _evhub_queue_create(frame, "queue");
    // Readability of fd[0] counts as an error here, which the reader below does not cause: it
    // sends nothing back.
    evhub_req *req = writev_send(frame, ev, queue, fd[0], true, vector);
    vector.clear(); // the elements were copied, the buffers are ours
    const auto read_some = [&](evhub_context *, evhub_fd *, uint16_t) {
        char buffer[10000];
        got.append(buffer, size_t(read(fd[1], buffer, sizeof buffer)));
    };
    _evhub_add_fd(ev, frame, fd[1], EVHUB_FD_READ, read_some, "read_some");
    // Each call of the reader takes at most 10000 bytes, so this needs at least 81 of them. Once
    // all bytes have been read the write has ended too, and its result can be received without
    // another poll.
    while (got.size() < expected.size())
        ASSERT_EQ(_evhub_loop_once(ev), 0);
    EXPECT_TRUE(got == expected);
    EXPECT_EQ(writev_recv(req, err), ssize_t(expected.size()));
}

TEST_F(async_sock, a_peer_that_speaks_out_of_turn) {
    char byte = 'a';
    const iovec vector{&byte, 1};
    // Sent before the request starts, so its first wait finds the socket readable as well as
    // writable. Readability must win.
    say("?");
    evhub_req *req = writev_send(frame, ev, nullptr, fd[0], true, {&vector, 1});
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(writev_recv(req, err), -1);
    EXPECT_EQ(err, EPIPE);
}

TEST(vectors, advance) {
    char text[30];
    iovec parts[] = {{text, 10}, {text + 10, 10}, {text + 20, 10}, {text, 0}};
    std::span<iovec> left = parts;
    iov_advance(left, 15);
    EXPECT_EQ(left.size(), 3u);
    EXPECT_EQ(left[0].iov_base, text + 15);
    EXPECT_EQ(left[0].iov_len, 5u);
    // 5 and 10 bytes use up the next two elements; the last one has length 0 and goes with them.
    iov_advance(left, 15);
    EXPECT_TRUE(left.empty());
}

TEST_F(async_sock, connect_restores_the_flags) {
    loopback_socket server;
    const auto connect = [&](int client, const sockaddr_storage &to, socklen_t length) {
        return async_connect_send(frame, ev, client, to, length);
    };
    const auto blocks = [](const unique_fd &client) {
        return !(fcntl(client.get(), F_GETFL) & O_NONBLOCK);
    };
    // The server does not listen in the first round, so the connection is refused. It starts
    // listening at the end of that round, and the second one succeeds.
    for (const int expected : {ECONNREFUSED, 0}) {
        const unique_fd client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        evhub_req *req = connect(client.get(), server.address, sizeof(sockaddr_in));
        // The connect is still under way and the descriptor has to stay non-blocking until the
        // result is received.
        EXPECT_FALSE(blocks(client));
        EXPECT_TRUE(evhub_req_poll(req, ev));
        // Cleared so that the successful round is not compared with the error of the round before.
        err = 0;
        EXPECT_EQ(async_connect_recv(req, err), expected ? -1 : 0);
        EXPECT_EQ(err, expected);
        EXPECT_TRUE(blocks(client));
        server.start_listening();
    }
    // One that fails at once has them back at once.
    const sockaddr_storage nowhere{AF_UNIX, "/nonexistent", 0};
    const unique_fd client(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // ENOENT is not among the errors that let a connect go on, so the op ends inside
    // async_connect_send and the flags are back without a poll.
    evhub_req *req = connect(client.get(), nowhere, sizeof(sockaddr_un));
    EXPECT_TRUE(blocks(client));
    EXPECT_EQ(async_connect_recv(req, err), -1);
    EXPECT_EQ(err, ENOENT);

    // One byte more than a sockaddr_storage holds: refused before connect is called.
    req = connect(client.get(), nowhere, sizeof nowhere + 1);
    EXPECT_EQ(async_connect_recv(req, err), -1);
    EXPECT_EQ(err, EINVAL);
}

TEST(files, transfer_stops_at_the_end) {
    // More than one chunk of 65536 bytes: the copy reads 65536, then 4464, then 0 at the end of
    // the file, well before the 200000 asked for.
    const std::string path = test_directory() + "/file", content(70000, 'x');
    const unique_fd from(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    const unique_fd to(open("/dev/null", O_WRONLY | O_CLOEXEC));
    EXPECT_TRUE(write_all(from.get(), content.data(), content.size()));
    // Writing left the offset at the end, where the copy would find nothing to read.
    lseek(from.get(), 0, SEEK_SET);
    EXPECT_EQ(transfer_file(from.get(), to.get(), 200000), 70000);
    // The source is open for writing only, so the first read fails.
    EXPECT_EQ(transfer_file(to.get(), from.get(), 1), -1);
}

} // namespace
