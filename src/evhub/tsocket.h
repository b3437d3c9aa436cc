#pragma once
// Socket addresses, datagram sockets and streams behind abstract classes; evhub/tsocket_bsd.h and
// evhub/tsocket_stream.h make them.
//
// A socket has at most one request in each direction. It is busy until that request is received or
// freed, not until it ends. Freeing the socket ends its requests without a callback, so an
// operation that awaits one must go with the socket. Each `_recv` gives -1 and an errno for a
// failure and releases the request's state.
#include "base/data_blob.h"
#include "evhub/evhub_req.h"

#include <span>
#include <sys/uio.h>

class tsocket_address {
  public:
    virtual ~tsocket_address() = default;
    virtual std::string string() const = 0; // ipv4:10.0.0.1:389
    virtual tsocket_address *copy(HMEM_CTX *ctx) const = 0;
};

std::string tsocket_address_string(const tsocket_address *address); // "NULL" for none
tsocket_address *_tsocket_address_copy(const tsocket_address *address, HMEM_CTX *ctx);

// What a kind of datagram socket has to do. Callers use the functions below. Sockets live in blocks
// of their own: hmem_make.
class tdgram_context {
  public:
    tdgram_context();
    virtual ~tdgram_context() = default;

    virtual evhub_req *recvfrom_send(HMEM_CTX *ctx, evhub_context *ev) = 0;
    virtual ssize_t recvfrom_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx, DATA_BLOB &data,
                                  tsocket_address **source) = 0;
    virtual evhub_req *sendto_send(HMEM_CTX *ctx, evhub_context *ev, std::span<const uint8_t> data,
                                   const tsocket_address *destination) = 0;
    virtual ssize_t sendto_recv(evhub_req *req, int &perrno) = 0;
    virtual int disconnect() = 0; // 0 or an errno

    evhub_req *receiving = nullptr, *sending = nullptr; // under way
};

evhub_req *tdgram_recvfrom_send(HMEM_CTX *ctx, evhub_context *ev, tdgram_context *dgram);
ssize_t tdgram_recvfrom_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx, DATA_BLOB &data,
                             tsocket_address **source = nullptr);
// Data and destination stay the caller's until the request ends. A connected socket needs none.
evhub_req *tdgram_sendto_send(HMEM_CTX *ctx, evhub_context *ev, tdgram_context *dgram,
                              std::span<const uint8_t> data, const tsocket_address *destination);
ssize_t tdgram_sendto_recv(evhub_req *req, int &perrno);
evhub_req *tdgram_disconnect_send(HMEM_CTX *ctx, evhub_context *ev, tdgram_context *dgram);
int tdgram_disconnect_recv(evhub_req *req, int &perrno);

class tstream_context {
  public:
    tstream_context();
    virtual ~tstream_context() = default;

    virtual ssize_t pending_bytes() = 0; // that can be read at once; -1 and errno
    virtual evhub_req *readv_send(HMEM_CTX *ctx, evhub_context *ev, std::vector<iovec> vector) = 0;
    virtual ssize_t readv_recv(evhub_req *req, int &perrno) = 0;
    virtual evhub_req *writev_send(HMEM_CTX *ctx, evhub_context *ev, std::vector<iovec> vector) = 0;
    virtual ssize_t writev_recv(evhub_req *req, int &perrno) = 0;
    virtual int disconnect() = 0; // 0 or an errno

    evhub_req *reading = nullptr, *writing = nullptr; // under way
};

ssize_t tstream_pending_bytes(tstream_context *stream);
// Both end when the whole vector is filled or sent.
evhub_req *tstream_readv_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                              std::span<const iovec> vector);
ssize_t tstream_readv_recv(evhub_req *req, int &perrno);
evhub_req *tstream_writev_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                               std::span<const iovec> vector);
ssize_t tstream_writev_recv(evhub_req *req, int &perrno);
evhub_req *tstream_disconnect_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream);
int tstream_disconnect_recv(evhub_req *req, int &perrno);

int tsocket_simple_int_recv(const evhub_req *req, int &perrno); // 0 for success, else -1

// The `_recv` of an operation whose state record has its result in `count`.
template <class State> ssize_t tsocket_count_recv(evhub_req *req, int &perrno) {
    const ssize_t count =
        tsocket_simple_int_recv(req, perrno) == 0 ? evhub_req_data<State>(req).count : -1;
    evhub_req_received(req);
    return count;
}
