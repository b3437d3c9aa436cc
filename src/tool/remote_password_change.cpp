#include "tool/remote_password_change.h"

#include "base/format.h"
#include "base/nterr.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "names/resolve.h"
#include "ndr/samr.h"
#include "rpc/cli_pipe_open.h"
#include "rpc/cli_samr.h"
#include "smb/connect.h"
#include "smb/rap_calls.h"
#include "smb/session.h"

namespace {

struct connection { // says goodbye at the end, but does not wait long for the answers
    cli_state *const cli = cli_initialise();

    connection() = default;
    connection(const connection &) = delete;
    ~connection() {
        constexpr int goodbye_timeout = 2000;
        if (cli)
            cli_set_timeout(cli, goodbye_timeout);
        cli_shutdown(cli);
    }
};

struct logon_name {
    std::string domain, user;

    explicit logon_name(const std::string &account) : user(account) { split_domain(user, domain); }
};

// What the connection has to say about a step that failed.
std::string reason(const cli_state *cli, NTSTATUS step = NT_STATUS_UNSUCCESSFUL) {
    const std::string text = cli_errstr(cli);
    return text == nt_errstr(NT_STATUS_OK) ? nt_errstr(cli_failure(cli, step)) : text;
}

bool is_denied(NTSTATUS status) {
    return status == NT_STATUS_ACCESS_DENIED || status == NT_STATUS_UNSUCCESSFUL;
}

// One change, in three steps. A step that fails says why in `error`.
struct password_change {
    const std::string &machine, &user;
    const secret &old_password, &new_password;
    std::string &error;
    const logon_name logon{user};
    const connection server{};
    cli_state *const cli = server.cli;
    bool must_change = false; // the old password has expired: the session is nobody's
    // A request for the change went out, and no answer came that could be read. What the server
    // says to a later one does not tell what became of it.
    bool perhaps_changed = false;

    NTSTATUS connect();
    NTSTATUS log_on();
    NTSTATUS change();

    NTSTATUS change_over(rpc_pipe_client *pipe);
    NTSTATUS change_by_older_protocol();
    void rejected(const char *what, const std::string &why) {
        error = format_string("machine %s rejected the %s Error was : %s.\n", machine.c_str(), what,
                              why.c_str());
    }
};

NTSTATUS password_change::connect() {
    sockaddr_storage address;
    if (!resolve_name(machine, address, NBT_NAME_SERVER, false)) {
        error = "Unable to find an IP address for machine " + machine + ".\n";
        return NT_STATUS_UNSUCCESSFUL;
    }
    if (!cli)
        return NT_STATUS_NO_MEMORY;
    NTSTATUS status = cli_connect(cli, machine, &address);
    if (status != NT_STATUS_OK) {
        error = "Unable to connect to SMB server on machine " + machine +
                ". Error was : " + nt_errstr(status) + ".\n";
        return status;
    }
    if (!cli_session_request(cli, make_nmb_name(global_myname(), NBT_NAME_CLIENT),
                             make_nmb_name(machine, NBT_NAME_SERVER))) {
        rejected("session setup.", reason(cli));
        return cli_failure(cli);
    }
    cli->protocol = PROTOCOL_NT1;
    status = cli_negprot(cli);
    if (status == NT_STATUS_OK)
        return status;
    rejected("negotiate protocol.", nt_errstr(status));
    return cli_failure(cli, status);
}

// Whoever must change the password may not log on with it. The change itself needs no logon.
NTSTATUS password_change::log_on() {
    NTSTATUS status = cli_session_setup(cli, user, &old_password, "");
    must_change = status == NT_STATUS_PASSWORD_MUST_CHANGE || status == NT_STATUS_PASSWORD_EXPIRED;
    if (must_change) {
        status = cli_session_setup(cli, "", nullptr, "");
        if (status != NT_STATUS_OK)
            rejected("session setup.", reason(cli, status));
        else
            status = cli_init_creds(cli, "", "", nullptr);
    } else if (status != NT_STATUS_OK) {
        error = "Could not connect to machine " + machine + ": " + reason(cli, status) + "\n";
    } else {
        status = cli_init_creds(cli, logon.user, logon.domain, &old_password);
    }
    if (status != NT_STATUS_OK)
        return status;
    const secret no_password;
    status = cli_tcon_andx(cli, "IPC$", "IPC", &no_password);
    if (status != NT_STATUS_OK)
        rejected("tconX on the IPC$ share.", nt_errstr(status));
    return status;
}

NTSTATUS password_change::change_over(rpc_pipe_client *pipe) {
    const NTSTATUS status = rpccli_samr_chgpasswd_user2(pipe, user, new_password, old_password);
    perhaps_changed |= !pipe->answered;
    return status;
}

NTSTATUS password_change::change_by_older_protocol() {
    const bool connected = cli_state_is_connected(cli);
    if (cli_oem_change_password(cli, user, new_password, old_password))
        return NT_STATUS_OK;
    const NTSTATUS failure = cli_failure(cli);
    perhaps_changed |= connected && (!cli_state_is_connected(cli) ||
                                     failure == NT_STATUS_INVALID_NETWORK_RESPONSE);
    rejected("password change:", reason(cli));
    return failure;
}

NTSTATUS password_change::change() {
    rpc_pipe_client *pipe;
    NTSTATUS status = must_change
                          ? cli_rpc_pipe_open_noauth(cli, ndr_table_samr.syntax_id, pipe)
                          : cli_rpc_pipe_open_ntlmssp(cli, ndr_table_samr.syntax_id, NCACN_NP,
                                                      DCERPC_AUTH_LEVEL_PRIVACY, logon.domain,
                                                      logon.user, &old_password, pipe);
    if (status != NT_STATUS_OK) {
        if (lp_client_lanman_auth())
            return change_by_older_protocol();
        error = "SAMR connection to machine " + machine + " failed. Error was " +
                nt_errstr(status) + ", but LANMAN password changes are disabled\n";
        return cli_failure(cli, status);
    }
    status = change_over(pipe);
    if (status == NT_STATUS_OK)
        return status;
    if (!is_denied(status)) {
        rejected("password change:", get_friendly_nt_error_msg(status));
        return status;
    }

    // Some servers let nobody do it who has logged on.
    hmem_free(pipe);
    status = cli_init_creds(cli, "", "", nullptr);
    if (status != NT_STATUS_OK)
        return status;
    status = cli_rpc_pipe_open_noauth(cli, ndr_table_samr.syntax_id, pipe);
    if (status == NT_STATUS_OK)
        status = change_over(pipe);
    if (status == NT_STATUS_OK)
        return status;
    if (!is_denied(status)) {
        rejected("(anonymous) password change:", get_friendly_nt_error_msg(status));
        return status;
    }
    if (lp_client_lanman_auth())
        return change_by_older_protocol();
    error = "SAMR connection to machine " + machine + " failed. Error was " + nt_errstr(status) +
            ", but LANMAN password changed are disabled\n";
    return NT_STATUS_UNSUCCESSFUL;
}

} // namespace

NTSTATUS remote_password_change(const std::string &machine, const std::string &user,
                                const secret &old_password, const secret &new_password,
                                std::string &error) {
    error.clear();
    password_change it{machine, user, old_password, new_password, error};
    NTSTATUS status = it.connect();
    if (status == NT_STATUS_OK)
        status = it.log_on();
    if (status == NT_STATUS_OK)
        status = it.change();
    if (status != NT_STATUS_OK && it.perhaps_changed)
        error += "The password may have been changed all the same.\n";
    return status;
}
