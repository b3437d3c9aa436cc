#pragma once
// Password changes through a server's account manager, on a client of ndr_table_samr. The result is
// that of the operation, or why it could not be called.
#include "ndr/samr.h"
#include "rpc/cli_pipe.h"

NTSTATUS rpccli_samr_chgpasswd_user2(rpc_pipe_client *client, const std::string &user,
                                     const secret &new_password, const secret &old_password);
// Also tells what the server demands of passwords, and why it refused this one, if it says so.
NTSTATUS rpccli_samr_chgpasswd_user3(rpc_pipe_client *client, const std::string &user,
                                     const secret &new_password, const secret &old_password,
                                     std::optional<samr_DomInfo1> &policy,
                                     std::optional<uint32_t> &reason);
// On an open user handle.
NTSTATUS rpccli_samr_chgpasswd_user(rpc_pipe_client *client, const policy_handle &user,
                                    const secret &new_password, const secret &old_password);
// With buffers of 516 and hashes of 16 bytes that were encrypted elsewhere.
NTSTATUS rpccli_samr_chng_pswd_auth_crap(rpc_pipe_client *client, const std::string &user,
                                         const secret &new_nt_password, const secret &old_nt_hash,
                                         const secret &new_lm_password, const secret &old_lm_hash);

// By the newest operation that the server accepts.
NTSTATUS rpccli_try_samr_connects(rpc_pipe_client *client, uint32_t access_mask,
                                  policy_handle &handle);

// What the n-th request of a paged list asks for, counted from 0.
void get_query_dispinfo_params(int n, uint32_t &max_entries, uint32_t &max_size);
