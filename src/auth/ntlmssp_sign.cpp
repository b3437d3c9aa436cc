#include "auth/ntlmssp_sign.h"

#include "base/debug.h"
#include "base/format.h"
#include "base/hexdump.h"
#include "crypto/hash.h"
#include "crypto/hash16.h"

namespace {
enum direction { NTLMSSP_DIRECTION_SEND, NTLMSSP_DIRECTION_RECEIVE };
constexpr uint32_t NTLMSSP_SIGNATURE_VERSION = 1;
} // namespace

// ---- keys

static secret ntlmssp_derive_key(std::span<const uint8_t> key, const char *way, const char *use) {
    const std::string constant = format_string("session key to %s %s key magic constant", way, use);
    hash16 derived;
    md5(derived.out(), {key, {bytes_of(constant).data(), constant.size() + 1}}); // with its zero
    return derived;
}

// The key of NTLM1, which a negotiated LM key makes shorter.
static secret ntlmssp_weaken_keys(const NTLMSSP_STATE &state) {
    secret key = state.session_key;
    if (key.size() < 16 || !(state.neg_flags & NTLMSSP_NEGOTIATE_LM_KEY))
        return key;
    key.resize(8);
    if (state.neg_flags & NTLMSSP_NEGOTIATE_56) {
        key.data()[7] = 0xA0;
    } else {
        key.data()[5] = 0xE5;
        key.data()[6] = 0x38;
        key.data()[7] = 0xB0;
    }
    return key;
}

static bool has_session_key(const NTLMSSP_STATE &state) { return state.session_key.size() >= 8; }

NTSTATUS ntlmssp_sign_init(NTLMSSP_STATE &state) {
    DEBUG(3, "NTLMSSP Sign/Seal - Initialising with flags:\n");
    debug_ntlmssp_flags(state.neg_flags);
    if (!has_session_key(state)) {
        DEBUG(3, "NO session key, cannot intialise signing\n");
        return NT_STATUS_NO_USER_SESSION_KEY;
    }

    bool keyed;
    if (state.neg_flags & NTLMSSP_NEGOTIATE_NTLM2) {
        const char *out = "client-to-server", *in = "server-to-client";
        if (state.role == NTLMSSP_ROLE_SERVER)
            std::swap(out, in);
        const auto key = state.session_key.bytes();
        const auto weak = state.neg_flags & NTLMSSP_NEGOTIATE_128  ? key
                          : state.neg_flags & NTLMSSP_NEGOTIATE_56 ? key.first(7)
                                                                   : key.first(5);
        state.outbound_sign_key = ntlmssp_derive_key(key, out, "signing");
        state.outbound_seal_key = ntlmssp_derive_key(weak, out, "sealing");
        state.inbound_sign_key = ntlmssp_derive_key(key, in, "signing");
        state.inbound_seal_key = ntlmssp_derive_key(weak, in, "sealing");
        keyed = arcfour_init(state.outbound_seal_rc4, state.outbound_seal_key.bytes()) &&
                arcfour_init(state.inbound_seal_rc4, state.inbound_seal_key.bytes());
        state.ntlm2_outbound_seq = state.ntlm2_inbound_seq = 0;
    } else {
        DEBUG(5, "NTLMSSP Sign/Seal - using NTLM1\n");
        keyed = arcfour_init(state.ntlm1_rc4, ntlmssp_weaken_keys(state).bytes());
        state.ntlm1_seq = 0;
    }
    return keyed ? NT_STATUS_OK : NT_STATUS_NO_USER_SESSION_KEY;
}

// ---- signatures

// With NTLM1 both directions share one stream.
static arcfour_state &seal_stream(NTLMSSP_STATE &state, direction way) {
    if (!(state.neg_flags & NTLMSSP_NEGOTIATE_NTLM2))
        return state.ntlm1_rc4;
    return way == NTLMSSP_DIRECTION_SEND ? state.outbound_seal_rc4 : state.inbound_seal_rc4;
}

// Over data that is still, or again, in clear. Takes the next sequence number.
static ntlmssp_signature ntlmssp_make_packet_signature(NTLMSSP_STATE &state,
                                                       std::span<const uint8_t> data,
                                                       std::span<const uint8_t> whole_pdu,
                                                       direction way) {
    ntlmssp_signature signature{};
    put_le32(&signature[0], NTLMSSP_SIGNATURE_VERSION);
    if (!(state.neg_flags & NTLMSSP_NEGOTIATE_NTLM2)) {
        put_le32(&signature[8], crc32_calc_buffer(data));
        put_le32(&signature[12], state.ntlm1_seq++);
        return signature;
    }

    const bool send = way == NTLMSSP_DIRECTION_SEND;
    uint32_t &sequence = send ? state.ntlm2_outbound_seq : state.ntlm2_inbound_seq;
    DEBUG(100, "ntlmssp_make_packet_signature: %s seq = %u, len = %u, pdu_len = %u\n",
          send ? "SEND" : "RECV", sequence, unsigned(data.size()), unsigned(whole_pdu.size()));
    put_le32(&signature[12], sequence++);

    hash16 digest;
    const secret &key = send ? state.outbound_sign_key : state.inbound_sign_key;
    hmac_md5(key.bytes().first<16>(), {std::span(signature).last(4), whole_pdu}, digest.out());
    std::ranges::copy(digest.bytes().first(8), &signature[4]);
    return signature;
}

// Comes after the data on the same stream, when that is sealed.
static void encrypt_signature(NTLMSSP_STATE &state, direction way, ntlmssp_signature &signature) {
    if (!(state.neg_flags & NTLMSSP_NEGOTIATE_NTLM2))
        arcfour_crypt_sbox(state.ntlm1_rc4, std::span(signature).subspan(4));
    else if (state.neg_flags & NTLMSSP_NEGOTIATE_KEY_EXCH)
        arcfour_crypt_sbox(seal_stream(state, way), std::span(signature).subspan(4, 8));
}

// ---- PDUs

NTSTATUS ntlmssp_sign_packet(NTLMSSP_STATE &state, std::span<const uint8_t> data,
                             std::span<const uint8_t> whole_pdu, ntlmssp_signature &signature) {
    if (!(state.neg_flags & NTLMSSP_NEGOTIATE_SIGN)) {
        DEBUG(3, "NTLMSSP Signing not negotiated - cannot sign packet!\n");
        return NT_STATUS_INVALID_PARAMETER;
    }
    if (!has_session_key(state)) {
        DEBUG(3, "NO session key, cannot check sign packet\n");
        return NT_STATUS_NO_USER_SESSION_KEY;
    }
    signature = ntlmssp_make_packet_signature(state, data, whole_pdu, NTLMSSP_DIRECTION_SEND);
    encrypt_signature(state, NTLMSSP_DIRECTION_SEND, signature);
    return NT_STATUS_OK;
}

NTSTATUS ntlmssp_check_packet(NTLMSSP_STATE &state, std::span<const uint8_t> data,
                              std::span<const uint8_t> whole_pdu,
                              std::span<const uint8_t> signature) {
    if (!has_session_key(state)) {
        DEBUG(3, "NO session key, cannot check packet signature\n");
        return NT_STATUS_NO_USER_SESSION_KEY;
    }
    if (signature.size() < 8)
        DEBUG(0, "NTLMSSP packet check failed due to short signature (%lu bytes)!\n",
              (unsigned long)signature.size());

    ntlmssp_signature wanted =
        ntlmssp_make_packet_signature(state, data, whole_pdu, NTLMSSP_DIRECTION_RECEIVE);
    encrypt_signature(state, NTLMSSP_DIRECTION_RECEIVE, wanted);

    // NTLM1 fills the first half with bytes that mean nothing.
    const bool ntlm2 = state.neg_flags & NTLMSSP_NEGOTIATE_NTLM2;
    const size_t from = ntlm2 ? 0 : 8;
    if (signature.size() != wanted.size() ||
        !equal_in_constant_time(signature.subspan(from), std::span(wanted).subspan(from))) {
        const char *scheme = ntlm2 ? "NTLM2" : "NTLM1";
        DEBUG(5, "BAD SIG %s: wanted signature of\n", scheme);
        dump_data(5, wanted);
        DEBUG(5, "BAD SIG: got signature of\n");
        dump_data(5, signature);
        DEBUG(0, "NTLMSSP %s packet check failed due to invalid signature!\n", scheme);
        return NT_STATUS_ACCESS_DENIED;
    }
    DEBUG(10, "ntlmssp_check_packet: NTLMSSP signature OK !\n");
    return NT_STATUS_OK;
}

NTSTATUS ntlmssp_seal_packet(NTLMSSP_STATE &state, std::span<uint8_t> data,
                             std::span<const uint8_t> whole_pdu, ntlmssp_signature &signature) {
    if (!(state.neg_flags & NTLMSSP_NEGOTIATE_SEAL)) {
        DEBUG(3, "NTLMSSP Sealing not negotiated - cannot seal packet!\n");
        return NT_STATUS_INVALID_PARAMETER;
    }
    if (!has_session_key(state)) {
        DEBUG(3, "NO session key, cannot seal packet\n");
        return NT_STATUS_NO_USER_SESSION_KEY;
    }
    DEBUG(10, "ntlmssp_seal_data: seal\n");
    signature = ntlmssp_make_packet_signature(state, data, whole_pdu, NTLMSSP_DIRECTION_SEND);
    arcfour_crypt_sbox(seal_stream(state, NTLMSSP_DIRECTION_SEND), data);
    encrypt_signature(state, NTLMSSP_DIRECTION_SEND, signature);
    return NT_STATUS_OK;
}

NTSTATUS ntlmssp_unseal_packet(NTLMSSP_STATE &state, std::span<uint8_t> data,
                               std::span<const uint8_t> whole_pdu,
                               std::span<const uint8_t> signature) {
    if (!has_session_key(state)) {
        DEBUG(3, "NO session key, cannot unseal packet\n");
        return NT_STATUS_NO_USER_SESSION_KEY;
    }
    DEBUG(10, "ntlmssp_unseal_packet: seal\n");
    arcfour_crypt_sbox(seal_stream(state, NTLMSSP_DIRECTION_RECEIVE), data);
    return ntlmssp_check_packet(state, data, whole_pdu, signature);
}
