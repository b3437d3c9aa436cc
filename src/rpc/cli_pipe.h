#pragma once
// A client of one interface on one server:
//
//     rpc_pipe_client *pipe;
//     NTSTATUS status = cli_rpc_pipe_open_noauth(cli, ndr_table_samr.syntax_id, pipe);
//     ...
//     samr_Connect2 call;
//     call.in.system_name = pipe->srv_name_slash;
//     status = rpc_call(pipe, ndr_table_samr, call); // the answer is in call.out
//     hmem_free(pipe);                               // closes it
//
// A call's NT_STATUS_ACCESS_DENIED and NT_STATUS_UNSUCCESSFUL always are the server's word: what
// this side finds wrong has other codes.
#include "auth/netlogon_creds.h"
#include "ndr/ndr_interface.h"
#include "rpc/pipe_auth.h"
#include "rpc/transport.h"

inline constexpr uint16_t RPC_MAX_PDU_FRAG_LEN = 4280;

struct rpc_pipe_client {
    rpc_cli_transport *transport = nullptr;
    ndr_syntax_id abstract_syntax, transfer_syntax = ndr_transfer_syntax;
    std::string desthost, srv_name_slash; // "\\SERVER"
    uint16_t max_xmit_frag = RPC_MAX_PDU_FRAG_LEN, max_recv_frag = RPC_MAX_PDU_FRAG_LEN;
    std::unique_ptr<cli_pipe_auth_data> auth; // null before the bind
    unsigned call_timeout = 300000; // milliseconds for a whole bind or call: pieces may be many
    bool answered = true;           // false: the last call went out and no answer could be read
    std::optional<netlogon_creds_CredentialState> dc; // the machine's chain (rpc/cli_netlogon.h)
};

// Proposes the interface and proves who calls.
evhub_req *rpc_pipe_bind_send(HMEM_CTX *ctx, evhub_context *ev, rpc_pipe_client *client,
                              std::unique_ptr<cli_pipe_auth_data> auth);
NTSTATUS rpc_pipe_bind_recv(evhub_req *req);
NTSTATUS rpc_pipe_bind(rpc_pipe_client *client, std::unique_ptr<cli_pipe_auth_data> auth);

// `call` is the record of the operation. It and the client stay until the request has ended.
evhub_req *cli_do_rpc_ndr_send(HMEM_CTX *ctx, evhub_context *ev, rpc_pipe_client *client,
                               const ndr_interface_table &table, uint16_t opnum, void *call);
NTSTATUS cli_do_rpc_ndr_recv(evhub_req *req);
NTSTATUS cli_do_rpc_ndr(rpc_pipe_client *client, const ndr_interface_table &table, uint16_t opnum,
                        void *call);

// The call's own result, when it came back with one.
template <class T>
NTSTATUS rpc_call(rpc_pipe_client *client, const ndr_interface_table &table, T &call) {
    const NTSTATUS status = cli_do_rpc_ndr(client, table, T::opnum, &call);
    if constexpr (requires { requires std::is_same_v<decltype(call.out.result), NTSTATUS>; })
        return status == NT_STATUS_OK ? call.out.result : status;
    else
        return status;
}

// A call that waits to be sent.
struct rpc_request {
    const ndr_interface_call *operation;
    secret arguments; // marshalled
    uint16_t opnum;
    rpc_pipe_client *pipe;
    void *call;
};
// Null for an operation that the interface lacks, and for arguments that cannot be marshalled.
rpc_request *dcerpc_ndr_request_send(HMEM_CTX *ctx, rpc_pipe_client *pipe,
                                     const ndr_interface_table &table, uint16_t opnum, void *call);

// For each single read and write; gives the one before.
unsigned rpccli_set_timeout(rpc_pipe_client *client, unsigned milliseconds);
bool rpccli_is_connected(const rpc_pipe_client *client);
NTSTATUS cli_get_session_key(const rpc_pipe_client *client, secret &key);
std::string rpccli_peer_text(const rpc_pipe_client *client); // "host NAME", for the log
