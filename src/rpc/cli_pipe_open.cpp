#include "rpc/cli_pipe_open.h"

#include "base/debug.h"
#include "config/loadparm.h"
#include "crypto/password_hash.h"
#include "evhub/util_sock.h"
#include "names/resolve.h"
#include "rpc/interfaces.h"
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
    if (!cli)
        return NT_STATUS_INVALID_HANDLE;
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
    return transport == NCACN_NP ? rpc_pipe_open_np(cli, interface, client)
                                 : NT_STATUS_NOT_IMPLEMENTED;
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

NTSTATUS rpc_pipe_open_ncalrpc(HMEM_CTX *ctx, const std::string &path,
                               const ndr_syntax_id &interface, rpc_pipe_client *&client) {
    client = nullptr;
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (path.size() >= sizeof address.sun_path)
        return map_nt_error_from_unix(ENAMETOOLONG);
    path.copy(address.sun_path, path.size());
    unique_fd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!fd)
        return map_nt_error_from_unix(errno);
    if (sys_connect(fd.get(), reinterpret_cast<const sockaddr *>(&address)) == -1) {
        const int error = errno;
        LOG(0, "connect(%s) failed: %s\n", path.c_str(), strerror(error));
        return map_nt_error_from_unix(error);
    }
    client = make_client(ctx, get_myname(), interface);
    client->transport = rpc_transport_sock_init(client, std::move(fd));
    return NT_STATUS_OK;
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

bool rpccli_get_pwd_hash(const rpc_pipe_client *client, secret &nt_hash) {
    if (const secret *known = client->auth ? client->auth->nt_hash() : nullptr) {
        nt_hash = *known;
        return true;
    }
    const cli_state *cli = rpc_pipe_np_smb_conn(client);
    if (!cli)
        return false;
    nt_hash = secret(size_t{16});
    E_md4hash(cli->password ? cli->password->text() : "",
              std::span<uint8_t, 16>(nt_hash.data(), 16));
    return true;
}
