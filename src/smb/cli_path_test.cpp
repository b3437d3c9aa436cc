#include "smb/by_heart.h"
#include "smb/cli_path.h"
#include "smb/socket_pair.h"

namespace {

TEST(Paths, EachOperationIsOneRequest) {
    expect_operations({
        {"mkdir a", "smb 00 - 0461000000", "0 - -", "ok"},
        {"mkdir a", "smb 00 - 0461000000", "0xc0000035 - -",
         "fail NT_STATUS_OBJECT_NAME_COLLISION"},
        {"rmdir a", "smb 01 - 0461000000", "0 - -", "ok"},
        {"unlink a* 6", "smb 06 0600 0461002a000000", "0 - -", "ok"},
        {"rename a b", "smb 07 1600 0461000000040062000000", "0 - -", "ok"},
        {"ntrename a b", "smb a5 1600040100000000 0461000000040062000000", "0 - -", "ok"},
        {"nt_hardlink a b", "smb a5 1600030100000000 0461000000040062000000", "0 - -", "ok"},
        {"chkpath a\\\\", "smb 10 - 0461000000", "0 - -", "ok"},
        {"chkpath \\\\", "smb 10 - 045c000000", "0 - -", "ok"},
        {"chkpath -", "smb 10 - 045c000000", "0 - -", "ok"},
        {"ctemp a", "smb 0e 0000ffffffff 0461000000", "0 0500 746d703100", "ok 5 tmp1"},
        {"ctemp a", "smb 0e 0000ffffffff 0461000000", "0 0500 74", "fail NT_STATUS_DATA_ERROR"},
        {"dskattr", "smb 80 - -", "0 6400080000022800 -", "ok 4096 100 40"},
    });
}

TEST(Paths, TimesAreWrittenInThreeWays) { // 1000000000 is 2001-09-09 01:46:40, as a date 292b d40d
    const std::string date = "292bd40d";
    expect_operations({
        {"getatr a", "smb 08 - 0461000000", "0 210000ca9a3b70110100 -", "ok 33 70000 1000000000"},
        {"getatr a", "smb 08 - 0461000000", "0 210000ca9a3b7011 -", "ok 33 4464 1000000000"},
        {"getatr a", "smb 08 - 0461000000", "0 210000ca9a3b -",
         "fail NT_STATUS_INVALID_NETWORK_RESPONSE"},
        {"setatr a 32 1000000000", "smb 09 200000ca9a3b00000000000000000000 046100000004000000",
         "0 - -", "ok"},
        {"getattrE 5", "smb 23 0500 -",
         "0 " + date + "292bd50d" + "292bd60d" + "0000010000000200" + "2000 -",
         "ok 32 65536 1000000000 1000000002 1000000004"},
        {"setattrE 5 0 0 1000000000", "smb 22 05000000000000000000" + date + " -", "0 - -", "ok"},
    });
}

TEST(Paths, WithoutUnicodeANameThatHasNoFormIsNotSent) {
    expect_operations(
        {
            {"rename a b", "smb 07 1600 046100046200", "0 - -", "ok"},
            {"setatr a 0 0", "smb 09 00000000000000000000000000000000 0461000400", "0 - -", "ok"},
            {"unlink \u0436 0", "", "", "fail NT_STATUS_NO_MEMORY"},
            {"qpathinfo2 \u0436", "", "", "fail"},
            {"posix_unlink \u0436", "", "", "fail NT_STATUS_NO_MEMORY"},
            {"list \u0436 0", "", "", "fail"},
        },
        without_unicode());
}

using PathsOnALoop = smb_socket_pair;
TEST_F(PathsOnALoop, TimesAreThoseOfTheZoneInWhichTheyWereAskedFor) {
    say({1, 0x08, "210000ca9a3b70110100"});
    evhub_req *req = cli_getatr_send(frame, ev, cli, "a");
    cli->server_zone = 3600;
    ASSERT_TRUE(evhub_req_poll(req, ev));
    dos_attributes found;
    EXPECT_EQ(cli_getatr_recv(req, found), NT_STATUS_OK);
    EXPECT_EQ(found.written, 1000000000);
}

} // namespace
