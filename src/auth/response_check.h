#pragma once
// The server's side of a logon: does an answer to the challenge, or a hash, fit the stored hashes
// of an account? Of hashes and keys, an empty secret means "none". A no is
// NT_STATUS_WRONG_PASSWORD, for a name with "@" also NT_STATUS_NOT_FOUND: its realm may know
// better.
#include "base/data_blob.h"
#include "base/ntstatus.h"
#include "base/secret.h"

#include <string>

inline constexpr uint32_t MSV1_0_CLEARTEXT_PASSWORD_ALLOWED = 0x00000002; // a logon parameter

// On success the keys that the client has derived from its password, too.
NTSTATUS ntlm_password_check(bool lanman_auth, bool ntlm_auth, uint32_t logon_parameters,
                             std::span<const uint8_t> challenge,
                             std::span<const uint8_t> lm_response,
                             std::span<const uint8_t> nt_response, const std::string &username,
                             const std::string &client_username, const std::string &client_domain,
                             const secret &stored_lanman, const secret &stored_nt,
                             secret &user_sess_key, secret &lm_sess_key);

NTSTATUS hash_password_check(bool lanman_auth, const secret &client_lanman, const secret &client_nt,
                             const std::string &username, const secret &stored_lanman,
                             const secret &stored_nt);
