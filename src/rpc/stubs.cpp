// Bodies that refuse, until the real ones stand.
#include "rpc/cli_pipe_open.h"

NTSTATUS cli_rpc_pipe_open_noauth(cli_state *, const ndr_syntax_id &, rpc_pipe_client *&client) {
    client = nullptr;
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS cli_rpc_pipe_open_ntlmssp(cli_state *, const ndr_syntax_id &, dcerpc_transport_t,
                                   dcerpc_AuthLevel, const std::string &, const std::string &,
                                   const secret *, rpc_pipe_client *&client) {
    client = nullptr;
    return NT_STATUS_NOT_IMPLEMENTED;
}
