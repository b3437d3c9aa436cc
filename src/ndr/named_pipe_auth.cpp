#include "ndr/named_pipe_auth.h"

NDR_BODY(named_pipe_auth_req_info2)
NDR_BODY(named_pipe_auth_req_info3)
NDR_BODY_UNION(named_pipe_auth_req_info)
NDR_BODY(named_pipe_auth_req)
NDR_BODY(named_pipe_auth_rep_info2)
NDR_BODY(named_pipe_auth_rep_info3)
NDR_BODY_UNION(named_pipe_auth_rep_info)
NDR_BODY(named_pipe_auth_rep)

uint32_t ndr_size_named_pipe_auth_req(const named_pipe_auth_req &r, uint32_t flags) {
    return ndr_size_struct(r, flags);
}
uint32_t ndr_size_named_pipe_auth_rep(const named_pipe_auth_rep &r, uint32_t flags) {
    return ndr_size_struct(r, flags);
}
