#include "smb/async_smb.h"
#include "smb/file.h"
#include "smb/socket_pair.h"

namespace {

class AsyncSmb : public smb_socket_pair {
  protected:
    evhub_req *echo() { return cli_smb_send(frame, ev, cli, {.command = SMBecho}); }
    NTSTATUS finish(evhub_req *req, size_t min_words = 0) {
        EXPECT_TRUE(evhub_req_poll(req, ev));
        return cli_smb_recv(req, min_words, reply);
    }
    void turn() { EXPECT_EQ(_evhub_loop_once(ev), 0); }
    DATA_BLOB next_heard() { // lets the loop run until a request has been written
        DATA_BLOB sent;
        while ((sent = heard()).empty())
            turn();
        return sent;
    }
    smb_view reply;
};

TEST_F(AsyncSmb, RepliesFindTheirRequestsInAnyOrder) {
    cli->mid = 0xFFFE; // 0xFFFF and 0 are not for requests
    evhub_req *first = echo(), *second = echo();
    say({DATA_BLOB{0x85, 0, 0, 0}});
    say({99, SMBecho, "0900"});
    say({1, SMBecho, "0200"});
    say({0xFFFE, SMBecho, "0100"});
    EXPECT_EQ(finish(first, 1), NT_STATUS_OK);
    EXPECT_EQ(reply.words.u16(0), 1);
    EXPECT_EQ(finish(second, 2), NT_STATUS_INVALID_NETWORK_RESPONSE);
    EXPECT_EQ(reply.words.u16(0), 2);
    EXPECT_FALSE(cli_has_async_calls(cli));
}

TEST_F(AsyncSmb, ARequestThatIsGivenUpLosesNoPartOfAPacket) {
    const DATA_BLOB late = packet({1, SMBecho, "0100"});
    evhub_req *req = echo();
    say(std::span(late).first(20));
    evhub_req_set_endtime(req, ev, timeval_current_ofs(0, 50000));
    EXPECT_EQ(finish(req), NT_STATUS_IO_TIMEOUT);
    say(std::span(late).subspan(20));
    say({2, SMBecho, "0200"});
    EXPECT_TRUE(cli_call(cli, {.command = SMBecho})); // the other path goes on with it
    EXPECT_EQ(cli_reply(cli).words.u16(0), 2);
}

TEST_F(AsyncSmb, ACallersOwnEndTimeReplacesTheConnections) {
    cli_set_timeout(cli, 50);
    evhub_req *req = echo();
    evhub_req_set_endtime(req, ev, timeval_current_ofs(10, 0));
    const auto answer = [this](evhub_context *, evhub_timer *, timeval) { say({1, SMBecho}); };
    _evhub_add_timer(ev, frame, timeval_current_ofs(0, 100000), answer, "answer");
    EXPECT_EQ(finish(req), NT_STATUS_OK);
}

TEST_F(AsyncSmb, CallsThatBlockRefuseToRunBetweenOthers) {
    evhub_req *waiting = echo();
    EXPECT_EQ(cli_close(cli, 1), NT_STATUS_INVALID_PARAMETER);
    EXPECT_FALSE(cli_call(cli, {.command = SMBecho}));
    EXPECT_EQ(cli_failure(cli), NT_STATUS_INVALID_PARAMETER);
    hmem_free(waiting);
    say({1, SMBclose});
    EXPECT_EQ(cli_close(cli, 1), NT_STATUS_OK);
    EXPECT_EQ(heard_words(), "0100ffffffff");
}

TEST_F(AsyncSmb, AChainEndsWithTheCommandThatFailed) {
    const auto send = [&] {
        return cli_smb_chain_send(
            frame, ev, cli,
            {cli_open_create(cli, "\\a", 0, DENY_NONE), cli_close_create(5), {.command = SMBecho}});
    };
    EXPECT_EQ(finish(send()), NT_STATUS_INVALID_PARAMETER); // nothing follows a close
    EXPECT_TRUE(heard().empty());

    for (const uint32_t status : {0u, 0xC0000008u}) {
        evhub_req *req = cli_smb_chain_send(
            frame, ev, cli, {cli_open_create(cli, "\\a", 0, DENY_NONE), cli_close_create(5)});
        const DATA_BLOB sent = next_heard();
        ASSERT_EQ(sent.size(), 85u);
        EXPECT_EQ(hex(std::span(sent).subspan(37, 4)), "04004800"); // a close at 72
        EXPECT_EQ(hex(std::span(sent).subspan(76)), "030500ffffffff0000");

        // Three words of the open; the close stands behind its byte count.
        say({get_le16(&sent[34]), SMBopenX, "0400 2900 0700", "00 0000", status});
        uint16_t fnum = 0;
        EXPECT_TRUE(evhub_req_poll(req, ev));
        EXPECT_EQ(cli_open_recv(req, fnum), NT_STATUS_OK);
        EXPECT_EQ(fnum, 7);
        EXPECT_EQ(cli_close_recv(req, 1), NTSTATUS{status});
    }
    evhub_req *req = cli_smb_chain_send(
        frame, ev, cli, {cli_open_create(cli, "\\a", 0, DENY_NONE), cli_close_create(5)});
    say({get_le16(&next_heard()[34]), SMBopenX, "", "", 0xC0000034});
    uint16_t fnum = 0;
    EXPECT_TRUE(evhub_req_poll(req, ev));
    EXPECT_EQ(cli_open_recv(req, fnum), NT_STATUS_OBJECT_NAME_NOT_FOUND);
    EXPECT_EQ(cli_close_recv(req, 1), NT_STATUS_REQUEST_ABORTED);
}

TEST_F(AsyncSmb, ALostConnectionEndsAllRequestsAndAnyOfThemMayFreeIt) {
    const struct {
        const char *what;
        std::function<void()> happens;
        NTSTATUS status;
    } cases[] = {
        {"closed", [&] { server.reset(); }, map_nt_error_from_unix(EPIPE)},
        {"no SMB", [&] { say(DATA_BLOB{0, 0, 0, 2, 1, 2}); }, NT_STATUS_INVALID_NETWORK_RESPONSE},
        {"bad signature",
         [&] {
             cli->signing.mandatory = true;
             cli->signing.mac_key = secret("key");
             say({2, SMBecho});
         },
         NT_STATUS_ACCESS_DENIED},
        {"shut down", [&] { cli_shutdown(std::exchange(cli, nullptr)); },
         NT_STATUS_CONNECTION_INVALID},
    };
    for (const auto &c : cases) {
        std::vector<NTSTATUS> ends;
        for (int i = 0; i < 3; i++)
            evhub_req_set_callback(echo(), [&](evhub_req *req) {
                ends.push_back(evhub_req_simple_recv_ntstatus(req));
                if (ends.size() == 3)
                    cli_shutdown(std::exchange(cli, nullptr));
            });
        for (int i = 0; i < 3; i++)
            next_heard();
        c.happens();
        while (ends.size() < 3)
            turn();
        EXPECT_EQ(ends, std::vector<NTSTATUS>(3, c.status)) << c.what;
        connect();
    }
}

TEST_F(AsyncSmb, ARequestGivenUpBeforeItsFirstByteChangesNothing) {
    DATA_BLOB much(1 << 20);
    while (send(cli->fd.get(), much.data(), much.size(), MSG_DONTWAIT) > 0) {
    }
    cli->signing.mac_key = secret("key");
    evhub_req *req = echo();
    evhub_req_set_endtime(req, ev, timeval_current_ofs(0, 50000));
    EXPECT_EQ(finish(req), NT_STATUS_IO_TIMEOUT);
    while (recv(server.get(), much.data(), much.size(), MSG_DONTWAIT) > 0) {
    }
    EXPECT_TRUE(cli_send_smb(cli, {.command = SMBecho}));
    EXPECT_EQ(cli->seqnum_list.at(cli->sent_mid).seqnum, 0u); // which the server waits for
    EXPECT_EQ(heard().at(8), SMBecho);
}

TEST_F(AsyncSmb, ARequestGivenUpHalfWrittenEndsTheConnection) {
    const DATA_BLOB much(4 << 20);
    evhub_req *large = cli_smb_send(frame, ev, cli, {.command = SMBecho, .data = much});
    evhub_req *next = echo();
    char begun;
    while (recv(server.get(), &begun, 1, MSG_PEEK | MSG_DONTWAIT) != 1)
        turn();
    hmem_free(large);
    EXPECT_NE(finish(next), NT_STATUS_OK);
    EXPECT_FALSE(cli_state_is_connected(cli));
}

TEST_F(AsyncSmb, WhatIsNotSentYetHasNoReply) {
    const DATA_BLOB much(4 << 20); // the next request waits behind it
    evhub_req *large = cli_smb_send(frame, ev, cli, {.command = SMBecho, .data = much});
    evhub_req *next = echo();
    say({0, SMBecho, "0900"});    // no multiplex id, like that one
    for (int i = 0; i < 4; i++) { // until the socket is full, and this is read
        say({DATA_BLOB{0x85, 0, 0, 0}});
        turn();
    }
    DATA_BLOB heard_all(39 + much.size() + 39);
    for (size_t have = 0; have < heard_all.size();) {
        const ssize_t got =
            recv(server.get(), &heard_all[have], heard_all.size() - have, MSG_DONTWAIT);
        if (got > 0)
            have += size_t(got);
        else
            turn();
    }
    say({2, SMBecho, "0200"});
    EXPECT_EQ(finish(next, 1), NT_STATUS_OK);
    EXPECT_EQ(reply.words.u16(0), 2);
    hmem_free(large);
}

TEST_F(AsyncSmb, AServerThatTalksWithoutListeningIsCutOff) {
    const DATA_BLOB much(4 << 20);
    evhub_req *large = cli_smb_send(frame, ev, cli, {.command = SMBecho, .data = much});
    for (int i = 0; i < 40; i++)
        say({1, SMBecho, "0100"});
    EXPECT_EQ(finish(large), NT_STATUS_INVALID_NETWORK_RESPONSE);
}

TEST_F(AsyncSmb, OnlyAnOplockIsGivenBackWithoutAnAnswer) {
    for (const uint8_t kind : {uint8_t(2), uint8_t(0)}) {
        smb_request request{.command = SMBlockingX};
        request.words.u16(0xFF).u16(0).u16(5).u8(kind).zeros(9);
        say({1, SMBlockingX, "", "", 0xC0000054});
        EXPECT_EQ(finish(cli_smb_send(frame, ev, cli, std::move(request))),
                  kind == 2 ? NT_STATUS_OK : NT_STATUS_FILE_LOCK_CONFLICT);
        connect_again();
        cli->mid = 1;
    }
}

TEST_F(AsyncSmb, EchoesAreCountedAndCompared) {
    const DATA_BLOB ping = unhex("70696e67");
    say({1, SMBecho, "0100", "70696e67"});
    say({1, SMBecho, "0200", "70696e67"});
    say({2, SMBecho, "0100", "70696e66"});
    EXPECT_EQ(cli_echo(cli, 2, ping), NT_STATUS_OK);
    EXPECT_EQ(cli_echo(cli, 1, ping), NT_STATUS_INVALID_NETWORK_RESPONSE);
    EXPECT_EQ(cli_failure(cli), NT_STATUS_INVALID_NETWORK_RESPONSE);
}

TEST_F(AsyncSmb, AnOplockBreakReachesItsWaiter) {
    evhub_req *waiter = cli_smb_oplock_break_waiter_send(frame, ev, cli);
    say({0xFFFF, 0x24, "ff000000 3412 0001 00000000 0100 0000", "", 0, 0}); // it unlocks a range
    say({0xFFFF, 0x24, "ff000000 3412 0001 00000000 0000 0000", "", 0, 0});
    EXPECT_TRUE(evhub_req_poll(waiter, ev));
    uint16_t fnum = 0;
    uint8_t level = 0;
    EXPECT_EQ(cli_smb_oplock_break_waiter_recv(waiter, fnum, level), NT_STATUS_OK);
    EXPECT_EQ(fnum, 0x1234);
    EXPECT_EQ(level, 1);
}

} // namespace
