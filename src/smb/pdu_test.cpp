#include "smb/socket_pair.h"

namespace {

class Packets : public smb_socket_pair {
  protected:
    // What is sent, and the number of bytes that follow it.
    DATA_BLOB header_of_next(size_t data = 0) {
        const DATA_BLOB much(data);
        EXPECT_TRUE(cli_send_smb(cli, {.command = SMBecho, .data = much}));
        return heard();
    }
};

TEST_F(Packets, AreTakenWithAllTheirWordsOnly) {
    const DATA_BLOB whole = packet({1, SMBecho, "0700"});
    smb_view view;
    for (size_t size = 0; size < whole.size(); size++) {
        const DATA_BLOB cut(whole.begin(), whole.begin() + ptrdiff_t(size));
        EXPECT_FALSE(smb_parse(cut, view)) << size;
    }
    EXPECT_TRUE(smb_parse(whole, view));
    EXPECT_EQ(view.words.u16(0), 7);
    EXPECT_EQ(view.words.u16(1), 0); // half of it lies outside
}

TEST_F(Packets, TellInTheirHeaderWhatWasAgreed) {
    const struct {
        int protocol;
        uint32_t capabilities;
        bool case_sensitive, dfs_root, spnego;
        unsigned flags, flags2;
    } cases[] = {
        {PROTOCOL_NT1, 0x1044, false, false, true, 0x08, 0xC801},
        {PROTOCOL_NT1, 0x1044, true, true, false, 0, 0xD001},
        {PROTOCOL_LANMAN2, 0, false, true, false, 0x08, 0x0001},
        {PROTOCOL_CORE, 0x1044, false, true, true, 0, 0},
    };
    for (const auto &c : cases) {
        cli->protocol = c.protocol;
        cli->capabilities = c.capabilities;
        cli->case_sensitive = c.case_sensitive;
        cli->dfs_root = c.dfs_root;
        cli->use_spnego = c.spnego;
        const DATA_BLOB sent = header_of_next();
        EXPECT_EQ(sent.at(13), c.flags);
        EXPECT_EQ(get_le16(&sent[14]), c.flags2);
    }
}

TEST_F(Packets, MayBeLongerThanSeventeenBitsTell) {
    const int room = 1 << 20;
    setsockopt(cli->fd.get(), SOL_SOCKET, SO_SNDBUF, &room, sizeof room);
    EXPECT_EQ(header_of_next(0x20001).size(), 39 + 0x20001u);
}

} // namespace
