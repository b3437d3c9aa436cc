#pragma once
// What carries the packets of a DCE/RPC connection. An operation may move fewer bytes than asked
// for; after the first failure the transport stays disconnected.
#include "base/data_blob.h"
#include "base/frame.h"
#include "base/nterr.h"
#include "evhub/evhub_req.h"

#include <span>

struct rpc_cli_transport { // a child of the client that uses it
    virtual ~rpc_cli_transport() = default;
    // The buffers are the caller's until the request has ended. evhub_req_take gives how many bytes
    // were moved, a size_t.
    virtual evhub_req *read_send(HMEM_CTX *ctx, evhub_context *ev, std::span<uint8_t> buffer) = 0;
    virtual evhub_req *write_send(HMEM_CTX *ctx, evhub_context *ev,
                                  std::span<const uint8_t> data) = 0;
    // Sends a packet and takes the beginning of its answer, a DATA_BLOB, in one round trip. Null:
    // cannot do that.
    virtual evhub_req *trans_send(HMEM_CTX *, evhub_context *, std::span<const uint8_t> /*packet*/,
                                  uint32_t /*max_reply*/) {
        return nullptr;
    }
    virtual bool is_connected() = 0;
    virtual void disconnect() = 0;                           // nothing is under way
    virtual unsigned set_timeout(unsigned milliseconds) = 0; // the one before; 0 when disconnected
};

// A failure that this side has found. NT_STATUS_ACCESS_DENIED and NT_STATUS_UNSUCCESSFUL are left
// to the server: callers take them for its refusal, and go on without protection.
NTSTATUS rpc_own_failure(NTSTATUS status);

// Exactly this many bytes.
evhub_req *rpc_write_send(HMEM_CTX *ctx, evhub_context *ev, rpc_cli_transport *transport,
                          std::span<const uint8_t> data);
NTSTATUS rpc_write_recv(evhub_req *req);
evhub_req *rpc_read_send(HMEM_CTX *ctx, evhub_context *ev, rpc_cli_transport *transport,
                         std::span<uint8_t> buffer);
NTSTATUS rpc_read_recv(evhub_req *req);

// The synchronous form of an operation, on an event context of its own.
template <class SEND, class RECV> NTSTATUS rpc_sync(const SEND &send, const RECV &recv) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    evhub_req *req = send(static_cast<HMEM_CTX *>(frame), ev);
    return evhub_req_poll(req, ev) ? recv(req) : rpc_own_failure(map_nt_error_from_unix(errno));
}
