#include "base/test_server.h"
#include "base/testing.h"
#include "evhub/testing.h"
#include "smb/connect.h"
#include "smb/fake_client.h"
#include "text/testing.h"

#include <gtest/gtest.h>

namespace {

struct Connecting : testing::Test {
    Connecting() {
        unsetenv("ZERIRO_PROG"); // would be every server
        EXPECT_TRUE(interpret_string_addr(local, "127.0.0.1", AI_NUMERICHOST));
    }
    ~Connecting() override { cli_shutdown(cli); }
    cli_state *cli = cli_initialise();
    sockaddr_storage local;
};

// A server on a port that answers session requests and notes what it was asked for.
test_server::play answers(const std::string &octets) {
    return [octets](int fd, std::string &note) {
        DATA_BLOB request(72);
        if (recv(fd, request.data(), request.size(), MSG_WAITALL) == ssize_t(request.size())) {
            std::string name;
            name_extract(request, 4, name);
            note += name.substr(0, name.find_last_not_of(' ') + 1) + "|";
        }
        const DATA_BLOB answer = unhex(octets);
        (void)!write(fd, answer.data(), answer.size());
    };
}

} // namespace

TEST_F(Connecting, TheSessionRequestNamesBothSides) {
    test_server server([](int fd, std::string &note) {
        DATA_BLOB request(100);
        request.resize(size_t(read(fd, request.data(), request.size())));
        note = hex(request);
        (void)!write(fd, "\x82\0\0", 4);
    });
    cli->fd = std::move(server.client);
    EXPECT_TRUE(cli_session_request(cli, make_nmb_name("CLIENT", NBT_NAME_CLIENT),
                                    make_nmb_name("127.0.0.1", NBT_NAME_SERVER)));
    EXPECT_EQ(server.finish(), "8100004420" + hex(bytes_of("DBDCDHCODACODACODBCACACACACACACA")) +
                                   "0020" + hex(bytes_of("EDEMEJEFEOFECACACACACACACACACAAA")) +
                                   "00");
}

TEST_F(Connecting, ARefusedSessionTellsWhy) {
    const no_log quiet;
    const struct {
        const char *answer, *text;
    } cases[] = {{"8300000182", "Called name not present"},
                 {"8300000183", "Called name present, but insufficient resources"},
                 {"8300000000", "NT_STATUS_BAD_NETWORK_NAME"},
                 {"8600000000", "NT_STATUS_INVALID_NETWORK_RESPONSE"},
                 {"840000047f000001", "NT_STATUS_INVALID_NETWORK_RESPONSE"}};
    for (const auto &[answer, text] : cases) {
        test_server server(answers(answer));
        cli->fd = std::move(server.client);
        EXPECT_FALSE(cli_session_request(cli, {}, {}));
        EXPECT_EQ(cli_errstr(cli), text);
        EXPECT_NE(cli_failure(cli), NT_STATUS_OK);
    }
}

TEST_F(Connecting, TheServerMaySendUsElsewhereFiveTimes) {
    const no_log quiet;
    uint16_t port = 0;
    test_server elsewhere(answers("82000000"), port);
    char retarget[21];
    snprintf(retarget, sizeof retarget, "840000067f000001%04x", port);
    test_server server(answers(retarget));
    cli->fd = std::move(server.client);
    EXPECT_TRUE(cli_session_request(cli, {}, make_nmb_name("BOX", NBT_NAME_SERVER)));
    EXPECT_EQ(elsewhere.finish(), "BOX|");

    uint16_t own_port = 0;
    test_server circle(
        [&](int fd, std::string &note) {
            sockaddr_storage address;
            socklen_t size = sizeof address;
            getsockname(fd, reinterpret_cast<sockaddr *>(&address), &size);
            snprintf(retarget, sizeof retarget, "840000067f000001%04x", get_sockaddr_port(address));
            answers(retarget)(fd, note);
        },
        own_port);
    cli->port = own_port;
    ASSERT_EQ(cli_connect(cli, "BOX", &local), NT_STATUS_OK);
    EXPECT_FALSE(cli_session_request(cli, {}, make_nmb_name("BOX", NBT_NAME_SERVER)));
    EXPECT_EQ(circle.finish(), "BOX|BOX|BOX|BOX|BOX|BOX|");
}

TEST_F(Connecting, TheDirectPortWinsTheRace) {
    loopback_socket direct, session;
    direct.start_listening();
    session.start_listening();
    cli->direct_port = direct.port();
    cli->session_port = session.port();
    for (int i = 0; i < 10 && cli->port != direct.port(); i++) { // a busy machine loses its lead
        cli->port = 0;
        ASSERT_EQ(cli_connect(cli, "BOX#1b", &local), NT_STATUS_OK);
    }
    ASSERT_EQ(cli->port, direct.port());
    EXPECT_EQ(cli->dest_host, "BOX");
    EXPECT_TRUE(cli_session_request(cli, {}, {})); // which nobody answers
    pollfd late{session.fd.get(), POLLIN, 0};
    if (poll(&late, 1, 50) == 1) {
        const unique_fd loser(accept(session.fd.get(), nullptr, nullptr));
        char byte;
        EXPECT_EQ(read(loser.get(), &byte, 1), 0);
    }
}

TEST_F(Connecting, TheOtherPortWantsASession) {
    test_server server(answers("82000000"), cli->session_port);
    const loopback_socket nobody;
    cli->direct_port = nobody.port();
    ASSERT_EQ(cli_connect(cli, "BOX", &local), NT_STATUS_OK);
    EXPECT_EQ(cli->port, cli->session_port);
    EXPECT_TRUE(cli_session_request(cli, {}, make_nmb_name("BOX", NBT_NAME_SERVER)));
    EXPECT_EQ(server.finish(), "BOX|");

    cli->port = 0;
    cli->session_port = nobody.port();
    cli->rap_error_code = 0x82; // of a refused session
    EXPECT_EQ(cli_connect(cli, "BOX", &local), NT_STATUS_CONNECTION_REFUSED);
    EXPECT_EQ(cli_errstr(cli), "NT_STATUS_CONNECTION_REFUSED");
}

TEST_F(Connecting, AServerThatRefusesItsNameIsAskedUnderOthers) {
    const no_log quiet;
    uint16_t port = 0;
    test_server server(answers("8300000182"), port);
    cli_state *made = cli;
    bool retry = false;
    EXPECT_EQ(
        cli_start_connection(made, {.host = "box.home", .address = &local, .port = port}, &retry),
        NT_STATUS_BAD_NETWORK_NAME);
    EXPECT_TRUE(retry);
    EXPECT_EQ(made, nullptr);
    EXPECT_EQ(server.finish(), "BOX.HOME|BOX|*SMBSERVER|");
}

TEST_F(Connecting, HalfAnAnswerIsForgottenWithItsConnection) {
    const no_log quiet;
    uint16_t port = 0;
    test_server server(
        [first = true](int fd, std::string &note) mutable {
            answers(std::exchange(first, false) ? "8300" : "82000000")(fd, note);
        },
        port);
    cli_state *made = nullptr;
    EXPECT_NE(cli_start_connection(made, {.host = "BOX", .address = &local, .port = port}),
              NT_STATUS_BAD_NETWORK_NAME); // it goes on to the dialect
    EXPECT_EQ(server.finish(), "BOX|*SMBSERVER|");
}

TEST(Negotiation, OffersWhatTheProtocolAllows) {
    for (const int protocol : {PROTOCOL_NT1, PROTOCOL_LANMAN2}) {
        fake_smb server({.dialect = 7});
        {
            fake_client client(server);
            client.cli->protocol = protocol;
            EXPECT_EQ(cli_negprot(client.cli), NT_STATUS_OK);
            EXPECT_EQ(client.cli->protocol, PROTOCOL_LANMAN2);
            EXPECT_FALSE(client.cli->use_spnego || cli_ucs2(client.cli));
            EXPECT_EQ(client.cli->tid, 0xFFFF);
        }
        EXPECT_EQ(server.finish(), "");
        const fake_request &request = server.seen.at(0);
        EXPECT_EQ(request.flags2, protocol == PROTOCOL_NT1 ? 0xC801 : 0xC001);
        EXPECT_EQ(request.tid, 0);
        EXPECT_EQ(request.bytes.size(), protocol == PROTOCOL_NT1 ? 155u : 128u);
    }
}

TEST(Negotiation, SigningIsWhatBothSidesWant) {
    const no_log quiet;
    const NTSTATUS no = NT_STATUS_ACCESS_DENIED, yes = NT_STATUS_OK;
    const struct {
        int wanted;
        NTSTATUS off, enabled, required; // by the server
        bool negotiated;                 // when enabled
    } cases[] = {{0, yes, yes, no, false}, {1, yes, yes, yes, true}, {3, no, yes, yes, true}};
    for (const auto &[wanted, off, enabled, required, negotiated] : cases)
        for (const auto &[mode, status] : {std::pair{3, off}, {7, enabled}, {15, required}}) {
            fake_smb server({.security = uint8_t(mode)});
            fake_client client(server, wanted);
            EXPECT_EQ(cli_negprot(client.cli), status) << wanted << " " << mode;
            EXPECT_EQ(smb_signing_is_negotiated(client.cli->signing),
                      status == yes && mode > 3 && negotiated);
        }
    fake_smb old({.dialect = 6});
    fake_client client(old, 3);
    EXPECT_EQ(cli_negprot(client.cli), no); // too old to sign
}

TEST(Negotiation, WhatTheServerTells) {
    fake_smb server({.capabilities = 0xC05C, .max_buffer = 0x20000, .max_mpx = 7});
    fake_client client(server);
    ASSERT_EQ(cli_negprot(client.cli), NT_STATUS_OK);
    const cli_state &cli = *client.cli;
    EXPECT_EQ(cli.max_buffer_size, 0xFFFFu);
    EXPECT_EQ(cli.buf_size, 130113u);
    EXPECT_EQ(cli.max_mpx, 7u);
    EXPECT_EQ(cli.capabilities, 0xC05Cu);
    EXPECT_EQ(cli.server_domain, "TESTS");
    EXPECT_GE(cli.negotiate_blob.size(), 8u);
    EXPECT_NEAR(double(cli.server_time), double(time(nullptr)), 60);
    EXPECT_EQ(cli.neg_session_key, 0x01020304u);
}

TEST(Negotiation, TextsMayBeKeptInTheDosCharset) {
    fake_smb server;
    fake_client client(server);
    setenv("CLI_FORCE_ASCII", "", 1);
    EXPECT_EQ(cli_negprot(client.cli), NT_STATUS_OK);
    unsetenv("CLI_FORCE_ASCII");
    EXPECT_FALSE(cli_ucs2(client.cli));
}

TEST(Negotiation, AnswersThatCannotBe) {
    const no_log quiet;
    const auto nt1 = [](uint32_t max_buffer) {
        DATA_BLOB words(34);
        words[0] = 9;
        put_le32(&words[7], max_buffer);
        return words;
    };
    DATA_BLOB short_reply = nt1(65535);
    short_reply.resize(32);
    DATA_BLOB lanman(22);
    lanman[0] = 6;
    for (const DATA_BLOB &words : {nt1(1023), short_reply, lanman, DATA_BLOB{10, 0},
                                   DATA_BLOB{0xFF, 0xFF}, DATA_BLOB{9, 0}, DATA_BLOB{2, 0}}) {
        fake_smb server;
        server.on(SMBnegprot,
                  [&](const fake_request &) { return std::vector<fake_reply>{{.words = words}}; });
        fake_client client(server);
        EXPECT_EQ(cli_negprot(client.cli), NT_STATUS_INVALID_NETWORK_RESPONSE) << hex(words);
    }
    fake_smb server; // a dialect that was not offered
    fake_client client(server);
    client.cli->protocol = PROTOCOL_LANMAN2;
    EXPECT_EQ(cli_negprot(client.cli), NT_STATUS_INVALID_NETWORK_RESPONSE);
}
