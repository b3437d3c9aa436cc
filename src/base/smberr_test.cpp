/*
 * Converts pairs and statuses in both directions, with known, unknown and ambiguous values, and
 * reads an error out of a hand-made packet.
 */
#include "base/smberr.h"

#include <gtest/gtest.h>

namespace {

TEST(Smberr, PairsOfTheOldProtocol) {
    uint8_t cls;
    uint32_t code;
    ntstatus_to_dos(NT_STATUS_PASSWORD_MUST_CHANGE, cls, code);
    EXPECT_EQ(std::pair(int(cls), code), std::pair(int(ERRSRV), 2242u));
    ntstatus_to_dos(NTSTATUS{0xC0FF1234}, cls, code);
    EXPECT_EQ(std::pair(int(cls), code), std::pair(int(ERRHRD), 31u));
    EXPECT_EQ(dos_to_ntstatus(0, 0), NT_STATUS_OK);
    EXPECT_EQ(dos_to_ntstatus(0, 5), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(dos_to_ntstatus(ERRDOS, 2), NT_STATUS_NO_SUCH_FILE);
    EXPECT_EQ(dos_to_ntstatus(ERRDOS, 1326), NT_STATUS_LOGON_FAILURE);
    EXPECT_EQ(dos_to_ntstatus(ERRSRV, 6), NT_STATUS_BAD_NETWORK_NAME);
    EXPECT_EQ(dos_to_ntstatus(ERRHRD, 31), NT_STATUS_UNSUCCESSFUL); // what no row stands for
    // Not the status that gave this pair above: both share it, and the way back settles on one.
    EXPECT_EQ(dos_to_ntstatus(ERRSRV, 2242), NT_STATUS_PASSWORD_EXPIRED);
    EXPECT_EQ(smb_dos_err_name(ERRHRD, 999), "999");
    EXPECT_EQ(smb_dos_err_name(9, 1), "Error: Unknown error class (9,1)");

    uint8_t packet[13] = {};
    packet[9] = ERRSRV;
    packet[11] = 2;
    // Only the first 17 characters, because the log level decides whether the long text follows.
    EXPECT_EQ(smb_dos_errstr(packet).substr(0, 17), "ERRSRV - ERRbadpw");
    // Byte 12, the upper half of the code, is missing.
    EXPECT_EQ(smb_dos_errstr(std::span(packet).first(12)), "");
}

} // namespace
