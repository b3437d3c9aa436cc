#include "tool/remote_password_change.h"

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
#include "text/util_str.h"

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

    explicit logon_name(const std::string &account) : user(account) {
        for (const char separator : "\\/" + lp_nsbridge_separator().substr(0, 1)) {
            const size_t at = strchr_m(account, separator);
            if (at == account.npos)
                continue;
            domain = account.substr(0, at);
            user = account.substr(at + 1);
            return;
        }
    }
};

// What the connection has to say about a step that failed.
std::string reason(const cli_state *cli, NTSTATUS step = NT_STATUS_UNSUCCESSFUL) {
    const std::string text = cli_errstr(cli);
    return text == nt_errstr(NT_STATUS_OK) ? nt_errstr(cli_failure(cli, step)) : text;
}

bool is_denied(NTSTATUS status) {
    return status == NT_STATUS_ACCESS_DENIED || status == NT_STATUS_UNSUCCESSFUL;
}

} // namespace

NTSTATUS remote_password_change(const std::string &machine, const std::string &user,
                                const secret &old_password, const secret &new_password,
                                std::string &error) {
    const logon_name logon(user);
    const char *host = machine.c_str();
    error.clear();

    sockaddr_storage address;
    if (!resolve_name(machine, address, NBT_NAME_SERVER, false)) {
        error = format_string("Unable to find an IP address for machine %s.\n", host);
        return NT_STATUS_UNSUCCESSFUL;
    }
    const connection server;
    cli_state *cli = server.cli;
    if (!cli)
        return NT_STATUS_NO_MEMORY;
    NTSTATUS status = cli_connect(cli, machine, &address);
    if (status != NT_STATUS_OK) {
        error = format_string("Unable to connect to SMB server on machine %s. Error was : %s.\n",
                              host, nt_errstr(status).c_str());
        return status;
    }
    if (!cli_session_request(cli, make_nmb_name(global_myname(), NBT_NAME_CLIENT),
                             make_nmb_name(machine, NBT_NAME_SERVER))) {
        error = format_string("machine %s rejected the session setup. Error was : %s.\n", host,
                              reason(cli).c_str());
        return cli_failure(cli);
    }
    cli->protocol = PROTOCOL_NT1;
    status = cli_negprot(cli);
    if (status != NT_STATUS_OK) {
        error = format_string("machine %s rejected the negotiate protocol. Error was : %s.\n", host,
                              nt_errstr(status).c_str());
        return cli_failure(cli, status);
    }

    // Whoever must change the password may not log on with it. The change itself needs no logon.
    status = cli_session_setup(cli, user, &old_password, "");
    const bool must_change =
        status == NT_STATUS_PASSWORD_MUST_CHANGE || status == NT_STATUS_PASSWORD_EXPIRED;
    if (must_change) {
        status = cli_session_setup(cli, "", nullptr, "");
        if (status != NT_STATUS_OK) {
            error = format_string("machine %s rejected the session setup. Error was : %s.\n", host,
                                  reason(cli, status).c_str());
            return status;
        }
        status = cli_init_creds(cli, "", "", nullptr);
    } else if (status == NT_STATUS_OK) {
        status = cli_init_creds(cli, logon.user, logon.domain, &old_password);
    } else {
        error = format_string("Could not connect to machine %s: %s\n", host,
                              reason(cli, status).c_str());
    }
    if (status != NT_STATUS_OK)
        return status;

    const secret no_password;
    status = cli_tcon_andx(cli, "IPC$", "IPC", &no_password);
    if (status != NT_STATUS_OK) {
        error = format_string("machine %s rejected the tconX on the IPC$ share. Error was : %s.\n",
                              host, nt_errstr(status).c_str());
        return status;
    }

    // One of the requests below went out, and no answer came that could be read. What the server
    // says to a later one does not tell what became of it.
    bool perhaps_changed = false;
    const auto not_changed = [&](const std::string &text) {
        error = text;
        if (perhaps_changed)
            error += "The password may have been changed all the same.\n";
    };
    const auto change = [&](rpc_pipe_client *pipe) {
        const NTSTATUS result = rpccli_samr_chgpasswd_user2(pipe, user, new_password, old_password);
        perhaps_changed |= !pipe->answered;
        return result;
    };
    const auto change_by_older_protocol = [&] {
        const bool connected = cli_state_is_connected(cli);
        if (cli_oem_change_password(cli, user, new_password, old_password))
            return NT_STATUS_OK;
        const NTSTATUS failure = cli_failure(cli);
        perhaps_changed |= connected && (!cli_state_is_connected(cli) ||
                                         failure == NT_STATUS_INVALID_NETWORK_RESPONSE);
        not_changed(format_string("machine %s rejected the password change: Error was : %s.\n",
                                  host, reason(cli).c_str()));
        return failure;
    };

    rpc_pipe_client *pipe;
    status = must_change ? cli_rpc_pipe_open_noauth(cli, ndr_table_samr.syntax_id, pipe)
                         : cli_rpc_pipe_open_ntlmssp(cli, ndr_table_samr.syntax_id, NCACN_NP,
                                                     DCERPC_AUTH_LEVEL_PRIVACY, logon.domain,
                                                     logon.user, &old_password, pipe);
    if (status != NT_STATUS_OK) {
        if (lp_client_lanman_auth())
            return change_by_older_protocol();
        error = format_string("SAMR connection to machine %s failed. Error was %s, but LANMAN "
                              "password changes are disabled\n",
                              host, nt_errstr(status).c_str());
        return cli_failure(cli, status);
    }
    status = change(pipe);
    if (status == NT_STATUS_OK)
        return status;
    if (!is_denied(status)) {
        not_changed(format_string("machine %s rejected the password change: Error was : %s.\n",
                                  host, get_friendly_nt_error_msg(status).c_str()));
        return status;
    }

    // Some servers let nobody do it who has logged on.
    hmem_free(pipe);
    status = cli_init_creds(cli, "", "", nullptr);
    if (status != NT_STATUS_OK)
        return status;
    status = cli_rpc_pipe_open_noauth(cli, ndr_table_samr.syntax_id, pipe);
    if (status == NT_STATUS_OK)
        status = change(pipe);
    if (status == NT_STATUS_OK)
        return status;
    if (!is_denied(status)) {
        not_changed(
            format_string("machine %s rejected the (anonymous) password change: Error was : %s.\n",
                          host, get_friendly_nt_error_msg(status).c_str()));
        return status;
    }
    if (lp_client_lanman_auth())
        return change_by_older_protocol();
    not_changed(format_string("SAMR connection to machine %s failed. Error was %s, but LANMAN "
                              "password changed are disabled\n",
                              host, nt_errstr(status).c_str()));
    return NT_STATUS_UNSUCCESSFUL;
}
