#include "rpc/cli_pipe_open.h"

#include "base/debug.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "crypto/password_hash.h"
#include "evhub/util_sock.h"
#include "names/resolve.h"
#include "ndr/netr.h"
#include "passdb/machine_creds.h"
#include "rpc/cli_netlogon.h"
#include "rpc/interfaces.h"
#include "rpc/transport_lansrvd.h"
#include "rpc/transport_np.h"
#include "rpc/transport_sock.h"
#include "smb/client.h"
#include "text/util_str.h"

#include <sys/un.h>

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

static rpc_pipe_client *make_client(HMEM_CTX *ctx, const std::string &host,
                                    const ndr_syntax_id &interface) {
    auto *client = hmem_make<rpc_pipe_client>(ctx);
    client->abstract_syntax = interface;
    client->desthost = host;
    client->srv_name_slash = hmem_asprintf_strupper_m("\\\\%s", host.c_str());
    return client;
}

// Frees a client that cannot be used after all.
static NTSTATUS give_up(rpc_pipe_client *&client, NTSTATUS status) {
    hmem_free(std::exchange(client, nullptr));
    return status;
}

// ---- connecting

struct np_link { // goes with the transport, and takes the client off the connection's list
    cli_state *cli;
    rpc_pipe_client *client;

    np_link(cli_state *connection, rpc_pipe_client *pipe) : cli(connection), client(pipe) {
        cli->pipe_list.insert(cli->pipe_list.begin(), client);
    }
    np_link(const np_link &) = delete;
    ~np_link() { std::erase(cli->pipe_list, client); }
};

static NTSTATUS rpc_pipe_open_np(cli_state *cli, const ndr_syntax_id &interface,
                                 rpc_pipe_client *&client) {
    client = make_client(nullptr, cli->dest_host, interface);
    const NTSTATUS status = rpc_transport_np_init(client, cli, interface, client->transport);
    if (status != NT_STATUS_OK)
        return give_up(client, status);
    hmem_make<np_link>(client->transport, cli, client);
    return status;
}

NTSTATUS rpc_pipe_open_by_transport(cli_state *cli, dcerpc_transport_t transport,
                                    const ndr_syntax_id &interface, rpc_pipe_client *&client) {
    client = nullptr;
    if (transport != NCACN_NP && transport != NCACN_IP_TCP)
        return NT_STATUS_NOT_IMPLEMENTED;
    if (!cli)
        return NT_STATUS_INVALID_HANDLE;
    return transport == NCACN_NP ? rpc_pipe_open_np(cli, interface, client)
                                 : rpc_pipe_open_tcp(nullptr, cli->dest_host, interface, client);
}

NTSTATUS rpc_pipe_open_tcp_port(HMEM_CTX *ctx, const std::string &host, uint16_t port,
                                const ndr_syntax_id &interface, rpc_pipe_client *&client) {
    constexpr int connect_timeout = 60000;
    client = nullptr;
    sockaddr_storage address;
    if (!resolve_name(host, address, NBT_NAME_CLIENT, false))
        return NT_STATUS_NOT_FOUND;
    int fd = -1;
    const NTSTATUS status = open_socket_out(address, port, connect_timeout, fd);
    if (status != NT_STATUS_OK)
        return status;
    set_socket_options(fd, lp_socket_options());
    client = make_client(ctx, host, interface);
    client->transport = rpc_transport_sock_init(client, unique_fd(fd));
    return status;
}

// Asks the host's endpoint mapper.
static NTSTATUS find_tcp_port(const std::string &host, uint16_t mapper_port,
                              const ndr_syntax_id &interface, uint16_t &port) {
    const dcerpc_binding wanted{
        .transport = NCACN_IP_TCP, .object = interface, .host = host, .endpoint = "0"};
    epm_Map call;
    call.in.object = interface.uuid;
    call.in.max_towers = 1;
    NTSTATUS status = dcerpc_binding_build_tower(wanted, call.in.map_tower.emplace().tower);
    hmem_frame frame;
    rpc_pipe_client *mapper = nullptr;
    if (status == NT_STATUS_OK)
        status =
            rpc_pipe_open_tcp_port(frame, host, mapper_port, ndr_table_epmapper.syntax_id, mapper);
    if (status == NT_STATUS_OK)
        status = rpc_pipe_bind(mapper, std::make_unique<cli_pipe_auth_data>());
    if (status == NT_STATUS_OK)
        status = rpc_call(mapper, ndr_table_epmapper, call);
    if (status != NT_STATUS_OK)
        return status;

    const auto &towers = call.out.towers;
    if (towers.size() != 1 || !towers[0])
        return NT_STATUS_UNSUCCESSFUL;
    dcerpc_binding found;
    status = dcerpc_binding_from_tower(towers[0]->tower, found);
    if (status != NT_STATUS_OK)
        return status;
    if (found.transport != NCACN_IP_TCP || !found.endpoint) // port 0 reads as none
        return NT_STATUS_UNSUCCESSFUL;
    port = uint16_t(atoi(found.endpoint->c_str()));
    return status;
}

NTSTATUS rpc_pipe_open_tcp(HMEM_CTX *ctx, const std::string &host, const ndr_syntax_id &interface,
                           rpc_pipe_client *&client, uint16_t mapper_port) {
    client = nullptr;
    uint16_t port;
    const NTSTATUS status = find_tcp_port(host, mapper_port, interface, port);
    return status == NT_STATUS_OK ? rpc_pipe_open_tcp_port(ctx, host, port, interface, client)
                                  : status;
}

NTSTATUS rpc_pipe_open_ncalrpc(HMEM_CTX *ctx, const std::string &path,
                               const ndr_syntax_id &interface, rpc_pipe_client *&client,
                               unsigned timeout) {
    client = nullptr;
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (path.size() > sizeof address.sun_path)
        return map_nt_error_from_unix(ENAMETOOLONG);
    path.copy(address.sun_path, path.size());
    unique_fd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!fd)
        return map_nt_error_from_unix(errno);
    const timeval limit{timeout / 1000, timeout % 1000 * 1000}; // for connect, too
    setsockopt(fd.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    if (sys_connect(fd.get(), reinterpret_cast<const sockaddr *>(&address)) == -1) {
        LOG(0, "connect(%s) failed: %s\n", path.c_str(), strerror(errno));
        return map_nt_error_from_unix(errno);
    }
    client = make_client(ctx, get_myname(), interface);
    client->transport = rpc_transport_sock_init(client, std::move(fd));
    return NT_STATUS_OK;
}

NTSTATUS rpc_pipe_open_local(HMEM_CTX *ctx, rpc_cli_lansrvd_conn *conn,
                             const ndr_syntax_id &interface, rpc_pipe_client *&client) {
    client = make_client(ctx, global_myname(), interface);
    NTSTATUS status = rpc_transport_lansrvd_init(client, conn, interface, client->transport);
    if (status != NT_STATUS_OK) {
        LOG(1, "rpc_transport_lansrvd_init failed: %s\n", nt_errstr(status).c_str());
        return give_up(client, status);
    }
    status = rpc_pipe_bind(client, std::make_unique<cli_pipe_auth_data>());
    if (status != NT_STATUS_OK) {
        LOG(1, "rpc_pipe_bind failed: %s\n", nt_errstr(status).c_str());
        return give_up(client, status);
    }
    return status;
}

// ---- with a bind

NTSTATUS cli_rpc_pipe_open_noauth_transport(cli_state *cli, dcerpc_transport_t transport,
                                            const ndr_syntax_id &interface,
                                            rpc_pipe_client *&client) {
    NTSTATUS status = rpc_pipe_open_by_transport(cli, transport, interface, client);
    if (status != NT_STATUS_OK)
        return status;
    auto auth = std::make_unique<cli_pipe_auth_data>();
    auth->user_name = cli->user_name; // the server takes the caller for the user of the session
    auth->domain = cli->domain;
    auth->user_session_key = cli->user_session_key;
    status = rpc_pipe_bind(client, std::move(auth));
    const std::string pipe = get_pipe_name_from_syntax(interface);
    if (status != NT_STATUS_OK) {
        // Domains without a directory service lack this one.
        const int level = interface == ndr_table_dssetup.syntax_id ? 3 : 0;
        LOG(level, "cli_rpc_pipe_open_noauth: rpc_pipe_bind for pipe %s failed with error %s\n",
            pipe.c_str(), nt_errstr(status).c_str());
        return give_up(client, status);
    }
    LOG(10, "cli_rpc_pipe_open_noauth: opened pipe %s to machine %s and bound anonymously.\n",
        pipe.c_str(), cli->dest_host.c_str());
    return status;
}

NTSTATUS cli_rpc_pipe_open_noauth(cli_state *cli, const ndr_syntax_id &interface,
                                  rpc_pipe_client *&client) {
    return cli_rpc_pipe_open_noauth_transport(cli, NCACN_NP, interface, client);
}

static NTSTATUS open_ntlmssp(cli_state *cli, const ndr_syntax_id &interface,
                             dcerpc_transport_t transport, pipe_auth_type type,
                             dcerpc_AuthLevel level, const std::string &domain,
                             const std::string &user, const secret *password,
                             rpc_pipe_client *&client) {
    NTSTATUS status = rpc_pipe_open_by_transport(cli, transport, interface, client);
    if (status != NT_STATUS_OK)
        return status;
    status = rpc_pipe_bind(client, rpccli_ntlmssp_bind_data(type, level, domain, user, password));
    if (status != NT_STATUS_OK) {
        LOG(0, "cli_rpc_pipe_open_ntlmssp_internal: cli_rpc_pipe_bind failed with error %s\n",
            nt_errstr(status).c_str());
        return give_up(client, status);
    }
    LOG(10,
        "cli_rpc_pipe_open_ntlmssp_internal: opened pipe %s to machine %s and bound NTLMSSP as "
        "user %s\\%s.\n",
        get_pipe_name_from_syntax(interface).c_str(), cli->dest_host.c_str(), domain.c_str(),
        user.c_str());
    return status;
}

NTSTATUS cli_rpc_pipe_open_ntlmssp(cli_state *cli, const ndr_syntax_id &interface,
                                   dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                   const std::string &domain, const std::string &user,
                                   const secret *password, rpc_pipe_client *&client) {
    return open_ntlmssp(cli, interface, transport, PIPE_AUTH_TYPE_NTLMSSP, level, domain, user,
                        password, client);
}

NTSTATUS cli_rpc_pipe_open_spnego_ntlmssp(cli_state *cli, const ndr_syntax_id &interface,
                                          dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                          const std::string &domain, const std::string &user,
                                          const secret *password, rpc_pipe_client *&client) {
    return open_ntlmssp(cli, interface, transport, PIPE_AUTH_TYPE_SPNEGO_NTLMSSP, level, domain,
                        user, password, client);
}

NTSTATUS cli_rpc_pipe_open_krb5() {
    LOG(0, "cli_rpc_pipe_open_krb5: kerberos not found at compile time.\n");
    return NT_STATUS_NOT_IMPLEMENTED;
}

// ---- schannel

// Proves the machine's account to a controller that has answered already.
static NTSTATUS get_schannel_session_key_common(rpc_pipe_client *netlogon, const cli_state *cli,
                                                const std::string &domain,
                                                uint32_t &negotiate_flags) {
    secret hash;
    std::string account;
    uint32_t channel = 0;
    if (!get_trust_pw_hash(domain, hash, &account, &channel)) {
        LOG(0, "get_schannel_session_key: could not fetch trust account password for domain '%s'\n",
            domain.c_str());
        return NT_STATUS_CANT_ACCESS_DOMAIN_INFO;
    }
    const NTSTATUS status = rpccli_netlogon_setup_creds(netlogon, global_myname(), account, hash,
                                                        channel, negotiate_flags);
    if (status != NT_STATUS_OK) {
        LOG(3,
            "get_schannel_session_key_common: rpccli_netlogon_setup_creds failed with result %s to "
            "server %s, domain %s, machine account %s.\n",
            nt_errstr(status).c_str(), cli->dest_host.c_str(), domain.c_str(), account.c_str());
        return status;
    }
    if (!(negotiate_flags & NETLOGON_NEG_SCHANNEL)) {
        LOG(3, "get_schannel_session_key: Server %s did not offer schannel\n",
            cli->dest_host.c_str());
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    }
    return status;
}

NTSTATUS get_schannel_session_key(cli_state *cli, const std::string &domain,
                                  uint32_t &negotiate_flags, rpc_pipe_client *&netlogon) {
    NTSTATUS status = cli_rpc_pipe_open_noauth(cli, ndr_table_netlogon.syntax_id, netlogon);
    if (status == NT_STATUS_OK)
        status = get_schannel_session_key_common(netlogon, cli, domain, negotiate_flags);
    return status == NT_STATUS_OK ? status : give_up(netlogon, status);
}

NTSTATUS cli_rpc_pipe_open_schannel_with_key(cli_state *cli, const ndr_syntax_id &interface,
                                             dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                             const std::string &domain,
                                             const netlogon_creds_CredentialState &creds,
                                             rpc_pipe_client *&client) {
    NTSTATUS status = rpc_pipe_open_by_transport(cli, transport, interface, client);
    if (status != NT_STATUS_OK)
        return status;
    status = rpc_pipe_bind(client, rpccli_schannel_bind_data(domain, level, creds));
    if (status != NT_STATUS_OK) {
        LOG(0, "cli_rpc_pipe_open_schannel_with_key: cli_rpc_pipe_bind failed with error %s\n",
            nt_errstr(status).c_str());
        return give_up(client, status);
    }
    client->dc = creds;
    LOG(10,
        "cli_rpc_pipe_open_schannel_with_key: opened pipe %s to machine %s for domain %s and bound "
        "using schannel.\n",
        get_pipe_name_from_syntax(interface).c_str(), cli->dest_host.c_str(), domain.c_str());
    return status;
}

// Ends the client that got the credentials; `status` tells whether it did.
static NTSTATUS open_schannel_after(NTSTATUS status, const char *caller, rpc_pipe_client *netlogon,
                                    cli_state *cli, const ndr_syntax_id &interface,
                                    dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                    const std::string &domain, rpc_pipe_client *&client) {
    client = nullptr;
    if (status == NT_STATUS_OK)
        status = cli_rpc_pipe_open_schannel_with_key(cli, interface, transport, level, domain,
                                                     *netlogon->dc, client);
    else
        LOG(0, "%s: failed to get schannel session key from server %s for domain %s.\n", caller,
            cli->dest_host.c_str(), domain.c_str());
    hmem_free(netlogon);
    return status;
}

NTSTATUS cli_rpc_pipe_open_schannel(cli_state *cli, const ndr_syntax_id &interface,
                                    dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                    const std::string &domain, rpc_pipe_client *&client) {
    uint32_t flags = NETLOGON_NEG_ALL;
    rpc_pipe_client *netlogon;
    const NTSTATUS status = get_schannel_session_key(cli, domain, flags, netlogon);
    return open_schannel_after(status, "cli_rpc_pipe_open_schannel", netlogon, cli, interface,
                               transport, level, domain, client);
}

NTSTATUS cli_rpc_pipe_open_ntlmssp_auth_schannel(cli_state *cli, const ndr_syntax_id &interface,
                                                 dcerpc_transport_t transport,
                                                 dcerpc_AuthLevel level, const std::string &domain,
                                                 const std::string &user, const secret *password,
                                                 rpc_pipe_client *&client) {
    uint32_t flags = NETLOGON_NEG_ALL;
    rpc_pipe_client *netlogon;
    NTSTATUS status = cli_rpc_pipe_open_spnego_ntlmssp(cli, ndr_table_netlogon.syntax_id, NCACN_NP,
                                                       DCERPC_AUTH_LEVEL_PRIVACY, domain, user,
                                                       password, netlogon);
    if (status == NT_STATUS_OK)
        status = get_schannel_session_key_common(netlogon, cli, domain, flags);
    return open_schannel_after(status, "cli_rpc_pipe_open_ntlmssp_auth_schannel", netlogon, cli,
                               interface, transport, level, domain, client);
}

bool rpccli_get_pwd_hash(const rpc_pipe_client *client, secret &nt_hash) {
    if (const secret *known = client->auth ? client->auth->nt_hash() : nullptr) {
        nt_hash = *known;
        return true;
    }
    const cli_state *cli = rpc_pipe_np_smb_conn(client);
    if (!cli)
        return false;
    nt_hash = nt_hash_of(cli->password ? cli->password->text() : "");
    return true;
}
