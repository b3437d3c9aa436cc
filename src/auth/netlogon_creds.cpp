#include "auth/netlogon_creds.h"

#include "base/debug.h"
#include "base/time.h"
#include "crypto/cipher.h"
#include "crypto/hash.h"
#include "crypto/hash16.h"

NDR_BODY(netlogon_creds_CredentialState)

// ---- the chain

static netr_Credential encrypt(const netlogon_creds_CredentialState &creds,
                               const netr_Credential &in) {
    netr_Credential out;
    des_crypt112(out.data, in.data, creds.session_key.bytes().first<14>(), true);
    return out;
}

static secret netlogon_creds_session_key_strong(const netr_Credential &client_challenge,
                                                const netr_Credential &server_challenge,
                                                bytes_in<16> machine_password) {
    hash16 digest, key;
    md5(digest.out(), {std::array<uint8_t, 4>{}, client_challenge.data, server_challenge.data});
    hmac_md5(machine_password, {digest.bytes()}, key.out());
    return key;
}

static secret netlogon_creds_session_key_des(const netr_Credential &client_challenge,
                                             const netr_Credential &server_challenge,
                                             bytes_in<16> machine_password) {
    std::array<uint8_t, 8> sum;
    for (size_t at : {0, 4})
        put_le32(&sum[at],
                 get_le32(&client_challenge.data[at]) + get_le32(&server_challenge.data[at]));
    hash16 key; // whose second half stays zero
    des_crypt128(key.out().first<8>(), sum, machine_password);
    return key;
}

static netlogon_creds_CredentialState
start_chain(std::string_view account, std::string_view computer,
            const netr_Credential &client_challenge, const netr_Credential &server_challenge,
            bytes_in<16> machine_password, uint32_t negotiate_flags) {
    netlogon_creds_CredentialState creds;
    creds.negotiate_flags = negotiate_flags;
    creds.account_name = account;
    creds.computer_name = computer;
    creds.session_key = (negotiate_flags & NETLOGON_NEG_STRONG_KEYS
                             ? netlogon_creds_session_key_strong
                             : netlogon_creds_session_key_des)(client_challenge, server_challenge,
                                                               machine_password);
    creds.client = creds.seed = encrypt(creds, client_challenge);
    creds.server = encrypt(creds, server_challenge);
    return creds;
}

static void netlogon_creds_step(netlogon_creds_CredentialState &creds) {
    const auto log = [](const char *name, const netr_Credential &value) {
        DEBUG(5, "\t%-11s %08x:%08x\n", name, get_le32(&value.data[0]), get_le32(&value.data[4]));
    };
    const auto add = [&](uint32_t number) {
        put_le32(&creds.seed.data[0], get_le32(&creds.seed.data[0]) + number);
    };
    log("seed", creds.seed);
    add(creds.sequence);
    log("seed+time", creds.seed);
    creds.client = encrypt(creds, creds.seed);
    log("CLIENT", creds.client);
    add(1);
    log("seed+time+1", creds.seed);
    creds.server = encrypt(creds, creds.seed);
    log("SERVER", creds.server);
}

static bool check_credential(const netr_Credential *received, const netr_Credential &expected) {
    if (received && equal_in_constant_time(received->data, expected.data))
        return true;
    DEBUG(2, "credentials check failed\n");
    return false;
}

// ---- client

netlogon_creds_CredentialState
netlogon_creds_client_init(std::string_view account, std::string_view computer,
                           const netr_Credential &client_challenge,
                           const netr_Credential &server_challenge, bytes_in<16> machine_password,
                           netr_Credential &initial, uint32_t negotiate_flags) {
    auto creds = start_chain(account, computer, client_challenge, server_challenge,
                             machine_password, negotiate_flags);
    creds.sequence = uint32_t(timeval_current().tv_sec);
    initial = creds.client;
    return creds;
}

netlogon_creds_CredentialState netlogon_creds_client_init_session_key(bytes_in<16> session_key) {
    netlogon_creds_CredentialState creds;
    creds.session_key = secret(session_key);
    return creds;
}

void netlogon_creds_client_authenticator(netlogon_creds_CredentialState &creds,
                                         netr_Authenticator &next) {
    creds.sequence += 2;
    netlogon_creds_step(creds);
    next = {creds.client, creds.sequence};
}

bool netlogon_creds_client_check(const netlogon_creds_CredentialState &creds,
                                 const netr_Credential *received) {
    return check_credential(received, creds.server);
}

// ---- server

std::optional<netlogon_creds_CredentialState>
netlogon_creds_server_init(std::string_view account, std::string_view computer,
                           uint16_t secure_channel_type, const netr_Credential &client_challenge,
                           const netr_Credential &server_challenge, bytes_in<16> machine_password,
                           const netr_Credential &received, netr_Credential &answer,
                           uint32_t negotiate_flags) {
    auto creds = start_chain(account, computer, client_challenge, server_challenge,
                             machine_password, negotiate_flags);
    creds.secure_channel_type = secure_channel_type;
    if (!check_credential(&received, creds.client))
        return {};
    answer = creds.server;
    return creds;
}

NTSTATUS netlogon_creds_server_step_check(netlogon_creds_CredentialState *creds,
                                          const netr_Authenticator *received,
                                          netr_Authenticator *answer) {
    if (!received || !answer)
        return NT_STATUS_INVALID_PARAMETER;
    if (!creds)
        return NT_STATUS_ACCESS_DENIED;
    creds->sequence = received->timestamp;
    netlogon_creds_step(*creds);
    const bool right = check_credential(&received->cred, creds->client);
    *answer = right ? netr_Authenticator{creds->server, creds->sequence} : netr_Authenticator{};
    return right ? NT_STATUS_OK : NT_STATUS_ACCESS_DENIED;
}

// ---- values under the session key

void netlogon_creds_des_encrypt_LMKey(const netlogon_creds_CredentialState &creds,
                                      bytes_out<8> key) {
    des_crypt56(key, key, creds.session_key.bytes().first<7>(), true);
}
void netlogon_creds_des_decrypt_LMKey(const netlogon_creds_CredentialState &creds,
                                      bytes_out<8> key) {
    des_crypt56(key, key, creds.session_key.bytes().first<7>(), false);
}

static void des_hash(const netlogon_creds_CredentialState &creds, secret &hash, bool forw) {
    hash.resize(16); // an empty one stands for zeros
    const bytes_out<16> bytes(hash.data(), 16);
    des_crypt112_16(bytes, bytes, creds.session_key.bytes().first<14>(), forw);
}
void netlogon_creds_des_encrypt(const netlogon_creds_CredentialState &creds, samr_Password &hash) {
    des_hash(creds, hash.hash, true);
}
void netlogon_creds_des_decrypt(const netlogon_creds_CredentialState &creds, samr_Password &hash) {
    des_hash(creds, hash.hash, false);
}

void netlogon_creds_arcfour_crypt(const netlogon_creds_CredentialState &creds,
                                  std::span<uint8_t> data) {
    arcfour_crypt(data, creds.session_key.bytes().first<16>());
}

void netlogon_creds_decrypt_samlogon(const netlogon_creds_CredentialState &creds, uint16_t level,
                                     netr_SamBaseInfo *base) {
    if ((level != 2 && level != 3) || !base)
        return;
    const bool arcfour = creds.negotiate_flags & NETLOGON_NEG_ARCFOUR;
    secret &key = base->key, &lm_key = base->LMSessKey;
    if (arcfour && !all_zero(key.bytes()))
        netlogon_creds_arcfour_crypt(creds, {key.data(), key.size()});
    if (all_zero(lm_key.bytes()))
        return; // there is none
    if (arcfour)
        netlogon_creds_arcfour_crypt(creds, {lm_key.data(), lm_key.size()});
    else
        netlogon_creds_des_decrypt_LMKey(creds, bytes_out<8>(lm_key.data(), 8));
}
