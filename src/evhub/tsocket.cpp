#include "evhub/tsocket.h"

#include "evhub/evhub_task.h"

#include <cerrno>
#include <climits>

std::string tsocket_address_string(const tsocket_address *address) {
    return address ? address->string() : "NULL";
}

tsocket_address *_tsocket_address_copy(const tsocket_address *address, HMEM_CTX *ctx) {
    return address->copy(ctx);
}

int tsocket_simple_int_recv(const evhub_req *req, int &perrno) {
    return evhub_req_failed(req, perrno, ETIMEDOUT, ENOMEM, EIO) ? -1 : 0;
}

// The one request of a direction. The direction is free again when its state record is gone.
class direction {
  public:
    direction() = default;
    direction(const direction &) = delete;
    ~direction() {
        if (slot_)
            *slot_ = nullptr;
    }
    bool take(evhub_req *&slot, evhub_req *req) {
        if (slot)
            return false;
        slot = req;
        slot_ = &slot;
        return true;
    }

  private:
    evhub_req **slot_ = nullptr;
};

// The sockets' memory is still whole here, so the directions can be given back.
static void end_requests(evhub_req *a, evhub_req *b) {
    if (a)
        evhub_req_received(a);
    if (b)
        evhub_req_received(b);
}

tdgram_context::tdgram_context() {
    hmem_set_destructor(this, [](tdgram_context *dgram) {
        end_requests(dgram->receiving, dgram->sending);
        return 0;
    });
}

tstream_context::tstream_context() {
    hmem_set_destructor(this, [](tstream_context *stream) {
        end_requests(stream->reading, stream->writing);
        return 0;
    });
}

// ---- datagrams

struct tdgram_recvfrom_state {
    direction receiving;
    DATA_BLOB data;
    tsocket_address *source = nullptr;
};

static evhub_task tdgram_recvfrom_op(evhub_req *req, evhub_context *ev,
                                     tdgram_recvfrom_state &state, tdgram_context *dgram) {
    if (!state.receiving.take(dgram->receiving, req))
        co_return EBUSY;
    evhub_child sub = dgram->recvfrom_send(req, ev);
    co_await sub;
    int err = 0;
    const ssize_t length = dgram->recvfrom_recv(sub, err, req, state.data, &state.source);
    co_return length == -1 ? err : 0;
}

evhub_req *tdgram_recvfrom_send(HMEM_CTX *ctx, evhub_context *ev, tdgram_context *dgram) {
    return evhub_run(ctx, ev, tdgram_recvfrom_op, dgram);
}

ssize_t tdgram_recvfrom_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx, DATA_BLOB &data,
                             tsocket_address **source) {
    ssize_t length = -1;
    if (tsocket_simple_int_recv(req, perrno) == 0) {
        auto &state = evhub_req_data<tdgram_recvfrom_state>(req);
        data = std::move(state.data);
        length = ssize_t(data.size());
        if (source)
            *source = hmem_move(ctx, state.source);
    }
    evhub_req_received(req);
    return length;
}

struct transfer_state {
    direction claimed;
    ssize_t count = -1;
};

static evhub_task tdgram_sendto_op(evhub_req *req, evhub_context *ev, transfer_state &state,
                                   tdgram_context *dgram, std::span<const uint8_t> data,
                                   const tsocket_address *destination) {
    if (data.empty())
        co_return EINVAL;
    if (!state.claimed.take(dgram->sending, req))
        co_return EBUSY;
    evhub_child sub = dgram->sendto_send(req, ev, data, destination);
    co_await sub;
    int err = 0;
    state.count = dgram->sendto_recv(sub, err);
    co_return state.count == -1 ? err : 0;
}

evhub_req *tdgram_sendto_send(HMEM_CTX *ctx, evhub_context *ev, tdgram_context *dgram,
                              std::span<const uint8_t> data, const tsocket_address *destination) {
    return evhub_run(ctx, ev, tdgram_sendto_op, dgram, data, destination);
}

ssize_t tdgram_sendto_recv(evhub_req *req, int &perrno) {
    return tsocket_count_recv<transfer_state>(req, perrno);
}

// ---- streams

using vector_send = evhub_req *(tstream_context::*)(HMEM_CTX *, evhub_context *,
                                                    std::vector<iovec>);
using vector_recv = ssize_t (tstream_context::*)(evhub_req *, int &);

static int check_vector(const std::vector<iovec> &vector) {
    uint64_t total = 0;
    for (const iovec &part : vector)
        total += std::min<uint64_t>(part.iov_len, uint64_t{INT_MAX} + 1);
    if (vector.size() > IOV_MAX || total > INT_MAX)
        return EMSGSIZE;
    return total == 0 ? EINVAL : 0;
}

static evhub_task tstream_vector_op(evhub_req *req, evhub_context *ev, transfer_state &state,
                                    tstream_context *stream, evhub_req **slot,
                                    std::vector<iovec> vector, vector_send send, vector_recv recv) {
    if (const int wrong = check_vector(vector))
        co_return wrong;
    if (!state.claimed.take(*slot, req))
        co_return EBUSY;
    evhub_child sub = (stream->*send)(req, ev, std::move(vector));
    co_await sub;
    int err = 0;
    state.count = (stream->*recv)(sub, err);
    co_return state.count == -1 ? err : 0;
}

ssize_t tstream_pending_bytes(tstream_context *stream) { return stream->pending_bytes(); }

evhub_req *tstream_readv_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                              std::span<const iovec> vector) {
    return evhub_run(ctx, ev, tstream_vector_op, stream, &stream->reading,
                     std::vector<iovec>(vector.begin(), vector.end()), &tstream_context::readv_send,
                     &tstream_context::readv_recv);
}

ssize_t tstream_readv_recv(evhub_req *req, int &perrno) {
    return tsocket_count_recv<transfer_state>(req, perrno);
}

evhub_req *tstream_writev_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                               std::span<const iovec> vector) {
    return evhub_run(ctx, ev, tstream_vector_op, stream, &stream->writing,
                     std::vector<iovec>(vector.begin(), vector.end()),
                     &tstream_context::writev_send, &tstream_context::writev_recv);
}

ssize_t tstream_writev_recv(evhub_req *req, int &perrno) {
    return tsocket_count_recv<transfer_state>(req, perrno);
}

// ---- disconnecting, which never waits

template <class Socket>
static evhub_task disconnect_op(evhub_req *, evhub_context *, Socket *socket, bool busy) {
    co_return busy ? EBUSY : socket->disconnect();
}

static int disconnect_recv(evhub_req *req, int &perrno) {
    const int result = tsocket_simple_int_recv(req, perrno);
    evhub_req_received(req);
    return result;
}

evhub_req *tdgram_disconnect_send(HMEM_CTX *ctx, evhub_context *ev, tdgram_context *dgram) {
    return evhub_run(ctx, ev, disconnect_op<tdgram_context>, dgram,
                     dgram->receiving || dgram->sending);
}
int tdgram_disconnect_recv(evhub_req *req, int &perrno) { return disconnect_recv(req, perrno); }

evhub_req *tstream_disconnect_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream) {
    return evhub_run(ctx, ev, disconnect_op<tstream_context>, stream,
                     stream->reading || stream->writing);
}
int tstream_disconnect_recv(evhub_req *req, int &perrno) { return disconnect_recv(req, perrno); }
