#include "evhub/util_sock.h"

#include <cerrno>
#include <dirent.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include "base/frame.h"
#include "base/system.h"
#include "base/testing.h"
#include "evhub/socket_names.h"

namespace {

struct tcp_server {
    sockaddr_storage address;
    unique_fd fd;
    explicit tcp_server(int backlog) {
        EXPECT_TRUE(interpret_string_addr(address, "127.0.0.1", AI_NUMERICHOST));
        fd.reset(open_socket_in(SOCK_STREAM, 0, 0, address, false));
        set_sockaddr_port(address, uint16_t(get_socket_port(fd.get())));
        if (backlog >= 0) {
            EXPECT_EQ(listen(fd.get(), backlog), 0);
        }
    }
    uint16_t port() const { return get_sockaddr_port(address); }
};

// A server whose queue is full: the kernel drops all further attempts.
struct silent_server : tcp_server {
    unique_fd filler{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    silent_server() : tcp_server(0) {
        EXPECT_EQ(sys_connect(filler.get(), reinterpret_cast<sockaddr *>(&address)), 0);
    }
};

size_t open_descriptors() {
    size_t count = 0;
    DIR *dir = opendir("/proc/self/fd");
    while (readdir(dir))
        count++;
    closedir(dir);
    return count;
}

TEST(open_socket, outcomes) {
    int fd = -1;
    tcp_server open(5), closed(-1);
    silent_server silent;
    EXPECT_EQ(open_socket_out(closed.address, closed.port(), 1000, fd),
              NT_STATUS_CONNECTION_REFUSED);
    const size_t before = open_descriptors();

    EXPECT_EQ(open_socket_out(closed.address, closed.port(), 1000, fd),
              NT_STATUS_CONNECTION_REFUSED);
    const timeval start = timeval_current();
    EXPECT_EQ(open_socket_out(silent.address, silent.port(), 60, fd), NT_STATUS_IO_TIMEOUT);
    EXPECT_GE(timeval_elapsed(start), 0.06);
    EXPECT_LT(timeval_elapsed(start), 0.6);
    EXPECT_EQ(open_descriptors(), before);

    ASSERT_EQ(open_socket_out(open.address, open.port(), 1000, fd), NT_STATUS_OK);
    EXPECT_FALSE(fcntl(fd, F_GETFL) & O_NONBLOCK);
    EXPECT_EQ(get_peer_addr(fd), "127.0.0.1");
    close(fd);

    // The one that answers wins, though the first is silent and the second refuses.
    const sockaddr_storage all[] = {silent.address, closed.address, open.address};
    size_t index = 0;
    ASSERT_TRUE(open_any_socket_out(all, 1000, index, fd));
    EXPECT_EQ(index, 2u);
    close(fd);
    EXPECT_FALSE(open_any_socket_out({all, 2}, 20, index, fd));
    EXPECT_EQ(open_descriptors(), before);
}

class smb_stream : public testing::Test {
  protected:
    smb_stream() {
        int fd[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fd), 0);
        near.reset(fd[0]);
        far.reset(fd[1]);
    }
    void say(std::vector<uint8_t> bytes) {
        EXPECT_EQ(write_data(far.get(), bytes.data(), bytes.size()), ssize_t(bytes.size()));
    }
    unique_fd near, far;
    uint8_t buffer[16] = {};
    size_t length = 99;
};

TEST_F(smb_stream, lengths_and_keepalives) {
    say({0x85, 0, 0, 0, 0, 1, 0, 2});
    EXPECT_EQ(read_smb_length_return_keepalive(near.get(), buffer, 0, length), NT_STATUS_OK);
    EXPECT_EQ(length, 0u);
    EXPECT_TRUE(send_keepalive(far.get()));
    say({0, 1, 0, 2});
    EXPECT_EQ(read_smb_length(near.get(), buffer, 100, length), NT_STATUS_OK);
    EXPECT_EQ(length, 65538u);
    EXPECT_EQ(read_smb_length(near.get(), buffer, 100, length), NT_STATUS_OK);
    EXPECT_EQ(read_smb_length(near.get(), buffer, 5, length), NT_STATUS_IO_TIMEOUT);
    far.reset();
    EXPECT_EQ(read_smb_length(near.get(), buffer, 0, length), NT_STATUS_END_OF_FILE);
}

TEST_F(smb_stream, a_packet_must_fit) {
    const auto receive = [&](size_t buflen, size_t maxlen) {
        return receive_smb_raw(near.get(), buffer, buflen, 100, maxlen, length);
    };
    buffer[7] = buffer[8] = 'x';
    say({0, 0, 0, 3, 'a', 'b', 'c'});
    EXPECT_EQ(receive(10, 0), NT_STATUS_OK);
    EXPECT_EQ(length, 3u);
    EXPECT_EQ(std::string(buffer + 4, buffer + 9), std::string("abc\0\0", 5));
    say({0, 0, 0, 11});
    EXPECT_EQ(receive(1000, 0),
              NT_STATUS_INVALID_PARAMETER); // the caller's limit is above the buffer
    say({0, 0, 0, 4, 'a', 'b', 'c', 'd'});
    EXPECT_EQ(receive(10, 2), NT_STATUS_OK);
    EXPECT_EQ(length, 2u);
}

TEST_F(smb_stream, a_write_to_nobody_fails_without_a_signal) {
    far.reset();
    EXPECT_EQ(write_data(near.get(), "x", 1), -1);
    EXPECT_EQ(errno, EPIPE);
}

TEST(socket_options, tokens) {
    tcp_server server(-1);
    const auto get = [&](int level, int option) {
        int value = -1;
        socklen_t size = sizeof value;
        EXPECT_EQ(getsockopt(server.fd.get(), level, option, &value, &size), 0);
        return value;
    };
    set_socket_options(server.fd.get(), "TCP_NODELAY so_keepalive=1,NONSENSE=3\tiptos_lowdelay=3");
    EXPECT_NE(get(IPPROTO_TCP, TCP_NODELAY), 0);
    EXPECT_NE(get(SOL_SOCKET, SO_KEEPALIVE), 0);
    EXPECT_EQ(get(IPPROTO_IP, IP_TOS), 0x10);
    set_socket_options(server.fd.get(), "TCP_NODELAY=0");
    EXPECT_EQ(get(IPPROTO_TCP, TCP_NODELAY), 0);
}

TEST(socket_names, without_a_connection) {
    EXPECT_EQ(get_peer_addr(-1), "0.0.0.0");
    EXPECT_EQ(client_socket_addr(-1), "0.0.0.0");
    EXPECT_EQ(get_socket_port(-1), -1);
    EXPECT_EQ(get_peer_name(-1, true), "UNKNOWN");
    unique_fd file(open("/dev/null", O_RDONLY | O_CLOEXEC));
    EXPECT_FALSE(is_a_socket(file.get()));
    int error = 0;
    cond_set_smb_read_error(&error, 3);
    cond_set_smb_read_error(&error, 4);
    cond_set_smb_read_error(nullptr, 4);
    EXPECT_EQ(error, 3);
}

TEST(socket_names, sock_exec_talks_to_the_command) {
    unique_fd fd(sock_exec("read word; echo \"got $word\""));
    ASSERT_TRUE(fd);
    EXPECT_TRUE(is_a_socket(fd.get()));
    EXPECT_EQ(write_data(fd.get(), "hello\n", 6), 6);
    std::string answer(16, 0);
    size_t size = 0;
    EXPECT_EQ(read_fd_with_timeout(fd.get(), answer.data(), 10, 10, 5000, &size), NT_STATUS_OK);
    EXPECT_EQ(answer.substr(0, size), "got hello\n");
    char more;
    EXPECT_EQ(read_data(fd.get(), &more, 1),
              NT_STATUS_END_OF_FILE); // the command has the only other end
}

TEST(socket_names, pipe_sockets_need_a_private_directory) {
    const std::string dir = test_directory() + "/sockets";
    const mode_t mask = umask(022);
    for (int i = 0; i < 2; i++) { // a socket left behind is no obstacle
        unique_fd fd(create_pipe_sock(dir, "pipe", 0700));
        EXPECT_TRUE(fd);
    }
    EXPECT_EQ(create_pipe_sock(dir, "pipe", 0755), -1);
    EXPECT_EQ(create_pipe_sock(dir, std::string(120, 'x'), 0700), -1);
    EXPECT_EQ(create_pipe_sock(dir + "/pipe", "pipe", 0700), -1);
    EXPECT_EQ(umask(mask), mode_t(022));
}

TEST(socket_names, the_resolver_as_a_request) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    fncall_context *calls = fncall_context_init(frame, 1);
    addrinfo hints{}, *results = nullptr;
    hints.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
    for (const bool good : {true, false}) {
        evhub_req *req =
            getaddrinfo_send(frame, ev, calls, good ? "127.0.0.1" : "no address", "445", hints);
        EXPECT_TRUE(evhub_req_is_in_progress(req));
        EXPECT_TRUE(evhub_req_poll(req, ev));
        EXPECT_EQ(getaddrinfo_recv(req, results), good ? 0 : EAI_NONAME);
    }
    ASSERT_NE(results, nullptr);
    EXPECT_EQ(ntohs(reinterpret_cast<sockaddr_in *>(results->ai_addr)->sin_port), 445);
    freeaddrinfo(results);
}

} // namespace
