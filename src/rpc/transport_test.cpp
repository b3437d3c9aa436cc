#include "base/testing.h"
#include "base/time.h"
#include "ndr/epmapper.h"
#include "ndr/lsarpc.h"
#include "ndr/samr.h"
#include "rpc/cli_pipe_open.h"
#include "rpc/interfaces.h"
#include "rpc/loopback.h"
#include "rpc/transport_np.h"
#include "rpc/transport_sock.h"
#include "smb/fake_client.h"

#include <sys/un.h>

// ---- sockets

static rpc_pipe_client *client_over(HMEM_CTX *ctx, unique_fd fd) {
    auto *client = hmem_make<rpc_pipe_client>(ctx);
    client->transport = rpc_transport_sock_init(client, std::move(fd));
    client->abstract_syntax = reversing.syntax_id;
    return client;
}

TEST(SocketTransport, CallsPassOverASocket) {
    hmem_frame frame;
    test_server server([](int fd, std::string &note) {
        rpc_peer peer;
        offer_reverse(peer);
        peer.serve(fd);
        note = peer.faults;
    });
    rpc_pipe_client *client = client_over(frame, std::move(server.client));
    EXPECT_EQ(rpccli_set_timeout(client, 5000), 10000u);
    EXPECT_EQ(rpc_pipe_bind(client, std::make_unique<cli_pipe_auth_data>()), NT_STATUS_OK);
    EXPECT_EQ(call_reverse(client, 20000), NT_STATUS_OK);
    EXPECT_EQ(rpccli_set_timeout(client, 1), 5000u);
    hmem_free(client); // closes the socket
    EXPECT_EQ(server.finish(), "");
}

TEST(SocketTransport, AFailureIsTheEnd) {
    struct {
        test_server::play play;
        NTSTATUS status;
    } cases[] = {
        {[](int fd, std::string &) {
             char packet[100];
             sys_read(fd, packet, sizeof packet);
         },
         NT_STATUS_PIPE_BROKEN},
        {[](int, std::string &) { pause(); }, NT_STATUS_IO_TIMEOUT},
    };
    for (const auto &c : cases) {
        hmem_frame frame;
        test_server server(c.play);
        rpc_pipe_client *client = client_over(frame, std::move(server.client));
        rpccli_set_timeout(client, 100);
        const timeval start = timeval_current();
        EXPECT_EQ(rpc_pipe_bind(client, std::make_unique<cli_pipe_auth_data>()), c.status);
        EXPECT_LT(timeval_elapsed(start), 2);
        EXPECT_FALSE(rpccli_is_connected(client));
        EXPECT_EQ(call_reverse(client, 1), NT_STATUS_CONNECTION_INVALID);
        EXPECT_TRUE(client->answered); // nothing went out
        EXPECT_EQ(client->transport->set_timeout(1), 0u);
    }
}

TEST(SocketTransport, AServerCannotGoOnAnsweringForEver) {
    enum { SLOW_BIND, SLOW_CALL, ENDLESS_CALL };
    for (const int kind : {SLOW_BIND, SLOW_CALL, ENDLESS_CALL}) {
        hmem_frame frame;
        test_server server([kind](int fd, std::string &) {
            rpc_peer peer;
            offer_reverse(peer);
            for (const int message : {SLOW_BIND, SLOW_CALL}) {
                uint8_t packet[1000];
                const ssize_t size = sys_read(fd, packet, sizeof packet);
                DATA_BLOB answer = peer.take({packet, size_t(size)});
                for (size_t i = 0; message == kind && i < answer.size(); i++, msleep(10))
                    write_all(fd, &answer[i], 1);
                if (message == SLOW_CALL && kind == ENDLESS_CALL)
                    answer[3] = 0; // not the last fragment
                while (write_all(fd, answer.data(), answer.size()) && answer[3] == 0) {
                }
            }
        });
        rpc_pipe_client *client = client_over(frame, std::move(server.client));
        client->call_timeout = 300;
        const timeval start = timeval_current();
        NTSTATUS status = rpc_pipe_bind(client, std::make_unique<cli_pipe_auth_data>());
        if (kind != SLOW_BIND) {
            EXPECT_EQ(status, NT_STATUS_OK);
            status = call_reverse(client, 100);
            EXPECT_FALSE(client->answered);
        }
        EXPECT_EQ(status, NT_STATUS_IO_TIMEOUT) << kind;
        EXPECT_LT(timeval_elapsed(start), 5);
        // What is left of it answers no other call.
        EXPECT_EQ(call_reverse(client, 1), NT_STATUS_CONNECTION_INVALID);
        EXPECT_TRUE(client->answered); // nothing went out
    }
}

TEST(SocketTransport, WhatWasCutOffIsFollowedByNothing) {
    hmem_frame frame;
    test_server server([](int fd, std::string &) {
        rpc_peer peer;
        uint8_t packet[1000];
        const ssize_t size = sys_read(fd, packet, sizeof packet);
        const DATA_BLOB answer = peer.take({packet, size_t(size)});
        write_all(fd, answer.data(), answer.size());
        pause(); // and reads no more
    });
    rpc_pipe_client *client = client_over(frame, std::move(server.client));
    ASSERT_EQ(rpc_pipe_bind(client, std::make_unique<cli_pipe_auth_data>()), NT_STATUS_OK);
    client->call_timeout = 300;
    EXPECT_EQ(call_reverse(client, 1000000), NT_STATUS_IO_TIMEOUT);
    EXPECT_TRUE(client->answered); // it never went out whole
    EXPECT_EQ(call_reverse(client, 1), NT_STATUS_CONNECTION_INVALID);
}

TEST(SocketTransport, AWriteNeverGoesToAnotherPeer) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    const auto connect = [] {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        return std::pair(unique_fd(ends[0]), unique_fd(ends[1]));
    };
    auto [ours, peer] = connect();
    DATA_BLOB bytes(1000000);
    ASSERT_GT(send(ours.get(), bytes.data(), bytes.size(), MSG_DONTWAIT), 0); // it takes no more
    rpc_cli_transport *transport = rpc_transport_sock_init(frame, std::move(ours));
    evhub_req *write = transport->write_send(frame, ev, std::span(bytes).first(1));
    transport->set_timeout(1);
    evhub_req *read = transport->read_send(frame, ev, bytes);
    ASSERT_TRUE(evhub_req_poll(read, ev));
    EXPECT_FALSE(transport->is_connected());

    const auto [other, stranger] = connect(); // gets the number of what was closed
    ASSERT_GT(recv(peer.get(), bytes.data(), bytes.size(), 0), 0);
    ASSERT_TRUE(evhub_req_poll(write, ev));
    EXPECT_EQ(recv(stranger.get(), bytes.data(), 1, MSG_DONTWAIT), -1);
}

TEST(SocketTransport, ALocalPathIsNeverCut) {
    rpc_pipe_client *client;
    EXPECT_EQ(rpc_pipe_open_ncalrpc(nullptr, std::string(200, 'x'), reversing.syntax_id, client),
              map_nt_error_from_unix(ENAMETOOLONG));
    EXPECT_EQ(client, nullptr);
}

TEST(SocketTransport, ALocalServerThatAcceptsNobodyIsGivenUp) {
    no_log quiet;
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::string path = test_directory() + "/";
    path.resize(sizeof address.sun_path, 's'); // the longest there is
    path.copy(address.sun_path, path.size());
    const unique_fd listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(bind(listener.get(), reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
    ASSERT_EQ(listen(listener.get(), 0), 0); // room for one
    hmem_frame frame;
    rpc_pipe_client *client;
    const auto open = [&] {
        return rpc_pipe_open_ncalrpc(frame, path, reversing.syntax_id, client, 100);
    };
    EXPECT_EQ(open(), NT_STATUS_OK);
    EXPECT_EQ(open(), NT_STATUS_NETWORK_BUSY);
    EXPECT_EQ(client, nullptr);
}

// ---- named pipes

class NamedPipe : public testing::Test {
  protected:
    fake_smb server{{.users = {{"user", {"Password"}}}}};
    std::optional<fake_client> connection;
    cli_state *cli = nullptr;
    const secret password{"Password"}, other{"SecREt01"};

    NamedPipe() {
        for (const char *name : {"samr", "reversing"})
            server.on_pipe(name, [this] {
                auto peer = std::make_shared<rpc_peer>(&server.profile.users);
                offer_reverse(*peer);
                return [peer](std::span<const uint8_t> message) {
                    const DATA_BLOB answer = peer->take(message);
                    if (!peer->faults.empty())
                        abort();
                    return answer;
                };
            });
        smb_register_ndr_interface(&reversing);
    }
    void log_on() {
        connection.emplace(server);
        cli = connection->cli;
        ASSERT_EQ(connection->log_on("user", "Password"), NT_STATUS_OK);
        ASSERT_EQ(cli_init_creds(cli, "user", "HOME", &password), NT_STATUS_OK);
    }
    void finish() {
        connection.reset();
        EXPECT_EQ(server.finish(), "");
    }
};

TEST_F(NamedPipe, CallsPassInPiecesOfTheServersSize) {
    for (const pipe_auth_type type : {PIPE_AUTH_TYPE_NONE, PIPE_AUTH_TYPE_SPNEGO_NTLMSSP}) {
        log_on();
        rpc_pipe_client *client;
        ASSERT_EQ(type == PIPE_AUTH_TYPE_NONE
                      ? cli_rpc_pipe_open_noauth(cli, reversing.syntax_id, client)
                      : cli_rpc_pipe_open_spnego_ntlmssp(cli, reversing.syntax_id, NCACN_NP,
                                                         DCERPC_AUTH_LEVEL_PRIVACY, "HOME", "user",
                                                         &password, client),
                  NT_STATUS_OK);
        EXPECT_EQ(client->srv_name_slash, "\\\\SERVER");
        EXPECT_EQ(rpc_pipe_np_smb_conn(client), cli);
        for (size_t size : {0, 100, 4252, 20000})
            EXPECT_EQ(call_reverse(client, size), NT_STATUS_OK) << size;
        connection.reset();
    }
    finish();
}

TEST_F(NamedPipe, LongAnswersAreReadInPiecesThatTheServerTakes) {
    server.profile.capabilities &= ~uint32_t{CAP_LARGE_READX};
    server.profile.max_buffer = 4356;
    log_on();
    rpc_pipe_client *client;
    ASSERT_EQ(cli_rpc_pipe_open_noauth(cli, reversing.syntax_id, client), NT_STATUS_OK);
    EXPECT_EQ(call_reverse(client, 20000), NT_STATUS_OK);
    finish();
}

TEST_F(NamedPipe, APipeIsClosedByItsOpenerOrWithTheConnection) {
    log_on();
    rpc_pipe_client *first, *second, *none;
    ASSERT_EQ(cli_rpc_pipe_open_noauth(cli, ndr_table_samr.syntax_id, first), NT_STATUS_OK);
    ASSERT_EQ(cli_rpc_pipe_open_ntlmssp(cli, ndr_table_samr.syntax_id, NCACN_NP,
                                        DCERPC_AUTH_LEVEL_INTEGRITY, "HOME", "user", &password,
                                        second),
              NT_STATUS_OK);
    EXPECT_EQ(cli->pipe_list, (std::vector{second, first}));
    EXPECT_EQ(cli_rpc_pipe_open_noauth(cli, ndr_table_lsarpc.syntax_id, none),
              NT_STATUS_OBJECT_NAME_NOT_FOUND);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(rpc_pipe_open_by_transport(cli, NCALRPC, reversing.syntax_id, none),
              NT_STATUS_NOT_IMPLEMENTED);

    secret key, hash;
    const secret expected = nt_hash_of(password.text());
    EXPECT_EQ(cli_get_session_key(first, key), NT_STATUS_OK);
    EXPECT_TRUE(key == cli->user_session_key);
    EXPECT_EQ(first->auth->user_name + "@" + first->auth->domain, "user@HOME");
    for (rpc_pipe_client *client : {first, second}) {
        EXPECT_TRUE(rpccli_get_pwd_hash(client, hash));
        EXPECT_TRUE(hash == expected);
    }

    hmem_free(second);
    EXPECT_EQ(cli->pipe_list, std::vector{first});
    finish();
    constexpr uint8_t close = 4;
    EXPECT_EQ(std::ranges::count(server.seen, close, &fake_request::command), 2);
}

TEST_F(NamedPipe, IsClosedAfterABadAnswerButNotAfterSilence) {
    constexpr uint8_t close = 4, transaction = 0x25;
    for (const bool silent : {false, true}) {
        fake_smb faulty;
        faulty.on_pipe("samr",
                       [] { return [](std::span<const uint8_t>) { return DATA_BLOB(16); }; });
        if (silent)
            faulty.on(transaction, [](const fake_request &) { return std::vector<fake_reply>(); });
        {
            fake_client client(faulty);
            ASSERT_EQ(client.log_on(), NT_STATUS_OK);
            rpc_pipe_client *pipe;
            ASSERT_EQ(
                rpc_pipe_open_by_transport(client.cli, NCACN_NP, ndr_table_samr.syntax_id, pipe),
                NT_STATUS_OK);
            if (silent)
                pipe->call_timeout = 100;
            no_log quiet;
            EXPECT_EQ(rpc_pipe_bind(pipe, std::make_unique<cli_pipe_auth_data>()),
                      silent ? NT_STATUS_IO_TIMEOUT : NT_STATUS_BUFFER_TOO_SMALL);
        }
        EXPECT_EQ(faulty.finish(), "");
        EXPECT_EQ(std::ranges::count(faulty.seen, close, &fake_request::command), !silent);
    }
}

TEST_F(NamedPipe, ARefusalIsTheServersOnlyWhileTheConnectionLives) {
    constexpr uint8_t transaction = 0x25;
    fake_reply last{.status = uint32_t(NT_STATUS_ACCESS_DENIED)};
    for (const bool damaged : {false, true}) {
        fake_smb refusing({.security = 0xF, .users = {{"user", {"Password"}}}});
        last.bad_signature = damaged;
        refusing.on(transaction, [&](const fake_request &) { return std::vector{last}; });
        refusing.on_pipe("samr",
                         [] { return [](std::span<const uint8_t>) { return DATA_BLOB(); }; });
        fake_client client(refusing);
        ASSERT_EQ(client.log_on("user", "Password"), NT_STATUS_OK);
        rpc_pipe_client *pipe;
        ASSERT_EQ(rpc_pipe_open_by_transport(client.cli, NCACN_NP, ndr_table_samr.syntax_id, pipe),
                  NT_STATUS_OK);
        no_log quiet;
        EXPECT_EQ(rpc_pipe_bind(pipe, std::make_unique<cli_pipe_auth_data>()),
                  damaged ? NT_STATUS_INVALID_NETWORK_RESPONSE : NT_STATUS_ACCESS_DENIED);
        // The transport has given up; the client still is on the connection's list.
        EXPECT_EQ(rpc_pipe_bind(pipe, std::make_unique<cli_pipe_auth_data>()),
                  NT_STATUS_CONNECTION_INVALID);
        EXPECT_EQ(client.cli->pipe_list.size(), 1u);
        if (damaged)
            hmem_free(pipe);
    }
}

// ---- names

TEST(Interfaces, PipesAreFoundByInterfaceAndVersion) {
    EXPECT_EQ(get_pipe_name_from_syntax(ndr_table_samr.syntax_id), "\\samr");
    EXPECT_EQ(get_pipe_name_from_syntax(ndr_table_dssetup.syntax_id), "\\lsarpc");
    EXPECT_EQ(get_pipe_name_from_syntax(ndr_table_epmapper.syntax_id), "\\epmapper");
    EXPECT_EQ(get_pipe_name_from_syntax(ndr_table_drsuapi.syntax_id),
              "Interface e3514235-4b06-11d1-ab04-00c04fc2dcd2.4");
    ndr_syntax_id newer = ndr_table_samr.syntax_id;
    newer.if_version = 2;
    EXPECT_EQ(get_iface_from_syntax(newer), nullptr);
}
