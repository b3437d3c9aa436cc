#pragma once
// Streams over TCP and local sockets.
#include "evhub/tsocket_bsd.h"

// Takes over a descriptor that does not block.
int _tstream_bsd_existing_socket(HMEM_CTX *ctx, int fd, tstream_context *&out);

// The local address decides about binding, as for datagram sockets.
evhub_req *tstream_inet_tcp_connect_send(HMEM_CTX *ctx, evhub_context *ev,
                                         const tsocket_address *local,
                                         const tsocket_address *remote);
int _tstream_inet_tcp_connect_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx,
                                   tstream_context *&out);
evhub_req *tstream_unix_connect_send(HMEM_CTX *ctx, evhub_context *ev, const tsocket_address *local,
                                     const tsocket_address *remote);
int _tstream_unix_connect_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx, tstream_context *&out);

int _tstream_unix_socketpair(HMEM_CTX *ctx1, tstream_context *&stream1, HMEM_CTX *ctx2,
                             tstream_context *&stream2);
