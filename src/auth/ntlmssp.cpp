#include "auth/ntlmssp.h"

#include "auth/msrpc.h"
#include "auth/ntlmssp_exchange.h"
#include "auth/ntlmssp_ndr.h"
#include "auth/ntlmssp_sign.h"
#include "base/debug.h"
#include "base/hexdump.h"
#include "base/nterr.h"
#include "base/random.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "crypto/hash.h"
#include "crypto/password_hash.h"
#include "crypto/responses.h"
#include "nsbridge/nsbclient.h"
#include "text/util_str.h"

// ---- what a caller sets

std::shared_ptr<NTLMSSP_STATE> ntlmssp_client_start() {
    auto state = std::make_shared<NTLMSSP_STATE>();
    state->role = NTLMSSP_ROLE_CLIENT;
    state->expected_command = NTLMSSP_CMD_INITIAL;
    state->unicode = true;
    state->use_ntlmv2 = lp_client_ntlmv2_auth();
    state->neg_flags = NTLMSSP_NEGOTIATE_KEY_EXCH | NTLMSSP_NEGOTIATE_128 |
                       NTLMSSP_NEGOTIATE_NTLM2 | NTLMSSP_NEGOTIATE_ALWAYS_SIGN |
                       NTLMSSP_NEGOTIATE_NTLM | NTLMSSP_REQUEST_TARGET;
    state->get_machine_name = global_myname;
    state->get_domain = lp_workgroup;
    return state;
}

void ntlmssp_set_username(NTLMSSP_STATE &state, std::string_view user) { state.user = user; }
void ntlmssp_set_domain(NTLMSSP_STATE &state, std::string_view domain) { state.domain = domain; }
void ntlmssp_set_workstation(NTLMSSP_STATE &state, std::string_view workstation) {
    state.workstation = workstation;
}

void ntlmssp_set_password(NTLMSSP_STATE &state, const secret *password) {
    if (!password) {
        state.nt_hash = state.lm_hash = secret();
        return;
    }
    hash16 nt_hash, lm_hash;
    nt_lm_owf_gen(password->text(), nt_hash.out(), lm_hash.out());
    ntlmssp_set_hashes(state, lm_hash.out(), nt_hash.out());
}

void ntlmssp_set_hashes(NTLMSSP_STATE &state, bytes_in<16> lm_hash, bytes_in<16> nt_hash) {
    state.lm_hash = secret(lm_hash);
    state.nt_hash = secret(nt_hash);
}

void ntlmssp_want_feature(NTLMSSP_STATE &state, uint32_t features) {
    if (features & (NTLMSSP_FEATURE_SESSION_KEY | NTLMSSP_FEATURE_SIGN))
        state.neg_flags |= NTLMSSP_NEGOTIATE_SIGN;
    if (features & NTLMSSP_FEATURE_SEAL)
        state.neg_flags |= NTLMSSP_NEGOTIATE_SEAL;
    if (features & NTLMSSP_FEATURE_CCACHE)
        state.use_ccache = true;
}

void ntlmssp_want_feature_list(NTLMSSP_STATE &state, std::string_view features) {
#define FEATURE(name)                                                                              \
    if (in_list(#name, features, true))                                                            \
        ntlmssp_want_feature(state, name);
    FEATURE(NTLMSSP_FEATURE_SESSION_KEY)
    FEATURE(NTLMSSP_FEATURE_SIGN)
    FEATURE(NTLMSSP_FEATURE_SEAL)
    FEATURE(NTLMSSP_FEATURE_CCACHE)
#undef FEATURE
}

void ntlmssp_store_response(NTLMSSP_STATE &state, std::span<const uint8_t> token) {
    state.saved_token.assign(token.begin(), token.end());
}

// ---- flags

void debug_ntlmssp_flags(uint32_t neg_flags) {
    DEBUG(3, "Got NTLMSSP neg_flags=0x%08x\n", neg_flags);
    const uint32_t shown = neg_flags & ~(NTLMSSP_TARGET_TYPE_DOMAIN | NTLMSSP_TARGET_TYPE_SERVER);
    for (const auto &[flag, name] : ntlmssp_flag_names)
        if (shown & flag)
            DEBUG_MORE(4, "  %s\n", name);
}

void ntlmssp_apply_peer_flags(NTLMSSP_STATE &state, uint32_t peer_flags, bool allow_lm_key) {
    constexpr uint32_t needs_both = NTLMSSP_NEGOTIATE_ALWAYS_SIGN | NTLMSSP_NEGOTIATE_NTLM2 |
                                    NTLMSSP_NEGOTIATE_128 | NTLMSSP_NEGOTIATE_56 |
                                    NTLMSSP_NEGOTIATE_KEY_EXCH | NTLMSSP_NEGOTIATE_SIGN |
                                    NTLMSSP_NEGOTIATE_SEAL | NTLMSSP_NEGOTIATE_VERSION;
    constexpr uint32_t decided_here =
        NTLMSSP_NEGOTIATE_UNICODE | NTLMSSP_NEGOTIATE_OEM | NTLMSSP_NEGOTIATE_LM_KEY;

    state.neg_flags &= (peer_flags | ~needs_both) & ~decided_here;
    state.neg_flags |= peer_flags & NTLMSSP_REQUEST_TARGET;

    state.unicode = peer_flags & NTLMSSP_NEGOTIATE_UNICODE;
    state.neg_flags |= state.unicode ? NTLMSSP_NEGOTIATE_UNICODE : NTLMSSP_NEGOTIATE_OEM;
    if (allow_lm_key && peer_flags & NTLMSSP_NEGOTIATE_LM_KEY) {
        state.neg_flags |= NTLMSSP_NEGOTIATE_LM_KEY;
        state.use_ntlmv2 = false;
    }
}

// ---- NTLM2

std::array<uint8_t, 8> ntlm2_challenge(const ntlm2_nonce &nonce) {
    hash16 digest;
    md5(digest.out(), {nonce});
    std::array<uint8_t, 8> challenge;
    std::ranges::copy(digest.bytes().first(8), challenge.begin());
    return challenge;
}

secret ntlm2_session_key(bytes_in<16> user_session_key, const ntlm2_nonce &nonce) {
    hash16 key;
    hmac_md5(user_session_key, {nonce}, key.out());
    return key;
}

// ---- client

static NTSTATUS ntlmssp_client_send_negotiate(NTLMSSP_STATE &state, DATA_BLOB &out) {
    state.neg_flags |= state.unicode ? NTLMSSP_NEGOTIATE_UNICODE : NTLMSSP_NEGOTIATE_OEM;
    if (state.use_ntlmv2)
        state.neg_flags |= NTLMSSP_NEGOTIATE_NTLM2;
    if (!msrpc_gen()
             .C("NTLMSSP")
             .d(NTLMSSP_CMD_NEGOTIATE)
             .d(state.neg_flags)
             .A(state.get_domain())
             .A(state.get_machine_name())
             .finish(out))
        return NT_STATUS_NO_MEMORY;
    ntlmssp_log_message(NTLMSSP_CMD_NEGOTIATE, out);
    state.expected_command = NTLMSSP_CMD_CHALLENGE;
    return NT_STATUS_MORE_PROCESSING_REQUIRED;
}

namespace {
struct client_answer { // to a challenge
    std::string domain;
    DATA_BLOB lm_response, nt_response;
    secret session_key;
};
} // namespace

static NTSTATUS answer_ntlmv2(const NTLMSSP_STATE &state, std::span<const uint8_t> challenge,
                              std::span<const uint8_t> target_info, client_answer &answer) {
    if (target_info.empty()) {
        DEBUG(1, "Server did not provide 'target information', required for NTLMv2\n");
        return NT_STATUS_INVALID_PARAMETER;
    }
    // The responses cover the domain in upper case, and a server may hash it just as it arrives.
    answer.domain = strupper_hmem(state.domain);
    if (!SMBNTLMv2encrypt_hash(state.user, answer.domain, state.nt_hash.bytes().first<16>(),
                               challenge, target_info, &answer.lm_response, &answer.nt_response,
                               nullptr, &answer.session_key))
        return NT_STATUS_NO_MEMORY;
    return NT_STATUS_OK;
}

static void answer_ntlm2(const NTLMSSP_STATE &state, bytes_in<8> challenge, client_answer &answer) {
    ntlm2_nonce nonce;
    std::ranges::copy(challenge, nonce.begin());
    const auto client_challenge = std::span(nonce).last(8);
    generate_random_buffer(client_challenge);
    answer.lm_response.assign(24, 0);
    std::ranges::copy(client_challenge, answer.lm_response.begin());

    const auto effective = ntlm2_challenge(nonce);
    DEBUG(5, "NTLMSSP challenge set by NTLM2\n");
    DEBUG(5, "challenge is: \n");
    dump_data(5, effective);

    const auto nt_hash = state.nt_hash.bytes().first<16>();
    answer.nt_response.resize(24);
    SMBNTencrypt_hash(nt_hash, effective, std::span(answer.nt_response).first<24>());
    hash16 user_session_key;
    SMBsesskeygen_ntv1(nt_hash, user_session_key.out());
    answer.session_key = ntlm2_session_key(user_session_key.out(), nonce);
}

static void answer_ntlm(const NTLMSSP_STATE &state, bytes_in<8> challenge, client_answer &answer) {
    const auto lm_hash = state.lm_hash.bytes().first<16>();
    const auto nt_hash = state.nt_hash.bytes().first<16>();
    if (lp_client_lanman_auth()) {
        answer.lm_response.resize(24);
        SMBencrypt_hash(lm_hash, challenge, std::span(answer.lm_response).first<24>());
    }
    answer.nt_response.resize(24);
    SMBNTencrypt_hash(nt_hash, challenge, std::span(answer.nt_response).first<24>());

    hash16 key;
    if (state.neg_flags & NTLMSSP_NEGOTIATE_LM_KEY && lp_client_lanman_auth())
        SMBsesskeygen_lm_sess_key(lm_hash, std::span(answer.lm_response).first<24>(), key.out());
    else
        SMBsesskeygen_ntv1(nt_hash, key.out());
    answer.session_key = std::move(key);
}

static NTSTATUS answer_challenge(NTLMSSP_STATE &state, bytes_in<8> challenge,
                                 std::span<const uint8_t> target_info, client_answer &answer) {
    answer.domain = state.domain;
    if (state.nt_hash.empty() || state.lm_hash.empty()) {
        answer.session_key = hash16();
        state.neg_flags &= ~NTLMSSP_NEGOTIATE_NTLM2;
    } else if (state.use_ntlmv2) {
        return answer_ntlmv2(state, challenge, target_info, answer);
    } else if (state.neg_flags & NTLMSSP_NEGOTIATE_NTLM2) {
        answer_ntlm2(state, challenge, answer);
    } else {
        answer_ntlm(state, challenge, answer);
    }
    return NT_STATUS_OK;
}

// The client chooses the session key and sends it under the one that follows from the password.
static DATA_BLOB exchange_session_key(secret &session_key) {
    hash16 chosen;
    generate_random_buffer(chosen.out());
    DATA_BLOB encrypted(chosen.out().begin(), chosen.out().end());
    arcfour_crypt(encrypted, session_key.bytes().first<16>());
    session_key = std::move(chosen);
    return encrypted;
}

// Computes the answer here. The record changes as far as the step got.
static NTSTATUS answer_by_password(NTLMSSP_STATE &state, std::span<const uint8_t> in,
                                   DATA_BLOB &out) {
    uint32_t command, server_flags, ignored;
    DATA_BLOB target, challenge, target_info;
    if (!msrpc_parse(in).C("NTLMSSP").d(command).B(target).d(server_flags)) {
        DEBUG(1, "Failed to parse the NTLMSSP Challenge: (#1)\n");
        dump_data(2, in);
        return NT_STATUS_INVALID_PARAMETER;
    }
    ntlmssp_log_message(NTLMSSP_CMD_CHALLENGE, in);
    DEBUG(3, "Got challenge flags:\n");
    debug_ntlmssp_flags(server_flags);
    ntlmssp_apply_peer_flags(state, server_flags, lp_client_lanman_auth());
    DEBUG(3, "NTLMSSP: Set final flags:\n");
    debug_ntlmssp_flags(state.neg_flags);

    const charset_t charset = state.unicode ? CHARSET_UTF16LE : CHARSET_DOS;
    std::string server_domain;
    msrpc_parse message(in, true);
    message.C("NTLMSSP").d(command).T(charset, server_domain).d(server_flags);
    message.b(challenge, 8).d(ignored).d(ignored);
    if (server_flags & NTLMSSP_NEGOTIATE_TARGET_INFO)
        message.B(target_info);
    if (!message) {
        DEBUG(1, "Failed to parse the NTLMSSP Challenge: (#2)\n");
        dump_data(2, in);
        return NT_STATUS_INVALID_PARAMETER;
    }
    state.server_domain = server_domain;

    DATA_BLOB user; // letter by letter: with '_' for one it may be somebody else's name
    if (!convert_string_hmem(CHARSET_UNIX, charset, bytes_of(state.user), user, false))
        return NT_STATUS_NO_MEMORY;
    client_answer answer;
    const NTSTATUS status =
        answer_challenge(state, std::span(challenge).first<8>(), target_info, answer);
    if (!NT_STATUS_IS_OK(status))
        return status;
    DATA_BLOB encrypted_session_key;
    if (state.neg_flags & NTLMSSP_NEGOTIATE_KEY_EXCH)
        encrypted_session_key = exchange_session_key(answer.session_key);

    if (!msrpc_gen()
             .C("NTLMSSP")
             .d(NTLMSSP_CMD_AUTH)
             .B(answer.lm_response)
             .B(answer.nt_response)
             .T(charset, answer.domain)
             .B(user)
             .T(charset, state.get_machine_name())
             .B(encrypted_session_key)
             .d(state.neg_flags)
             .finish(out))
        return NT_STATUS_NO_MEMORY;
    ntlmssp_log_message(NTLMSSP_CMD_AUTH, out);

    state.session_key = std::move(answer.session_key);
    state.chal = std::move(challenge);
    state.lm_resp = std::move(answer.lm_response);
    state.nt_resp = std::move(answer.nt_response);
    return NT_STATUS_OK;
}

// The name-service bridge may remember the password, and answer in our place.
static bool answer_from_cache(NTLMSSP_STATE &state, std::span<const uint8_t> in, DATA_BLOB &out) {
    nsbcCredentialCacheInfo found;
    if (nsbcCredentialCache({.account_name = state.user,
                             .domain_name = state.domain,
                             .blobs = {{"challenge_blob", 0, secret(in)}}},
                            found) != NSBC_ERR_SUCCESS)
        return false;
    const secret *token = nullptr, *session_key = nullptr;
    for (const nsbcNamedBlob &blob : found.blobs) {
        if (strequal(blob.name, "auth_blob"))
            token = &blob.data;
        if (strequal(blob.name, "session_key"))
            session_key = &blob.data;
    }
    if (!token || !session_key)
        return false;
    out.assign(token->bytes().begin(), token->bytes().end());
    state.session_key = *session_key;
    return true;
}

static NTSTATUS ntlmssp_client_challenge(NTLMSSP_STATE &state, std::span<const uint8_t> in,
                                         DATA_BLOB &out) {
    if (!state.use_ccache || !answer_from_cache(state, in, out)) {
        const NTSTATUS status = answer_by_password(state, in, out);
        if (!NT_STATUS_IS_OK(status))
            return status;
    }
    state.expected_command = NTLMSSP_CMD_DONE;
    const NTSTATUS status = ntlmssp_sign_init(state);
    if (!NT_STATUS_IS_OK(status))
        DEBUG(1, "Could not setup NTLMSSP signing/sealing system (error was: %s)\n",
              nt_errstr(status).c_str());
    return status;
}

// ---- both

static NTSTATUS next_token(NTLMSSP_STATE &state, std::span<const uint8_t> in, DATA_BLOB &out) {
    const bool client = state.role == NTLMSSP_ROLE_CLIENT;
    uint32_t command = client ? NTLMSSP_CMD_INITIAL : NTLMSSP_CMD_NEGOTIATE;
    if (!in.empty() && !msrpc_parse(in).C("NTLMSSP").d(command)) {
        DEBUG(1, "Failed to parse NTLMSSP packet, could not extract NTLMSSP command\n");
        if (client) // what a server gets may answer for somebody's password
            dump_data(2, in);
        else
            DEBUG(2, "%zu bytes\n", in.size());
        return NT_STATUS_INVALID_PARAMETER;
    }
    if (command != state.expected_command) {
        DEBUG(1, "got NTLMSSP command %u, expected %u\n", command, state.expected_command);
        return NT_STATUS_INVALID_PARAMETER;
    }
    switch (command) {
    case NTLMSSP_CMD_INITIAL:
        return ntlmssp_client_send_negotiate(state, out);
    case NTLMSSP_CMD_NEGOTIATE:
        return ntlmssp_server_negotiate(state, in, out);
    case NTLMSSP_CMD_CHALLENGE:
        return ntlmssp_client_challenge(state, in, out);
    case NTLMSSP_CMD_AUTH:
        return ntlmssp_server_auth(state, in);
    default:
        DEBUG(1, "failed to find NTLMSSP callback for NTLMSSP mode %u, command %u\n", state.role,
              command);
        return NT_STATUS_INVALID_PARAMETER;
    }
}

NTSTATUS ntlmssp_update(NTLMSSP_STATE &state, std::span<const uint8_t> in, DATA_BLOB &out) {
    if (state.expected_command == NTLMSSP_CMD_DONE) {
        DEBUG(1, "Called NTLMSSP after state machine was 'done'\n");
        return NT_STATUS_INVALID_PARAMETER;
    }
    DATA_BLOB saved, answer; // in may lie in out
    if (in.empty()) {
        saved.swap(state.saved_token);
        in = saved;
    }
    const NTSTATUS status = next_token(state, in, answer);
    out = std::move(answer);
    return status;
}
