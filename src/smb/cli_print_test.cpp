#include "smb/by_heart.h"
#include "smb/cli_print.h"
#include "smb/socket_pair.h"

namespace {

using Printing = smb_socket_pair;

TEST(PrintQueue, JobsAreListedWithWhatTheServerTellsRightly) {
    const no_log quiet;
    const std::string question = "rap 76 4c007a57724c65680057577a57574444"
                                 "7a7a00"
                                 "7075620002"
                                 "00e0ff00 -",
                      times = "0000000000ca9a3b10270000"
                              "00000000";
    const auto job = [&](const std::string &user, const std::string &name) {
        return "07000200" + user + times + name;
    };
    expect_operations({
        {"print_queue", question,
         "0 0000001002000200 " + job("38100000", "3c100000") + job("00000000", "ffff0000") +
             "616e6e00612e74787400",
         "> 7 2 ann 1000000000 10000 a.txt\n> 7 2 - 1000000000 10000 <ERROR>\nok 2"},
        {"print_queue", question, "0 000000100200ffff " + job("00000000", "00050000") + "0700",
         "> 7 2 - 1000000000 10000 <ERROR>\nok 1"}, // below the converter, and one more job is cut
        {"print_queue", question, "0 05000000 -", "fail"},
        {"printjob_del 7",
         "rap 81 510057000007"
         "00 -",
         "0 6700 -", "ok 103"},
        {"printjob_del 7",
         "rap 81 510057000007"
         "00 -",
         "0 - -", "fail"},
    });
}

TEST(PrintQueue, SpoolFiles) {
    expect_operations({
        {"spl_open a 577 4",
         "smb c0 ff000000000041000600000000000000120000000000000000000000000"
         "0 0061000000",
         "0 ff0000000500 -", "ok 5"}, // to write, made or emptied
        {"spl_open a 0 7",
         "smb c0 ff0000000000ff000600000000000000010000000000000000000000000"
         "0 0061000000",
         "0 ff000000 -", "fail"},
        {"spl_close 5", "smb c2 0500ffffffff -", "0 - -", "ok"},
        {"spl_close 5", "smb c2 0500ffffffff -", "1/6 - -", "fail"},
    });
}

TEST_F(Printing, ASpoolFileMayBeLocked) {
    cli->use_oplocks = true;
    say({1, 0xC0, "ff0000000500"});
    EXPECT_EQ(cli_spl_open(cli, "a", 1, 4), 5);
    const DATA_BLOB sent = heard();
    EXPECT_EQ(sent.at(13) & 0x60, 0x60);
    EXPECT_EQ(sent.at(41), 6);
}

} // namespace
