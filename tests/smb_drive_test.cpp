// The SMB client against fake_server, both as programs: all but the network is real.
#include "run_tool.h"

namespace {

struct SmbDrive : testing::Test {
    const std::string folder = test_directory();

    std::string noted() const { return content(folder + "/seen"); }
    // What the drive answers to these lines.
    std::string drive(const std::string &server, const std::string &arguments,
                      const std::string &lines) const {
        std::ofstream(folder + "/lines") << lines;
        return output_of("ZERIRO_PROG='" + programs + "/fake_server --log " + folder + "/seen " +
                         server + "' " + programs + "/smb_drive " + arguments +
                         " 127.0.0.1 'IPC$' < " + folder + "/lines 2> /dev/null");
    }
};

} // namespace

TEST_F(SmbDrive, APasswordChangesOnEveryKindOfServer) {
    std::ofstream(folder + "/lan.conf") << "[global]\n client NTLMv2 auth = yes\n";
    for (const std::string server : {"", "--no-extended"})
        for (const std::string signing : {"off", "on", "required"})
            for (const std::string config : {"/dev/null", "lan.conf"}) {
                std::filesystem::remove(folder + "/seen");
                EXPECT_EQ(drive("--user games:OldPass1 --signing " + signing + " " + server,
                                "-c " + (std::filesystem::path(folder) / config).string() +
                                    " -U games%OldPass1",
                                "oem_change_password games NewPass2 OldPass1\n"
                                "oem_change_password games x wrong\n"
                                "errstr\n"),
                          "ready\nok\nfail\n"
                          "ok RAP86:%20The%20specified%20password%20is%20invalid\n");
                EXPECT_EQ(noted(), "logon games NT_STATUS_OK\npassword games NewPass2\n");
            }
}

TEST_F(SmbDrive, ALogonThatFailsIsNoConnection) {
    const std::string user = " --user alice:Word1:0xC0000071 ";
    EXPECT_EQ(drive(user, "-U alice%wrong", "errstr\n"), "fail\n");
    EXPECT_EQ(drive(user, "-U alice%Word1", "errstr\n"), "fail\n");
    EXPECT_EQ(noted(), "logon alice NT_STATUS_LOGON_FAILURE\n"
                       "logon alice NT_STATUS_PASSWORD_EXPIRED\n");
    EXPECT_EQ(drive(user, "", "echo 2 0102\n"), "ready\nok\n");
}

TEST_F(SmbDrive, TheServerAnswersByHeart) {
    std::ofstream(folder + "/answers") << "smb 04 0 - -\n"
                                          "smb 04 1/6 - -\n"
                                          "rap 0 0 0000001001000100 "
                                          "4441544100000000000000000000000014100000"
                                          "46696c657300\n"
                                          "trans2 3 0 - 070000000000000000000000\n";
    EXPECT_EQ(drive("--answers " + folder + "/answers --requests " + folder + "/requests", "",
                    "close 5\nclose 6\nRNetShareEnum\nget_fs_attr_info\nclose 7\n"),
              "ready\nok\nfail ERRbadfid\n> DATA 0 Files\nok 1\nok 7\n"
              "fail NT_STATUS_NOT_IMPLEMENTED\n");
    EXPECT_EQ(content(folder + "/requests"), "smb 04 0500ffffffff -\n"
                                             "smb 04 0600ffffffff -\n"
                                             "rap 0 000057724c65680042313342577a000100e0ff -\n"
                                             "trans2 3 0501 -\n"
                                             "smb 04 0700ffffffff -\n");
}

TEST_F(SmbDrive, AShareIsConnectedOnce) {
    EXPECT_EQ(
        drive("", "", "cm_open 127.0.0.1 data\ncm_open 127.0.0.1 DATA\ncm_open 127.0.0.1 ipc$\n"),
        "ready\nok 127.0.0.1 data\nok 127.0.0.1 data\nok 127.0.0.1 IPC$\n");
    EXPECT_EQ(noted(), "logon - NT_STATUS_OK\nlogon - NT_STATUS_OK\n");
}

TEST_F(SmbDrive, OldProtocolsAreSpokenOnRequest) {
    EXPECT_EQ(drive("--dialect 6", "-m LANMAN2", "echo 1 0102\n"), "ready\nok\n");
    EXPECT_EQ(drive("", "-m LANMAN2", "echo 1 0102\n"), "fail\n"); // it insists on a newer one
}
