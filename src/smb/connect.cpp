#include "smb/connect.h"

#include "base/debug.h"
#include "base/dos_date.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "evhub/local_sock.h"
#include "evhub/socket_names.h"
#include "evhub/util_sock.h"
#include "names/resolve.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

// ---- the connection

// Tries both ports, the session's a little later. direct_port wins when both answer.
static NTSTATUS cli_open_port_race(cli_state *cli, const sockaddr_storage &address) {
    const hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    const struct {
        int port;
        evhub_req *req;
    } attempts[] = {
        {cli->direct_port, open_socket_out_defer_send(frame, ev, timeval_set(0, 0), address,
                                                      cli->direct_port, cli->timeout)},
        {cli->session_port, open_socket_out_defer_send(frame, ev, timeval_set(0, 3000), address,
                                                       cli->session_port, cli->timeout)}};
    NTSTATUS status = NT_STATUS_OK;
    for (;;) {
        size_t under_way = 0;
        for (const auto &[port, req] : attempts) {
            int fd = -1;
            if (evhub_req_is_in_progress(req)) {
                under_way++;
            } else if (const NTSTATUS ended = open_socket_out_defer_recv(req, fd);
                       ended == NT_STATUS_OK) {
                cli->fd.reset(fd);
                cli->port = port;
                return ended;
            } else if (port == cli->direct_port) {
                status = ended;
            }
        }
        if (under_way == 0)
            return status;
        if (_evhub_loop_once(ev) != 0)
            return map_nt_error_from_unix(errno);
    }
}

static NTSTATUS open_connection(cli_state *cli, const sockaddr_storage &address) {
    int fd = -1;
    if (const char *program = secure_getenv("ZERIRO_PROG")) {
        fd = sock_exec(program);
        if (fd == -1)
            return map_nt_error_from_unix(errno);
    } else if (cli->port == 0) {
        return cli_open_port_race(cli, address);
    } else {
        const NTSTATUS status = open_socket_out(address, uint16_t(cli->port), cli->timeout, fd);
        if (status != NT_STATUS_OK)
            return status;
    }
    cli->fd.reset(fd);
    return NT_STATUS_OK;
}

NTSTATUS cli_connect(cli_state *cli, const std::string &host, sockaddr_storage *address) {
    cli_hang_up(cli); // on a server that refused the session
    cli->dest_host = host.empty() ? "*SMBSERVER" : host.substr(0, 255);
    int name_type = NBT_NAME_SERVER;
    if (const size_t mark = cli->dest_host.find('#'); mark != std::string::npos) {
        name_type = int(strtol(&cli->dest_host[mark + 1], nullptr, 16));
        cli->dest_host.resize(mark);
    }

    std::vector<sockaddr_storage> addresses;
    if (address && !sockaddr_bytes(*address).empty() && !is_zero_addr(*address))
        addresses = {*address};
    else if (resolve_name_list(cli->dest_host, name_type, addresses) != NT_STATUS_OK)
        addresses.clear();

    NTSTATUS status = NT_STATUS_BAD_NETWORK_NAME;
    for (const sockaddr_storage &one : addresses) {
        cli->dest_addr = one;
        status = open_connection(cli, one);
        if (status == NT_STATUS_OK)
            break;
        DEBUG(2, "Error connecting to %s (%s)\n",
              address ? print_sockaddr(one).c_str() : cli->dest_host.c_str(),
              strerror(map_errno_from_nt_status(status)));
    }
    cli_set_error(cli, status);
    if (status != NT_STATUS_OK)
        return status;
    if (address)
        *address = cli->dest_addr;
    cli_sockopt(cli, lp_socket_options());
    return NT_STATUS_OK;
}

// ---- the NetBIOS session (RFC 1002)

enum : uint8_t { SESSION_REQUEST = 0x81, SESSION_POSITIVE, SESSION_NEGATIVE, SESSION_RETARGET };

static bool request_session(cli_state *cli, int retargets) {
    DATA_BLOB message = name_mangle(cli->called_name);
    data_blob_append(message, name_mangle(cli->calling_name));
    uint8_t header[4];
    put_be32(header, SESSION_REQUEST << 24 | uint32_t(message.size()));
    message.insert(message.begin(), header, header + 4);
    DEBUG(5, "Sent session request\n");
    if (!cli_session_call(cli, message))
        return false;

    const le_view answer{cli->in_buf};
    switch (answer.u8(0)) {
    case SESSION_POSITIVE:
        return true;
    case SESSION_RETARGET: {
        if (retargets == 0) {
            DEBUG(0, "Retarget recursion - failing\n");
            break;
        }
        const auto to = answer.part(4, 6); // address and port
        if (to.empty())
            break;
        in_addr ip;
        memcpy(&ip, to.data(), 4);
        cli->dest_addr = in_addr_to_sockaddr_storage(ip);
        cli_hang_up(cli);
        int fd = -1;
        const NTSTATUS status = open_socket_out(cli->dest_addr, get_be16(&to[4]), 30000, fd);
        if (status != NT_STATUS_OK) {
            cli_set_error(cli, status);
            return false;
        }
        cli->fd.reset(fd);
        DEBUG(3, "Retargeted\n");
        cli_sockopt(cli, lp_socket_options());
        return request_session(cli, retargets - 1);
    }
    case SESSION_NEGATIVE:
        cli_set_error(cli, NT_STATUS_BAD_NETWORK_NAME);
        cli->rap_error_code = answer.u8(4); // its text says why
        return false;
    }
    cli_set_error(cli, NT_STATUS_INVALID_NETWORK_RESPONSE);
    return false;
}

bool cli_session_request(cli_state *cli, const nmb_name &calling, const nmb_name &called) {
    if (cli->port == cli->direct_port)
        return true;
    cli->calling_name = calling;
    cli->called_name = called;
    return request_session(cli, 5);
}

bool cli_next_called_name(nmb_name &called) {
    const size_t dot = called.name.find('.');
    if (dot != std::string::npos && !is_ipaddress(called.name))
        called.name.resize(dot);
    else if (called.name != "*SMBSERVER")
        called = make_nmb_name("*SMBSERVER", NBT_NAME_SERVER);
    else
        return false;
    return true;
}

// ---- the dialect

constexpr struct {
    int level;
    const char *name;
} dialects[] = {
    {PROTOCOL_CORE, "PC NETWORK PROGRAM 1.0"},
    {PROTOCOL_COREPLUS, "MICROSOFT NETWORKS 1.03"},
    {PROTOCOL_LANMAN1, "MICROSOFT NETWORKS 3.0"},
    {PROTOCOL_LANMAN1, "LANMAN1.0"},
    {PROTOCOL_LANMAN2, "LM1.2X002"},
    {PROTOCOL_LANMAN2, "DOS LANMAN2.1"},
    {PROTOCOL_LANMAN2, "LANMAN2.1"},
    {PROTOCOL_LANMAN2, "Vexil"},
    {PROTOCOL_NT1, "NT LANMAN 1.0"},
    {PROTOCOL_NT1, "NT LM 0.12"},
};

static smb_request negprot_request(cli_state *cli) {
    if (cli->protocol < PROTOCOL_NT1)
        cli->use_spnego = false;
    smb_request request{.command = SMBnegprot, .tid = 0};
    for (const auto &[level, name] : dialects)
        if (level <= cli->protocol)
            request.bytes.u8(2).raw(bytes_of(name)).u8(0);
    return request;
}

evhub_req *cli_negprot_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli) {
    return cli_smb_send(ctx, ev, cli, negprot_request(cli));
}

bool cli_negprot_sendsync(cli_state *cli) { return cli_send_smb(cli, negprot_request(cli)); }

// What both sides wish for, and whether it can be had.
static NTSTATUS agree_on_signing(cli_state *cli) {
    const bool enabled = cli->security_mode & NEGOTIATE_SECURITY_SIGNATURES_ENABLED;
    const bool required = cli->security_mode & NEGOTIATE_SECURITY_SIGNATURES_REQUIRED;
    if (required && !client_is_signing_allowed(cli)) {
        DEBUG(0, "cli_negprot: SMB signing is mandatory and we have disabled it.\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    if (!required && !enabled && client_is_signing_mandatory(cli)) {
        DEBUG(1, "cli_negprot: SMB signing is mandatory and the server doesn't support it.\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    if (required || enabled)
        cli_set_signing_negotiated(cli);
    return NT_STATUS_OK;
}

static NTSTATUS read_nt1_reply(cli_state *cli, const smb_view &reply) {
    if (reply.word_count < 17)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    const le_view &words = reply.words;
    cli->security_mode = words.u8(2);
    cli->max_mpx = words.u16(3);
    cli->max_buffer_size = words.u32(7);
    cli->neg_session_key = words.u32(15);
    cli->capabilities = words.u32(19);
    cli->server_time = uint32_t(interpret_long_date(&words.bytes[23]).tv_sec);
    cli->server_zone = int16_t(words.u16(31)) * 60;
    cli->read_raw_ok = cli->write_raw_ok = cli->capabilities & CAP_RAW_MODE;
    if (!(cli->capabilities & CAP_EXTENDED_SECURITY) && reply.bytes.size() > 8) {
        auto rest = reply.bytes.bytes.subspan(8); // behind the challenge
        cli->server_domain =
            smb_pull_str(reply, rest, STRFLAG_TERMINATE | STRFLAG_UNICODE | STRFLAG_NOALIGN);
    }
    if (cli->capabilities & (CAP_LARGE_READX | CAP_LARGE_WRITEX))
        cli->buf_size = 127 * 1024 + 65; // data and the header of a write
    return agree_on_signing(cli);
}

static NTSTATUS read_lanman_reply(cli_state *cli, const smb_view &reply) {
    if (reply.word_count < 11)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    const le_view &words = reply.words;
    cli->security_mode = words.u16(2);
    cli->max_buffer_size = words.u16(4);
    cli->max_mpx = words.u16(6);
    cli->read_raw_ok = words.u16(10) & 1;
    cli->write_raw_ok = words.u16(10) & 2;
    cli->neg_session_key = words.u32(12);
    cli->server_zone = int16_t(words.u16(20)) * 60;
    cli->server_time = uint32_t(cli_make_unix_date(*cli, &words.bytes[16]));
    return NT_STATUS_OK;
}

NTSTATUS cli_negprot_recv(evhub_req *req) {
    smb_view reply;
    NTSTATUS status = cli_smb_recv(req, 1, reply);
    if (status != NT_STATUS_OK)
        return status;
    cli_state *cli = cli_smb_connection(req);
    const size_t index = reply.words.u16(0);
    if (index >= std::size(dialects) || dialects[index].level > cli->protocol)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    cli->protocol = dialects[index].level;

    if (cli->protocol == PROTOCOL_NT1) {
        status = read_nt1_reply(cli, reply);
    } else {
        cli->use_spnego = false;
        cli->security_mode = 0;
        cli->capabilities &= ~(CAP_UNICODE | CAP_STATUS32 | CAP_DFS); // younger than these dialects
        if (client_is_signing_mandatory(cli)) {
            DEBUG(0, "cli_negprot: SMB signing is mandatory and the selected protocol level "
                     "doesn't support it.\n");
            return NT_STATUS_ACCESS_DENIED;
        }
        if (cli->protocol >= PROTOCOL_LANMAN1)
            status = read_lanman_reply(cli, reply);
        else
            cli->server_zone = get_time_zone(time(nullptr));
    }
    if (status != NT_STATUS_OK)
        return status;
    if (cli->max_buffer_size < 1024) // nothing would fit
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    cli->max_buffer_size = std::min(cli->max_buffer_size, 0xFFFFu);
    cli->negotiate_blob.assign(reply.bytes.bytes.begin(), reply.bytes.bytes.end());
    if (getenv("CLI_FORCE_ASCII"))
        cli->capabilities &= ~CAP_UNICODE;
    return NT_STATUS_OK;
}

NTSTATUS cli_negprot(cli_state *cli) {
    return cli_sync_with(cli, cli_negprot_send, cli_negprot_recv);
}

// ---- all of it

void cli_log_failed_step(cli_step step, const cli_state *cli, const nmb_name &called,
                         NTSTATUS status) {
    switch (step) {
    case cli_step::connect:
        DEBUG(1, "cli_start_connection: failed to connect to %s (%s). Error %s\n",
              nmb_namestr(called).c_str(), print_sockaddr(cli->dest_addr).c_str(),
              nt_errstr(status).c_str());
        break;
    case cli_step::session:
        DEBUG(1, "session request to %s failed (%s)\n", called.name.c_str(),
              cli_errstr(cli).c_str());
        break;
    case cli_step::negotiate:
        DEBUG(1, "failed negprot: %s\n", nt_errstr(status).c_str());
    }
}

// Asks for a session under each name that the server may answer to, on a new connection each time.
static NTSTATUS open_session(cli_state *cli, const cli_target &target, bool &connected) {
    const nmb_name calling =
        make_nmb_name(target.my_name.empty() ? global_myname() : target.my_name, NBT_NAME_CLIENT);
    nmb_name called =
        make_nmb_name(target.called.empty() ? target.host : target.called, target.name_type);
    sockaddr_storage address = target.address ? *target.address : sockaddr_storage{};
    do {
        DEBUG(3, "Connecting to host=%s\n", target.host.c_str());
        const NTSTATUS status = cli_connect(cli, target.host, &address);
        if (status != NT_STATUS_OK) {
            target.failed(cli_step::connect, cli, called, status);
            return status;
        }
        connected = true;
        if (cli_session_request(cli, calling, called)) {
            DEBUG(4, " session request ok\n");
            return NT_STATUS_OK;
        }
        target.failed(cli_step::session, cli, called, cli_nt_error(cli));
    } while (cli_next_called_name(called));
    return NT_STATUS_BAD_NETWORK_NAME;
}

NTSTATUS cli_start_connection(cli_state *&cli, const cli_target &target, bool *retry) {
    bool connected = false;
    cli = nullptr;
    cli_state *made = cli_initialise_ex(target.signing);
    if (!made)
        return NT_STATUS_NO_MEMORY;
    made->port = target.port;
    made->timeout = target.timeout;
    made->protocol = target.max_protocol;
    NTSTATUS status = open_session(made, target, connected);
    if (retry)
        *retry = connected;
    if (status == NT_STATUS_OK) {
        if (target.flags & CLI_CONN_NO_SPNEGO)
            made->use_spnego = false;
        else if (target.flags & CLI_CONN_USE_KERBEROS)
            made->use_kerberos = true;
        made->fallback_after_kerberos = made->use_kerberos && target.flags & CLI_CONN_KRB_FALLBACK;
        made->use_ccache = target.flags & CLI_CONN_USE_CCACHE;
        status = cli_negprot(made);
        if (status != NT_STATUS_OK)
            target.failed(cli_step::negotiate, made, made->called_name, status);
    }
    if (status != NT_STATUS_OK) {
        cli_shutdown(made);
        return status;
    }
    cli = made;
    return NT_STATUS_OK;
}
