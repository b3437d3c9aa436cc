#pragma once
// A connected socket with buffers on both sides, for simple protocols of whole packets.
#include "base/data_blob.h"
#include "base/hmem.h"
#include "base/ntstatus.h"

#include <functional>
#include <initializer_list>
#include <sys/time.h>

struct packet_context;

packet_context *packet_init(HMEM_CTX *mem_ctx, int fd); // owns the descriptor from now on
int packet_get_fd(packet_context *ctx);
size_t packet_outgoing_bytes(packet_context *ctx);

// Takes what has come, once the socket is readable: nothing there means that the other side has
// closed, NT_STATUS_END_OF_FILE.
NTSTATUS packet_fd_read(packet_context *ctx);
// Waits for it; null waits without limit.
NTSTATUS packet_fd_read_sync(packet_context *ctx, const timeval *timeout);

// Does the input begin with a whole packet, and how long is it?
using packet_full_req = std::function<bool(std::span<const uint8_t> input, size_t &length)>;
// Hands one packet over. False when none is complete; else `status` has the result.
bool packet_handler(packet_context *ctx, const packet_full_req &full_req,
                    const std::function<NTSTATUS(DATA_BLOB packet)> &callback, NTSTATUS &status);

NTSTATUS packet_send(packet_context *ctx,
                     std::initializer_list<std::span<const uint8_t>> pieces); // only gathers them
NTSTATUS packet_fd_write(packet_context *ctx); // as much as the socket takes
NTSTATUS packet_flush(packet_context *ctx);
