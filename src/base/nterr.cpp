#include "base/nterr.h"

#include "base/debug.h"
#include "base/smberr.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstring>

// In all tables the first matching row wins, so their order is part of the answer.

// A code with its name or its message. The text lies in the row: pointers would have to be
// relocated at every start of the program.
template <class CODE, size_t SIZE> struct named_code {
    char name[SIZE];
    CODE code;
};

static const struct {
    char name[44];
    NTSTATUS code;
    WERROR werror; // WERR_OK: none of its own
} nt_errs[] = {
#define X(name, code, windows) {#name, name, WERROR{windows}},
#include "base/nt_names.inc"
#undef X
};

static const named_code<WERROR, 72> dos_errs[] = {
#define X(name, code) {#name, WERROR{code}},
#define AGAIN(name, code) {#name, WERROR{code}},
#include "base/werr_names.inc"
#include "base/werr_published.inc"
#undef X
#undef AGAIN
};

static const named_code<NTSTATUS, 40> nt_err_desc[] = {
    {"Success", NT_STATUS_OK},
    {"Undetermined error", NT_STATUS_UNSUCCESSFUL},
    {"Access denied", NT_STATUS_ACCESS_DENIED},
    {"Account locked out", NT_STATUS_ACCOUNT_LOCKED_OUT},
    {"Must change password", NT_STATUS_PASSWORD_MUST_CHANGE},
    {"Password is too short", NT_STATUS_PWD_TOO_SHORT},
    {"Password is too recent", NT_STATUS_PWD_TOO_RECENT},
    {"Password history conflict", NT_STATUS_PWD_HISTORY_CONFLICT},
    {"No logon servers", NT_STATUS_NO_LOGON_SERVERS},
    {"Improperly formed account name", NT_STATUS_INVALID_ACCOUNT_NAME},
    {"User exists", NT_STATUS_USER_EXISTS},
    {"No such user", NT_STATUS_NO_SUCH_USER},
    {"Group exists", NT_STATUS_GROUP_EXISTS},
    {"No such group", NT_STATUS_NO_SUCH_GROUP},
    {"Member not in group", NT_STATUS_MEMBER_NOT_IN_GROUP},
    {"Wrong Password", NT_STATUS_WRONG_PASSWORD},
    {"Ill formed password", NT_STATUS_ILL_FORMED_PASSWORD},
    {"Password restriction", NT_STATUS_PASSWORD_RESTRICTION},
    {"Logon failure", NT_STATUS_LOGON_FAILURE},
    {"Account restriction", NT_STATUS_ACCOUNT_RESTRICTION},
    {"Invalid logon hours", NT_STATUS_INVALID_LOGON_HOURS},
    {"Invalid workstation", NT_STATUS_INVALID_WORKSTATION},
    {"Password expired", NT_STATUS_PASSWORD_EXPIRED},
    {"Account disabled", NT_STATUS_ACCOUNT_DISABLED},
    {"Memory allocation error", NT_STATUS_NO_MEMORY},
    {"No domain controllers located", NT_STATUS_DOMAIN_CONTROLLER_NOT_FOUND},
    {"Named pipe not available", NT_STATUS_PIPE_NOT_AVAILABLE},
    {"Not implemented", NT_STATUS_NOT_IMPLEMENTED},
    {"Invalid information class", NT_STATUS_INVALID_INFO_CLASS},
    {"Information length mismatch", NT_STATUS_INFO_LENGTH_MISMATCH},
    {"Access violation", NT_STATUS_ACCESS_VIOLATION},
    {"Invalid handle", NT_STATUS_INVALID_HANDLE},
    {"Invalid parameter", NT_STATUS_INVALID_PARAMETER},
    {"No memory", NT_STATUS_NO_MEMORY},
    {"Buffer too small", NT_STATUS_BUFFER_TOO_SMALL},
    {"Revision mismatch", NT_STATUS_REVISION_MISMATCH},
    {"No such logon session", NT_STATUS_NO_SUCH_LOGON_SESSION},
    {"No such privilege", NT_STATUS_NO_SUCH_PRIVILEGE},
    {"Procedure not found", NT_STATUS_PROCEDURE_NOT_FOUND},
    {"Server disabled", NT_STATUS_SERVER_DISABLED},
    {"Invalid pipe state", NT_STATUS_INVALID_PIPE_STATE},
    {"Named pipe busy", NT_STATUS_PIPE_BUSY},
    {"Illegal function", NT_STATUS_ILLEGAL_FUNCTION},
    {"Named pipe dicconnected", NT_STATUS_PIPE_DISCONNECTED},
    {"Named pipe closing", NT_STATUS_PIPE_CLOSING},
    {"Remote host not listening", NT_STATUS_REMOTE_NOT_LISTENING},
    {"Duplicate name on network", NT_STATUS_DUPLICATE_NAME},
    {"Print queue is full", NT_STATUS_PRINT_QUEUE_FULL},
    {"No print spool space available", NT_STATUS_NO_SPOOL_SPACE},
    {"The network name cannot be found", NT_STATUS_BAD_NETWORK_NAME},
    {"The connection was refused", NT_STATUS_CONNECTION_REFUSED},
    {"Too many names", NT_STATUS_TOO_MANY_NAMES},
    {"Too many sessions", NT_STATUS_TOO_MANY_SESSIONS},
    {"Invalid server state", NT_STATUS_INVALID_SERVER_STATE},
    {"Invalid domain state", NT_STATUS_INVALID_DOMAIN_STATE},
    {"Invalid domain role", NT_STATUS_INVALID_DOMAIN_ROLE},
    {"No such domain", NT_STATUS_NO_SUCH_DOMAIN},
    {"Domain exists", NT_STATUS_DOMAIN_EXISTS},
    {"Domain limit exceeded", NT_STATUS_DOMAIN_LIMIT_EXCEEDED},
    {"Bad logon session state", NT_STATUS_BAD_LOGON_SESSION_STATE},
    {"Logon session collision", NT_STATUS_LOGON_SESSION_COLLISION},
    {"Invalid logon type", NT_STATUS_INVALID_LOGON_TYPE},
    {"Cancelled", NT_STATUS_CANCELLED},
    {"Invalid computer name", NT_STATUS_INVALID_COMPUTER_NAME},
    {"Logon server conflict", NT_STATUS_LOGON_SERVER_CONFLICT},
    {"Time difference at domain controller", NT_STATUS_TIME_DIFFERENCE_AT_DC},
    {"Pipe broken", NT_STATUS_PIPE_BROKEN},
    {"Registry corrupt", NT_STATUS_REGISTRY_CORRUPT},
    {"Too many secrets", NT_STATUS_TOO_MANY_SECRETS},
    {"Too many SIDs", NT_STATUS_TOO_MANY_SIDS},
    {"Lanmanager cross encryption required", NT_STATUS_LM_CROSS_ENCRYPTION_REQUIRED},
    {"Log file full", NT_STATUS_LOG_FILE_FULL},
    {"No trusted LSA secret", NT_STATUS_NO_TRUST_LSA_SECRET},
    {"No trusted SAM account", NT_STATUS_NO_TRUST_SAM_ACCOUNT},
    {"Trusted domain failure", NT_STATUS_TRUSTED_DOMAIN_FAILURE},
    {"Trust relationship failure", NT_STATUS_TRUSTED_RELATIONSHIP_FAILURE},
    {"Trust failure", NT_STATUS_TRUST_FAILURE},
    {"Netlogon service not started", NT_STATUS_NETLOGON_NOT_STARTED},
    {"Account expired", NT_STATUS_ACCOUNT_EXPIRED},
    {"Network credential conflict", NT_STATUS_NETWORK_CREDENTIAL_CONFLICT},
    {"Remote session limit", NT_STATUS_REMOTE_SESSION_LIMIT},
    {"No logon interdomain trust account", NT_STATUS_NOLOGON_INTERDOMAIN_TRUST_ACCOUNT},
    {"No logon workstation trust account", NT_STATUS_NOLOGON_WORKSTATION_TRUST_ACCOUNT},
    {"No logon server trust account", NT_STATUS_NOLOGON_SERVER_TRUST_ACCOUNT},
    {"Domain trust inconsistent", NT_STATUS_DOMAIN_TRUST_INCONSISTENT},
    {"No user session key available", NT_STATUS_NO_USER_SESSION_KEY},
    {"User session deleted", NT_STATUS_USER_SESSION_DELETED},
    {"Insufficient server resources", NT_STATUS_INSUFF_SERVER_RESOURCES},
    {"Insufficient logon information", NT_STATUS_INSUFFICIENT_LOGON_INFO},
    {"License quota exceeded", NT_STATUS_LICENSE_QUOTA_EXCEEDED},
    {"No more files", STATUS_NO_MORE_FILES},
};

static const named_code<WERROR, 72> dos_err_strs[] = {
    {"Success", WERR_OK},
    {"Access is denied", WERR_ACCESS_DENIED},
    {"Invalid parameter", WERR_INVALID_PARAM},
    {"Not supported", WERR_NOT_SUPPORTED},
    {"A bad password was supplied", WERR_BAD_PASSWORD},
    {"Out of memory", WERR_NOMEM},
    {"No logon servers found", WERR_NO_LOGON_SERVERS},
    {"No such logon session", WERR_NO_SUCH_LOGON_SESSION},
    {"A domain controller could not be found", WERR_DOMAIN_CONTROLLER_NOT_FOUND},
    {"A domain controller could not be found", WERR_DCNOTFOUND},
    {"Join failed", WERR_SETUP_NOT_JOINED},
    {"Machine is already joined", WERR_SETUP_ALREADY_JOINED},
    {"Machine is a Domain Controller", WERR_SETUP_DOMAIN_CONTROLLER},
    {"Invalid logon credentials", WERR_LOGON_FAILURE},
    {"The user account already exists.", WERR_USEREXISTS},
    {"The password must be changed", WERR_PASSWORD_MUST_CHANGE},
    {"Account locked out", WERR_ACCOUNT_LOCKED_OUT},
    {"Time difference between client and server", WERR_TIME_SKEW},
    {"User already exists", WERR_USER_ALREADY_EXISTS},
    {"Password does not meet restrictions", WERR_PASSWORD_RESTRICTION},
    {"Could not map names to SIDs", WERR_NONE_MAPPED},
    {"No such User", WERR_NO_SUCH_USER},
    {"Group already exists", WERR_GROUP_EXISTS},
    {"No such Group", WERR_NO_SUCH_GROUP},
    {"The account's primary group is invalid", WERR_INVALID_PRIMARY_GROUP},
    {"An invalid distinguished name was specified for this replication", WERR_DS_DRA_BAD_DN},
    {"An invalid naming context was specified for this replication operation", WERR_DS_DRA_BAD_NC},
    {"The current password is incorrect", WERR_WRONG_PASSWORD},
};

static const named_code<uint32_t, 32> dcerpc_faults[] = {
    {"DCERPC_FAULT_OP_RNG_ERROR", 0x1C010002},
    {"DCERPC_FAULT_UNK_IF", 0x1C010003},
    {"DCERPC_FAULT_NDR", 0x6F7},
    {"DCERPC_FAULT_INVALID_TAG", 0x1C000006},
    {"DCERPC_FAULT_CONTEXT_MISMATCH", 0x1C00001A},
    {"DCERPC_FAULT_OTHER", 0x1},
    {"DCERPC_FAULT_ACCESS_DENIED", 0x5},
};

static const struct {
    int error;
    NTSTATUS status;
} unix_dos_nt_errmap[] = {
    {EPERM, NT_STATUS_ACCESS_DENIED},
    {EACCES, NT_STATUS_ACCESS_DENIED},
    {ENOENT, NT_STATUS_OBJECT_NAME_NOT_FOUND},
    {ENOTDIR, NT_STATUS_NOT_A_DIRECTORY},
    {EIO, NT_STATUS_IO_DEVICE_ERROR},
    {EBADF, NT_STATUS_INVALID_HANDLE},
    {EINVAL, NT_STATUS_INVALID_PARAMETER},
    {EEXIST, NT_STATUS_OBJECT_NAME_COLLISION},
    {ENFILE, NT_STATUS_TOO_MANY_OPENED_FILES},
    {EMFILE, NT_STATUS_TOO_MANY_OPENED_FILES},
    {ENOSPC, NT_STATUS_DISK_FULL},
    {ENOMEM, NT_STATUS_NO_MEMORY},
    {EISDIR, NT_STATUS_FILE_IS_A_DIRECTORY},
    {EMLINK, NT_STATUS_TOO_MANY_LINKS},
    {EINTR, NT_STATUS_RETRY},
    {ENOSYS, NT_STATUS_NOT_SUPPORTED},
    {ELOOP, NT_STATUS_OBJECT_PATH_NOT_FOUND},
    {EDQUOT, NT_STATUS_DISK_FULL},
    {ENOTEMPTY, NT_STATUS_DIRECTORY_NOT_EMPTY},
    {EXDEV, NT_STATUS_NOT_SAME_DEVICE},
    {EROFS, NT_STATUS_ACCESS_DENIED},
    {ENAMETOOLONG, NT_STATUS_OBJECT_NAME_INVALID},
    {EFBIG, NT_STATUS_DISK_FULL},
    {ENOBUFS, NT_STATUS_INSUFFICIENT_RESOURCES},
    {EAGAIN, NT_STATUS_NETWORK_BUSY},
    {EADDRINUSE, NT_STATUS_ADDRESS_ALREADY_ASSOCIATED},
    {ENETUNREACH, NT_STATUS_NETWORK_UNREACHABLE},
    {EHOSTUNREACH, NT_STATUS_HOST_UNREACHABLE},
    {ECONNREFUSED, NT_STATUS_CONNECTION_REFUSED},
    {ETIMEDOUT, NT_STATUS_IO_TIMEOUT},
    {ECONNABORTED, NT_STATUS_CONNECTION_ABORTED},
    {ECONNRESET, NT_STATUS_CONNECTION_RESET},
    {ENODEV, NT_STATUS_DEVICE_DOES_NOT_EXIST},
    {EPIPE, NT_STATUS_PIPE_BROKEN},
    {EAGAIN, NT_STATUS_NETWORK_BUSY},
    {ENODATA, NT_STATUS_NOT_FOUND},
    {ECANCELED, NT_STATUS_CANCELLED},
};

static const struct {
    NTSTATUS status;
    int error;
} nt_errno_map[] = {
    {NT_STATUS_ACCESS_VIOLATION, EACCES},
    {NT_STATUS_INVALID_HANDLE, EBADF},
    {NT_STATUS_ACCESS_DENIED, EACCES},
    {NT_STATUS_OBJECT_NAME_NOT_FOUND, ENOENT},
    {NT_STATUS_OBJECT_PATH_NOT_FOUND, ENOENT},
    {NT_STATUS_SHARING_VIOLATION, EBUSY},
    {NT_STATUS_OBJECT_PATH_INVALID, ENOTDIR},
    {NT_STATUS_OBJECT_NAME_COLLISION, EEXIST},
    {NT_STATUS_PATH_NOT_COVERED, ENOENT},
    {NT_STATUS_UNSUCCESSFUL, EINVAL},
    {NT_STATUS_NOT_IMPLEMENTED, ENOSYS},
    {NT_STATUS_IN_PAGE_ERROR, EFAULT},
    {NT_STATUS_BAD_NETWORK_NAME, ENOENT},
    {NT_STATUS_PAGEFILE_QUOTA, EDQUOT},
    {NT_STATUS_QUOTA_EXCEEDED, EDQUOT},
    {NT_STATUS_REGISTRY_QUOTA_LIMIT, EDQUOT},
    {NT_STATUS_LICENSE_QUOTA_EXCEEDED, EDQUOT},
    {NT_STATUS_TIMER_NOT_CANCELED, ETIME},
    {NT_STATUS_INVALID_PARAMETER, EINVAL},
    {NT_STATUS_NO_SUCH_DEVICE, ENODEV},
    {NT_STATUS_NO_SUCH_FILE, ENOENT},
    {NT_STATUS_END_OF_FILE, ENODATA},
    {NT_STATUS_NO_MEDIA_IN_DEVICE, ENOMEDIUM},
    {NT_STATUS_NO_MEDIA, ENOMEDIUM},
    {NT_STATUS_NONEXISTENT_SECTOR, ESPIPE},
    {NT_STATUS_NO_MEMORY, ENOMEM},
    {NT_STATUS_CONFLICTING_ADDRESSES, EADDRINUSE},
    {NT_STATUS_NOT_MAPPED_VIEW, EINVAL},
    {NT_STATUS_UNABLE_TO_FREE_VM, EADDRINUSE},
    {NT_STATUS_ACCESS_DENIED, EACCES},
    {NT_STATUS_BUFFER_TOO_SMALL, ENOBUFS},
    {NT_STATUS_WRONG_PASSWORD, EACCES},
    {NT_STATUS_LOGON_FAILURE, EACCES},
    {NT_STATUS_INVALID_WORKSTATION, EACCES},
    {NT_STATUS_INVALID_LOGON_HOURS, EACCES},
    {NT_STATUS_PASSWORD_EXPIRED, EACCES},
    {NT_STATUS_ACCOUNT_DISABLED, EACCES},
    {NT_STATUS_DISK_FULL, ENOSPC},
    {NT_STATUS_INVALID_PIPE_STATE, EPIPE},
    {NT_STATUS_PIPE_BUSY, EPIPE},
    {NT_STATUS_PIPE_DISCONNECTED, EPIPE},
    {NT_STATUS_PIPE_NOT_AVAILABLE, ENOSYS},
    {NT_STATUS_FILE_IS_A_DIRECTORY, EISDIR},
    {NT_STATUS_NOT_SUPPORTED, ENOSYS},
    {NT_STATUS_NOT_A_DIRECTORY, ENOTDIR},
    {NT_STATUS_DIRECTORY_NOT_EMPTY, ENOTEMPTY},
    {NT_STATUS_NETWORK_UNREACHABLE, ENETUNREACH},
    {NT_STATUS_HOST_UNREACHABLE, EHOSTUNREACH},
    {NT_STATUS_CONNECTION_ABORTED, ECONNABORTED},
    {NT_STATUS_CONNECTION_REFUSED, ECONNREFUSED},
    {NT_STATUS_TOO_MANY_LINKS, EMLINK},
    {NT_STATUS_NETWORK_BUSY, EBUSY},
    {NT_STATUS_DEVICE_DOES_NOT_EXIST, ENODEV},
    {NT_STATUS_DLL_NOT_FOUND, ELIBACC},
    {NT_STATUS_PIPE_BROKEN, EPIPE},
    {NT_STATUS_REMOTE_NOT_LISTENING, ECONNREFUSED},
    {NT_STATUS_NETWORK_ACCESS_DENIED, EACCES},
    {NT_STATUS_TOO_MANY_OPENED_FILES, EMFILE},
    {NT_STATUS_DEVICE_PROTOCOL_ERROR, EPROTO},
    {NT_STATUS_FLOAT_OVERFLOW, ERANGE},
    {NT_STATUS_FLOAT_UNDERFLOW, ERANGE},
    {NT_STATUS_INTEGER_OVERFLOW, ERANGE},
    {NT_STATUS_MEDIA_WRITE_PROTECTED, EROFS},
    {NT_STATUS_PIPE_CONNECTED, EISCONN},
    {NT_STATUS_MEMORY_NOT_ALLOCATED, EFAULT},
    {NT_STATUS_FLOAT_INEXACT_RESULT, ERANGE},
    {NT_STATUS_ILL_FORMED_PASSWORD, EACCES},
    {NT_STATUS_PASSWORD_RESTRICTION, EACCES},
    {NT_STATUS_ACCOUNT_RESTRICTION, EACCES},
    {NT_STATUS_PORT_CONNECTION_REFUSED, ECONNREFUSED},
    {NT_STATUS_NAME_TOO_LONG, ENAMETOOLONG},
    {NT_STATUS_REMOTE_DISCONNECT, ESHUTDOWN},
    {NT_STATUS_CONNECTION_DISCONNECTED, ECONNABORTED},
    {NT_STATUS_CONNECTION_RESET, ENETRESET},
    {NT_STATUS_IP_ADDRESS_CONFLICT1, ENOTUNIQ},
    {NT_STATUS_IP_ADDRESS_CONFLICT2, ENOTUNIQ},
    {NT_STATUS_PORT_MESSAGE_TOO_LONG, EMSGSIZE},
    {NT_STATUS_PROTOCOL_UNREACHABLE, ENOPROTOOPT},
    {NT_STATUS_ADDRESS_ALREADY_EXISTS, EADDRINUSE},
    {NT_STATUS_PORT_UNREACHABLE, EHOSTUNREACH},
    {NT_STATUS_IO_TIMEOUT, ETIMEDOUT},
    {NT_STATUS_RETRY, EAGAIN},
    {NT_STATUS_DUPLICATE_NAME, ENOTUNIQ},
    {NT_STATUS_NET_WRITE_FAULT, ECOMM},
    {NT_STATUS_NOT_SAME_DEVICE, EXDEV},
};

static const NTSTATUS nsbc_errors[] = {
    NT_STATUS_OK,
    NT_STATUS_NOT_IMPLEMENTED,
    NT_STATUS_UNSUCCESSFUL,
    NT_STATUS_NO_MEMORY,
    NT_STATUS_INVALID_SID,
    NT_STATUS_INVALID_PARAMETER,
    NT_STATUS_SERVER_DISABLED,
    NT_STATUS_NO_SUCH_DOMAIN,
    NT_STATUS_INVALID_NETWORK_RESPONSE,
    NT_STATUS_INTERNAL_ERROR,
    NT_STATUS_LOGON_FAILURE,
    NT_STATUS_NO_SUCH_USER,
    NT_STATUS_NO_SUCH_GROUP,
    NT_STATUS_PASSWORD_RESTRICTION,
};

// The name of a code, or null.
template <class ROWS, class CODE> static const char *find_name(const ROWS &rows, CODE code) {
    for (const auto &row : rows)
        if (row.code == code)
            return row.name;
    return nullptr;
}

static std::string number(const char *text, uint32_t code) {
    char digits[12];
    snprintf(digits, sizeof digits, "0x%08x", code);
    return text + std::string(digits);
}

std::string nt_errstr(NTSTATUS status) {
    if (NT_STATUS_IS_DOS(status))
        return smb_dos_err_name(NT_STATUS_DOS_CLASS(status), NT_STATUS_DOS_CODE(status));
    const char *name = find_name(nt_errs, status);
    return name ? name : number("NT code ", uint32_t(status));
}

std::string get_nt_error_c_code(NTSTATUS status) {
    const char *name = find_name(nt_errs, status);
    return name ? name : number("NT_STATUS(", uint32_t(status)) + ")";
}

NTSTATUS nt_status_string_to_code(std::string_view name) {
    for (const auto &row : nt_errs)
        if (name == row.name)
            return row.code;
    return NT_STATUS_UNSUCCESSFUL;
}

std::string get_friendly_nt_error_msg(NTSTATUS status) {
    const char *text = find_name(nt_err_desc, status);
    return text ? text : nt_errstr(status);
}

NTSTATUS nt_status_squash(NTSTATUS status) {
    return status == NT_STATUS_NO_SUCH_USER || status == NT_STATUS_WRONG_PASSWORD
               ? NT_STATUS_LOGON_FAILURE
               : status;
}

std::string win_errstr(WERROR werror) {
    const char *name = find_name(dos_errs, werror);
    return name ? name : number("DOS code ", uint32_t(werror));
}

std::string get_friendly_werror_msg(WERROR werror) {
    if (const char *text = find_name(dos_err_strs, werror))
        return text;
    std::string text = win_errstr(werror);
    if (!text.starts_with("WERR_"))
        return text;
    text.erase(0, strlen("WERR_"));
    std::replace(text.begin(), text.end(), '_', ' ');
    std::transform(text.begin() + 1, text.end(), text.begin() + 1, tolower);
    return text;
}

std::string dcerpc_errstr(uint32_t fault) {
    const char *name = find_name(dcerpc_faults, fault);
    return name ? name : number("DCERPC fault ", fault);
}

WERROR ntstatus_to_werror(NTSTATUS status) {
    if (status == NT_STATUS_OK)
        return WERR_OK;
    for (const auto &row : nt_errs)
        if (row.code == status && row.werror != WERR_OK)
            return row.werror;
    return WERROR{uint32_t(status) & 0xFFFF};
}

NTSTATUS werror_to_ntstatus(WERROR werror) {
    // An error that several statuses share, or none has, stands for one of these.
    static const struct {
        WERROR werror;
        NTSTATUS status;
    } first_rows[] = {
        {WERR_BADFILE, NT_STATUS_OBJECT_NAME_NOT_FOUND},
        {WERROR{3}, NT_STATUS_OBJECT_PATH_INVALID},
        {WERR_ACCESS_DENIED, NT_STATUS_ACCESS_DENIED},
        {WERROR{13}, NT_STATUS_DATA_ERROR},
        {WERROR{16}, NT_STATUS_DIRECTORY_NOT_EMPTY},
        {WERR_NOT_SUPPORTED, NT_STATUS_NOT_SUPPORTED},
        {WERR_FILE_EXISTS, NT_STATUS_OBJECT_NAME_COLLISION},
        {WERR_INVALID_PARAM, NT_STATUS_INVALID_PARAMETER},
        {WERROR{158}, NT_STATUS_RANGE_NOT_LOCKED},
        {WERROR{230}, NT_STATUS_INVALID_INFO_CLASS},
        {WERROR{275}, NT_STATUS_EA_CORRUPT_ERROR},
    };
    if (werror == WERR_OK)
        return NT_STATUS_OK;
    for (const auto &row : first_rows)
        if (row.werror == werror)
            return row.status;
    for (const auto &row : nt_errs)
        if (row.werror == werror)
            return row.code;
    return NTSTATUS{uint32_t(werror) | 0xC0000000};
}

NTSTATUS map_nt_error_from_unix(int unix_error) {
    if (unix_error == 0)
        return NT_STATUS_UNSUCCESSFUL;
    for (const auto &row : unix_dos_nt_errmap)
        if (row.error == unix_error)
            return row.status;
    return NT_STATUS_ACCESS_DENIED;
}

WERROR map_werror_from_unix(int unix_error) {
    return ntstatus_to_werror(map_nt_error_from_unix(unix_error));
}

int map_errno_from_nt_status(NTSTATUS status) {
    DEBUG(10, "map_errno_from_nt_status: 32 bit codes: code=%08x\n", uint32_t(status));
    if ((uint32_t(status) & 0xC0000000) == 0)
        return 0;
    for (const auto &row : nt_errno_map)
        if (row.status == status)
            return row.error;
    return EINVAL;
}

NTSTATUS map_nt_error_from_nsbcErr(nsbcErr error) {
    return size_t(error) < std::size(nsbc_errors) ? nsbc_errors[error] : NT_STATUS_UNSUCCESSFUL;
}

NTSTATUS pam_to_nt_status(int pam_error) {
    return pam_error == 0 ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
}

int nt_status_to_pam(NTSTATUS status) {
    constexpr int pam_system_error = 4;
    return status == NT_STATUS_OK ? 0 : pam_system_error;
}
