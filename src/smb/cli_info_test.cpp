#include "smb/by_heart.h"
#include "smb/cli_info.h"

namespace {

std::string on_path(const std::string &level) {
    return "trans2 5 " + level + "0000000061000000 -"; // "a"
}

TEST(FileInformation, EachQuestionHasItsLevel) {
    const std::string basic = nt_time(1) + nt_time(2) + nt_time(3) + nt_time(4);
    const std::string all = "0 - " + basic + le16(0x20) + le16(0) + le32(0) + le64(9) +
                            le64(0x100000005) + le64(0) + le32(7);
    const std::string date = "292bd40d"; // 1000000000, like those of paths
    const std::string standard = "0 - " + date + date + date + le32(70000) + le32(0) + le16(0x20);
    expect_operations({
        {"qpathinfo a", on_path("0100"), standard, "ok 1000000000 1000000000 1000000000 70000 32"},
        {"qpathinfo a", on_path("0100"), standard.substr(0, standard.size() - 2), "fail"},
        {"qpathinfo2 a", on_path("0701"), all, "ok 1 2 3 4 4294967301 32 7"},
        {"qpathinfo2 a", on_path("0701"), all.substr(0, all.size() - 2), "fail"},
        {"qpathinfo2 a", on_path("0701"), "1/234" + all.substr(1), "ok 1 2 3 4 4294967301 32 7"},
        {"qfileinfo 5", "trans2 7 05000701 -", all, "ok 32 4294967301 1 2 3 4 7"},
        {"qfileinfo_test 5 0x107", "trans2 7 05000701 -", "0 - 0102", "ok 0102"},
        {"qfileinfo_test 5 0x107", "trans2 7 05000701 -", "1/234 - 0102", "ok 0102"},
        {"qpathinfo_basic a\\", on_path("0101"), "0 - " + basic + le32(0x10), "ok 2 3 4 16"},
        {"qpathinfo_basic a", on_path("0101"), "1/234 - " + basic + le32(0x10), "ok 2 3 4 16"},
        {"qpathinfo_basic a/", on_path("0101"), "0 - " + basic + "100000", "fail"},
        {"setpathinfo a 1 2 3 4 32",
         "trans2 6 ec030000000061000000 " + basic + le32(0x20) + le32(0), "0 - -", "ok"},
    });
}

TEST(FileInformation, ADamagedReplyIsTheReasonOfAFailure) {
    fake_smb server;
    const auto damaged = [](const fake_trans &) -> fake_trans_reply {
        return {.params = {0, 0}, .data = {5, 0, 1, 0}};
    };
    server.on_trans(SMBtrans2, 5, damaged);  // of paths
    server.on_trans(SMBtrans2, 7, damaged);  // of open files
    server.on_trans(SMBtrans2, 16, damaged); // referrals
    server.on_trans(SMBnttrans, 7, damaged);
    const auto empty = [](const fake_trans &) { return fake_trans_reply(); };
    server.on_trans(SMBtrans2, 1, empty); // listings
    server.on_trans(SMBtrans, 81, empty); // RAP
    server.on_trans(SMBtrans, 13, [](const fake_trans &) -> fake_trans_reply {
        return {.params = DATA_BLOB(6), .data = {'B', 'O', 'X'}};
    });
    server.on(0xC0, [](const fake_request &) { return std::vector<fake_reply>(1); });
    fake_client client(server);
    ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
    for (const char *operation :
         {"qpathinfo a", "qpathinfo2 a", "qpathinfo_basic a", "qfileinfo 5", "qfilename 5",
          "qpathinfo_alt_name a", "get_user_quota 5 S-1-1-0", "spl_open a 0 0",
          "dfs_get_referral \\a\\b", "list * 0", "printjob_del 7", "get_server_name"}) {
        cli_reset_error(client.cli);
        EXPECT_TRUE(smb_operate(client.cli, operation).starts_with("fail")) << operation;
        EXPECT_EQ(cli_nt_error(client.cli), NT_STATUS_INVALID_NETWORK_RESPONSE) << operation;
    }
}

TEST(FileInformation, NamesLieInTheReply) {
    const std::string two = "0 - 040000004100", request = on_path("0801");
    expect_operations({
        {"qpathinfo_alt_name a", request, two + "4200", "ok AB"},
        {"qpathinfo_alt_name a", request, two + "42", "fail NT_STATUS_INVALID_NETWORK_RESPONSE"},
        {"qpathinfo_alt_name a", request, "0 - 040000", "fail NT_STATUS_UNSUCCESSFUL"},
        {"qpathinfo_alt_name a", request, "0xc0000034 - -", "fail NT_STATUS_UNSUCCESSFUL"},
        {"qfilename 5", "trans2 7 05000401 -", two + "42000000", "ok AB"},
        {"qfilename 5", "trans2 7 05000401 -", "0 - ffffffff4100", "fail"},
    });
}

TEST(FileInformation, AListOfStreamsThatDidNotFitIsNotTakenForAll) {
    const std::string one = le32(0) + le32(2) + le64(5) + le64(8) + "6100";
    expect_operations({
        {"qpathinfo_streams a", on_path("fe03"), "0 - " + one, "> 5 8 a\nok 1"},
        {"qpathinfo_streams a", on_path("fe03"), "0x80000005 - " + one, "fail"},
    });
}

TEST(FileInformation, SomeQuestionsAreNotForOldServers) {
    const auto windows_95 = [](cli_state *cli) { cli->win95_server = true; };
    expect_operations(
        {
            {"qfileinfo 5", "", "", "fail"},
            {"qfileinfo_test 5 0x107", "", "", "fail"},
            {"qpathinfo a", on_path("0100"), // here the time comes first
             "0 - d40d292bd40d292bd40d292b" + le32(1) + le32(0) + le16(0),
             "ok 1000000000 1000000000 1000000000 1 0"},
        },
        {}, windows_95);

    cli_state *cli = cli_initialise_ex(0);
    windows_95(cli);
    for (const char *operation : {"qfileinfo 5", "qfileinfo_test 5 0x107"}) {
        cli_set_error(cli, NT_STATUS_DISK_FULL); // of an earlier call
        EXPECT_EQ(smb_operate(cli, operation), "fail");
        EXPECT_EQ(cli_nt_error(cli), NT_STATUS_NOT_SUPPORTED) << operation;
    }
    cli_shutdown(cli);
}

TEST(FileInformation, ABusyServerIsAskedNineTimes) {
    const std::string question = on_path("0100"), busy = "2/1 - -";
    std::string questions = question, answers = busy;
    for (int i = 1; i < 9; i++) {
        questions += "\n" + question;
        answers += "\n" + busy;
    }
    const auto begin = std::chrono::steady_clock::now();
    expect_operations({
        {"qpathinfo a", questions, answers, "fail"},
        {"qpathinfo a", question + "\n" + question, busy + "\n1/2 - -", "fail"},
    });
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(900));
}

TEST(FileInformation, StreamsStandBehindEachOther) {
    const auto streams = [](const std::string &data) {
        std::vector<stream_struct> found;
        std::string text = read_streams(unhex(data), found) ? "" : "damaged ";
        for (const stream_struct &stream : found)
            text += stream.name + " " + std::to_string(stream.size) + " ";
        return text;
    };
    const auto entry = [](uint32_t next, uint32_t length, const std::string &name) {
        return le32(next) + le32(length) + le64(0x100000001) + le64(8) + name;
    };
    EXPECT_EQ(streams(""), "");
    EXPECT_EQ(streams(entry(0, 2, "6100") + entry(0, 2, "6200")), "a 4294967297 ");
    EXPECT_EQ(streams(entry(28, 2, "61000000") + entry(0, 2, "6200")),
              "a 4294967297 b 4294967297 ");
    EXPECT_EQ(streams(entry(26, 2, "6100")), "a 4294967297 ");
    EXPECT_EQ(streams(entry(27, 2, "6100")), "damaged ");
    EXPECT_EQ(streams(entry(0, 3, "6100")), "damaged ");
    EXPECT_EQ(streams(entry(0, 0xFFFFFFFF, "6100")), "damaged ");
    EXPECT_EQ(streams(entry(24, 2, "6100") + entry(0, 2, "6200")), "damaged "); // into itself
}

} // namespace
