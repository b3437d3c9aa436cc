/*
 * Runs requests on one socket as coroutines. A `_send` function starts its op through evhub_run;
 * the op waits in evhub_ready, makes a system call that does not block, and waits again when the
 * call had nothing to do. The result stays in the state of the request until the matching `_recv`
 * function has checked for an error and takes it out. Connect also borrows the descriptor's status
 * flags and has to give them back. transfer_file stands apart: it is a plain blocking loop without
 * an event context.
 */
#include "evhub/async_sock.h"

#include "base/debug.h"
#include "base/system.h"
#include "evhub/evhub_task.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>

// A socket that was ready may have nothing to do after all; then the wait goes on.
static bool again(ssize_t result) { return result == -1 && (errno == EINTR || errno == EAGAIN); }

// sendmsg comes first because it can take MSG_NOSIGNAL, which writev cannot. ENOTSOCK shows that
// the descriptor is a pipe or a file; writev then does the work and `flags` have no effect.
ssize_t write_vector(int fd, std::span<const iovec> vector, int flags) {
    msghdr message{};
    message.msg_iov = const_cast<iovec *>(vector.data());
    // The kernel refuses more than IOV_MAX elements in one call. A longer vector is written in
    // part, and the caller goes on with the rest.
    message.msg_iovlen = std::min<size_t>(vector.size(), IOV_MAX);
    const ssize_t sent = sendmsg(fd, &message, flags | MSG_NOSIGNAL);
    if (sent != -1 || errno != ENOTSOCK)
        return sent;
    return writev(fd, vector.data(), int(message.msg_iovlen));
}

// Changes the elements in place, so the span must cover an array that the caller can spare. With
// lengths 10 and 10 and n = 15, the first element goes, n becomes 5, and the second starts 5 bytes
// later with length 5.
void iov_advance(std::span<iovec> &vector, size_t n) {
    // The comparison includes equality so that empty elements go even when n is 0. An empty span
    // then means that nothing is left to write.
    while (!vector.empty() && n >= vector.front().iov_len) {
        n -= vector.front().iov_len;
        vector = vector.subspan(1);
    }
    if (!vector.empty()) {
        vector.front().iov_base = static_cast<uint8_t *>(vector.front().iov_base) + n;
        vector.front().iov_len -= n;
    }
}

// For requests that tell how many bytes they moved.
struct async_count_state {
    ssize_t count;
};

// Serves send, recv and writev, which share one state type. The error is checked first, because
// after a failure the count is -1 or only the part that was written.
static ssize_t count_recv(evhub_req *req, int &perrno) {
    return evhub_req_is_unix_error(req, perrno) ? -1 : evhub_req_data<async_count_state>(req).count;
}

// ---- one send, one recv

static evhub_task async_send_op(evhub_req *, evhub_context *, async_count_state &state, int fd,
                                const void *buffer, size_t length, int flags) {
    do {
        co_await evhub_ready(fd, EVHUB_FD_WRITE);
        // MSG_DONTWAIT keeps this call from blocking the whole loop, even on a descriptor in
        // blocking mode.
        state.count = send(fd, buffer, length, flags | MSG_DONTWAIT | MSG_NOSIGNAL);
    } while (again(state.count));
    co_return state.count == -1 ? errno : 0;
}

evhub_req *async_send_send(HMEM_CTX *ctx, evhub_context *ev, int fd, const void *buffer,
                           size_t length, int flags) {
    // Only the pointer is handed on, so the buffer must stay in place until the request is done.
    return evhub_run(ctx, ev, async_send_op, fd, buffer, length, flags);
}

ssize_t async_send_recv(evhub_req *req, int &perrno) { return count_recv(req, perrno); }

static evhub_task async_recv_op(evhub_req *, evhub_context *, async_count_state &state, int fd,
                                void *buffer, size_t length, int flags) {
    do {
        co_await evhub_ready(fd, EVHUB_FD_READ);
        state.count = recv(fd, buffer, length, flags | MSG_DONTWAIT);
    } while (again(state.count));
    // A recv of 0 bytes is the end of the stream and becomes EPIPE, so a successful request has
    // moved at least one byte.
    co_return state.count > 0 ? 0 : state.count == 0 ? EPIPE : errno;
}

evhub_req *async_recv_send(HMEM_CTX *ctx, evhub_context *ev, int fd, void *buffer, size_t length,
                           int flags) {
    return evhub_run(ctx, ev, async_recv_op, fd, buffer, length, flags);
}

ssize_t async_recv_recv(evhub_req *req, int &perrno) { return count_recv(req, perrno); }

// ---- connect

struct async_connect_state {
    // Kept here because async_connect_recv is given the request but not the descriptor.
    int fd;
    int flags; // before the request; -1 when they cannot be read

    // Can run twice for one request: a connect that ends at once is restored by the send function
    // and again by the receive function. The second call sets the same flags.
    void restore_flags() const {
        if (flags != -1)
            fcntl(fd, F_SETFL, flags);
    }
};

constexpr int connect_goes_on[] = {EINPROGRESS, EALREADY, EISCONN, EAGAIN, EINTR};

// The address is taken by value because connect is called again after a wait, when the caller's
// copy may be gone.
static evhub_task async_connect_op(evhub_req *, evhub_context *, async_connect_state &state, int fd,
                                   sockaddr_storage address, socklen_t length) {
    const auto *plain = reinterpret_cast<const sockaddr *>(&address);
    // Set before the first way out, since restore_flags reads this state however the op ends.
    state = {fd, fcntl(fd, F_GETFL)};
    if (state.flags == -1)
        co_return errno;
    // connect would read `length` bytes, past the end of the copied address.
    if (length > sizeof address)
        co_return EINVAL;
    if (set_blocking(fd, false) == -1)
        co_return errno;
    if (connect(fd, plain, length) == 0)
        co_return 0;
    if (std::ranges::count(connect_goes_on, errno) == 0)
        co_return errno;
    for (;;) {
        uint16_t ready = co_await evhub_ready(fd, EVHUB_FD_READ | EVHUB_FD_WRITE);
        // A new connection with a quiet peer is writable only. Both flags together can mean a
        // failure or a peer that has already sent data, and a second connect tells which: it
        // returns 0 or sets the errno of the failure.
        if (ready != (EVHUB_FD_READ | EVHUB_FD_WRITE) || connect(fd, plain, length) == 0)
            co_return 0;
        if (errno != EINPROGRESS)
            co_return errno; // also EISCONN, when the peer spoke first
    }
}

evhub_req *async_connect_send(HMEM_CTX *ctx, evhub_context *ev, int fd,
                              const sockaddr_storage &address, socklen_t length) {
    evhub_req *req = evhub_run(ctx, ev, async_connect_op, fd, address, length);
    // The op may have ended inside evhub_run, for instance with ENOENT. Its descriptor gets the
    // old flags back now, not only when the result is received.
    if (!evhub_req_is_in_progress(req))
        evhub_req_data<async_connect_state>(req).restore_flags();
    return req;
}

// Restores the flags before looking at the result, so success and failure both give them back. For
// a connect that had to wait, this is the only place that does so.
int async_connect_recv(evhub_req *req, int &perrno) {
    evhub_req_data<async_connect_state>(req).restore_flags();
    return evhub_req_is_unix_error(req, perrno) ? -1 : 0;
}

// ---- vectors

static evhub_task writev_op(evhub_req *, evhub_context *, async_count_state &state,
                            evhub_queue *queue, int fd, uint16_t flags, std::vector<iovec> vector) {
    // A view of the op's own copy, which iov_advance may change without touching the caller's
    // elements.
    std::span<iovec> left = vector;
    // The turn is taken once, before the loop, so the pieces of one vector are not mixed with
    // other writes of the same queue.
    if (queue)
        co_await evhub_turn(queue);
    for (;;) {
        uint16_t ready = co_await evhub_ready(fd, flags);
        // Reading was asked for only with `error_on_readability`. It wins over writability:
        // nothing more is written once the peer has spoken or closed.
        if (ready & EVHUB_FD_READ)
            co_return EPIPE;
        const ssize_t written = write_vector(fd, left, MSG_DONTWAIT);
        if (again(written))
            continue;
        if (written <= 0)
            co_return written == 0 ? EPIPE : errno;
        state.count += written;
        iov_advance(left, size_t(written));
        if (left.empty())
            co_return 0;
    }
}

evhub_req *writev_send(HMEM_CTX *ctx, evhub_context *ev, evhub_queue *queue, int fd,
                       bool error_on_readability, std::span<const iovec> vector) {
    const uint16_t flags = EVHUB_FD_WRITE | (error_on_readability ? EVHUB_FD_READ : 0);
    // Copies the elements but not the bytes they point to; those must stay until the request ends.
    return evhub_run(ctx, ev, writev_op, queue, fd, flags,
                     std::vector<iovec>(vector.begin(), vector.end()));
}

ssize_t writev_recv(evhub_req *req, int &perrno) { return count_recv(req, perrno); }

// ---- packets

struct read_packet_state {
    DATA_BLOB buffer;
};

static evhub_task read_packet_op(evhub_req *, evhub_context *, read_packet_state &state, int fd,
                                 size_t initial,
                                 std::function<ssize_t(std::span<const uint8_t>)> more) {
    DATA_BLOB &buffer = state.buffer;
    // The size of the buffer is the number of bytes wanted so far, and `have` is how many of them
    // have come.
    buffer.resize(initial);
    for (size_t have = 0;;) {
        co_await evhub_ready(fd, EVHUB_FD_READ);
        // Asks for the missing bytes only, so the start of a following packet stays in the socket
        // for the next request.
        const ssize_t got = recv(fd, buffer.data() + have, buffer.size() - have, MSG_DONTWAIT);
        if (again(got))
            continue;
        if (got <= 0)
            co_return got == 0 ? EPIPE : errno;
        have += size_t(got);
        if (have < buffer.size())
            continue;
        // Without a `more` function the packet ends after the initial bytes. The span is good for
        // this call only, as the resize below may move the bytes.
        const ssize_t wanted = more ? more(buffer) : 0;
        if (wanted == 0)
            co_return 0;
        // Holds the grown packet to 0x10000000 bytes: with 4 bytes read, at most 0x0FFFFFFC more
        // are accepted. The min keeps the subtraction from wrapping below zero.
        if (wanted < 0 || size_t(wanted) > 0x10000000 - std::min<size_t>(have, 0x10000000))
            co_return EIO; // malformed
        buffer.resize(have + size_t(wanted));
    }
}

evhub_req *read_packet_send(HMEM_CTX *ctx, evhub_context *ev, int fd, size_t initial,
                            std::function<ssize_t(std::span<const uint8_t>)> more) {
    return evhub_run(ctx, ev, read_packet_op, fd, initial, std::move(more));
}

ssize_t read_packet_recv(evhub_req *req, DATA_BLOB &packet, int &perrno) {
    if (evhub_req_is_unix_error(req, perrno))
        return -1;
    // The buffer is moved out, so a packet can be received once. After an error `packet` is left
    // as it was.
    packet = std::move(evhub_req_data<read_packet_state>(req).buffer);
    return ssize_t(packet.size());
}

// ---- files

int64_t transfer_file(int from, int to, int64_t count) {
    std::vector<uint8_t> buffer(65536);
    int64_t copied = 0;
    while (copied < count) {
        // The minimum is taken in 64 bits, before the cast, so a large `count` is not cut short.
        const size_t wanted = size_t(std::min<int64_t>(count - copied, int64_t(buffer.size())));
        const ssize_t got = sys_read(from, buffer.data(), wanted);
        if (got == -1) {
            DEBUG(0, "transfer_file_internal: read failure. Error = %s\n", strerror(errno));
            // Some bytes may have been copied by now, but -1 does not say how many.
            return -1;
        }
        if (got == 0)
            break;
        // A write may take less than it was given; the rest of the chunk is offered again before
        // the next read.
        for (ssize_t done = 0; done < got;) {
            const ssize_t put = sys_write(to, buffer.data() + done, size_t(got - done));
            if (put == -1) {
                DEBUG(0, "transfer_file_internal: write failure. Error = %s\n", strerror(errno));
                return -1;
            }
            if (put == 0)
                return copied;
            done += put;
        }
        copied += got;
    }
    return copied;
}
