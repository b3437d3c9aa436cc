#include "evhub/tsocket_queue.h"

#include "evhub/evhub_task.h"

#include <cerrno>
#include <climits>

struct count_state {
    ssize_t count;
};

static ssize_t count_recv(evhub_req *req, int &perrno) {
    return tsocket_count_recv<count_state>(req, perrno);
}

// ---- waiting for the turn, running, handing on

using start_fn = std::function<evhub_req *(HMEM_CTX *, evhub_context *)>;
using recv_fn = ssize_t (*)(evhub_req *, int &);

static evhub_task queued_op(evhub_req *req, evhub_context *ev, count_state &state,
                            evhub_queue *queue, start_fn start, recv_fn recv) {
    co_await evhub_turn(queue);
    evhub_child sub = start(req, ev);
    co_await sub;
    int err = 0;
    state.count = recv(sub, err);
    co_return state.count == -1 ? err : 0;
}

evhub_req *tdgram_sendto_queue_send(HMEM_CTX *ctx, evhub_context *ev, tdgram_context *dgram,
                                    evhub_queue *queue, std::span<const uint8_t> data,
                                    const tsocket_address *destination) {
    const auto start = [=](HMEM_CTX *owner, evhub_context *loop) {
        return tdgram_sendto_send(owner, loop, dgram, data, destination);
    };
    return evhub_run(ctx, ev, queued_op, queue, start, tdgram_sendto_recv);
}
ssize_t tdgram_sendto_queue_recv(evhub_req *req, int &perrno) { return count_recv(req, perrno); }

evhub_req *tstream_writev_queue_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                                     evhub_queue *queue, std::span<const iovec> vector) {
    const auto start = [stream, copy = std::vector<iovec>(vector.begin(), vector.end())](
                           HMEM_CTX *owner, evhub_context *loop) {
        return tstream_writev_send(owner, loop, stream, copy);
    };
    return evhub_run(ctx, ev, queued_op, queue, start, tstream_writev_recv);
}
ssize_t tstream_writev_queue_recv(evhub_req *req, int &perrno) { return count_recv(req, perrno); }

evhub_req *tstream_readv_pdu_queue_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                                        evhub_queue *queue, tstream_next_vector next) {
    const auto start = [stream, next = std::move(next)](HMEM_CTX *owner, evhub_context *loop) {
        return tstream_readv_pdu_send(owner, loop, stream, next);
    };
    return evhub_run(ctx, ev, queued_op, queue, start, tstream_readv_pdu_recv);
}
ssize_t tstream_readv_pdu_queue_recv(evhub_req *req, int &perrno) {
    return count_recv(req, perrno);
}

// ---- units

static evhub_task readv_pdu_op(evhub_req *req, evhub_context *ev, count_state &state,
                               tstream_context *stream, tstream_next_vector next) {
    for (;;) {
        std::vector<iovec> vector;
        errno = 0;
        if (next(stream, vector) == -1)
            co_return errno ? errno : EIO;
        if (vector.empty())
            co_return 0;
        // A vector of no bytes or too many is refused there.
        evhub_child sub = tstream_readv_send(req, ev, stream, vector);
        co_await sub;
        int err = 0;
        const ssize_t got = tstream_readv_recv(sub, err);
        if (got == -1)
            co_return err;
        if (state.count > INT_MAX - got)
            co_return EMSGSIZE;
        state.count += got;
    }
}

evhub_req *tstream_readv_pdu_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                                  tstream_next_vector next) {
    return evhub_run(ctx, ev, readv_pdu_op, stream, std::move(next));
}
ssize_t tstream_readv_pdu_recv(evhub_req *req, int &perrno) { return count_recv(req, perrno); }
