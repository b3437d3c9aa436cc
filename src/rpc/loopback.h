#pragma once
// For the tests of this room.
#include "evhub/evhub_task.h"
#include "rpc/cli_pipe.h"
#include "rpc/testing.h"

// A pipe that ends in the peer of this very process.
struct loopback : rpc_cli_transport {
    rpc_peer &peer;
    size_t piece = SIZE_MAX; // no operation moves more
    bool transacts = false;  // can write and read at once
    bool given_up = false;   // its user no longer trusts it
    std::vector<DATA_BLOB> sent;
    DATA_BLOB waiting;

    explicit loopback(rpc_peer &server) : peer(server) {}

    void take(std::span<const uint8_t> data) {
        const DATA_BLOB answer = peer.take(data);
        waiting.insert(waiting.end(), answer.begin(), answer.end());
    }
    NTSTATUS give(DATA_BLOB &out, size_t size) {
        if (waiting.empty())
            take({});
        const size_t count = std::min({size, piece, waiting.size()});
        out.assign(waiting.begin(), waiting.begin() + long(count));
        waiting.erase(waiting.begin(), waiting.begin() + long(count));
        return count ? NT_STATUS_OK : NT_STATUS_PIPE_BROKEN;
    }

    static evhub_task read_op(evhub_req *, evhub_context *, size_t &moved, loopback *self,
                              std::span<uint8_t> buffer) {
        DATA_BLOB got;
        const NTSTATUS status = self->give(got, buffer.size());
        std::ranges::copy(got, buffer.begin());
        moved = got.size();
        co_return status;
    }
    static evhub_task write_op(evhub_req *, evhub_context *, size_t &moved, loopback *self,
                               std::span<const uint8_t> data) {
        moved = std::min(data.size(), self->piece);
        self->sent.emplace_back(data.begin(), data.end());
        self->take(data.first(moved));
        co_return 0;
    }
    static evhub_task trans_op(evhub_req *, evhub_context *, DATA_BLOB &reply, loopback *self,
                               std::span<const uint8_t> packet, uint32_t max_reply) {
        self->sent.emplace_back(packet.begin(), packet.end());
        self->take(packet);
        co_return self->give(reply, max_reply);
    }
    evhub_req *read_send(HMEM_CTX *ctx, evhub_context *ev, std::span<uint8_t> buffer) override {
        return evhub_run(ctx, ev, read_op, this, buffer);
    }
    evhub_req *write_send(HMEM_CTX *ctx, evhub_context *ev,
                          std::span<const uint8_t> data) override {
        return evhub_run(ctx, ev, write_op, this, data);
    }
    evhub_req *trans_send(HMEM_CTX *ctx, evhub_context *ev, std::span<const uint8_t> packet,
                          uint32_t max_reply) override {
        return transacts ? evhub_run(ctx, ev, trans_op, this, packet, max_reply) : nullptr;
    }
    bool is_connected() override { return true; }
    void disconnect() override { given_up = true; }
    unsigned set_timeout(unsigned) override { return 0; }
};

inline rpc_pipe_client *loopback_client(HMEM_CTX *ctx, rpc_peer &peer,
                                        const ndr_interface_table &table) {
    auto *client = hmem_make<rpc_pipe_client>(ctx);
    client->transport = hmem_make<loopback>(client, peer);
    client->abstract_syntax = table.syntax_id;
    client->desthost = "srv";
    client->srv_name_slash = "\\\\SRV";
    return client;
}
inline loopback &loopback_of(const rpc_pipe_client *client) {
    return static_cast<loopback &>(*client->transport);
}

// An operation for the tests: gives back what it gets.
struct reverse {
    static constexpr auto ndr_name = "reverse";
    static constexpr uint16_t opnum = 300;
    struct {
        DATA_BLOB data; // travels behind its length
    } in, out;

    static void ndr_in(auto &v, auto &r) { v("data", r.in.data); }
    static void ndr_out(auto &v, auto &r) { v("data", r.out.data); }
};
inline const ndr_interface_table reversing = ndr_interface<reverse>(
    "reversing", "11223344-1234-abcd-ef00-0123456789ac", 1, {"ncacn_np:[\\pipe\\reversing]"});

inline void offer_reverse(rpc_peer &peer) {
    peer.on<reverse>(reversing, [](reverse &call) {
        call.out.data.assign(call.in.data.rbegin(), call.in.data.rend());
    });
}
inline NTSTATUS call_reverse(rpc_pipe_client *client, size_t size) {
    reverse r;
    for (size_t i = 0; i < size; i++)
        r.in.data.push_back(uint8_t(i * 7));
    const NTSTATUS status = rpc_call(client, reversing, r);
    std::ranges::reverse(r.in.data);
    return status == NT_STATUS_OK && r.in.data != r.out.data ? NT_STATUS_DATA_ERROR : status;
}
