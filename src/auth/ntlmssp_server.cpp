#include "auth/msrpc.h"
#include "auth/ntlmssp_exchange.h"
#include "auth/ntlmssp_ndr.h"
#include "auth/ntlmssp_sign.h"
#include "base/debug.h"
#include "base/random.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "crypto/responses.h"
#include "evhub/socket_names.h"
#include "text/charcnv.h"

static std::array<uint8_t, 8> ntlmssp_default_get_challenge() {
    std::array<uint8_t, 8> challenge;
    generate_random_buffer(challenge);
    return challenge;
}

static NTSTATUS set_challenge(std::span<const uint8_t> challenge) {
    if (challenge.size() != 8)
        log_assertion(DEBUG_ALL, "challenge->length == 8");
    return NT_STATUS_OK;
}

std::shared_ptr<NTLMSSP_STATE> ntlmssp_server_start() {
    auto state = std::make_shared<NTLMSSP_STATE>();
    state->role = NTLMSSP_ROLE_SERVER;
    state->server_role = ROLE_DOMAIN_MEMBER;
    state->expected_command = NTLMSSP_CMD_NEGOTIATE;
    state->neg_flags = NTLMSSP_NEGOTIATE_56 | NTLMSSP_NEGOTIATE_KEY_EXCH | NTLMSSP_NEGOTIATE_128 |
                       NTLMSSP_NEGOTIATE_VERSION | NTLMSSP_NEGOTIATE_NTLM2 |
                       NTLMSSP_NEGOTIATE_ALWAYS_SIGN | NTLMSSP_NEGOTIATE_NTLM |
                       NTLMSSP_NEGOTIATE_SEAL | NTLMSSP_NEGOTIATE_SIGN;
    state->get_machine_name = global_myname;
    state->get_domain = lp_workgroup;
    state->get_challenge = ntlmssp_default_get_challenge;
    state->challenge_may_change = [] { return true; };
    state->set_challenge = set_challenge;
    return state;
}

// ---- NEGOTIATE

// What a client may learn about this machine; NTLMv2 builds its proof over it.
static bool target_information(const NTLMSSP_STATE &state, const std::string &target,
                               DATA_BLOB &info) {
    return msrpc_gen()
        .a(MsvAvNbDomainName, target)
        .a(MsvAvNbComputerName, state.get_machine_name())
        .a(MsvAvDnsDomainName, strlower_hmem(get_mydnsdomname().value_or("")))
        .a(MsvAvDnsComputerName, get_mydnsfullname().value_or(""))
        .a(MsvAvEOL, "")
        .finish(info);
}

NTSTATUS ntlmssp_server_negotiate(NTLMSSP_STATE &state, std::span<const uint8_t> in,
                                  DATA_BLOB &out) {
    uint32_t command, client_flags = 0;
    if (!in.empty()) { // a server may have to begin without one
        if (!msrpc_parse(in).C("NTLMSSP").d(command).d(client_flags)) {
            DEBUG(1, "ntlmssp_server_negotiate: failed to parse NTLMSSP Negotiate of length %u\n",
                  unsigned(in.size()));
            return NT_STATUS_INVALID_PARAMETER;
        }
        debug_ntlmssp_flags(client_flags);
        ntlmssp_log_message(NTLMSSP_CMD_NEGOTIATE, in);
    }
    ntlmssp_apply_peer_flags(state, client_flags, lp_lanman_auth());
    const auto challenge = state.get_challenge();
    if (!state.challenge_may_change())
        state.neg_flags &= ~NTLMSSP_NEGOTIATE_NTLM2;

    uint32_t flags = state.neg_flags;
    std::string target;
    DATA_BLOB target_info;
    if (client_flags & NTLMSSP_REQUEST_TARGET) {
        const bool standalone = state.server_role == ROLE_STANDALONE;
        flags |= NTLMSSP_NEGOTIATE_TARGET_INFO | NTLMSSP_REQUEST_TARGET |
                 (standalone ? NTLMSSP_TARGET_TYPE_SERVER : NTLMSSP_TARGET_TYPE_DOMAIN);
        target = standalone ? state.get_machine_name() : state.get_domain();
    }
    state.internal_chal = state.chal = DATA_BLOB(challenge.begin(), challenge.end());

    if ((flags & NTLMSSP_NEGOTIATE_TARGET_INFO &&
         !target_information(state, target, target_info)) ||
        !msrpc_gen()
             .C("NTLMSSP")
             .d(NTLMSSP_CMD_CHALLENGE)
             .T(state.unicode ? CHARSET_UTF16LE : CHARSET_DOS, target)
             .d(flags)
             .b(challenge)
             .d(0)
             .d(0)
             .B(target_info)
             .finish(out))
        return NT_STATUS_NO_MEMORY;
    ntlmssp_log_message(NTLMSSP_CMD_CHALLENGE, out);
    state.expected_command = NTLMSSP_CMD_AUTH;
    return NT_STATUS_MORE_PROCESSING_REQUIRED;
}

// ---- AUTHENTICATE

static bool read_authenticate(NTLMSSP_STATE &state, std::span<const uint8_t> in,
                              DATA_BLOB &encrypted_session_key, uint32_t &client_flags) {
    const charset_t charset = state.unicode ? CHARSET_UTF16LE : CHARSET_DOS;
    uint32_t command;
    msrpc_parse message(in);
    message.C("NTLMSSP").d(command).B(state.lm_resp).B(state.nt_resp);
    message.T(charset, state.domain).T(charset, state.user).T(charset, state.workstation);
    if (!message)
        return false;
    if (!message.B(encrypted_session_key).d(client_flags)) { // old clients end before these
        encrypted_session_key.clear();
        client_flags = 0;
    }
    return true;
}

// From the keys that came with the right password.
static secret server_session_key(const NTLMSSP_STATE &state, const ntlm2_nonce *nonce,
                                 secret &user_key, const secret &lm_key) {
    if (nonce) {
        if (user_key.size() != 16) {
            DEBUG(10, "ntlmssp_server_auth: Failed to create NTLM2 session key.\n");
            return {};
        }
        DEBUG(10, "ntlmssp_server_auth: Created NTLM2 session key.\n");
        return ntlm2_session_key(user_key.bytes().first<16>(), *nonce);
    }
    if (state.neg_flags & NTLMSSP_NEGOTIATE_LM_KEY) {
        if (lm_key.size() < 8) {
            DEBUG(10, "ntlmssp_server_auth: Failed to create NTLM session key.\n");
            return {};
        }
        secret lm_hash = lm_key; // of which only the first 8 bytes count
        lm_hash.resize(16);
        DATA_BLOB response = state.lm_resp;
        if (response.size() != 24)
            response.assign(24, 0);
        hash16 key;
        SMBsesskeygen_lm_sess_key(lm_hash.bytes().first<16>(), std::span(response).first<24>(),
                                  key.out());
        DEBUG(10, "ntlmssp_server_auth: Created NTLM session key.\n");
        return key;
    }
    if (!user_key.empty()) {
        DEBUG(10, "ntlmssp_server_auth: Using unmodified nt session key.\n");
        return user_key;
    }
    if (!lm_key.empty()) {
        DEBUG(10, "ntlmssp_server_auth: Using unmodified lm session key.\n");
        return lm_key;
    }
    DEBUG(10, "ntlmssp_server_auth: Failed to create unmodified session key.\n");
    return {};
}

NTSTATUS ntlmssp_server_auth(NTLMSSP_STATE &state, std::span<const uint8_t> in) {
    DATA_BLOB encrypted_session_key;
    uint32_t client_flags = 0;
    state.lm_resp.clear();
    state.nt_resp.clear();
    state.user = state.domain = state.workstation = "";
    if (!read_authenticate(state, in, encrypted_session_key, client_flags)) {
        DEBUG(1, "ntlmssp_server_auth: failed to parse NTLMSSP (tried both formats):\n");
        DEBUG(2, "%zu bytes\n", in.size()); // not shown: they may answer for somebody's password
        return NT_STATUS_INVALID_PARAMETER;
    }
    if (client_flags)
        ntlmssp_apply_peer_flags(state, client_flags, lp_lanman_auth());
    ntlmssp_log_message(NTLMSSP_CMD_AUTH, in);
    DEBUG(3, "Got user=[%s] domain=[%s] workstation=[%s] len1=%lu len2=%lu\n", state.user.c_str(),
          state.domain.c_str(), state.workstation.c_str(), (unsigned long)state.lm_resp.size(),
          (unsigned long)state.nt_resp.size());

    // An NTLMv2 response is longer and covers a challenge of the client's already.
    std::optional<ntlm2_nonce> nonce;
    if (state.neg_flags & NTLMSSP_NEGOTIATE_NTLM2 && state.lm_resp.size() == 24 &&
        state.nt_resp.size() == 24) {
        nonce.emplace();
        std::ranges::copy(state.internal_chal, nonce->begin());
        std::ranges::copy(std::span(state.lm_resp).first(8), nonce->begin() + 8);
        const auto effective = ntlm2_challenge(*nonce);
        state.chal.assign(effective.begin(), effective.end());
        state.lm_resp.clear();
        if (NTSTATUS status = state.set_challenge(state.chal); !NT_STATUS_IS_OK(status))
            return status;
        state.neg_flags &= ~NTLMSSP_NEGOTIATE_LM_KEY;
    }

    secret user_key, lm_key;
    NTSTATUS status = NT_STATUS_ACCESS_DENIED;
    if (state.check_password)
        status = state.check_password(state, user_key, lm_key);
    if (!NT_STATUS_IS_OK(status))
        return status;

    secret session_key = server_session_key(state, nonce ? &*nonce : nullptr, user_key, lm_key);
    if (state.neg_flags & NTLMSSP_NEGOTIATE_KEY_EXCH) {
        if (encrypted_session_key.size() != 16) {
            DEBUG(1, "Client-supplied KEY_EXCH session key was of invalid length (%u)!\n",
                  unsigned(encrypted_session_key.size()));
            return NT_STATUS_INVALID_PARAMETER;
        }
        if (session_key.size() != 16) {
            DEBUG(5, "server session key is invalid (len == %u), cannot do KEY_EXCH!\n",
                  unsigned(session_key.size()));
        } else {
            secret chosen{std::span<const uint8_t>(encrypted_session_key)};
            arcfour_crypt({chosen.data(), chosen.size()}, session_key.bytes().first<16>());
            session_key = std::move(chosen);
        }
    }
    state.session_key = std::move(session_key);
    state.expected_command = NTLMSSP_CMD_DONE;
    return state.session_key.empty() ? NT_STATUS_OK : ntlmssp_sign_init(state);
}
