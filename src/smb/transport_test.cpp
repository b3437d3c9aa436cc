#include "smb/socket_pair.h"
#include "smb/transport.h"

#include <thread>

namespace {

const told oplock_break{0xFFFF, SMBlockingX, "ff000000 3412 0001 00000000 0000 0000", "", 0, 0};
const DATA_BLOB keepalive{0x85, 0, 0, 0};

using Transport = smb_socket_pair;

DATA_BLOB without_byte_count(DATA_BLOB packet) { // of a packet that ends with it
    packet.resize(packet.size() - 2);
    put_be32(packet.data(), uint32_t(packet.size() - 4));
    return packet;
}

TEST_F(Transport, WhatComesBetweenRequestAndReplyChangesNothing) {
    say(keepalive);
    say(oplock_break);
    say({77, SMBecho, "0900"});
    say({1, SMBecho, "0700"});
    EXPECT_TRUE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_reply(cli).words.u16(0), 7);
    EXPECT_EQ(heard().at(8), SMBecho);
    EXPECT_EQ(heard_words(), "ff000000341202010000000000000000"); // acknowledged, once
    EXPECT_TRUE(heard().empty());
}

TEST_F(Transport, AReplyWaitsWhileAnOplockBreakIsAnswered) {
    EXPECT_TRUE(cli_send_smb(cli, {.command = SMBecho}));
    say(oplock_break);
    say({1, SMBecho, "0700"});
    const DATA_BLOB much(1 << 16); // the server is slow to read
    while (send(cli->fd.get(), much.data(), much.size(), MSG_DONTWAIT) > 0) {
    }
    const std::jthread reads_late([this] {
        usleep(50000);
        DATA_BLOB sent(1 << 20);
        while (recv(server.get(), sent.data(), sent.size(), MSG_DONTWAIT) > 0) {
        }
    });
    EXPECT_TRUE(cli_receive_smb(cli));
    EXPECT_EQ(cli_reply(cli).words.u16(0), 7);
}

TEST_F(Transport, AReplyThatWasGivenUpIsNotTakenForTheNext) {
    const told first{1, SMBecho, "0100"}, second{2, SMBecho, "0200"};
    DATA_BLOB cut = packet({3, SMBecho, "0300"});
    cut[36] = 9; // more words than there are bytes
    cli_oplock_handler(cli, [](cli_state *, uint16_t, uint8_t) { return NT_STATUS_ACCESS_DENIED; });
    say(oplock_break);
    EXPECT_FALSE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_failure(cli), NT_STATUS_ACCESS_DENIED);
    say(first);
    say(second);
    EXPECT_TRUE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_reply(cli).words.u16(0), 2);

    EXPECT_TRUE(cli_send_smb(cli, {.command = SMBecho}) && // two under way, the first is damaged
                cli_send_smb(cli, {.command = SMBecho}));
    say(cut);
    EXPECT_FALSE(cli_receive_smb(cli));
    say({4, SMBecho, "0400"});
    say({5, SMBecho, "0500"});
    EXPECT_TRUE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_reply(cli).words.u16(0), 5);
}

class GivenUpInTime : public Transport {
  protected:
    GivenUpInTime() { cli_set_timeout(cli, 200); }
    ~GivenUpInTime() override {
        const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
        EXPECT_GT(took.count(), 0.19);
        EXPECT_LT(took.count(), 0.5);
    }

    const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    const std::jthread drip{[this](const std::stop_token &stop) {
        for (int i = 0; i < 100 && !stop.stop_requested(); i++) {
            const DATA_BLOB piece = i % 40 < 20 ? keepalive : DATA_BLOB{0};
            if (send(server.get(), piece.data(), piece.size(), MSG_NOSIGNAL) == -1)
                break;
            usleep(10000);
        }
    }};
};

TEST_F(GivenUpInTime, AServerThatSendsOnlyPartsAndKeepalives) {
    EXPECT_FALSE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_errstr(cli), "Call timed out: server did not respond after 200 milliseconds");
    EXPECT_EQ(cli_failure(cli), NT_STATUS_IO_TIMEOUT);
    EXPECT_FALSE(cli_state_is_connected(cli));
}

TEST_F(GivenUpInTime, AServerThatReadsNothing) {
    const DATA_BLOB much(4 << 20);
    EXPECT_FALSE(cli_call(cli, {.command = SMBecho, .data = much}));
    EXPECT_EQ(cli_failure(cli), NT_STATUS_IO_TIMEOUT);
}

TEST_F(GivenUpInTime, TheSameOnAnEventLoop) {
    EXPECT_EQ(cli_echo(cli, 1, {}), NT_STATUS_IO_TIMEOUT);
}

TEST_F(Transport, AServerThatReadsSlowlyButSteadilyIsNotGivenUp) {
    cli_set_timeout(cli, 1000);
    const DATA_BLOB much(4 << 20);
    for (const bool blocking : {true, false}) {
        connect_again();
        const std::jthread slow([&] { // for 1.3 seconds at least
            DATA_BLOB part(1 << 16);
            for (size_t left = much.size() + (blocking ? 39 : 2 * 39); left > 0;) {
                const ssize_t got = recv(server.get(), part.data(), std::min(left, part.size()), 0);
                if (got <= 0)
                    return;
                left -= size_t(got);
                usleep(20000);
            }
            for (uint16_t mid = blocking ? 1 : 2; mid < (blocking ? 2 : 4); mid++)
                say({mid, SMBecho});
        });
        if (blocking) {
            EXPECT_TRUE(cli_call(cli, {.command = SMBecho, .data = much}));
            continue;
        }
        evhub_req *large = cli_smb_send(frame, ev, cli, {.command = SMBecho, .data = much});
        evhub_req *behind = cli_smb_send(frame, ev, cli, {.command = SMBecho});
        EXPECT_TRUE(evhub_req_poll(behind, ev) && evhub_req_poll(large, ev));
        EXPECT_EQ(cli_smb_status(large), NT_STATUS_OK);
        EXPECT_EQ(cli_smb_status(behind), NT_STATUS_OK);
    }
}

TEST_F(Transport, AReplyBehindAKeepaliveIsReadAfterAPauseUnlessTheyAreAFlood) {
    cli_set_timeout(cli, 10);
    for (const int keepalives : {1, 150}) {
        ASSERT_TRUE(cli_send_smb(cli, {.command = SMBecho}));
        for (int i = 0; i < keepalives; i++)
            say(keepalive);
        say({cli->sent_mid, SMBecho});
        usleep(20000);
        EXPECT_EQ(cli_receive_smb(cli), keepalives == 1);
    }
}

TEST_F(Transport, WithoutATimeOutAReplyIsWaitedFor) {
    cli_set_timeout(cli, 0);
    const std::jthread late([this] {
        for (const uint16_t mid : {1, 2}) {
            usleep(20000);
            say({mid, SMBecho});
        }
    });
    EXPECT_TRUE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_echo(cli, 1, {}), NT_STATUS_OK);
}

TEST_F(Transport, SeveralRequestsUnderWayDoNotShareOneTimeOut) {
    cli_set_timeout(cli, 500);
    EXPECT_TRUE(cli_send_smb(cli, {.command = SMBecho}) && cli_send_smb(cli, {.command = SMBecho}));
    const std::jthread slow([this] {
        for (const uint16_t mid : {1, 2}) {
            usleep(300000);
            say({mid, SMBecho});
        }
    });
    EXPECT_TRUE(cli_receive_smb(cli) && cli_receive_smb(cli));
}

TEST_F(Transport, BareBytesAreWaitedForHoweverLongAgoTheLastRequestWas) {
    const std::jthread late([this] {
        usleep(20000);
        say(DATA_BLOB{1, 2, 3});
    });
    DATA_BLOB bytes(3);
    EXPECT_TRUE(cli_receive_smb_data(cli, bytes));
    EXPECT_EQ(hex(bytes), "010203");

    cli_set_timeout(cli, 10);
    EXPECT_FALSE(cli_receive_smb_data(cli, bytes));
    EXPECT_EQ(cli->rw_error, CLI_RW_TIMEOUT);
    EXPECT_TRUE(cli_state_is_connected(cli));
}

TEST_F(Transport, AnotherSocketBeginsWithANewPacket) {
    for (const bool blocking : {true, false}) {
        say(DATA_BLOB{0, 0, 0});
        shutdown(server.get(), SHUT_WR);
        EXPECT_FALSE(blocking ? cli_call(cli, {.command = SMBecho})
                              : cli_echo(cli, 1, {}) == NT_STATUS_OK);
        connect_again();
        say({cli->mid, SMBecho});
        EXPECT_TRUE(cli_call(cli, {.command = SMBecho}));
    }
}

TEST_F(Transport, FailuresNeverReadAsSuccess) {
    EXPECT_EQ(cli_failure(cli), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(cli_failure(cli, NT_STATUS_OK), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(cli_failure(cli, NT_STATUS_NO_MEMORY), NT_STATUS_NO_MEMORY);

    DATA_BLOB cut = packet({1, SMBecho, "0100"});
    cut[36] = 9; // more words than there are bytes
    say(cut);
    EXPECT_FALSE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_failure(cli), NT_STATUS_INVALID_NETWORK_RESPONSE);

    smb_request unsendable{.command = SMBecho};
    append_wire_string(unsendable.bytes, false, "\xE6\x97\xA5"); // not in the DOS charset
    EXPECT_FALSE(cli_call(cli, unsendable));
    EXPECT_EQ(cli_failure(cli), NT_STATUS_NO_MEMORY);
    EXPECT_FALSE(heard().empty());
    EXPECT_TRUE(heard().empty());

    server.reset();
    EXPECT_FALSE(cli_call(cli, {.command = SMBecho}));
    EXPECT_NE(cli_failure(cli), NT_STATUS_OK);
    EXPECT_FALSE(cli_call(cli, {.command = SMBecho}));
    EXPECT_NE(cli_failure(cli), NT_STATUS_OK);
}

TEST_F(Transport, ARefusalMayEndBehindItsWordCount) {
    const std::pair<uint32_t, NTSTATUS> cases[] = {
        {0xC0000022, NT_STATUS_ACCESS_DENIED},
        {0xC0000016, NT_STATUS_INVALID_NETWORK_RESPONSE}, // "go on" is none
        {0, NT_STATUS_INVALID_NETWORK_RESPONSE},
    };
    for (const auto &[status, told] : cases)
        for (const bool blocking : {true, false}) {
            say(without_byte_count(packet({cli->mid, SMBecho, "", "", status})));
            EXPECT_FALSE(blocking && cli_call(cli, {.command = SMBecho}));
            EXPECT_EQ(blocking ? cli_failure(cli) : cli_echo(cli, 1, {}), told);
        }
}

TEST_F(Transport, ADamagedPacketIsCalledSo) {
    DATA_BLOB other = packet({1, SMBecho});
    other[4]++;
    say(other);
    errno = 0;
    EXPECT_FALSE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_errstr(cli), "Read error: Bad message");
}

TEST_F(Transport, AnOldReasonIsNotTakenForTheNext) {
    cli->rw_error = CLI_RW_BAD_SIG; // of a refused logon, after which the connection goes on
    server.reset();
    const NTSTATUS status = cli_echo(cli, 1, {});
    EXPECT_NE(status, NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(cli_failure(cli), status);
}

TEST_F(Transport, AKeepaliveDoesNotComeBetweenOtherPackets) {
    evhub_req *waiting = cli_smb_send(frame, ev, cli, {.command = SMBecho});
    EXPECT_FALSE(cli_send_keepalive(cli));
    EXPECT_TRUE(heard().empty());
    hmem_free(waiting);
    EXPECT_TRUE(cli_send_keepalive(cli));
    EXPECT_EQ(heard(), keepalive);
    server.reset();
    EXPECT_FALSE(cli_send_keepalive(cli));
    EXPECT_NE(cli_failure(cli), NT_STATUS_UNSUCCESSFUL);
}

TEST_F(Transport, ErrorsOfBothKindsAreTold) {
    const struct {
        uint32_t status;
        uint16_t flags2;
        bool error;
        NTSTATUS nt;
        const char *text;
    } cases[] = {
        {0xC0000022, 0x4000, true, NT_STATUS_ACCESS_DENIED, "NT_STATUS_ACCESS_DENIED"},
        {0x80000005, 0x4000, false, NTSTATUS{0x80000005}, "STATUS_BUFFER_OVERFLOW"},
        {0x00050001, 0, true, NT_STATUS_ACCESS_DENIED,
         "ERRDOS - ERRnoaccess (Access denied.)"}, // class 1, code 5
        {0x00050000, 0, false, NT_STATUS_OK, "NT_STATUS_OK"},
    };
    uint16_t mid = 1;
    for (const auto &c : cases) {
        say({mid++, SMBecho, "", "", c.status, 0x80, c.flags2});
        EXPECT_TRUE(cli_send_smb(cli, {.command = SMBecho}) && cli_receive_smb(cli));
        EXPECT_EQ(cli_is_error(cli), c.error) << c.text;
        EXPECT_EQ(cli_nt_error(cli), c.nt) << c.text;
        EXPECT_EQ(cli_errstr(cli), c.text);
    }
    cli->rap_error_code = 86;
    EXPECT_EQ(cli_errstr(cli), "RAP86: The specified password is invalid");
    cli->rap_error_code = 9999;
    EXPECT_EQ(cli_errstr(cli), "RAP code 9999");
}

TEST_F(Transport, AWrongSignatureEndsTheConnectionUnlessTheServerOnlyReflectsIt) {
    cli->signing = smb_signing_init(true, true);
    EXPECT_TRUE(cli_set_signing_negotiated(cli));
    EXPECT_TRUE(cli_simple_set_signing(cli, secret("key")));
    const struct {
        uint8_t command;
        uint32_t status;
        bool reflected; // by a server that only copied the header of what it refused
        bool cut = false;
    } cases[] = {{SMBsesssetupX, 0xC000006D, true},
                 {SMBsesssetupX, 0, false},
                 {SMBecho, 0xC000006D, false},
                 {SMBecho, 0xC000006D, false, true}};
    for (const auto &[command, status, reflected, cut] : cases) {
        connect_again();
        EXPECT_TRUE(cli_send_smb(cli, {.command = command}));
        const DATA_BLOB request = heard();
        DATA_BLOB reply = packet({get_le16(&request[34]), command, "", "", status, 0x80, 0x4004});
        std::copy_n(&request[18], 8, &reply[18]);
        say(cut ? without_byte_count(reply) : reply);
        EXPECT_EQ(cli_receive_smb(cli), reflected);
        EXPECT_EQ(cli->rw_error, CLI_RW_BAD_SIG);
        EXPECT_EQ(cli_state_is_connected(cli), reflected);
        EXPECT_EQ(cli_failure(cli),
                  reflected ? NT_STATUS_LOGON_FAILURE : NT_STATUS_INVALID_PARAMETER);
    }
}

} // namespace
