#include "base/frame.h"
#include "evhub/testing.h"
#include "evhub/util_sock.h"

#include <cerrno>
#include <dirent.h>
#include <netinet/tcp.h>

namespace {

// A server whose queue is full: the kernel drops all further attempts.
struct silent_server : loopback_socket {
    unique_fd filler{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    silent_server() {
        start_listening(0);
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
    loopback_socket open, closed;
    silent_server silent;
    open.start_listening();
    EXPECT_EQ(open_socket_out(closed.address, closed.port(), 1000, fd),
              NT_STATUS_CONNECTION_REFUSED);
    const size_t before = open_descriptors();

    EXPECT_EQ(open_socket_out(closed.address, closed.port(), 1000, fd),
              NT_STATUS_CONNECTION_REFUSED);
    const timeval start = timeval_current();
    EXPECT_EQ(open_socket_out(silent.address, silent.port(), 60, fd), NT_STATUS_IO_TIMEOUT);
    EXPECT_GE(timeval_elapsed(start), 0.06);
    EXPECT_EQ(open_socket_out(silent.address, silent.port(), -5, fd), NT_STATUS_IO_TIMEOUT);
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

TEST(write_data, to_nobody_fails_without_a_signal) {
    int fd[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fd), 0);
    const unique_fd near(fd[0]);
    close(fd[1]);
    EXPECT_EQ(write_data(near.get(), "x", 1), -1);
    EXPECT_EQ(errno, EPIPE);
}

TEST(socket_options, tokens) {
    loopback_socket server;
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
}

TEST(resolver, as_a_request) {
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
