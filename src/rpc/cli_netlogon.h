#pragma once
// Calls of a domain's machine to a controller, on a client of ndr_table_netlogon. Most stand on the
// credential chain that rpccli_netlogon_setup_creds puts into the client; without one they give
// NT_STATUS_INVALID_PARAMETER. NT_STATUS_ACCESS_DENIED also when the controller cannot prove that
// it knows the machine's password: then the chain is of no more use.
#include "rpc/cli_pipe.h"

#include <array>

inline constexpr uint32_t NETLOGON_NEG_PASSWORD_SET2 = 0x00020000, // negotiate_flags
    NETLOGON_NEG_SCHANNEL = 0x40000000, NETLOGON_NEG_ALL = 0x600FFFFF;

// `account` is the machine's, without its "$"; `machine_password` the NT hash. The flags come back
// as the controller granted them.
NTSTATUS rpccli_netlogon_setup_creds(rpc_pipe_client *client, const std::string &computer,
                                     const std::string &account, const secret &machine_password,
                                     uint32_t secure_channel_type, uint32_t &negotiate_flags);

// Sets up a chain itself where there is none.
NTSTATUS rpccli_netlogon_set_trust_password(rpc_pipe_client *client, const std::string &account,
                                            const secret &old_hash, const secret &new_password,
                                            const secret &new_hash, uint32_t secure_channel_type);

// Does the controller accept this user and password? The type is 1 for a logon at a console, 2 for
// one over the network. An empty workstation is this machine.
NTSTATUS rpccli_netlogon_sam_logon(rpc_pipe_client *client, uint32_t logon_parameters,
                                   const std::string &domain, const std::string &user,
                                   const secret &password, const std::string &workstation,
                                   uint16_t logon_type);

// A logon that somebody else has begun: the challenge that he got, and his responses.
struct netlogon_network_logon {
    uint32_t logon_parameters = 0;
    std::string server, user, domain, workstation;
    std::array<uint8_t, 8> challenge{};
    secret lm_response, nt_response;
};
NTSTATUS rpccli_netlogon_sam_network_logon(rpc_pipe_client *client,
                                           const netlogon_network_logon &logon,
                                           netr_SamInfo3 &info);
// The same on a pipe that the machine's credentials protect.
NTSTATUS rpccli_netlogon_sam_network_logon_ex(rpc_pipe_client *client,
                                              const netlogon_network_logon &logon,
                                              netr_SamInfo3 &info);
