#pragma once
// One packet of a client and the server's answer to it: read fragment by fragment, checked,
// decrypted and joined.
#include "ndr/rpc_hdr.h"
#include "rpc/cli_pipe.h"

enum : uint8_t { RPC_FLG_FIRST = 1, RPC_FLG_LAST = 2 }; // which fragment a packet is

struct packet_reader : prs_buffer { // of bytes that stay where they are
    explicit packet_reader(std::span<uint8_t> packet) {
        unmarshalling = UNMARSHALL;
        prs_give_memory(*this, packet);
    }
};

struct rpc_answer {
    DATA_BLOB data; // of a call the results; of a bind the packets themselves
    bool big_endian = false;
};
// `expected` is the type that the answer must have.
evhub_req *rpc_api_pipe_send(HMEM_CTX *ctx, evhub_context *ev, rpc_pipe_client *client,
                             std::span<const uint8_t> packet, uint8_t expected);
NTSTATUS rpc_api_pipe_recv(evhub_req *req, rpc_answer &answer);
