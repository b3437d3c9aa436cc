#include "smb/by_heart.h"
#include "smb/cli_file_control.h"

namespace {

TEST(FileControl, EachOperationIsOneRequest) {
    expect_operations({
        {"ftruncate 5 4294967296", "trans2 8 050004010000 0000000001000000", "0 - -", "ok"},
        {"nt_delete_on_close 5 1", "trans2 8 050002010000 01", "0 - -", "ok"},
        {"nt_delete_on_close 5 0", "trans2 8 050002010000 00", "0xc0000022 - -",
         "fail NT_STATUS_ACCESS_DENIED"},
        {"raw_ioctl 5 0x530001", "smb 27 050053000100 -", "0 0100 010203", "ok -"},
        {"raw_ioctl 5 0x530001", "smb 27 050053000100 -", "1/5 - -",
         "fail NT_STATUS_ACCESS_DENIED"},
        {"set_ea_fnum 5 COLOUR 726564",
         "trans2 8 050002000000 1200000000060300434f4c4f555200726564", "0 - -", "ok"},
        {"set_ea_fnum 5 - -", "trans2 8 050002000000 04000000", "0 - -", "ok"},
        {"set_ea_path a B -",
         "trans2 6 02000000000061000000 0a00000000010000"
         "4200",
         "0 - -", "ok"},
        {"set_ea_fnum 5 x*256 01", "", "", "fail"},
        {"set_ea_fnum 5 x 01*65530", "", "", "fail"},
        {"get_ea_list_fnum 5", "trans2 7 050004000000 -",
         "0 0000 16000000"
         "01030200"
         "4f4e4500"
         "0102"
         "00030000"
         "54574f00"
         "00",
         "> 1 ONE 0102\n> 0 TWO -\nok 2"},
        {"get_ea_list_path a", "trans2 5 04000000000061000000 -", "0 0000 04000000", "ok 0"},
        {"get_ea_list_path a", "trans2 5 04000000000061000000 -", "0 0000 05000000", "fail"},
    });
}

TEST(FileControl, DamagedListsOfAttributesAreRefused) {
    const struct {
        const char *data;
        int count; // -1: damaged
    } cases[] = {
        {"", -1},
        {"000000", -1},
        {"00000000", 0},
        {"01000000", -1},
        {"03000000", -1},
        {"04000000", 0},
        {"0500000000", 0}, // too short for an entry
        {"0c000000 00020100 6162 00 01", 1},
        {"0c000000 00020200 6162 00 01 02", -1}, // the value ends behind the list
        {"0c000000 00030100 6162 00 01", -1},
        {"14000000 00020100 6162 00 01 00000100 0000 0000", -1}, // the second has no name
        {"0d000000 00020100 6162 00 01", -1},
    };
    for (const auto &[data, count] : cases) {
        std::vector<ea_struct> found;
        EXPECT_EQ(read_ea_list(unhex(data), found), count >= 0) << data;
        EXPECT_EQ(found.size(), size_t(std::max(count, 0))) << data;
    }
}

TEST(FileControl, ADamagedListIsTheReasonOfItsFailure) {
    fake_smb server;
    server.on_trans(SMBtrans2, 7, [](const fake_trans &) -> fake_trans_reply {
        return {.params = {0, 0}, .data = {5, 0, 0, 0}};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
    std::vector<ea_struct> found;
    EXPECT_FALSE(cli_get_ea_list_fnum(client.cli, 5, found));
    EXPECT_EQ(cli_nt_error(client.cli), NT_STATUS_INVALID_NETWORK_RESPONSE);
}

TEST(FileControl, ChangesStandBehindEachOther) {
    const auto changes = [](const std::string &params) {
        std::vector<notify_change> found;
        const NTSTATUS status = read_notify_changes(unhex(params), found);
        std::string text = status == NT_STATUS_OK ? "" : nt_errstr(status);
        for (const notify_change &change : found)
            text += std::to_string(change.action) + change.name + " ";
        return text;
    };
    const std::string a = "01000000 02000000 6100", last = "00000000 03000000 04000000 62006300",
                      damaged = nt_errstr(NT_STATUS_INVALID_NETWORK_RESPONSE);
    EXPECT_EQ(changes(""), "");
    EXPECT_EQ(changes("000000000000000000000000"), "");
    EXPECT_EQ(changes(last), "3bc ");
    EXPECT_EQ(changes("0e000000" + a + last), "1a 3bc ");
    EXPECT_EQ(changes("10000000" + a + "0000" + last), "1a 3bc "); // at a multiple of 4
    EXPECT_EQ(changes("0f000000" + a + "00" + last), damaged);
    EXPECT_EQ(changes("14000000" + a + "000000000000" + last), damaged);
    EXPECT_EQ(changes("0e000000" + a), "1a "); // nothing follows
    EXPECT_EQ(changes("00000000 01000000 06000000 61006200"), damaged);
    EXPECT_EQ(changes("0b000000 01000000 ffffffff 61006200"), damaged);
}

TEST(FileControl, AWatchNamesItsDirectoryInTheSetup) {
    fake_smb server;
    server.on_trans(SMBnttrans, 4, [](const fake_trans &trans) -> fake_trans_reply {
        if (trans.setup != std::vector<uint16_t>{0x17, 1, 5, 1} || trans.max_params != 1000)
            return {.status = uint32_t(NT_STATUS_INVALID_PARAMETER)};
        return {.params = unhex("00000000 03000000 02000000 6100")};
    });
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
        EXPECT_EQ(smb_operate(client.cli, "notify 5 1000 0x10017 1"), "> 3 a\nok 1");
    }
    EXPECT_EQ(server.finish(), "");
}

} // namespace
