#include "auth/schannel_store.h"

kvs_wrap *open_schannel_session_store(HMEM_CTX *) { return nullptr; }
NTSTATUS schannel_store_session_key_kvs(kvs_wrap *, const netlogon_creds_CredentialState &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS schannel_fetch_session_key_kvs(kvs_wrap *, const std::string &,
                                        netlogon_creds_CredentialState &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS schannel_creds_server_step_check_kvs(kvs_wrap *, const std::string &, bool, bool,
                                              const netr_Authenticator &, netr_Authenticator &,
                                              netlogon_creds_CredentialState *) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS schannel_store_session_key(const netlogon_creds_CredentialState &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS schannel_fetch_session_key(const std::string &, netlogon_creds_CredentialState &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
