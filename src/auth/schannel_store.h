#pragma once
// Where a domain controller keeps the credential chains of its clients between their calls:
// "schannel_store.kvs" in the private directory, one chain for each computer.
#include "auth/netlogon_creds.h"
#include "kvs/util_kvs.h"

kvs_wrap *open_schannel_session_store(HMEM_CTX *mem_ctx); // null on failure; hmem_free closes it

NTSTATUS schannel_store_session_key_kvs(kvs_wrap *store,
                                        const netlogon_creds_CredentialState &creds);
NTSTATUS schannel_fetch_session_key_kvs(kvs_wrap *store, const std::string &computer,
                                        netlogon_creds_CredentialState &creds);
// Checks the authenticator of a call and moves the stored chain on, as one step. creds may be null.
NTSTATUS schannel_creds_server_step_check_kvs(kvs_wrap *store, const std::string &computer,
                                              bool schannel_required, bool schannel_in_use,
                                              const netr_Authenticator &received,
                                              netr_Authenticator &answer,
                                              netlogon_creds_CredentialState *creds);

// The same on a store that is opened for this call only.
NTSTATUS schannel_store_session_key(const netlogon_creds_CredentialState &creds);
NTSTATUS schannel_fetch_session_key(const std::string &computer,
                                    netlogon_creds_CredentialState &creds);
