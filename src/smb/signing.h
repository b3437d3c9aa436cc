#pragma once
// Signatures of SMB packets. Both sides count the packets and put a digest of key, number and
// packet into each header. The first logon that gives a session key starts it; until then a client
// that means to sign sends "BSRSPYL ".
#include "base/secret.h"

struct cli_state;

struct smb_signing_state {                   // of one connection
    bool allowed = false, mandatory = false; // what this side wishes
    bool negotiated = false;                 // and the server can do it
    bool bsrspyl = false;                    // there is no key yet
    bool active = false;                     // a good signature has come
    secret mac_key = {};
    uint32_t seqnum = 0; // the next number
};

smb_signing_state smb_signing_init(bool allowed, bool mandatory);
inline bool smb_signing_is_allowed(const smb_signing_state &state) { return state.allowed; }
inline bool smb_signing_is_mandatory(const smb_signing_state &state) { return state.mandatory; }
inline bool smb_signing_is_negotiated(const smb_signing_state &state) { return state.negotiated; }
inline bool smb_signing_is_active(const smb_signing_state &state) { return state.active; }

// False: not allowed, too early or too late, and nothing has changed.
bool smb_signing_set_negotiated(smb_signing_state &state);
bool smb_signing_set_bsrspyl(smb_signing_state &state);
bool smb_signing_activate(smb_signing_state &state, const secret &session_key,
                          std::span<const uint8_t> response = {});

// A request takes two numbers, the second for its reply; a one-way request takes one.
uint32_t smb_signing_next_seqnum(smb_signing_state &state, bool oneway);
void smb_signing_cancel_reply(smb_signing_state &state, bool oneway);
// `rest` is the end of the packet when that lies elsewhere.
void smb_signing_sign_pdu(const smb_signing_state &state, std::span<uint8_t> packet,
                          uint32_t seqnum, std::span<const uint8_t> rest = {});
// A first signature that is wrong turns signing off, unless it is mandatory.
bool smb_signing_check_pdu(smb_signing_state &state, std::span<const uint8_t> packet,
                           uint32_t seqnum);

// The same for a connection.
bool client_is_signing_mandatory(const cli_state *cli);
bool client_is_signing_allowed(const cli_state *cli);
bool client_is_signing_on(const cli_state *cli);
bool cli_set_signing_negotiated(cli_state *cli);
bool cli_temp_set_signing(cli_state *cli);
bool cli_simple_set_signing(cli_state *cli, const secret &session_key,
                            std::span<const uint8_t> response = {});
bool cli_check_sign_mac(cli_state *cli, std::span<const uint8_t> packet, uint32_t seqnum);
// Gives the number that was taken for the request.
uint32_t cli_calculate_sign_mac(cli_state *cli, std::span<uint8_t> packet,
                                std::span<const uint8_t> rest = {});
