#include "smb/fake_client.h"
#include "smb/file.h"
#include "smb/readwrite.h"
#include "smb/socket_pair.h"

#include <fcntl.h>

namespace {

using ReadWrite = smb_socket_pair;

TEST_F(ReadWrite, TheSizeOfOneRequestDependsOnServerAndProtection) {
    const struct {
        const char *what;
        uint32_t capabilities, posix;
        bool vexil, is_signed;
        const char *device;
        uint16_t mode;
        uint32_t read, write;
    } cases[] = {
        {"small", 0, 0, false, false, "A:", 0, 4096, 4096},
        {"large", 0xC000, 0, false, false, "A:", 0, 0xFFFE, 0xFFFE},
        {"signed", 0xC000, 0, false, true, "A:", 0, 0xFFFE, 4096},
        {"printer", 0xC000, 0, false, false, "lpt1:", 0, 0xFFFE, 4096},
        {"suite", 0xC000, 0, true, true, "A:", 0, 0x1FC00, 0x1FC00},
        {"unix", 0xC008, 0xC0, true, false, "A:", 0, 0xFFFF00, 0xFFFF00},
        {"unix pipe", 0xC008, 0xC0, false, false, "A:", 8, 0xFFFF00, 0xFFFE},
        {"unix signed", 0xC008, 0xC0, false, true, "A:", 0, 0xFFFE, 4096},
    };
    const DATA_BLOB data(0xFFFF01);
    cli->max_buffer_size = 4356;
    for (const auto &c : cases) {
        cli->capabilities = c.capabilities;
        cli->posix_capabilities = c.posix;
        cli->is_vexil = c.vexil;
        cli->signing.active = c.is_signed;
        cli->device = c.device;
        EXPECT_TRUE(cli_read_andx_create(cli, 1, 0, c.read).words.ok()) << c.what;
        EXPECT_FALSE(cli_read_andx_create(cli, 1, 0, c.read + 1).words.ok()) << c.what;
        EXPECT_EQ(cli_write_andx_create(cli, 1, c.mode, data, 0).data.size(), c.write) << c.what;
    }
}

TEST_F(ReadWrite, OffsetsAboveFourGigabytesTakeMoreWords) {
    EXPECT_EQ(hex(cli_read_andx_create(cli, 5, 0xFFFFFFFF, 0x200).words),
              "ff0000000500ffffffff0002000200000000"
              "0000");
    EXPECT_EQ(cli_read_andx_create(cli, 5, 0x100000000, 1).words.size(), 24u);
    cli->capabilities |= CAP_LARGE_FILES;
    say({1, SMBwriteX, "ff000000 0300 0000 0000 0000"});
    uint32_t written = 0;
    EXPECT_EQ(cli_sync(
                  cli,
                  [&](HMEM_CTX *ctx, evhub_context *loop) {
                      return cli_write_andx_send(ctx, loop, cli, 5, 8, bytes_of("abc"), 2);
                  },
                  [&](evhub_req *req) { return cli_write_andx_recv(req, written); }),
              NT_STATUS_OK);
    EXPECT_EQ(written, 3u);
    const DATA_BLOB sent = heard();
    EXPECT_EQ(hex(std::span(sent).subspan(37)),
              "ff000000050002000000000000000800000000000300400000000000"
              "04000061626"
              "3");
}

// Words 5 to 7 of the reply are length, offset and the high half of the length.
TEST_F(ReadWrite, ReadRepliesAreCheckedBeforeUse) {
    const struct {
        const char *words;
        uint32_t status;
        NTSTATUS result;
        const char *data;
    } cases[] = {
        {"0400 3b00 0000", 0, NT_STATUS_OK, "abcd"},
        {"0300 3c00 0000", 0x80000005, NT_STATUS_OK, "bcd"},
        {"0300 3c00 0000", 0x00EA0001, NT_STATUS_OK, "bcd"}, // the same in DOS
        {"0400 3b00 0000", 0xC0000023, NT_STATUS_BUFFER_TOO_SMALL, "abcd"},
        {"0000 0000 0000", 0, NT_STATUS_OK, ""},
        {"0600 3b00 0000", 0, NT_STATUS_UNEXPECTED_IO_ERROR, ""},
        {"0500 3b00 0000", 0, NT_STATUS_INVALID_NETWORK_RESPONSE, ""},
        {"0400 3c00 0000", 0, NT_STATUS_INVALID_NETWORK_RESPONSE, ""},
        {"0400 2000 0000", 0, NT_STATUS_INVALID_NETWORK_RESPONSE, ""},
        {"0000 ffff 0000", 0, NT_STATUS_INVALID_NETWORK_RESPONSE, ""},
    };
    uint16_t mid = 1;
    for (const auto &c : cases) {
        say({mid++, SMBreadX,
             "ff00 0000 0000 0000 0000" + std::string(c.words) + "00000000 00000000", "61626364",
             c.status, 0x80, uint16_t(c.status == 0x00EA0001 ? 0x8801 : 0xC801)});
        std::string text;
        const auto take = [&](evhub_req *req) {
            std::span<const uint8_t> data;
            const NTSTATUS status = cli_read_andx_recv(req, data);
            text.assign(data.begin(), data.end());
            return status;
        };
        EXPECT_EQ(cli_sync(
                      cli,
                      [&](HMEM_CTX *ctx, evhub_context *loop) {
                          return cli_read_andx_send(ctx, loop, cli, 5, 0, 5);
                      },
                      take),
                  c.result)
            << c.words;
        EXPECT_EQ(text, c.data) << c.words;
    }
}

TEST(Read, APadBeforeTheDataMayPassTheByteCount) {
    constexpr uint16_t length = 0xFFFE, pad = 5; // together more than 16 bits
    fake_smb server;
    server.on(SMBreadX, [](const fake_request &) -> std::vector<fake_reply> {
        return {{.words = fake_words({0xFF, 0, 0, 0, 0, length, 59 + pad, 0, 0, 0, 0, 0}),
                 .bytes = DATA_BLOB(pad + length, 7)}};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    DATA_BLOB buffer(length);
    EXPECT_EQ(cli_read(client.cli, 5, buffer, 0), length);
    EXPECT_TRUE(buffer == DATA_BLOB(length, 7));
}

TEST_F(ReadWrite, AServerThatWroteMoreThanItGotIsNotBelieved) {
    say({1, SMBwrite, "0300"});
    say({2, SMBwrite, "0000"}); // it takes no more
    EXPECT_EQ(cli_smbwrite(cli, 5, bytes_of("abcd"), 0x10000), 3);
    EXPECT_EQ(heard_words(), "05000400000001000000");
    EXPECT_EQ(heard_bytes(), "01010064");
    say({3, SMBwrite, "0500"});
    EXPECT_EQ(cli_smbwrite(cli, 5, bytes_of("abcd"), 0), -1);
    EXPECT_EQ(cli_nt_error(cli), NT_STATUS_INVALID_NETWORK_RESPONSE);
    say({4, SMBwriteX, "ff000000 0500 0000 0000 0000"});
    EXPECT_EQ(cli_write(cli, 5, 0, bytes_of("abcd"), 0), -1);
    EXPECT_EQ(cli_nt_error(cli), NT_STATUS_INVALID_NETWORK_RESPONSE);

    const auto source = [](std::span<uint8_t>) { return size_t{3}; };
    say({5, SMBwriteX, "ff000000 0000 0000 0000 0000"});
    EXPECT_EQ(cli_push(cli, 5, 0, 0, 0, source), NT_STATUS_UNEXPECTED_NETWORK_ERROR);
}

// After a gap the caller goes on at its beginning, or it stays for ever.
TEST_F(ReadWrite, OnlyWhatIsWrittenWithoutAGapCounts) {
    const std::string full = "ff000000 0004 0000 0000 0000", half = "ff000000 0002 0000 0000 0000";
    constexpr uint32_t disk_full = 0xC000007F;
    const struct {
        told first, second; // mid: which of the two blocks it answers
        ssize_t written;
        NTSTATUS error;
    } cases[] = {
        {{0, SMBwriteX, full}, {1, SMBwriteX, half}, 0x600, NT_STATUS_OK},
        {{0, SMBwriteX, half}, {1, SMBwriteX, full}, 0x200, NT_STATUS_OK},
        {{1, SMBwriteX, full}, {0, SMBwriteX, half}, 0x200, NT_STATUS_OK},
        {{0, SMBwriteX, full}, {1, SMBwriteX, "", "", disk_full}, 0x400, NT_STATUS_DISK_FULL},
        {{0, SMBwriteX, "", "", disk_full}, {1, SMBwriteX, full}, -1, NT_STATUS_DISK_FULL},
    };
    cli->max_buffer_size = 0x400 + 71;
    cli->max_mpx = 3;
    for (uint16_t mid = 1; const auto &c : cases) {
        for (told reply : {c.first, c.second}) {
            reply.mid += mid;
            say(reply);
        }
        mid += 2;
        EXPECT_EQ(cli_write(cli, 5, 0, DATA_BLOB(0x800), 0), c.written) << mid;
        EXPECT_EQ(cli_nt_error(cli), c.error) << mid;
    }
}

// Without its upper half the offset is that of other data.
TEST_F(ReadWrite, WhatAServerCannotPlaceIsNeitherWrittenNorRead) {
    constexpr uint64_t far = uint64_t{1} << 32;
    const auto source = [left = 4](std::span<uint8_t>) mutable {
        return size_t(std::exchange(left, 0));
    };
    EXPECT_FALSE(cli_write_andx_create(cli, 5, 0, bytes_of("abcd"), far).words.ok());
    EXPECT_EQ(cli_push(cli, 5, 0, far, 0, source), NT_STATUS_INVALID_PARAMETER);
    for (const auto &write :
         {+[](cli_state *c) { return cli_write(c, 5, 0, bytes_of("ab"), far); },
          +[](cli_state *c) { return cli_smbwrite(c, 5, bytes_of("ab"), 0xFFFFFFFF); }}) {
        cli_reset_error(cli);
        EXPECT_EQ(write(cli), -1);
        EXPECT_EQ(cli_nt_error(cli), NT_STATUS_INVALID_PARAMETER);
    }
    DATA_BLOB buffer(2);
    EXPECT_FALSE(cli_read_andx_create(cli, 5, far, 2).words.ok());
    EXPECT_EQ(cli_read(cli, 5, buffer, far), 0); // behind the end of any file
    EXPECT_TRUE(heard().empty());

    cli->capabilities |= CAP_LARGE_FILES;
    say({1, SMBwriteX, "ff000000 0200 0000 0000 0000"});
    EXPECT_EQ(cli_write(cli, 5, 0, bytes_of("ab"), far), 2);
    EXPECT_EQ(heard_words().substr(48), "01000000");
}

TEST_F(ReadWrite, APipeIsToldWhereAMessageBegins) {
    say({1, SMBwriteX, "ff000000 0400 0000 0000 0000"});
    EXPECT_EQ(cli_write(cli, 5, PIPE_START_MESSAGE, bytes_of("abcd"), 0), 4);
    EXPECT_EQ(heard_words().substr(28, 8), "08000400"); // and how long it is
}

TEST(Pull, EndsWithTheFileHoweverMuchWasAskedFor) {
    fake_smb server({.users = {{"games", {"OldPass1"}}}, .files = {{"f", {1, 2, 3}}}});
    fake_client client(server);
    ASSERT_EQ(client.log_on("games", "OldPass1", "DATA"), NT_STATUS_OK);
    uint16_t fnum = 0;
    ASSERT_EQ(cli_open(client.cli, "\\f", 0, DENY_NONE, fnum), NT_STATUS_OK);
    uint64_t received = 0;
    const auto sink = [](std::span<const uint8_t>) { return NT_STATUS_OK; };
    EXPECT_EQ(cli_pull(client.cli, fnum, 0, uint64_t{1} << 60, 1 << 20, sink, received),
              NT_STATUS_OK);
    EXPECT_EQ(received, 3u);
}

TEST(Pull, WhatIsAppendedMeanwhileLeavesNoGap) {
    constexpr uint32_t block = 0xFFFE, end = 3;
    fake_smb server;
    server.on(SMBreadX, [](const fake_request &request) -> std::vector<fake_reply> {
        const uint32_t offset = le_view{request.words}.u32(6);
        const uint16_t length = offset == 0 ? end : offset == block ? 1 : 0;
        return {{.words = fake_words({0xFF, 0, 0, 0, 0, length, 59, 0, 0, 0, 0, 0}),
                 .bytes = DATA_BLOB(length)}};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    client.cli->capabilities |= CAP_LARGE_READX;
    DATA_BLOB buffer(2 * block);
    EXPECT_EQ(cli_read(client.cli, 5, buffer, 0), end);
}

TEST(Chain, AFileIsWrittenAndClosedByOnePacket) {
    fake_smb server({.users = {{"games", {"OldPass1"}}}, .files = {{"f", {}}}});
    {
        fake_client client(server);
        cli_state *cli = client.cli;
        ASSERT_EQ(client.log_on("games", "OldPass1", "DATA"), NT_STATUS_OK);
        uint16_t fnum = 0;
        ASSERT_EQ(cli_open(cli, "\\f", O_RDWR, DENY_NONE, fnum), NT_STATUS_OK);
        const std::vector<smb_request> chain{
            cli_write_andx_create(cli, fnum, 0, bytes_of("hello"), 0), cli_close_create(fnum)};
        const auto check = [](evhub_req *req) {
            uint32_t written = 0;
            EXPECT_EQ(cli_write_andx_recv(req, written), NT_STATUS_OK);
            EXPECT_EQ(written, 5u);
            return cli_close_recv(req, 1);
        };
        EXPECT_EQ(cli_sync_with(cli, cli_smb_chain_send, check, chain), NT_STATUS_OK);

        DATA_BLOB back(9);
        ASSERT_EQ(cli_open(cli, "\\f", O_RDWR, DENY_NONE, fnum), NT_STATUS_OK);
        EXPECT_EQ(cli_read(cli, fnum, back, 0), 5);
        EXPECT_EQ(hex(back), "68656c6c6f00000000");
    }
    EXPECT_EQ(server.finish(), "");
}

TEST_F(ReadWrite, NothingFollowsAWriteThatFillsThePacket) {
    cli->is_vexil = true; // takes more than an offset can tell
    const DATA_BLOB data(0x10000);
    const std::vector<smb_request> chain{cli_write_andx_create(cli, 5, 0, data, 0),
                                         cli_close_create(5)};
    EXPECT_EQ(cli_sync_with(cli, cli_smb_chain_send, cli_smb_status, chain),
              NT_STATUS_INVALID_PARAMETER);
    EXPECT_TRUE(heard().empty());
}

DATA_BLOB numbers(size_t size) { // no two blocks are alike
    DATA_BLOB data(size);
    for (size_t i = 0; i < size; i++)
        data[i] = uint8_t(i * 7 + i / 251);
    return data;
}

// The server holds its answers until ten requests are there or 50 ms have passed, and gives the
// last one first.
class Windows : public testing::Test {
  protected:
    static constexpr size_t size = 20 * 0xFFFE - 5;
    const DATA_BLOB content = numbers(size);
    fake_smb server{{.users = {{"games", {"OldPass1"}}}, .files = {{"f", content}}, .hold = 10}};

    const hmem_frame frame;
    evhub_context *const ev = v3_evhub_context_init(frame);
};

TEST_F(Windows, SeveralReadsUnderWayArriveInOrder) {
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on("games", "OldPass1", "DATA"), NT_STATUS_OK);
        uint16_t fnum = 0;
        ASSERT_EQ(cli_open(client.cli, "\\f", 0, DENY_NONE, fnum), NT_STATUS_OK);
        for (const bool wide : {false, true}) {
            DATA_BLOB got;
            uint64_t received = 0;
            const auto sink = [&](std::span<const uint8_t> data) {
                data_blob_append(got, data);
                return NT_STATUS_OK;
            };
            evhub_req *pull = cli_pull_send(frame, ev, client.cli, fnum, 0, size + 99,
                                            wide ? 10 * 0xFFFE : 1, sink);
            EXPECT_EQ(client.cli->exchanges.size(), wide ? 10u : 1u);
            EXPECT_TRUE(evhub_req_poll(pull, ev));
            EXPECT_EQ(cli_pull_recv(pull, received), NT_STATUS_OK);
            EXPECT_EQ(received, size);
            EXPECT_TRUE(got == content);
        }
        uint64_t received = 0;
        const auto full = [](std::span<const uint8_t>) { return NT_STATUS_DISK_FULL; };
        EXPECT_EQ(cli_pull(client.cli, fnum, 0, size, 0, full, received), NT_STATUS_DISK_FULL);
    }
    EXPECT_EQ(server.finish(), "");
}

TEST_F(Windows, SeveralWritesUnderWayReachTheirPlaces) {
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on("games", "OldPass1", "DATA"), NT_STATUS_OK);
        uint16_t fnum = 0;
        ASSERT_EQ(cli_open(client.cli, "\\new", O_RDWR | O_CREAT, DENY_NONE, fnum), NT_STATUS_OK);
        DATA_BLOB back(size);
        const auto check = [&](const char *how) {
            EXPECT_EQ(cli_read(client.cli, fnum, back, 0), ssize_t(size)) << how;
            EXPECT_TRUE(back == content) << how;
            back.assign(size, 0);
        };
        for (const bool wide : {false, true}) {
            size_t at = 0;
            const auto source = [&](std::span<uint8_t> room) {
                const size_t n = std::min(room.size(), size - at);
                std::copy_n(content.begin() + ptrdiff_t(at), n, room.begin());
                at += n;
                return n;
            };
            evhub_req *push =
                cli_push_send(frame, ev, client.cli, fnum, 0, 0, wide ? 0 : 1, source);
            EXPECT_EQ(client.cli->exchanges.size(), wide ? 20u : 1u);
            EXPECT_TRUE(evhub_req_poll(push, ev));
            EXPECT_EQ(cli_push_recv(push), NT_STATUS_OK);
            check("cli_push");
        }
        EXPECT_EQ(cli_write(client.cli, fnum, 0, content, 0), ssize_t(size));
        check("cli_write");
    }
    EXPECT_EQ(server.finish(), "");
}

} // namespace
