#include "smb/by_heart.h"
#include "smb/cli_quota.h"
#include "smb/socket_pair.h"

namespace {

const std::string world = "010100000000000100000000"; // S-1-1-0
std::string record(uint32_t next, const std::string &sid, uint64_t used, size_t sid_size = 0) {
    return le32(next) + le32(uint32_t(sid_size ? sid_size : sid.size() / 2)) + le64(0) +
           le64(used) + le64(2) + le64(3) + sid;
}

TEST(Quotas, TheFileSystemHasLimitsAndFlags) {
    const std::string info = std::string(48, '0') + le64(1024) + le64(~0ull) + le16(2);
    const std::string name = "\\$Extend\\$Quota:$Q:$INDEX_ALLOCATION";
    expect_operations({
        {"get_quota_handle",
         "smb a2 ff00000000" + le16(uint16_t(2 * name.size() + 2)) + le32(0x16) + le32(0) +
             le32(0x2019F) + le64(0) + le32(0) + le32(3) + le32(1) + le32(0) + le32(2) + "03 00" +
             wide(name) + "00000000",
         "0 ff0000000034 -", "ok 52"},
        {"get_fs_quota_info 5", "trans2 3 ee03 -", "0 - " + info + "000000000000",
         "ok 1 0 1024 18446744073709551615 2 -"},
        {"get_fs_quota_info 5", "trans2 3 ee03 -", "0 - " + info + "0000000000", "ok"},
        {"get_fs_quota_info 5", "trans2 3 ee03 -", "0xc0000022 - -", "fail"},
        {"set_fs_quota_info 5 1 0 1024 0xffffffffffffffff 2",
         "trans2 4 0500ee03 " + info + "000000000000", "0 - -", "ok"},
    });
}

TEST(Quotas, UsersAreNamedByTheirSid) {
    const std::string question = "nt 7 05000101"
                                 "140000000000000014000000"
                                 " 000000000c000000" +
                                 world,
                      answer = record(0, world, 1);
    std::string order = answer + std::string(2 * 112 - answer.size(), '0');
    expect_operations({
        {"get_user_quota 5 S-1-1-0", question, "0 00000000 " + answer, "ok 2 1 2 3 0 S-1-1-0"},
        {"get_user_quota 5 S-1-1-0", question, "0 00000000 00000000000000", "fail"},
        {"get_user_quota 5 S-1-1-0", question, "0 00000000 " + record(0, "", 1, 12), "fail"},
        {"get_user_quota 5 S-1-1-0", question, "0 000000 " + answer, "fail"},
        {"get_user_quota 5 S-1-1-0", question, "0xc0000022 - -", "fail"},
        {"set_user_quota 5 2 1 2 3 0 S-1-1-0", "nt 8 0500 " + order, "0 - -", "ok"},
        {"set_user_quota 5 2 1 2 3 0 S-1-1-0", "nt 8 0500 " + order, "0xc0000022 - -", "fail"},
    });
}

TEST(Quotas, AListHasTheNewestFirst) {
    const std::string start = "nt 7 05000001"
                              "000000000000000000000000 -\n",
                      more = "nt 7 05000000"
                             "000000000000000000000000 -\n",
                      none = "0 00000000 -\n";
    const auto line = [](int used) { return "> 2 " + std::to_string(used) + " 2 3 0 S-1-1-0\n"; };
    const std::string two =
        "0 00000000 " + record(56, world, 1) + "00000000" + record(0, world, 2) + "\n";
    expect_operations({
        {"list_user_quota 5", start, none, "ok 0"},
        {"list_user_quota 5", start + more + more,
         two + "0 00000000 " + record(0, world, 3) + "\n" + none,
         line(3) + line(2) + line(1) + "ok 3"},
        {"list_user_quota 5", start + more, two + "0xc0000022 - -", line(2) + line(1) + "ok 2"},
        {"list_user_quota 5", start, "0xc0000022 - -", "fail"},
        // A damaged record is the end: its SID does not fit, or the next would begin in it.
        {"list_user_quota 5", start, "0 00000000 " + record(52, world, 1) + record(0, world, 2, 13),
         line(1) + "ok 1"},
        {"list_user_quota 5", start, "0 00000000 " + record(40, world, 1) + record(0, world, 2),
         "ok 0"},
        {"list_user_quota 5", start + more, two + "0 00000000 00000000000000", // room for no record
         line(2) + line(1) + "ok 2"},
    });
}

using QuotasOfALostServer = smb_socket_pair;
TEST_F(QuotasOfALostServer, AreNoList) {
    const std::string one = record(0, world, 1);
    const uint32_t size = uint32_t(one.size() / 2), at = 32 + 1 + 36 + 2;
    say({1, 0xA0,
         "000000" + le32(0) + le32(size) + le32(0) + le32(at) + le32(0) + le32(size) + le32(at) +
             le32(0) + "00",
         one});
    shutdown(server.get(), SHUT_WR);
    SMB_NTQUOTA_LIST quotas(1);
    EXPECT_FALSE(cli_list_user_quota(cli, 5, quotas));
    EXPECT_TRUE(quotas.empty());
}

TEST(Quotas, PeopleReadThatThereIsNoLimit) {
    const auto shown = [](const SMB_NTQUOTA_STRUCT &quota, bool verbose, bool numeric) {
        testing::internal::CaptureStdout();
        dump_ntquota(quota, verbose, numeric);
        fflush(stdout);
        return testing::internal::GetCapturedStdout();
    };
    SMB_NTQUOTA_STRUCT quota{.qtype = QUOTA_TYPE_FS,
                             .soft_limit = 1024,
                             .hard_limit = NO_QUOTA_LIMIT,
                             .quota_flags = QUOTAS_DENY_DISK};
    EXPECT_EQ(shown(quota, false, false), "File System QUOTAS:\n"
                                          "Limits:\n"
                                          " Default Soft Limit:            1024\n"
                                          " Default Hard Limit:        NO LIMIT\n"
                                          "Quota Flags:\n"
                                          " Quotas Enabled: On\n"
                                          " Deny Disk:      On\n"
                                          " Log Soft Limit: Off\n"
                                          " Log Hard Limit: Off\n");
    EXPECT_NE(shown(quota, false, true).find(" Default Hard Limit: 18446744073709551615\n"),
              std::string::npos);
    quota = {.used_space = NO_QUOTA_LIMIT,
             .soft_limit = 1,
             .hard_limit = NO_QUOTA_LIMIT,
             .sid = {1, 1, {0, 0, 0, 0, 0, 1}, {}}};
    EXPECT_EQ(
        shown(quota, false, false),
        "S-1-1-0                       : 18446744073709551615/              1/       NO LIMIT\n");
    EXPECT_EQ(shown(quota, true, false), "Quotas for User: S-1-1-0\n"
                                         "Used Space: 18446744073709551615\n"
                                         "Soft Limit:               1\n"
                                         "Hard Limit:        NO LIMIT\n");
    quota.qtype = SMB_QUOTA_TYPE(7);
    EXPECT_EQ(shown(quota, true, false), "dump_ntquota() invalid qtype(7)\n");
}

} // namespace
