#pragma once
// Opens a client of an interface. Whoever opens one frees it, with hmem_free; cli_shutdown frees
// those that are still open on its connection. After a failure `client` is null.
#include "rpc/binding.h"
#include "rpc/cli_pipe.h"

struct cli_state;
struct rpc_cli_lansrvd_conn;

// Ready for calls.
NTSTATUS cli_rpc_pipe_open_noauth(cli_state *cli, const ndr_syntax_id &interface,
                                  rpc_pipe_client *&client);
NTSTATUS cli_rpc_pipe_open_noauth_transport(cli_state *cli, dcerpc_transport_t transport,
                                            const ndr_syntax_id &interface,
                                            rpc_pipe_client *&client);
NTSTATUS cli_rpc_pipe_open_ntlmssp(cli_state *cli, const ndr_syntax_id &interface,
                                   dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                   const std::string &domain, const std::string &user,
                                   const secret *password, rpc_pipe_client *&client);
NTSTATUS cli_rpc_pipe_open_spnego_ntlmssp(cli_state *cli, const ndr_syntax_id &interface,
                                          dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                          const std::string &domain, const std::string &user,
                                          const secret *password, rpc_pipe_client *&client);
NTSTATUS cli_rpc_pipe_open_krb5(); // there is no Kerberos here

// Protected by the credentials of this machine's account in the domain. They come from the server's
// logon service, over an anonymous pipe of its own, one protected by a user's password, or they are
// at hand.
NTSTATUS cli_rpc_pipe_open_schannel(cli_state *cli, const ndr_syntax_id &interface,
                                    dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                    const std::string &domain, rpc_pipe_client *&client);
NTSTATUS cli_rpc_pipe_open_ntlmssp_auth_schannel(cli_state *cli, const ndr_syntax_id &interface,
                                                 dcerpc_transport_t transport,
                                                 dcerpc_AuthLevel level, const std::string &domain,
                                                 const std::string &user, const secret *password,
                                                 rpc_pipe_client *&client);
NTSTATUS cli_rpc_pipe_open_schannel_with_key(cli_state *cli, const ndr_syntax_id &interface,
                                             dcerpc_transport_t transport, dcerpc_AuthLevel level,
                                             const std::string &domain,
                                             const netlogon_creds_CredentialState &creds,
                                             rpc_pipe_client *&client);
// A client of the logon service that holds such credentials in `dc`; the flags are in and out.
NTSTATUS get_schannel_session_key(cli_state *cli, const std::string &domain,
                                  uint32_t &negotiate_flags, rpc_pipe_client *&netlogon);

// Connected, not yet bound.
NTSTATUS rpc_pipe_open_by_transport(cli_state *cli, dcerpc_transport_t transport,
                                    const ndr_syntax_id &interface, rpc_pipe_client *&client);
NTSTATUS rpc_pipe_open_tcp_port(HMEM_CTX *ctx, const std::string &host, uint16_t port,
                                const ndr_syntax_id &interface, rpc_pipe_client *&client);
// On the port that the host's endpoint mapper names, itself on a port known to all.
NTSTATUS rpc_pipe_open_tcp(HMEM_CTX *ctx, const std::string &host, const ndr_syntax_id &interface,
                           rpc_pipe_client *&client, uint16_t mapper_port = 135);
// The timeout, in milliseconds, is for a server that lets others wait before us.
NTSTATUS rpc_pipe_open_ncalrpc(HMEM_CTX *ctx, const std::string &path,
                               const ndr_syntax_id &interface, rpc_pipe_client *&client,
                               unsigned timeout = 10000);
// Ready for calls to a server of our own (rpc/transport_lansrvd.h), which must outlive the client.
NTSTATUS rpc_pipe_open_local(HMEM_CTX *ctx, rpc_cli_lansrvd_conn *conn,
                             const ndr_syntax_id &interface, rpc_pipe_client *&client);

// The NT hash of the password that a client's logon, or that of its SMB session, went with.
bool rpccli_get_pwd_hash(const rpc_pipe_client *client, secret &nt_hash);
