#pragma once
// Many callers on one socket: requests that take their turn in a queue, and a reader for units
// whose length shows only while they are read.
#include "evhub/evhub_queue.h"
#include "evhub/tsocket.h"

evhub_req *tdgram_sendto_queue_send(HMEM_CTX *ctx, evhub_context *ev, tdgram_context *dgram,
                                    evhub_queue *queue, std::span<const uint8_t> data,
                                    const tsocket_address *destination);
ssize_t tdgram_sendto_queue_recv(evhub_req *req, int &perrno);

evhub_req *tstream_writev_queue_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                                     evhub_queue *queue, std::span<const iovec> vector);
ssize_t tstream_writev_queue_recv(evhub_req *req, int &perrno);

// Says what to read next: fills the vector, or leaves it empty when the unit is complete. -1 and
// errno end the request.
using tstream_next_vector = std::function<int(tstream_context *stream, std::vector<iovec> &vector)>;

evhub_req *tstream_readv_pdu_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                                  tstream_next_vector next);
ssize_t tstream_readv_pdu_recv(evhub_req *req, int &perrno); // all bytes of the unit
evhub_req *tstream_readv_pdu_queue_send(HMEM_CTX *ctx, evhub_context *ev, tstream_context *stream,
                                        evhub_queue *queue, tstream_next_vector next);
ssize_t tstream_readv_pdu_queue_recv(evhub_req *req, int &perrno);
