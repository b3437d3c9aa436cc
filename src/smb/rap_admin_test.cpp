#include "base/testing.h"
#include "smb/by_heart.h"
#include "smb/rap_admin.h"

namespace {

// A text in a field of so many bytes.
std::string in(size_t size, const std::string &text) {
    return hex(bytes_of(text)) + std::string(2 * (size - text.size()), '0');
}
std::string text(const std::string &value) { return in(value.size() + 1, value); }

} // namespace

TEST(RapAdministration, OrdersAreAnsweredByAStatus) {
    const no_log quiet;
    const std::string done = "0 00000000 -", denied = "0 05000000 -";
    expect_operations({
        {"NetShareDelete DATA", "rap 4 04007a57000044415441000000 -", done, "ok 0"},
        {"NetShareDelete DATA", "rap 4 04007a57000044415441000000 -", denied, "ok 5"},
        {"NetShareDelete DATA", "rap 4 04007a57000044415441000000 -", "0 0000 -", "ok -1"},
        {"NetShareDelete DATA", "rap 4 04007a57000044415441000000 -", "0xc0000022 - -", "ok -1"},
        {"NetSessionDel PC", rap(8, "zW", "", text("PC") + "0000"), done, "ok 0"},
        {"NetFileClose 70000", rap(125, "D", "", "70110100"), "0 0a090000 -", "ok 2314"},
        {"NetUserDelete ann", rap(55, "z", "", text("ann")), done, "ok 0"},
        {"NetUserDelete ann", rap(55, "z", "", text("ann")), "0xc0000016 00000000 -", "ok -1"},
        {"NetGroupDelete staff", rap(49, "z", "", text("staff")), done, "ok 0"},
        {"NetGroupAddUser staff ann", rap(50, "zz", "", text("staff") + text("ann")), done, "ok 0"},
        {"NetGroupDelUser staff ann", rap(51, "zz", "", text("staff") + text("ann")),
         "0 bd080000 -", "ok 2237"},
        {"NetWkstaUserLogoff ann pc",
         rap(133, "zzWb38WrLh", "WDW",
             "0000"
             "0000" +
                 in(22, "ANN") + in(16, "PC") + "ffffffff"),
         done, "ok"},
    });
}

TEST(RapAdministration, TheLogTellsWhyAnOrderWasRefused) {
    setup_logging("test", true);
    const int before = std::exchange(debug_level[DEBUG_ALL], 4);
    for (const auto &[status, told] : {std::pair{5, "Access Denied\n"},
                                       {65, "Access Denied\n"},
                                       {2221, "User does not exist\n"},
                                       {2222, "NetUserDelete res=2222\n"}}) {
        fake_smb server;
        server.script({"rap 55 0 " + le16(uint16_t(status)) + "0000 -"});
        fake_client client(server);
        ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
        testing::internal::CaptureStdout();
        EXPECT_EQ(cli_NetUserDelete(client.cli, "ann"), status);
        dbgflush();
        EXPECT_EQ(testing::internal::GetCapturedStdout(), told);
    }
    debug_level[DEBUG_ALL] = before;
}

TEST(RapAdministration, WhatIsAddedTravelsInARecordWithItsTextsBehindIt) {
    const std::string done = "0 00000000 -";
    expect_operations({
        {"NetGroupAdd staff All%20of%20us",
         rap(48, "WsT", "B21Bz", "01002400", in(22, "staff") + "1a000000" + text("All of us")),
         done, "ok 0"},
        {"NetShareAdd DATA 1 Files 2 3 4 C:%5C word",
         rap(3, "WsT", "B13BWzWWWzB9B", "02003200",
             in(14, "DATA") + "0100" + "28000000" + "020003000400" + "2e000000" + in(10, "word") +
                 text("Files") + text("C:\\")),
         done, "ok 0"},
        {"NetUserAdd ann word 7 1 H: - 3 go.bat",
         rap(113, "WsTWW", "B21BB16DWzzWz", "0100" + std::string("4500") + "00000400",
             in(22, "ann") + in(16, "word") + "07000000" + "0100" + "3a000000" + "3d000000" +
                 "0300" + "3e000000" + text("H:") + text("") + text("go.bat")),
         done, "ok 0"},
    });
}

TEST(RapAdministration, ANameThatWouldBeCutIsNotSent) {
    const std::string long_name(22, 'n');
    expect_operations({
        {"NetUserAdd " + long_name, "", "", "ok -1"},
        {"NetUserAdd ann 12345678901234567", "", "", "ok -1"},
        {"NetGroupAdd " + long_name + " -", "", "", "ok -1"},
        {"NetWkstaUserLogoff " + long_name + " PC", "", "", "fail"},
        {"NetUserDelete \u0436", "", "", "ok -1"}, // not "_"
        {"NetGroupAdd staff \u0436", "", "", "ok -1"},
        {"NetUserDelete " + long_name, rap(55, "z", "", text(long_name)), "0 ad080000 -",
         "ok 2221"},
    });
}

TEST(RapAdministration, RecordsAreRead) {
    const std::string names = in(21, "ANN") + in(21, "BOB"), all = "0 000000000200ffff ";
    expect_operations({
        {"RNetGroupEnum", rap(47, "WrLeh", "B21Bz", "0100e0ff"),
         "0 0000001002000200 " + in(22, "STAFF") + "34100000" + in(22, "GUESTS") + "00100000" +
             text("All of us"),
         "> STAFF All%20of%20us\n> GUESTS -\nok 0"},
        {"RNetGroupEnum0", rap(47, "WrLeh", "B21", "0000e0ff"), all + names, "> ANN\n> BOB\nok 0"},
        {"RNetUserEnum0", rap(53, "WrLeh", "B21", "000000ff"), all + names, "> ANN\n> BOB\nok 0"},
        {"RNetUserEnum", rap(53, "WrLeh", "B21BB16DWzzWz", "010000ff"),
         "0 ea0000000200ffff " + in(38, "ANN") + in(6, "") + "74000000770000000000" + "79000000" +
             in(58, "") + text("H:") + text("a") + text("b"),
         "> ANN a H: b\nok 234"},
        {"NetUserGetGroups ann", rap(59, "zWrLeh", "B21", text("ann") + "0000e0ff"), all + names,
         "> ANN\n> BOB\nok 0"},
        {"NetGroupGetUsers staff", rap(52, "zWrLeh", "B21", text("staff") + "0000e0ff"),
         all + names, "> ANN\n> BOB\nok 0"},
        {"NetConnectionEnum DATA", rap(9, "zWrLeh", "WWWWDzz", text("DATA") + "0100e0ff"),
         "0 0000000001000100 0100020003000400050000001400000018000000" + text("ann") + text("DATA"),
         "> 1 2 3 4 5 ann DATA\nok 0"},
        {"NetSessionEnum", rap(6, "WrLeh", "zzWWWDDDz", "0200e0ff"),
         "0 0000000001000100 1e00000021000000010002000300040000000500000006000000" +
             std::string("25000000") + text("PC") + text("ann") + text("DOS"),
         "> PC ann 1 2 3 4 5 6 DOS\nok 0"},
        {"NetSessionGetInfo PC", rap(7, "zWrLh", "zzWWWDDDz", text("PC") + "0200e0ff"),
         "0 000000002900 1e00000021000000010002000300040000000500000006000000" +
             std::string("25000000") + text("PC") + text("ann") + text("DOS"),
         "> PC ann 1 2 3 4 5 6 DOS\nok 0"},
        {"NetFileEnum C:%5C ann",
         rap(112, "zzWrLehb8g8", "DWWzz", text("C:\\") + text("ann") + "030000ff" + in(8, "")),
         "0 0000000001000100 07000000010002001000000014000000" + text("C:a") + text("ann"),
         "> 7 1 2 C:a ann\nok 0"},
        {"NetFileGetInfo 7", rap(124, "DWrLh", "DWWzz", "0700000003000010"),
         "0 000000001800 07000000010002001000000014000000" + text("C:a") + text("ann"),
         "> 7 1 2 C:a ann\nok 0"},
        {"RNetServiceEnum", rap(39, "WrLeh", "B16WDWB64", "0200e0ff"),
         "0 0000000001000100 " + in(24, "SPOOLER") + in(64, "Prints"), "> SPOOLER Prints\nok 0"},
    });
}

TEST(RapAdministration, JobsFollowTheirQueue) {
    const std::string form = "WB21BB16B10zWWzDDz",
                      queue = in(14, "LASER") + "010002000300" + in(20, "") + "0400",
                      job = "0700" + in(22, "ann") + in(16, "PC") + in(10, "RAW") + "00000000" +
                            "01000200" + "00000000" + "0300000004000000" + "00000000";
    const std::string told = " 1 2 3 - - - - - 4 ", job_told = "> 7 ann PC RAW - 1 2 - 3 4 -\n";
    expect_operations({
        {"NetPrintQEnum", rap(69, "WrLeh", "B13BWWWzzzzzWN", "0200e0ff" + text(form)),
         "0 0000000002000200 " + queue + "0200" + job + job + queue + "0000",
         "> LASER" + told + "2\n" + job_told + job_told + "> LASER" + told + "0\nok 0"},
        {"NetPrintQGetInfo LASER",
         rap(70, "zWrLh", "B13BWWWzzzzzWN", text("LASER") + "0200e0ff" + text(form)),
         "0 00000000ffff " + queue + "0300" + job, // and no more
         "> LASER" + told + "3\n" + job_told + "ok 0"},
    });
}

TEST(RapAdministration, TheServerTellsAboutItself) {
    const no_log quiet;
    const std::string info = rap(13, "WrLh", "B16BBDz", "0100ffff"),
                      box = in(16, "BOX") + "0401" + "08000040" + "00000000",
                      pc = in(16, "SERVER") + "0401" + "03000000" + "00000000";
    expect_operations({
        {"get_server_type", info, "0 ea0000001a00 " + box, "ok 8"},
        {"get_server_type", info, "0 05000000 -", "fail"},
        {"get_server_name", info, "0 000000001a00 " + box, "ok BOX"},
        {"get_server_name", info, "0 000000001a00 424f58", "fail"},
        {"get_server_domain", rap(63, "WrLh", "zzzBBzz", "0a00ffff"),
         "0 000000001a00 00000000000000001600000004010000000000000000" + text("WORK"), "ok WORK"},
        {"get_pdc_name WORK", rap(104, "WrLehDz", "B16BBDz", "0100ffff08000000" + text("WORK")),
         "0 0000000002000200 " + box + pc, "ok BOX"},
        {"get_pdc_name WORK", rap(104, "WrLehDz", "B16BBDz", "0100ffff08000000" + text("WORK")),
         "0 0000000000000000 -", "fail"},
        {"ns_check_server_type WORK 3",
         rap(104, "WrLehDz", "B16", "0000ffff03000000" + text("WORK")),
         "0 0000000002000200 " + in(16, "BOX") + in(16, "Server"), "ok"},
        {"ns_check_server_type WORK 3",
         rap(104, "WrLehDz", "B16", "0000ffff03000000" + text("WORK")),
         "0 0000000001000200 " + in(16, "BOX") + in(16, "SERVER"), "fail"},
    });
}

TEST(RapAdministration, DamagedRecordsEndTheList) {
    const std::string question = rap(47, "WrLeh", "B21Bz", "0100e0ff"), name = in(22, "STAFF");
    expect_operations({
        {"RNetGroupEnum", question, "0 00000000ffff " + name + "00000000" + name + "0000",
         "> STAFF -\nok 0"},
        {"RNetGroupEnum", question, "0 000000100200 " + name + "ffff0000" + name + "00050000",
         "> STAFF -\n> STAFF -\nok 0"}, // both point outside
        {"RNetGroupEnum", question, "0 00000000 " + name + "00000000", "ok 0"},
        {"RNetGroupEnum", question, "0 050000000100 " + name + "00000000", "ok 5"},
        {"RNetUserEnum", rap(53, "WrLeh", "B21BB16DWzzWz", "010000ff"), "0 0000000000000000 -",
         "ok 0"},
    });
}

TEST(RapAdministration, SomeCallsLeaveTheirStatusInTheConnection) {
    const no_log quiet;
    fake_smb server;
    server.script({"rap 8 0 ad080000 -", "rap 4 0 ad080000 -"});
    fake_client client(server);
    ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
    EXPECT_EQ(cli_NetSessionDel(client.cli, "PC"), 2221);
    EXPECT_EQ(cli_errstr(client.cli), "RAP2221: User does not exist");
    EXPECT_EQ(cli_NetShareDelete(client.cli, "DATA"), 2221);
    EXPECT_EQ(client.cli->rap_error_code, 0);
}

TEST(RapAdministration, ARefusalThatIsNotReturnedIsTheReasonOfTheFailure) {
    const no_log quiet;
    const struct {
        const char *request, *operation, *status, *reason;
    } rows[] = {
        {"0", "RNetShareEnum", "05000000", "RAP5: User has insufficient privilege"},
        {"13", "get_server_name", "05000000", "RAP5: User has insufficient privilege"},
        {"13", "get_server_type", "05000000", "RAP5: User has insufficient privilege"},
        {"63", "get_server_domain", "05000000", "RAP5: User has insufficient privilege"},
        {"76", "print_queue", "05000000", "RAP5: User has insufficient privilege"},
        {"0", "RNetShareEnum", "-", "NT_STATUS_INVALID_NETWORK_RESPONSE"}, // none came
        {"13", "get_server_name", "-", "NT_STATUS_INVALID_NETWORK_RESPONSE"},
    };
    for (const auto &row : rows) {
        fake_smb server;
        server.script({std::string("rap ") + row.request + " 0 " + row.status + " -"});
        fake_client client(server);
        ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
        EXPECT_EQ(smb_operate(client.cli, row.operation), "fail");
        EXPECT_EQ(cli_errstr(client.cli), row.reason) << row.operation;
    }
}
