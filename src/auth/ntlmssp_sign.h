#pragma once
// What both sides do with the session key of a logon: they sign their PDUs, or seal them, which
// also hides the data.
//
// data is a part of whole_pdu, or all of it; sealing works in place. Every call moves the counters
// and key streams on, a failed check too, so both sides must work in the same order.
//
// NT_STATUS_ACCESS_DENIED: the signature is wrong; data is then decrypted all the same.
// NT_STATUS_INVALID_PARAMETER: the logon did not agree on what is asked for, and nothing may be
// sent instead.
#include "auth/ntlmssp.h"

using ntlmssp_signature = std::array<uint8_t, 16>;

NTSTATUS ntlmssp_sign_packet(NTLMSSP_STATE &state, std::span<const uint8_t> data,
                             std::span<const uint8_t> whole_pdu, ntlmssp_signature &signature);
NTSTATUS ntlmssp_check_packet(NTLMSSP_STATE &state, std::span<const uint8_t> data,
                              std::span<const uint8_t> whole_pdu,
                              std::span<const uint8_t> signature);
NTSTATUS ntlmssp_seal_packet(NTLMSSP_STATE &state, std::span<uint8_t> data,
                             std::span<const uint8_t> whole_pdu, ntlmssp_signature &signature);
NTSTATUS ntlmssp_unseal_packet(NTLMSSP_STATE &state, std::span<uint8_t> data,
                               std::span<const uint8_t> whole_pdu,
                               std::span<const uint8_t> signature);

// For the exchange itself, at its end: keys and streams from session_key, neg_flags and role.
NTSTATUS ntlmssp_sign_init(NTLMSSP_STATE &state);
