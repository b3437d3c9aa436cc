#pragma once
// What the two sides of an exchange share, for the files that play them.
#include "auth/ntlmssp.h"
#include "crypto/hash16.h"

// Into neg_flags, unicode and use_ntlmv2. A peer can only take away what this side offered; the
// request for a target is its own.
void ntlmssp_apply_peer_flags(NTLMSSP_STATE &state, uint32_t peer_flags, bool allow_lm_key);

// NTLM2: the client adds a challenge of its own. The responses answer a digest of both, and the
// session key depends on both.
using ntlm2_nonce = std::array<uint8_t, 16>; // the server's challenge, the client's challenge
std::array<uint8_t, 8> ntlm2_challenge(const ntlm2_nonce &nonce);
secret ntlm2_session_key(bytes_in<16> user_session_key, const ntlm2_nonce &nonce);

NTSTATUS ntlmssp_server_negotiate(NTLMSSP_STATE &state, std::span<const uint8_t> in,
                                  DATA_BLOB &out);
NTSTATUS ntlmssp_server_auth(NTLMSSP_STATE &state, std::span<const uint8_t> in);
