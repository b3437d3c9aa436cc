#include "smb/readwrite.h"
#include "smb/socket_pair.h"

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
    say({1, 0x2F, "ff000000 0300 0000 0000 0000"});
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
        say({mid++, 0x2E, "ff00 0000 0000 0000 0000" + std::string(c.words) + "00000000 00000000",
             "61626364", c.status});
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

} // namespace
