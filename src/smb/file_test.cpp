#include "smb/file.h"
#include "smb/socket_pair.h"

#include <fcntl.h>

namespace {

using Files = smb_socket_pair;

TEST_F(Files, APipeIsOpenedByNtCreate) {
    const ntcreate_args pipe{
        .name = "\\samr", .desired_access = 0x2019F, .share_access = 3, .create_disposition = 1};
    say({1, SMBntcreateX, "ff0000000034"});
    say({2, SMBntcreateX, "ff0000000034 12000000"});
    say({3, SMBntcreateX, "ff000000"});
    uint16_t fnum = 0;
    EXPECT_EQ(cli_ntcreate(cli, pipe, fnum), NT_STATUS_OK);
    EXPECT_EQ(fnum, 0x34);
    const DATA_BLOB sent = heard();
    EXPECT_EQ(hex(std::span(sent).subspan(37, 48)),
              "ff000000000c0000000000000000009f01020000000000000000000000000003000000"
              "01000000000000000200000000");
    EXPECT_EQ(hex(std::span(sent).subspan(87)), "005c00730061006d00720000000000");

    cli->capabilities = 0;
    cli->use_oplocks = true;
    EXPECT_EQ(cli_ntcreate(cli, pipe, fnum), NT_STATUS_OK);
    EXPECT_EQ(fnum, 0x1234);
    const DATA_BLOB ascii = heard();
    EXPECT_EQ(hex(std::span(ascii).subspan(42, 6)), "060006000000");
    EXPECT_EQ(hex(std::span(ascii).subspan(87)), "5c73616d720000");
    EXPECT_EQ(cli_ntcreate(cli, pipe, fnum), NT_STATUS_INVALID_NETWORK_RESPONSE);
}

TEST_F(Files, OpenFlagsBecomeAccessAndFunction) {
    const struct {
        int flags, deny;
        unsigned access, function;
    } cases[] = {
        {O_RDONLY, DENY_NONE, 0x40, 0x01},
        {O_RDWR | O_SYNC, DENY_NONE, 0x4042, 0x01},
        {O_WRONLY | O_CREAT | O_EXCL | O_TRUNC, DENY_ALL, 0x11, 0x10},
        {O_RDWR | O_CREAT | O_TRUNC, DENY_DOS, 0x02, 0x12},
        {O_RDWR | O_CREAT, DENY_FCB, 0xFF, 0x11},
    };
    for (const auto &c : cases) {
        const smb_request request = cli_open_create(cli, "\\a", c.flags, c.deny);
        const le_view words{request.words};
        EXPECT_EQ(words.size(), 30u);
        EXPECT_EQ(words.u16(6), c.access);
        EXPECT_EQ(words.u16(16), c.function);
    }
}

} // namespace
