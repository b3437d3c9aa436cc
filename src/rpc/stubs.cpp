// Bodies that refuse, until the real ones stand.
#include "rpc/cli_pipe_open.h"
#include "rpc/cli_samr.h"
#include "rpc/init_samr.h"
#include "rpc/transport_np.h"
#include "rpc/transport_sock.h"

#define REFUSE                                                                                     \
    { return NT_STATUS_NOT_IMPLEMENTED; }

evhub_req *rpc_pipe_bind_send(HMEM_CTX *, evhub_context *, rpc_pipe_client *,
                              std::unique_ptr<cli_pipe_auth_data>) {
    return nullptr;
}
NTSTATUS rpc_pipe_bind_recv(evhub_req *) REFUSE NTSTATUS
    rpc_pipe_bind(rpc_pipe_client *, std::unique_ptr<cli_pipe_auth_data>)
        REFUSE evhub_req *cli_do_rpc_ndr_send(HMEM_CTX *, evhub_context *, rpc_pipe_client *,
                                              const ndr_interface_table &, uint16_t, void *) {
    return nullptr;
}
NTSTATUS cli_do_rpc_ndr_recv(evhub_req *) REFUSE NTSTATUS
    cli_do_rpc_ndr(rpc_pipe_client *, const ndr_interface_table &, uint16_t, void *) REFUSE

    NTSTATUS
    cli_rpc_pipe_open_noauth(cli_state *, const ndr_syntax_id &, rpc_pipe_client *&client) {
    client = nullptr;
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS cli_rpc_pipe_open_ntlmssp(cli_state *, const ndr_syntax_id &, dcerpc_transport_t,
                                   dcerpc_AuthLevel, const std::string &, const std::string &,
                                   const secret *, rpc_pipe_client *&client) {
    client = nullptr;
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS rpccli_samr_chgpasswd_user2(rpc_pipe_client *, const std::string &, const secret &,
                                     const secret &) REFUSE
