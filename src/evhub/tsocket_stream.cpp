#include "evhub/tsocket_stream.h"

#include "evhub/async_sock.h"
#include "evhub/evhub_task.h"

#include <cerrno>

struct tstream_bsd : tstream_context {
    unique_fd fd;

    explicit tstream_bsd(int socket) : fd(socket) {}
    ssize_t pending_bytes() override {
        if (fd)
            return tsocket_bsd_readable_bytes(fd.get());
        errno = ENOTCONN;
        return -1;
    }
    evhub_req *readv_send(HMEM_CTX *ctx, evhub_context *ev, std::vector<iovec> vector) override;
    ssize_t readv_recv(evhub_req *req, int &perrno) override;
    evhub_req *writev_send(HMEM_CTX *ctx, evhub_context *ev, std::vector<iovec> vector) override;
    ssize_t writev_recv(evhub_req *req, int &perrno) override;
    int disconnect() override { return !fd ? ENOTCONN : close(fd.release()) == 0 ? 0 : errno; }
};

// ---- whole vectors

struct tstream_bsd_vector_state {
    ssize_t count;
};

using vector_call = ssize_t (*)(int fd, std::span<const iovec> vector);

static evhub_task tstream_bsd_vector_op(evhub_req *, evhub_context *,
                                        tstream_bsd_vector_state &state, int fd, uint16_t flag,
                                        std::vector<iovec> vector, vector_call call) {
    std::span<iovec> left = vector;
    if (fd == -1)
        co_return ENOTCONN;
    for (;;) {
        bool retry;
        const ssize_t moved = call(fd, left);
        if (moved == 0)
            co_return EPIPE;
        const int err = tsocket_bsd_classify_error(moved, errno, retry);
        if (err && !retry)
            co_return err;
        if (!err) {
            state.count += moved;
            iov_advance(left, size_t(moved));
        }
        if (left.empty())
            co_return 0;
        co_await evhub_ready(fd, flag);
    }
}

static ssize_t vector_recv(evhub_req *req, int &perrno) {
    return tsocket_count_recv<tstream_bsd_vector_state>(req, perrno);
}

evhub_req *tstream_bsd::readv_send(HMEM_CTX *ctx, evhub_context *ev, std::vector<iovec> vector) {
    const vector_call call = [](int from, std::span<const iovec> parts) {
        return readv(from, parts.data(), int(parts.size()));
    };
    return evhub_run(ctx, ev, tstream_bsd_vector_op, fd.get(), EVHUB_FD_READ, std::move(vector),
                     call);
}
ssize_t tstream_bsd::readv_recv(evhub_req *req, int &perrno) { return vector_recv(req, perrno); }

evhub_req *tstream_bsd::writev_send(HMEM_CTX *ctx, evhub_context *ev, std::vector<iovec> vector) {
    const vector_call call = [](int to, std::span<const iovec> parts) {
        return write_vector(to, parts);
    };
    return evhub_run(ctx, ev, tstream_bsd_vector_op, fd.get(), EVHUB_FD_WRITE, std::move(vector),
                     call);
}
ssize_t tstream_bsd::writev_recv(evhub_req *req, int &perrno) { return vector_recv(req, perrno); }

int _tstream_bsd_existing_socket(HMEM_CTX *ctx, int fd, tstream_context *&out) {
    out = hmem_make<tstream_bsd>(ctx, fd);
    return 0;
}

// ---- connecting

struct tstream_bsd_connect_state {
    unique_fd fd; // the stream's, once received
};

static evhub_task tstream_bsd_connect_op(evhub_req *, evhub_context *,
                                         tstream_bsd_connect_state &state, bool family_fits,
                                         const tsocket_address *local,
                                         const tsocket_address *remote) {
    if (!family_fits)
        co_return EINVAL;
    if (tsocket_bsd_open(SOCK_STREAM, local, remote, state.fd) == -1)
        co_return errno;
    const int fd = state.fd.get();
    bool retry;
    const int result = tsocket_bsd_connect(fd, remote);
    int err = tsocket_bsd_classify_error(result, errno, retry);
    if (err == EAGAIN)
        co_return err; // the queue of a local server is full: nothing is under way
    while (retry) {
        co_await evhub_ready(fd, EVHUB_FD_READ | EVHUB_FD_WRITE);
        int pending = 0;
        socklen_t length = sizeof pending;
        if (getsockopt(fd, SOL_SOCKET, SO_ERROR, &pending, &length) == -1)
            co_return errno;
        err = tsocket_bsd_classify_error(pending ? -1 : 0, pending, retry);
    }
    co_return err;
}

static int connect_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx, tstream_context *&out) {
    const int result = tsocket_simple_int_recv(req, perrno);
    if (result == 0) {
        auto &state = evhub_req_data<tstream_bsd_connect_state>(req);
        _tstream_bsd_existing_socket(ctx, state.fd.release(), out);
    }
    evhub_req_received(req);
    return result;
}

evhub_req *tstream_inet_tcp_connect_send(HMEM_CTX *ctx, evhub_context *ev,
                                         const tsocket_address *local,
                                         const tsocket_address *remote) {
    const int family = tsocket_bsd_family(local);
    return evhub_run(ctx, ev, tstream_bsd_connect_op, family == AF_INET || family == AF_INET6,
                     local, remote);
}
int _tstream_inet_tcp_connect_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx,
                                   tstream_context *&out) {
    return connect_recv(req, perrno, ctx, out);
}

evhub_req *tstream_unix_connect_send(HMEM_CTX *ctx, evhub_context *ev, const tsocket_address *local,
                                     const tsocket_address *remote) {
    return evhub_run(ctx, ev, tstream_bsd_connect_op, tsocket_bsd_family(local) == AF_UNIX, local,
                     remote);
}
int _tstream_unix_connect_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx, tstream_context *&out) {
    return connect_recv(req, perrno, ctx, out);
}

int _tstream_unix_socketpair(HMEM_CTX *ctx1, tstream_context *&stream1, HMEM_CTX *ctx2,
                             tstream_context *&stream2) {
    int fds[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds) == -1)
        return -1;
    unique_fd second(fds[1]), first(tsocket_bsd_setup_fd(fds[0]));
    if (!first)
        return -1;
    second.reset(tsocket_bsd_setup_fd(second.release()));
    if (!second)
        return -1;
    _tstream_bsd_existing_socket(ctx1, first.release(), stream1);
    _tstream_bsd_existing_socket(ctx2, second.release(), stream2);
    return 0;
}
