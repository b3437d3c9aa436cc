#include "smb/errors.h"

#include "base/format.h"
#include "base/nterr.h"
#include "base/smberr.h"

#include <cerrno>
#include <cstring>

static bool is_transport_failure(const cli_state *cli) {
    return !cli->fd && cli->rw_error != CLI_RW_OK;
}

static NTSTATUS cli_rw_error_status(cli_rw_error error) {
    constexpr NTSTATUS statuses[] = {NT_STATUS_UNSUCCESSFUL,
                                     NT_STATUS_IO_TIMEOUT,
                                     NT_STATUS_END_OF_FILE,
                                     NT_STATUS_INVALID_NETWORK_RESPONSE,
                                     NT_STATUS_UNEXPECTED_NETWORK_ERROR,
                                     NT_STATUS_INVALID_PARAMETER,
                                     NT_STATUS_NO_MEMORY};
    return error < std::size(statuses) ? statuses[error] : NT_STATUS_UNSUCCESSFUL;
}

bool cli_is_error(const cli_state *cli) {
    return is_transport_failure(cli) || NT_STATUS_IS_ERR(cli->last_error);
}
bool cli_is_nt_error(const cli_state *cli) {
    return is_transport_failure(cli) || (cli_is_error(cli) && !NT_STATUS_IS_DOS(cli->last_error));
}
bool cli_is_dos_error(const cli_state *cli) {
    return is_transport_failure(cli) || NT_STATUS_IS_DOS(cli->last_error);
}

NTSTATUS cli_nt_error(const cli_state *cli) {
    const NTSTATUS last = cli->last_error;
    return is_transport_failure(cli) ? cli_rw_error_status(cli->rw_error)
           : NT_STATUS_IS_DOS(last)
               ? dos_to_ntstatus(NT_STATUS_DOS_CLASS(last), NT_STATUS_DOS_CODE(last))
               : last;
}

NTSTATUS cli_get_nt_error(const cli_state *cli) {
    return cli_is_error(cli) ? cli_nt_error(cli) : NT_STATUS_UNSUCCESSFUL;
}

void cli_dos_error(const cli_state *cli, uint8_t &cls, uint32_t &code) {
    if (!cli->initialised)
        return;
    if (is_transport_failure(cli) || !NT_STATUS_IS_DOS(cli->last_error))
        return ntstatus_to_dos(cli_nt_error(cli), cls, code);
    cls = NT_STATUS_DOS_CLASS(cli->last_error);
    code = NT_STATUS_DOS_CODE(cli->last_error);
}

int cli_errno(const cli_state *cli) {
    constexpr NTSTATUS STOPPED_ON_SYMLINK{0x8000002D};
    if (cli_is_error(cli))
        return map_errno_from_nt_status(cli_nt_error(cli));
    return cli_nt_error(cli) == STOPPED_ON_SYMLINK ? EACCES : EINVAL;
}

constexpr struct {
    int code;
    const char *text;
} rap_texts[] = {
    {5, "RAP5: User has insufficient privilege"},
    {50, "RAP50: Not supported by server"},
    {65, "RAP65: Access denied"},
    {86, "RAP86: The specified password is invalid"},
    {2220, "RAP2220: Group does not exist"},
    {2221, "RAP2221: User does not exist"},
    {2226, "RAP2226: Operation only permitted on a Primary Domain Controller"},
    {2237, "RAP2237: User is not in group"},
    {2242, "RAP2242: The password of this user has expired."},
    {2243, "RAP2243: The password of this user cannot change."},
    {2244, "RAP2244: This password cannot be used now (password history conflict)."},
    {2245, "RAP2245: The password is shorter than required."},
    {2246, "RAP2246: The password of this user is too recent to change."},
    {0x80, "Not listening on called name"}, // of session requests
    {0x81, "Not listening for calling name"},
    {0x82, "Called name not present"},
    {0x83, "Called name present, but insufficient resources"},
};

static std::string transport_text(const cli_state *cli) {
    switch (cli->rw_error) {
    case CLI_RW_TIMEOUT:
        return format_string("Call timed out: server did not respond after %d milliseconds",
                             cli->timeout);
    case CLI_RW_EOF:
        return "Call returned zero bytes (EOF)";
    case CLI_RW_READ_ERROR:
        return format_string("Read error: %s", strerror(errno));
    case CLI_RW_WRITE_ERROR:
        return format_string("Write error: %s", strerror(errno));
    case CLI_RW_BAD_SIG:
        return "Server packet had invalid SMB signature!";
    case CLI_RW_NO_MEMORY:
        return "Out of memory";
    default:
        return format_string("Unknown error code %d\n", cli->rw_error);
    }
}

std::string cli_errstr(const cli_state *cli) {
    if (!cli->initialised)
        return "[Programmer's error] cli_errstr called on unitialized cli_stat struct!\n";
    if (is_transport_failure(cli))
        return transport_text(cli);
    // A negative code says only that no status came.
    if (const int code = cli->rap_error_code; code > 0 || (code < 0 && !cli_is_error(cli))) {
        const auto *row = std::ranges::find(rap_texts, code, [](auto &text) { return text.code; });
        return row != std::end(rap_texts) ? row->text : format_string("RAP code %d", code);
    }
    if (!NT_STATUS_IS_DOS(cli->last_error))
        return nt_errstr(cli->last_error);
    uint8_t packet[39] = {}; // the part of a reply that tells a DOS error
    packet[9] = NT_STATUS_DOS_CLASS(cli->last_error);
    put_le16(packet + 11, NT_STATUS_DOS_CODE(cli->last_error));
    return smb_dos_errstr(packet);
}

void cli_set_error(cli_state *cli, NTSTATUS status) {
    cli->last_error = status;
    cli->rap_error_code = 0; // an older one would hide it
}
void cli_set_nt_error(cli_state *cli, NTSTATUS status) { cli_set_error(cli, status); }
void cli_reset_error(cli_state *cli) { cli->last_error = NT_STATUS_OK; }
bool cli_bad_reply(cli_state *cli) {
    cli_set_error(cli, NT_STATUS_INVALID_NETWORK_RESPONSE);
    return false;
}

NTSTATUS cli_failure(const cli_state *cli, NTSTATUS step) {
    const NTSTATUS last = cli_is_error(cli) ? cli_nt_error(cli) : NT_STATUS_OK;
    return last != NT_STATUS_OK ? last : step != NT_STATUS_OK ? step : NT_STATUS_UNSUCCESSFUL;
}
