#include "auth/schannel.h"

#include "base/random.h"
#include "crypto/cipher.h"
#include "crypto/hash.h"
#include "crypto/hash16.h"

NDR_BODY(NL_AUTH_SIGNATURE)
NDR_BODY(NL_AUTH_SHA2_SIGNATURE)
NDR_BODY(NL_AUTH_MESSAGE)

using eight_bytes = std::array<uint8_t, 8>;
static constexpr std::array<uint8_t, 4> zeros{};

static hash16 keyed_digest(const secret &key, std::span<const uint8_t> data) {
    hash16 digest;
    hmac_md5(key.bytes().first<16>(), {data}, digest.out());
    return digest;
}

// The number of the next PDU in a direction.
static eight_bytes plain_sequence_number(const schannel_state &state, bool from_initiator) {
    eight_bytes number{};
    put_be32(&number[0], state.seq_num);
    number[4] = from_initiator ? 0x80 : 0;
    return number;
}

// Over data in clear. The confounder is empty when nothing is sealed.
static hash16 netsec_make_digest(const schannel_state &state, std::span<const uint8_t> confounder,
                                 std::span<const uint8_t> data, eight_bytes &header) {
    put_le16(&header[0], NL_SIGN_HMAC_MD5);
    put_le16(&header[2], confounder.empty() ? NL_SEAL_NONE : NL_SEAL_RC4);
    put_le16(&header[4], 0xFFFF);
    put_le16(&header[6], 0);

    hash16 digest;
    md5(digest.out(), {zeros, header, confounder, data});
    return keyed_digest(state.creds.session_key, digest.bytes());
}

// Seals and unseals.
static void netsec_seal_data(const schannel_state &state, const eight_bytes &sequence_number,
                             std::span<uint8_t> confounder, std::span<uint8_t> data) {
    secret key = state.creds.session_key;
    for (uint8_t &byte : std::span(key.data(), key.size()))
        byte ^= 0xF0;
    hash16 sealing_key = keyed_digest(keyed_digest(key, zeros), sequence_number);
    arcfour_crypt(confounder, sealing_key.out()); // each from the start of the key stream
    arcfour_crypt(data, sealing_key.out());
}

static void netsec_encrypt_seq_num(schannel_state &state, std::span<const uint8_t> checksum,
                                   eight_bytes &sequence_number) {
    const hash16 digest = keyed_digest(state.creds.session_key, zeros);
    arcfour_crypt(sequence_number, keyed_digest(digest, checksum).out());
    state.seq_num++;
}

NTSTATUS netsec_outgoing_packet(schannel_state &state, bool seal, std::span<uint8_t> data,
                                DATA_BLOB &token) {
    eight_bytes header, sequence_number = plain_sequence_number(state, state.initiator);
    DATA_BLOB confounder;
    if (seal) {
        confounder.resize(8);
        generate_random_buffer(confounder);
    }

    const hash16 digest = netsec_make_digest(state, confounder, data, header);
    const auto checksum = digest.bytes().first(8);
    if (seal)
        netsec_seal_data(state, sequence_number, confounder, data);
    netsec_encrypt_seq_num(state, checksum, sequence_number);

    token.assign(32, 0);
    std::ranges::copy(header, &token[0]);
    std::ranges::copy(sequence_number, &token[8]);
    std::ranges::copy(checksum, &token[16]);
    std::ranges::copy(confounder, &token[24]);
    return NT_STATUS_OK;
}

NTSTATUS netsec_incoming_packet(schannel_state &state, bool unseal, std::span<uint8_t> data,
                                std::span<const uint8_t> token) {
    if (token.size() < (unseal ? 32 : 24))
        return NT_STATUS_ACCESS_DENIED;
    eight_bytes header, sequence_number = plain_sequence_number(state, !state.initiator);
    DATA_BLOB confounder;
    if (unseal) {
        confounder.assign(&token[24], &token[24] + 8);
        netsec_seal_data(state, sequence_number, confounder, data);
    }

    const hash16 digest = netsec_make_digest(state, confounder, data, header);
    const auto checksum = digest.bytes().first(8);
    if (!equal_in_constant_time(checksum, token.subspan(16, 8)))
        return NT_STATUS_ACCESS_DENIED;
    netsec_encrypt_seq_num(state, checksum, sequence_number);
    if (!equal_in_constant_time(sequence_number, token.subspan(8, 8)))
        return NT_STATUS_ACCESS_DENIED;
    return NT_STATUS_OK;
}

template <class Signature> static void dump(std::span<const uint8_t> token) {
    Signature r;
    if (ndr_pull_struct_blob(token, r) == NDR_ERR_SUCCESS)
        ndr_print_debug("&r", r);
}

void dump_NL_AUTH_SIGNATURE(std::span<const uint8_t> token) {
    const uint16_t algorithm = token.size() < 2 ? 0 : get_le16(token.data());
    if (algorithm == NL_SIGN_HMAC_MD5)
        dump<NL_AUTH_SIGNATURE>(token);
    if (algorithm == NL_SIGN_HMAC_SHA256)
        dump<NL_AUTH_SHA2_SIGNATURE>(token);
}
