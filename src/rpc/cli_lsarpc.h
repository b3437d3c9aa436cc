#pragma once
// Questions to a server's local security authority, on a client of ndr_table_lsarpc: who is behind
// a name or a SID. A look-up that finds only some gives STATUS_SOME_UNMAPPED; the others have the
// type SID_NAME_UNKNOWN.
#include "base/dom_sid.h"
#include "base/guid.h"
#include "rpc/cli_pipe.h"

NTSTATUS rpccli_lsa_open_policy(rpc_pipe_client *client, bool qos, uint32_t access_mask,
                                policy_handle &policy);
NTSTATUS rpccli_lsa_open_policy2(rpc_pipe_client *client, bool qos, uint32_t access_mask,
                                 policy_handle &policy);

struct lsa_found_sid {
    dom_sid sid;
    std::string domain;
    uint32_t type = SID_NAME_UNKNOWN; // a number of lsa_SidType; the server may know others
};
// NT_STATUS_NONE_MAPPED when there is none. At level 1 the server also asks other domains. The
// second form, for servers that trust the connection, ignores the handle.
NTSTATUS rpccli_lsa_lookup_names(rpc_pipe_client *client, const policy_handle &policy,
                                 const std::vector<std::string> &names, uint16_t level,
                                 std::vector<lsa_found_sid> &found);
NTSTATUS rpccli_lsa_lookup_names4(rpc_pipe_client *client, const policy_handle &policy,
                                  const std::vector<std::string> &names, uint16_t level,
                                  std::vector<lsa_found_sid> &found);

struct lsa_found_name {
    std::string domain, name;
    uint32_t type = SID_NAME_UNKNOWN; // as above
};
// Any number of SIDs. Succeeds also when none is known.
NTSTATUS rpccli_lsa_lookup_sids(rpc_pipe_client *client, const policy_handle &policy,
                                std::span<const dom_sid> sids, std::vector<lsa_found_name> &found);
NTSTATUS rpccli_lsa_lookup_sids3(rpc_pipe_client *client, const policy_handle &policy,
                                 std::span<const dom_sid> sids, std::vector<lsa_found_name> &found);
