#pragma once
// Names and messages of the status codes, and the ways from one kind to another. No look-up fails:
// a code without a row gives its number, or the fallback named here.
#include "base/ntstatus.h"
#include "base/werror.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

std::string nt_errstr(NTSTATUS status);                   // "NT_STATUS_WRONG_PASSWORD"
std::string get_nt_error_c_code(NTSTATUS status);         // the same, unknown: "NT_STATUS(0x%08x)"
NTSTATUS nt_status_string_to_code(std::string_view name); // unknown: NT_STATUS_UNSUCCESSFUL
std::string get_friendly_nt_error_msg(NTSTATUS status);   // a text for people, else the name

// What a peer may know of a failed logon: not whether the name or the password was wrong.
NTSTATUS nt_status_squash(NTSTATUS status);

std::string win_errstr(WERROR werror);
std::string get_friendly_werror_msg(WERROR werror);
std::string dcerpc_errstr(uint32_t fault);

NTSTATUS werror_to_ntstatus(WERROR werror);
WERROR ntstatus_to_werror(NTSTATUS status);

// errno. map_nt_error_from_unix(0) is a failure: whoever asks has one.
NTSTATUS map_nt_error_from_unix(int unix_error);
WERROR map_werror_from_unix(int unix_error);
int map_errno_from_nt_status(NTSTATUS status);

// Client of the name-service bridge.
enum [[nodiscard]] nsbcErr : int {
    NSBC_ERR_SUCCESS,
    NSBC_ERR_NOT_IMPLEMENTED,
    NSBC_ERR_UNKNOWN_FAILURE,
    NSBC_ERR_NO_MEMORY,
    NSBC_ERR_INVALID_SID,
    NSBC_ERR_INVALID_PARAM,
    NSBC_ERR_NSBRIDGE_NOT_AVAILABLE,
    NSBC_ERR_DOMAIN_NOT_FOUND,
    NSBC_ERR_INVALID_RESPONSE,
    NSBC_ERR_NSS_ERROR,
    NSBC_ERR_AUTH_ERROR,
    NSBC_ERR_UNKNOWN_USER,
    NSBC_ERR_UNKNOWN_GROUP,
    NSBC_ERR_PWD_CHANGE_FAILED,
};
NTSTATUS map_nt_error_from_nsbcErr(nsbcErr error);

// Built without a PAM library: success and failure are all that passes.
NTSTATUS pam_to_nt_status(int pam_error);
int nt_status_to_pam(NTSTATUS status);
