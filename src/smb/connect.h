#pragma once
// Connecting to a server, and agreeing on a dialect.
#include "smb/async_smb.h"

// Without an address the name is looked up; the one that answered comes back. The name may tell its
// type: "HOME#1b". A connection that the record had is closed.
NTSTATUS cli_connect(cli_state *cli, const std::string &host, sockaddr_storage *address);
// Opens the NetBIOS session. direct_port does without.
bool cli_session_request(cli_state *cli, const nmb_name &calling, const nmb_name &called);
// The next name under which a server may be reached that refused this one, on a new connection.
// False: there is none.
bool cli_next_called_name(nmb_name &called);

evhub_req *cli_negprot_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli);
NTSTATUS cli_negprot_recv(evhub_req *req);
NTSTATUS cli_negprot(cli_state *cli);
bool cli_negprot_sendsync(cli_state *cli); // only sends

enum : unsigned {
    CLI_CONN_NO_SPNEGO = 0x01,
    CLI_CONN_USE_KERBEROS = 0x02,
    CLI_CONN_ANON_FALLBACK = 0x04, // log on as nobody when the logon fails
    CLI_CONN_KRB_FALLBACK = 0x08,
    CLI_CONN_OPLOCKS = 0x10,
    CLI_CONN_LEVEL2_OPLOCKS = 0x20,
    CLI_CONN_USE_CCACHE = 0x40,
};
enum class cli_step { connect, session, negotiate };
// Tells a person, or the log, which step failed; a refused session may be followed by another.
using cli_step_failed = void (*)(cli_step step, const cli_state *cli, const nmb_name &called,
                                 NTSTATUS status);
void cli_log_failed_step(cli_step step, const cli_state *cli, const nmb_name &called,
                         NTSTATUS status);

struct cli_target {
    std::string host, my_name = {}; // empty: the configured name
    const sockaddr_storage *address = nullptr;
    int port = 0, signing = -1;
    unsigned flags = 0;      // CLI_CONN_
    std::string called = {}; // the name that is asked for a session; empty: the host
    int name_type = NBT_NAME_SERVER, max_protocol = PROTOCOL_NT1, timeout = 10000;
    cli_step_failed failed = cli_log_failed_step;
};
// All of the above. `retry` tells whether there was a server. Null when it fails.
NTSTATUS cli_start_connection(cli_state *&cli, const cli_target &target, bool *retry = nullptr);
