#include "base/nterr.h"

#include <cerrno>
#include <gtest/gtest.h>

#include "base/ads_status.h"
#include "base/smberr.h"

TEST(nterr, names_and_messages) {
    EXPECT_EQ(nt_errstr(NT_STATUS_WRONG_PASSWORD), "NT_STATUS_WRONG_PASSWORD");
    EXPECT_EQ(nt_errstr(NTSTATUS{0x80000005}), "STATUS_BUFFER_OVERFLOW");
    EXPECT_EQ(nt_errstr(NTSTATUS{0xC0020004}), "NT_STATUS_RPC_PROTSEQ_NOT_SUPPORTED");
    EXPECT_EQ(nt_errstr(NTSTATUS{0xF1020005}), "ERRinvnid");
    EXPECT_EQ(nt_errstr(NTSTATUS{0xC0FFFFFF}), "NT code 0xc0ffffff");
    EXPECT_EQ(get_friendly_nt_error_msg(NTSTATUS{0xC0000017}), "Memory allocation error");
    EXPECT_EQ(get_friendly_nt_error_msg(NTSTATUS{0xC000025A}), "Password is too short");
    EXPECT_EQ(nt_status_string_to_code("NT_STATUS_NO_SUCH_USER"), NT_STATUS_NO_SUCH_USER);
    EXPECT_EQ(nt_status_string_to_code("nt_status_no_such_user"), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(win_errstr(WERR_OK), "WERR_OK");
    EXPECT_EQ(win_errstr(WERROR{0x12345}), "DOS code 0x00012345");
    EXPECT_EQ(get_friendly_werror_msg(WERR_ACCESS_DENIED), "Access is denied");
}

TEST(nterr, mappings) {
    EXPECT_EQ(werror_to_ntstatus(WERROR{5}), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(werror_to_ntstatus(WERROR{0x1234}), NTSTATUS{0xC0001234});
    EXPECT_EQ(ntstatus_to_werror(NTSTATUS{0xC0FF1234}), WERROR{0x1234});
    EXPECT_EQ(ntstatus_to_werror(NT_STATUS_WRONG_PASSWORD), WERR_BAD_PASSWORD);
    EXPECT_EQ(map_nt_error_from_unix(0), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(map_nt_error_from_unix(ERANGE), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(map_nt_error_from_unix(ECONNREFUSED), NT_STATUS_CONNECTION_REFUSED);
    EXPECT_EQ(map_errno_from_nt_status(STATUS_MORE_ENTRIES), 0);
    EXPECT_EQ(map_errno_from_nt_status(NTSTATUS{0xC0FF1234}), EINVAL);
    EXPECT_EQ(map_nt_error_from_nsbcErr(NSBC_ERR_AUTH_ERROR), NT_STATUS_LOGON_FAILURE);
    EXPECT_EQ(map_nt_error_from_nsbcErr(nsbcErr(14)), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(nt_status_squash(NT_STATUS_WRONG_PASSWORD), NT_STATUS_LOGON_FAILURE);
    EXPECT_EQ(nt_status_squash(NT_STATUS_ACCOUNT_DISABLED), NT_STATUS_ACCOUNT_DISABLED);
}

TEST(smberr, pairs) {
    uint8_t cls;
    uint32_t code;
    ntstatus_to_dos(NT_STATUS_PASSWORD_MUST_CHANGE, cls, code);
    EXPECT_EQ(std::pair(int(cls), code), std::pair(int(ERRSRV), 2242u));
    ntstatus_to_dos(NTSTATUS{0xC0FF1234}, cls, code);
    EXPECT_EQ(std::pair(int(cls), code), std::pair(int(ERRHRD), 31u));
    EXPECT_EQ(dos_to_ntstatus(0, 0), NT_STATUS_OK);
    EXPECT_EQ(dos_to_ntstatus(0, 5), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(dos_to_ntstatus(ERRDOS, 2), NT_STATUS_NO_SUCH_FILE);
    EXPECT_EQ(dos_to_ntstatus(ERRSRV, 2242), NT_STATUS_PASSWORD_EXPIRED);
    EXPECT_EQ(smb_dos_err_name(ERRHRD, 999), "999");
    EXPECT_EQ(smb_dos_err_name(9, 1), "Error: Unknown error class (9,1)");

    uint8_t packet[13] = {};
    packet[9] = ERRSRV;
    packet[11] = 2;
    EXPECT_EQ(smb_dos_errstr(packet).substr(0, 17), "ERRSRV - ERRbadpw");
    EXPECT_EQ(smb_dos_errstr(std::span(packet).first(12)), "");
}

TEST(ads_status, refuses_the_wrong_kind) {
    EXPECT_EQ(ads_ntstatus(ads_build_nt_error(ENUM_ADS_ERROR_NT, NT_STATUS_NO_LOGON_SERVERS)),
              NT_STATUS_NO_LOGON_SERVERS);
    EXPECT_EQ(ads_build_error(ENUM_ADS_ERROR_NT, 5, 0).rc, -1);
    EXPECT_EQ(ads_ntstatus({ENUM_ADS_ERROR_LDAP, 3, 0}), NT_STATUS_UNSUCCESSFUL);
}
