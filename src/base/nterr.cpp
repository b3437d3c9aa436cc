#include "base/nterr.h"

#include <cerrno>
#include <cstdio>

#include "base/debug.h"
#include "base/smberr.h"
#include "base/smberr_map.h"

// In all tables the first matching row wins, so their order is part of the answer.

static const struct {
    const char *name;
    NTSTATUS status;
} nt_errs[] = {
#define X(name, code) {#name, name},
#include "base/nt_names.inc"
#undef X
};

static const struct {
    const char *name;
    WERROR werror;
} dos_errs[] = {
#define X(name, code) {#name, name},
#define AGAIN(name, code) {#name, name},
#include "base/werr_names.inc"
#undef X
#undef AGAIN
};

static const struct {
    const char *text;
    uint32_t status;
} nt_err_desc[] = {
    {"Success", 0x00000000},
    {"Undetermined error", 0xC0000001},
    {"Access denied", 0xC0000022},
    {"Account locked out", 0xC0000234},
    {"Must change password", 0xC0000224},
    {"Password is too short", 0xC000025A},
    {"Password is too recent", 0xC000025B},
    {"Password history conflict", 0xC000025C},
    {"No logon servers", 0xC000005E},
    {"Improperly formed account name", 0xC0000062},
    {"User exists", 0xC0000063},
    {"No such user", 0xC0000064},
    {"Group exists", 0xC0000065},
    {"No such group", 0xC0000066},
    {"Member not in group", 0xC0000068},
    {"Wrong Password", 0xC000006A},
    {"Ill formed password", 0xC000006B},
    {"Password restriction", 0xC000006C},
    {"Logon failure", 0xC000006D},
    {"Account restriction", 0xC000006E},
    {"Invalid logon hours", 0xC000006F},
    {"Invalid workstation", 0xC0000070},
    {"Password expired", 0xC0000071},
    {"Account disabled", 0xC0000072},
    {"Memory allocation error", 0xC0000017},
    {"No domain controllers located", 0xC0000233},
    {"Named pipe not available", 0xC00000AC},
    {"Not implemented", 0xC0000002},
    {"Invalid information class", 0xC0000003},
    {"Information length mismatch", 0xC0000004},
    {"Access violation", 0xC0000005},
    {"Invalid handle", 0xC0000008},
    {"Invalid parameter", 0xC000000D},
    {"No memory", 0xC0000017},
    {"Buffer too small", 0xC0000023},
    {"Revision mismatch", 0xC0000059},
    {"No such logon session", 0xC000005F},
    {"No such privilege", 0xC0000060},
    {"Procedure not found", 0xC000007A},
    {"Server disabled", 0xC0000080},
    {"Invalid pipe state", 0xC00000AD},
    {"Named pipe busy", 0xC00000AE},
    {"Illegal function", 0xC00000AF},
    {"Named pipe dicconnected", 0xC00000B0},
    {"Named pipe closing", 0xC00000B1},
    {"Remote host not listening", 0xC00000BC},
    {"Duplicate name on network", 0xC00000BD},
    {"Print queue is full", 0xC00000C6},
    {"No print spool space available", 0xC00000C7},
    {"The network name cannot be found", 0xC00000CC},
    {"The connection was refused", 0xC0000236},
    {"Too many names", 0xC00000CD},
    {"Too many sessions", 0xC00000CE},
    {"Invalid server state", 0xC00000DC},
    {"Invalid domain state", 0xC00000DD},
    {"Invalid domain role", 0xC00000DE},
    {"No such domain", 0xC00000DF},
    {"Domain exists", 0xC00000E0},
    {"Domain limit exceeded", 0xC00000E1},
    {"Bad logon session state", 0xC0000104},
    {"Logon session collision", 0xC0000105},
    {"Invalid logon type", 0xC000010B},
    {"Cancelled", 0xC0000120},
    {"Invalid computer name", 0xC0000122},
    {"Logon server conflict", 0xC0000132},
    {"Time difference at domain controller", 0xC0000133},
    {"Pipe broken", 0xC000014B},
    {"Registry corrupt", 0xC000014C},
    {"Too many secrets", 0xC0000156},
    {"Too many SIDs", 0xC000017E},
    {"Lanmanager cross encryption required", 0xC000017F},
    {"Log file full", 0xC0000188},
    {"No trusted LSA secret", 0xC000018A},
    {"No trusted SAM account", 0xC000018B},
    {"Trusted domain failure", 0xC000018C},
    {"Trust relationship failure", 0xC000018D},
    {"Trust failure", 0xC0000190},
    {"Netlogon service not started", 0xC0000192},
    {"Account expired", 0xC0000193},
    {"Network credential conflict", 0xC0000195},
    {"Remote session limit", 0xC0000196},
    {"No logon interdomain trust account", 0xC0000198},
    {"No logon workstation trust account", 0xC0000199},
    {"No logon server trust account", 0xC000019A},
    {"Domain trust inconsistent", 0xC000019B},
    {"No user session key available", 0xC0000202},
    {"User session deleted", 0xC0000203},
    {"Insufficient server resources", 0xC0000205},
    {"Insufficient logon information", 0xC0000250},
    {"License quota exceeded", 0xC0000259},
    {"No more files", 0x80000006},
};

static const struct {
    uint32_t werror;
    const char *text;
} dos_err_strs[] = {
    {0x0, "Success"},
    {0x5, "Access is denied"},
    {0x57, "Invalid parameter"},
    {0x32, "Not supported"},
    {0x56, "A bad password was supplied"},
    {0x8, "Out of memory"},
    {0x51F, "No logon servers found"},
    {0x520, "No such logon session"},
    {0x774, "A domain controller could not be found"},
    {0x995, "A domain controller could not be found"},
    {0xA84, "Join failed"},
    {0xA83, "Machine is already joined"},
    {0xA85, "Machine is a Domain Controller"},
    {0x52E, "Invalid logon credentials"},
    {0x8B0, "The user account already exists."},
    {0x773, "The password must be changed"},
    {0x775, "Account locked out"},
    {0x576, "Time difference between client and server"},
    {0x524, "User already exists"},
    {0x52D, "Password does not meet restrictions"},
    {0x534, "Could not map names to SIDs"},
    {0x525, "No such User"},
    {0x526, "Group already exists"},
    {0x527, "No such Group"},
    {0x51C, "The account's primary group is invalid"},
    {0x20F7, "An invalid distinguished name was specified for this replication"},
    {0x20F8, "An invalid naming context was specified for this replication operation"},
    {0x52B, "The current password is incorrect"},
};

static const struct {
    const char *name;
    uint32_t fault;
} dcerpc_faults[] = {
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

// The text of the first row whose key matches, or null.
template <class Rows, class Key, class Text>
static const char *find_text(const Rows &rows, Key key, Text text) {
    for (const auto &row : rows)
        if (key(row))
            return text(row);
    return nullptr;
}

static std::string number(const char *text, uint32_t code) {
    char digits[12];
    snprintf(digits, sizeof digits, "0x%08x", code);
    return text + std::string(digits);
}

static const char *nt_name(NTSTATUS status) {
    return find_text(
        nt_errs, [=](auto &r) { return r.status == status; }, [](auto &r) { return r.name; });
}

std::string nt_errstr(NTSTATUS status) {
    if (NT_STATUS_IS_DOS(status))
        return smb_dos_err_name(NT_STATUS_DOS_CLASS(status), NT_STATUS_DOS_CODE(status));
    const char *name = nt_name(status);
    return name ? name : number("NT code ", uint32_t(status));
}

std::string get_nt_error_c_code(NTSTATUS status) {
    const char *name = nt_name(status);
    return name ? name : number("NT_STATUS(", uint32_t(status)) + ")";
}

NTSTATUS nt_status_string_to_code(std::string_view name) {
    for (const auto &row : nt_errs)
        if (name == row.name)
            return row.status;
    return NT_STATUS_UNSUCCESSFUL;
}

std::string get_friendly_nt_error_msg(NTSTATUS status) {
    const char *text = find_text(
        nt_err_desc, [=](auto &r) { return r.status == uint32_t(status); },
        [](auto &r) { return r.text; });
    return text ? text : nt_errstr(status);
}

NTSTATUS nt_status_squash(NTSTATUS status) {
    return status == NT_STATUS_NO_SUCH_USER || status == NT_STATUS_WRONG_PASSWORD
               ? NT_STATUS_LOGON_FAILURE
               : status;
}

std::string win_errstr(WERROR werror) {
    const char *name = find_text(
        dos_errs, [=](auto &r) { return r.werror == werror; }, [](auto &r) { return r.name; });
    return name ? name : number("DOS code ", uint32_t(werror));
}

std::string get_friendly_werror_msg(WERROR werror) {
    const char *text = find_text(
        dos_err_strs, [=](auto &r) { return r.werror == uint32_t(werror); },
        [](auto &r) { return r.text; });
    return text ? text : win_errstr(werror);
}

std::string dcerpc_errstr(uint32_t fault) {
    const char *name = find_text(
        dcerpc_faults, [=](auto &r) { return r.fault == fault; }, [](auto &r) { return r.name; });
    return name ? name : number("DCERPC fault ", fault);
}

WERROR ntstatus_to_werror(NTSTATUS status) {
    if (status == NT_STATUS_OK)
        return WERR_OK;
    for (const auto &row : error_map)
        if (row.status == status && row.werror != WERR_OK)
            return row.werror;
    return WERROR{uint32_t(status) & 0xFFFF};
}

NTSTATUS werror_to_ntstatus(WERROR werror) {
    if (werror == WERR_OK)
        return NT_STATUS_OK;
    if (werror == WERR_ACCESS_DENIED)
        return NT_STATUS_ACCESS_DENIED;
    for (const auto &row : error_map)
        if (row.werror == werror)
            return row.status;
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
