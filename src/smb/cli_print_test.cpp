#include "smb/by_heart.h"
#include "smb/cli_print.h"
#include "smb/socket_pair.h"

namespace {

TEST(PrintQueue, JobsAreListedWithWhatTheServerTellsRightly) {
    const no_log quiet;
    const std::string question = rap(76, "zWrLeh", "WWzWWDDzz", "70756200" + le16(2) + "e0ff00"),
                      removal = rap(81, "W", "", le16(7));
    const auto job = [](uint32_t user, uint32_t name) {
        return le16(7) + le16(2) + le32(user) + le32(0) + le32(1000000000) + le32(10000) + le32(0) +
               le32(name);
    };
    expect_operations({
        {"print_queue", question,
         "0 0000001002000200 " + job(0x1038, 0x103C) + job(0, 0xFFFF) + "616e6e00612e74787400",
         "> 7 2 ann 1000000000 10000 a.txt\n> 7 2 - 1000000000 10000 <ERROR>\nok 2"},
        {"print_queue", question, "0 000000100200ffff " + job(0, 0x500) + "0700",
         "> 7 2 - 1000000000 10000 <ERROR>\nok 1"}, // below the converter, and one more job is cut
        {"print_queue", question, "0 05000000 -", "fail"},
        {"printjob_del 7", removal, "0 6700 -", "ok 103"},
        {"printjob_del 7", removal, "0 - -", "fail"},
    });
}

TEST(PrintQueue, SpoolFiles) {
    const auto open = [](const std::string &access, const std::string &function) {
        return "smb c0 ff0000000000" + access + "0600" + std::string(12, '0') + function +
               std::string(24, '0') + " 0061000000";
    };
    expect_operations({
        {"spl_open a 577 4", open("4100", "1200"), "0 ff0000000500 -", "ok 5"}, // made or emptied
        {"spl_open a 0 7", open("ff00", "0100"), "0 ff000000 -", "fail"},
        {"spl_close 5", "smb c2 0500ffffffff -", "0 - -", "ok"},
        {"spl_close 5", "smb c2 0500ffffffff -", "1/6 - -", "fail"},
    });
}

using Printing = smb_socket_pair;
TEST_F(Printing, ASpoolFileMayBeLocked) {
    cli->use_oplocks = true;
    say({1, 0xC0, "ff0000000500"});
    EXPECT_EQ(cli_spl_open(cli, "a", 1, 4), 5);
    const DATA_BLOB sent = heard();
    EXPECT_EQ(sent.at(13) & 0x60, 0x60);
    EXPECT_EQ(sent.at(41), 6);
}

} // namespace
