#pragma once
// How one connection proves who calls, and how its packets are protected afterwards.
#include "base/data_blob.h"
#include "base/ntstatus.h"
#include "base/secret.h"

#include <memory>
#include <span>
#include <string>

enum pipe_auth_type : uint8_t { // the numbers are logged
    PIPE_AUTH_TYPE_NONE,
    PIPE_AUTH_TYPE_NTLMSSP,
    PIPE_AUTH_TYPE_SCHANNEL,
    PIPE_AUTH_TYPE_SPNEGO_NTLMSSP,
};
enum dcerpc_AuthLevel : uint8_t {
    DCERPC_AUTH_LEVEL_NONE = 1,
    DCERPC_AUTH_LEVEL_CONNECT = 2,
    DCERPC_AUTH_LEVEL_INTEGRITY = 5, // signed
    DCERPC_AUTH_LEVEL_PRIVACY = 6,   // signed and encrypted
};

class cli_pipe_auth_data { // itself the anonymous kind
  public:
    const pipe_auth_type auth_type;
    const dcerpc_AuthLevel auth_level;
    std::string domain, user_name;
    secret user_session_key; // anonymous: that of the SMB session below

    cli_pipe_auth_data(pipe_auth_type type = PIPE_AUTH_TYPE_NONE,
                       dcerpc_AuthLevel level = DCERPC_AUTH_LEVEL_NONE)
        : auth_type(type), auth_level(level) {}
    virtual ~cli_pipe_auth_data() = default;

    virtual uint8_t wire_type() const { return 0; }
    // Reads the server's token, none at first, and makes the next one. The server answers it when
    // the result is NT_STATUS_MORE_PROCESSING_REQUIRED; NT_STATUS_OK is the end.
    virtual NTSTATUS next_token(std::span<const uint8_t> /*in*/, DATA_BLOB &out) {
        out.clear();
        return NT_STATUS_OK;
    }
    virtual uint16_t signature_size() const { return 0; } // 0: packets travel as they are
    // `body` is a part of `packet`: signed as it stands there, then encrypted in place; and back.
    virtual NTSTATUS protect(std::span<uint8_t> /*body*/, std::span<const uint8_t> /*packet*/,
                             DATA_BLOB & /*signature*/) {
        return NT_STATUS_OK;
    }
    virtual NTSTATUS unprotect(std::span<uint8_t> /*body*/, std::span<const uint8_t> /*packet*/,
                               std::span<const uint8_t> /*signature*/) {
        return NT_STATUS_OK;
    }
    virtual const secret &session_key() const { return user_session_key; }
    virtual const secret *nt_hash() const { return nullptr; } // null: proves no password
};

// A logon by NTLMSSP, bare or in SPNEGO. Without a password (null) an anonymous one.
std::unique_ptr<cli_pipe_auth_data>
rpccli_ntlmssp_bind_data(pipe_auth_type type, dcerpc_AuthLevel level, const std::string &domain,
                         const std::string &user, const secret *password);

struct netlogon_creds_CredentialState;

// The machine's own credentials, got from a domain controller, protect the packets. An empty domain
// is our own.
std::unique_ptr<cli_pipe_auth_data>
rpccli_schannel_bind_data(const std::string &domain, dcerpc_AuthLevel level,
                          const netlogon_creds_CredentialState &creds);
