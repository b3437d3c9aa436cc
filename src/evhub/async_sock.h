#pragma once
// Requests over one socket. The descriptor and all buffers stay the caller's. Each `_recv` gives -1
// and an errno for a failed request; a peer that closed is EPIPE.
#include "base/data_blob.h"
#include "evhub/evhub_queue.h"

#include <span>
#include <sys/socket.h>
#include <sys/uio.h>

// One send or recv as soon as the socket allows; it may move less than asked for.
evhub_req *async_send_send(HMEM_CTX *ctx, evhub_context *ev, int fd, const void *buffer,
                           size_t length, int flags);
ssize_t async_send_recv(evhub_req *req, int &perrno);
evhub_req *async_recv_send(HMEM_CTX *ctx, evhub_context *ev, int fd, void *buffer, size_t length,
                           int flags);
ssize_t async_recv_recv(evhub_req *req, int &perrno);

// A socket that is not connected at once does not block until the result is received. EISCONN means
// connected already.
evhub_req *async_connect_send(HMEM_CTX *ctx, evhub_context *ev, int fd,
                              const sockaddr_storage &address, socklen_t length);
int async_connect_recv(evhub_req *req, int &perrno);

// Writes all of the vector, after the requests before it in the queue (null: at once). Freeing a
// write that has begun leaves half a packet on the wire: close the connection then.
evhub_req *writev_send(HMEM_CTX *ctx, evhub_context *ev, evhub_queue *queue, int fd,
                       bool error_on_readability, std::span<const iovec> vector);
ssize_t writev_recv(evhub_req *req, int &perrno);

// Reads `initial` bytes and then as many as `more` asks for, until it answers 0. It sees all bytes
// so far; -1 ends the request with EIO.
evhub_req *read_packet_send(HMEM_CTX *ctx, evhub_context *ev, int fd, size_t initial,
                            std::function<ssize_t(std::span<const uint8_t>)> more);
ssize_t read_packet_recv(evhub_req *req, DATA_BLOB &packet, int &perrno);

// Copies up to `count` bytes, blocking: the number copied, or -1.
int64_t transfer_file(int from, int to, int64_t count);

// Drops the first n bytes of a vector, and the empty elements after them.
void iov_advance(std::span<iovec> &vector, size_t n);
// One write to any kind of descriptor; sockets raise no SIGPIPE.
ssize_t write_vector(int fd, std::span<const iovec> vector, int flags = 0);
