// The part that needs no program: a connection as rpc_cli_lansrvd_conn_init leaves it.
// tests/rpc_drive_test.cpp starts servers.
#include "base/testing.h"
#include "rpc/cli_pipe_open.h"
#include "rpc/interfaces.h"
#include "rpc/loopback.h"
#include "rpc/transport_lansrvd.h"
#include "smb/fake_client.h"

class LansrvdTransport : public testing::Test {
  protected:
    hmem_frame frame;
    fake_smb server;
    std::optional<fake_client> smb;
    rpc_cli_lansrvd_conn *conn = hmem_make<rpc_cli_lansrvd_conn>(frame);
    unique_fd output; // of the server

    void connect() {
        server.on_pipe("reversing", [] {
            auto peer = std::make_shared<rpc_peer>();
            offer_reverse(*peer);
            return [peer](std::span<const uint8_t> message) { return peer->take(message); };
        });
        smb_register_ndr_interface(&reversing);
        smb.emplace(server);
        ASSERT_EQ(smb->log_on(), NT_STATUS_OK);
        int ends[2];
        ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
        conn->cli = smb->cli;
        conn->stdout_fd.reset(ends[0]);
        output.reset(ends[1]);
    }
    ~LansrvdTransport() { conn->cli = nullptr; }
};

TEST_F(LansrvdTransport, TheServersOutputIsReadWhileCallsRun) {
    connect();
    std::vector<size_t> pieces;
    std::string said;
    conn->stdout_fn = [&](std::string_view text) {
        pieces.push_back(text.size());
        said += text;
    };
    const std::string words(3000, 'x');
    ASSERT_TRUE(write_all(output.get(), words.data(), words.size()));
    rpc_pipe_client *client;
    ASSERT_EQ(rpc_pipe_open_local(frame, conn, reversing.syntax_id, client), NT_STATUS_OK);
    EXPECT_EQ(call_reverse(client, 20000), NT_STATUS_OK);
    EXPECT_EQ(said, words);
    EXPECT_EQ(pieces, (std::vector<size_t>{1023, 1023, 954}));

    no_log quiet;
    output.reset(); // the end of it is not the end of the server
    EXPECT_EQ(call_reverse(client, 20000), NT_STATUS_OK);
    hmem_free(client);
}

TEST_F(LansrvdTransport, OneFailureEndsTheConnectionForAll) {
    constexpr uint8_t read = 0x2E;
    server.on(read, [](const fake_request &) { return std::vector{fake_reply{.close = true}}; });
    connect();
    no_log quiet;
    rpc_pipe_client *clients[2];
    for (rpc_pipe_client *&client : clients) {
        client = hmem_make<rpc_pipe_client>(frame);
        client->abstract_syntax = reversing.syntax_id;
        ASSERT_EQ(rpc_transport_lansrvd_init(client, conn, reversing.syntax_id, client->transport),
                  NT_STATUS_OK);
        EXPECT_EQ(client->transport->set_timeout(5000), 5000u);
    }
    const auto bind = [](rpc_pipe_client *client) {
        return rpc_pipe_bind(client, std::make_unique<cli_pipe_auth_data>());
    };
    EXPECT_EQ(bind(clients[0]), NT_STATUS_PIPE_BROKEN);
    EXPECT_FALSE(conn->cli->fd);
    for (rpc_pipe_client *client : clients) {
        EXPECT_EQ(bind(client), NT_STATUS_CONNECTION_INVALID);
        EXPECT_EQ(client->transport->set_timeout(1), 0u);
        hmem_free(client);
    }
}

TEST_F(LansrvdTransport, WhoeverWaitsOnAnotherPipeIsToldOfTheEnd) {
    constexpr uint8_t read = 0x2E;
    server.on(read, [reads = 0](const fake_request &) mutable { // only the second gets an answer
        return reads++ ? std::vector{fake_reply{.status = uint32_t(NT_STATUS_PIPE_BROKEN)}}
                       : std::vector<fake_reply>();
    });
    connect();
    evhub_context *ev = v3_evhub_context_init(frame);
    rpc_cli_transport *pipes[2];
    for (rpc_cli_transport *&pipe : pipes)
        ASSERT_EQ(rpc_transport_lansrvd_init(frame, conn, reversing.syntax_id, pipe), NT_STATUS_OK);
    std::array<uint8_t, 10> buffers[2];
    evhub_req *reads[2];
    for (int i : {0, 1})
        reads[i] = pipes[i]->read_send(frame, ev, buffers[i]);
    const std::pair<int, NTSTATUS> ends[] = {{1, NT_STATUS_PIPE_BROKEN},
                                             {0, NT_STATUS_CONNECTION_INVALID}};
    for (const auto &[i, status] : ends) {
        size_t count;
        ASSERT_TRUE(evhub_req_poll(reads[i], ev));
        EXPECT_EQ(evhub_req_take(reads[i], count), status);
    }
}

TEST_F(LansrvdTransport, ARequestMayOutliveItsEventContext) {
    connect();
    rpc_cli_transport *pipe;
    ASSERT_EQ(rpc_transport_lansrvd_init(frame, conn, reversing.syntax_id, pipe), NT_STATUS_OK);
    evhub_context *ev = v3_evhub_context_init(frame);
    std::array<uint8_t, 10> buffer;
    evhub_req *read = pipe->read_send(frame, ev, buffer);
    hmem_free(ev);
    EXPECT_EQ(hmem_free(read), 0);
}
