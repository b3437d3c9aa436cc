/*
 * Keeps the signing state of one SMB connection and computes, writes and checks the 8-byte
 * signatures. The state goes from allowed to negotiated, perhaps through the "BSRSPYL " stage, to
 * holding a key, and the first good signature makes it active; a setter returns false when its
 * precondition is missing. Signing and checking share smb_signing_md5, so a signature fits when
 * key, number and packet agree. The functions at the end apply the same steps to the signing state
 * inside a cli_state.
 */
#include "smb/signing.h"

#include "base/debug.h"
#include "base/fault.h"
#include "base/hexdump.h"
#include "crypto/hash.h"
#include "smb/client.h"

#include <array>
#include <cstring>

// Offsets count from the 4-byte session header: the signature takes bytes 18 to 25 and the digest
// goes on at 26. A packet of SHORTEST bytes keeps the subspans of smb_signing_md5 in range.
constexpr size_t FLAGS2 = 14, SIGNATURE = 18, BEHIND = 26, SHORTEST = 26; // session header included
constexpr uint16_t FLAGS2_SIGNED = 0x0004;

using smb_signature = std::array<uint8_t, 8>;

// The digest runs over the key, packet bytes 4 to 17, the number in place of the signature field,
// and all from byte 26 on; the first 8 of its 16 bytes are the signature. The number has a buffer
// of its own, 2 being 02 and seven zeros, so a received packet can stay const.
static smb_signature smb_signing_md5(const secret &mac_key, std::span<const uint8_t> packet,
                                     uint32_t seqnum, std::span<const uint8_t> rest = {}) {
    DEBUG(10, "smb_signing_md5: sequence number %u\n", seqnum);
    std::array<uint8_t, 8> number{};
    put_le32(number.data(), seqnum);
    std::array<uint8_t, 16> digest;
    md5(digest,
        {mac_key.bytes(), packet.subspan(4, SIGNATURE - 4), number, packet.subspan(BEHIND), rest});
    smb_signature signature;
    std::copy_n(digest.begin(), signature.size(), signature.begin());
    return signature;
}

// The wishes and the negotiated flag survive, only key, number and progress go.
static void reset(smb_signing_state &state) {
    state.active = state.bsrspyl = false;
    state.mac_key = {};
    state.seqnum = 0;
}

// Mandatory implies allowed, so (false, true) still gives a state that can be negotiated.
smb_signing_state smb_signing_init(bool allowed, bool mandatory) {
    return {.allowed = allowed || mandatory, .mandatory = mandatory};
}

bool smb_signing_set_negotiated(smb_signing_state &state) {
    if (!state.allowed)
        return false;
    return state.negotiated = true;
}

bool smb_signing_set_bsrspyl(smb_signing_state &state) {
    if (!state.negotiated || state.active)
        return false;
    return state.bsrspyl = true;
}

bool smb_signing_activate(smb_signing_state &state, const secret &session_key,
                          std::span<const uint8_t> response) {
    if (session_key.empty() || !state.negotiated || state.active || !state.mac_key.empty())
        return false;
    // Clears bsrspyl, which would otherwise keep smb_signing_sign_pdu on the fixed text in spite
    // of the key.
    reset(state);
    state.mac_key = session_key;
    // The digest key is the session key with the response behind it: 16 and 24 bytes make 40.
    state.mac_key.resize(session_key.size() + response.size());
    std::ranges::copy(response, state.mac_key.data() + session_key.size());
    DEBUG(10, "smb_signing_activate: user_session_key\n");
    DEBUG(10, response.empty() ? "smb_signing_activate: NULL response_data\n"
                               : "smb_signing_activate: response_data\n");
    state.seqnum = 2; // this logon had 0, its reply 1
    return true;
}

// Without a key nothing is counted. With one, a request at 2 returns 2 and leaves 4, as its reply
// has 3; a one-way request then returns 4 and leaves 5.
uint32_t smb_signing_next_seqnum(smb_signing_state &state, bool oneway) {
    if (state.mac_key.empty())
        return 0;
    return std::exchange(state.seqnum, state.seqnum + (oneway ? 1 : 2));
}

// Undoes the latest smb_signing_next_seqnum, so oneway must be the same as in that call.
void smb_signing_cancel_reply(smb_signing_state &state, bool oneway) {
    if (!state.mac_key.empty())
        state.seqnum -= oneway ? 1 : 2;
}

void smb_signing_sign_pdu(const smb_signing_state &state, std::span<uint8_t> packet,
                          uint32_t seqnum, std::span<const uint8_t> rest) {
    if (state.mac_key.empty() && !state.bsrspyl)
        return;
    if (packet.size() < SHORTEST) {
        DEBUG(1,
              "smb_signing_sign_pdu: Logic error. Can't check signature on short packet! "
              "smb_len = %u\n",
              unsigned(packet.size() - 4));
        smb_panic("smb_signing_sign_pdu: short packet");
    }
    // The flag must be set before the digest is taken, because bytes 14 and 15 are part of it.
    put_le16(&packet[FLAGS2], get_le16(&packet[FLAGS2]) | FLAGS2_SIGNED);
    smb_signature signature = {'B', 'S', 'R', 'S', 'P', 'Y', 'L', ' '};
    if (!state.bsrspyl)
        signature = smb_signing_md5(state.mac_key, packet, seqnum, rest);
    DEBUG(10, "smb_signing_sign_pdu: sent SMB signature of\n");
    dump_data(10, signature);
    std::ranges::copy(signature, packet.begin() + SIGNATURE);
}

// Before the first good signature a bad one is accepted if signing is optional, but it drops the
// key, and later checks then return true at once. Once active, or when mandatory, a bad signature
// is an error.
static bool smb_signing_good(smb_signing_state &state, bool good, uint32_t seqnum) {
    if (good)
        return state.active = true;
    if (!state.mandatory && !state.active) {
        DEBUG(5, "smb_signing_good: signing negotiated but not required and peer\n"
                 "isn't sending correct signatures. Turning off.\n");
        reset(state);
        return true;
    }
    DEBUG(0, "smb_signing_good: BAD SIG: seq %u\n", seqnum);
    return false;
}

bool smb_signing_check_pdu(smb_signing_state &state, std::span<const uint8_t> packet,
                           uint32_t seqnum) {
    if (state.mac_key.empty())
        return true;
    // A short packet fails without reaching smb_signing_good, so it does not turn optional signing
    // off.
    if (packet.size() < SHORTEST) {
        DEBUG(1, "smb_signing_check_pdu: Can't check signature on short packet! smb_len = %u\n",
              unsigned(packet.size() - 4));
        return false;
    }
    const auto received = packet.subspan(SIGNATURE, BEHIND - SIGNATURE);
    const auto fits = [&](const smb_signature &wanted) {
        return equal_in_constant_time(wanted, received);
    };
    const smb_signature wanted = smb_signing_md5(state.mac_key, packet, seqnum);
    const bool good = fits(wanted);
    if (good) {
        DEBUG(10, "smb_signing_check_pdu: seq %u: got good SMB signature of\n", seqnum);
        dump_data(10, received);
    } else {
        DEBUG(5, "smb_signing_check_pdu: BAD SIG: wanted SMB signature of\n");
        dump_data(5, wanted);
        DEBUG(5, "smb_signing_check_pdu: BAD SIG: got SMB signature of\n");
        dump_data(5, received);
        // This only helps the log, a match does not make the packet good. For 7 it tries 2 to 11;
        // the test with != also lets the range wrap, so for 2 it starts at 4294967293 and ends
        // after 6.
        for (uint32_t other = seqnum - 5; other != seqnum + 5; other++)
            if (fits(smb_signing_md5(state.mac_key, packet, other))) {
                DEBUG(0,
                      "smb_signing_check_pdu: out of seq. seq num %u matches. We were expecting "
                      "seq %u\n",
                      other, seqnum);
                break;
            }
    }
    return smb_signing_good(state, good, seqnum);
}

// ---- of a connection

bool client_is_signing_mandatory(const cli_state *cli) { return cli->signing.mandatory; }
bool client_is_signing_allowed(const cli_state *cli) { return cli->signing.allowed; }
bool client_is_signing_on(const cli_state *cli) { return cli->signing.active; }
bool cli_set_signing_negotiated(cli_state *cli) { return smb_signing_set_negotiated(cli->signing); }
bool cli_temp_set_signing(cli_state *cli) { return smb_signing_set_bsrspyl(cli->signing); }

bool cli_simple_set_signing(cli_state *cli, const secret &session_key,
                            std::span<const uint8_t> response) {
    if (!smb_signing_activate(cli->signing, session_key, response))
        return false;
    cli->read_raw_ok = cli->write_raw_ok = false; // these have no header to sign
    return true;
}

bool cli_check_sign_mac(cli_state *cli, std::span<const uint8_t> packet, uint32_t seqnum) {
    return smb_signing_check_pdu(cli->signing, packet, seqnum);
}

uint32_t cli_calculate_sign_mac(cli_state *cli, std::span<uint8_t> packet,
                                std::span<const uint8_t> rest) {
    // False takes two numbers, so this is for requests that get a reply.
    const uint32_t seqnum = smb_signing_next_seqnum(cli->signing, false);
    smb_signing_sign_pdu(cli->signing, packet, seqnum, rest);
    return seqnum;
}
