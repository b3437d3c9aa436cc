/*
 * Checks that NTSTATUS, WERROR, errno and nsbcErr codes turn into the expected names, messages and
 * codes of the other kinds. The first test covers texts, the second mappings. Both also use codes
 * without a result of their own, because callers depend on the fallbacks too.
 */
#include "base/nterr.h"

#include <cerrno>
#include <gtest/gtest.h>

namespace {

TEST(Nterr, NamesAndMessages) {
    EXPECT_EQ(nt_errstr(NT_STATUS_WRONG_PASSWORD), "NT_STATUS_WRONG_PASSWORD");
    EXPECT_EQ(nt_errstr(NTSTATUS{0x80000005}), "STATUS_BUFFER_OVERFLOW");
    EXPECT_EQ(nt_errstr(NTSTATUS{0xC0020004}), "NT_STATUS_RPC_PROTSEQ_NOT_SUPPORTED");
    EXPECT_EQ(nt_errstr(NTSTATUS{0xF1020005}), "ERRinvnid");
    // A code without a name still gives a text that holds the number, with hex digits in lower
    // case.
    EXPECT_EQ(nt_errstr(NTSTATUS{0xC0FFFFFF}), "NT code 0xc0ffffff");
    EXPECT_EQ(get_friendly_nt_error_msg(NTSTATUS{0xC0000017}), "Memory allocation error");
    EXPECT_EQ(get_friendly_nt_error_msg(NTSTATUS{0xC000025A}), "Password is too short");
    EXPECT_EQ(nt_status_string_to_code("NT_STATUS_NO_SUCH_USER"), NT_STATUS_NO_SUCH_USER);
    // Upper and lower case differ in names, and a name that is not found gives an error code, so
    // it cannot pass for success.
    EXPECT_EQ(nt_status_string_to_code("nt_status_no_such_user"), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(win_errstr(WERR_OK), "WERR_OK");
    EXPECT_EQ(win_errstr(WERROR{2}), "WERR_BADFILE");
    EXPECT_EQ(win_errstr(WERROR{0x10B}), "WERR_DIRECTORY");
    EXPECT_EQ(win_errstr(WERROR{0x12345}), "DOS code 0x00012345");
    EXPECT_EQ(get_friendly_werror_msg(WERR_ACCESS_DENIED), "Access is denied");
    EXPECT_EQ(get_friendly_werror_msg(WERROR{3}), "Path not found");
    EXPECT_EQ(get_friendly_werror_msg(WERROR{0x12345}), "DOS code 0x00012345");
}

TEST(Nterr, Mappings) {
    EXPECT_EQ(werror_to_ntstatus(WERROR{5}), NT_STATUS_ACCESS_DENIED);
    // Without a special mapping the number goes under 0xC0000000. The way back keeps the low 16
    // bits: 0xC0FF1234 gives 0x1234.
    EXPECT_EQ(werror_to_ntstatus(WERROR{0x1234}), NTSTATUS{0xC0001234});
    EXPECT_EQ(werror_to_ntstatus(WERR_FILE_EXISTS), NT_STATUS_OBJECT_NAME_COLLISION);
    EXPECT_EQ(werror_to_ntstatus(WERR_NOT_FOUND), NT_STATUS_NOT_FOUND);
    EXPECT_EQ(ntstatus_to_werror(NT_STATUS_NOT_FOUND), WERR_NOT_FOUND);
    EXPECT_EQ(ntstatus_to_werror(NTSTATUS{0xC0FF1234}), WERROR{0x1234});
    EXPECT_EQ(ntstatus_to_werror(NT_STATUS_WRONG_PASSWORD), WERR_BAD_PASSWORD);
    // An errno of 0 is no success here: whoever asks for an error gets one.
    EXPECT_EQ(map_nt_error_from_unix(0), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(map_nt_error_from_unix(ERANGE), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(map_werror_from_unix(ENOTDIR), WERROR{267}); // not the end of a listing
    EXPECT_EQ(map_nt_error_from_unix(ECONNREFUSED), NT_STATUS_CONNECTION_REFUSED);
    EXPECT_EQ(map_errno_from_nt_status(STATUS_MORE_ENTRIES), 0);
    EXPECT_EQ(map_errno_from_nt_status(NTSTATUS{0xC0FF1234}), EINVAL);
    EXPECT_EQ(map_nt_error_from_nsbcErr(NSBC_ERR_AUTH_ERROR), NT_STATUS_LOGON_FAILURE);
    EXPECT_EQ(map_nt_error_from_nsbcErr(nsbcErr(14)), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(nt_status_squash(NT_STATUS_WRONG_PASSWORD), NT_STATUS_LOGON_FAILURE);
    EXPECT_EQ(nt_status_squash(NT_STATUS_ACCOUNT_DISABLED), NT_STATUS_ACCOUNT_DISABLED);
}

} // namespace
