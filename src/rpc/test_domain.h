#pragma once
// A domain controller for tests: what the peers of one server know of its domain "DOM"
// (S-1-5-21-1-2-3), and what they answer about it.
#include "ndr/netr.h"
#include "rpc/testing.h"

struct test_domain {
    std::map<std::string, test_account> &users;                   // those of machines end with "$"
    std::map<std::string, netlogon_creds_CredentialState> chains; // by computer
    uint32_t negotiate_flags = 0x600FFFFF;                        // what it offers to machines
    uint16_t tcp_port = 0; // where all interfaces are, says the endpoint mapper

    explicit test_domain(std::map<std::string, test_account> &accounts) : users(accounts) {}
    test_domain(const test_domain &) = delete;

    // Echo, local security authority, logon service, endpoint mapper, handles of the account
    // manager. The domain must outlive the peer.
    void serve(rpc_peer &peer);

  private:
    struct challenges {
        netr_Credential client, server;
    };
    std::map<std::string, challenges> challenges_; // by computer
    std::map<std::string, secret> hashes_;         // of accounts whose password only they know

    void serve_names(rpc_peer &peer);
    void serve_machines(rpc_peer &peer);
    void serve_logons(rpc_peer &peer);
    netlogon_creds_CredentialState *chain_of(const std::string &computer);
    std::optional<secret> hash_of(const std::string &account) const;
    NTSTATUS check_logon(const netlogon_creds_CredentialState &chain, const netr_LogonLevel &logon,
                         uint16_t level, netr_Validation &validation) const;
};
