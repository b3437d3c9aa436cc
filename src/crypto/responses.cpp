#include "crypto/responses.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "base/random.h"
#include "base/time.h"
#include "crypto/hash.h"
#include "crypto/hash16.h"
#include "crypto/password_hash.h"
#include "text/charcnv.h"

#include <algorithm>
#include <array>
#include <cstring>

static DATA_BLOB utf16(std::string_view text) {
    DATA_BLOB out;
    convert_string_hmem(CHARSET_UNIX, CHARSET_UTF16LE, bytes_of(text), out, true);
    return out;
}

bool ntv2_owf_gen(bytes_in<16> nt_hash, std::string_view user, std::string_view domain,
                  bool upper_case_domain, bytes_out<16> kr) {
    DATA_BLOB user_bytes = utf16(strupper_hmem(user));
    if (user_bytes.empty() && !user.empty()) {
        DEBUG(0, "push_uss2_hmem() for user failed)\n");
        return false;
    }
    DATA_BLOB domain_bytes = upper_case_domain ? utf16(strupper_hmem(domain)) : utf16(domain);
    if (domain_bytes.empty() && !domain.empty()) {
        DEBUG(0, "push_ucs2_hmem() for domain failed\n");
        return false;
    }
    hmac_md5(nt_hash, {user_bytes, domain_bytes}, kr);
    return true;
}

// ---- NTLMv1

void SMBOWFencrypt(bytes_in<16> hash, bytes_in<8> c8, bytes_out<24> p24) {
    secret p21(hash);
    p21.resize(21);
    E_P24(p21.bytes().first<21>(), c8, p24);
}
void SMBencrypt_hash(bytes_in<16> lm_hash, bytes_in<8> c8, bytes_out<24> p24) {
    SMBOWFencrypt(lm_hash, c8, p24);
}
void SMBNTencrypt_hash(bytes_in<16> nt_hash, bytes_in<8> c8, bytes_out<24> p24) {
    SMBOWFencrypt(nt_hash, c8, p24);
}

bool SMBencrypt(std::string_view password, bytes_in<8> c8, bytes_out<24> p24) {
    hash16 hash;
    bool fits = E_deshash(password, hash.out());
    SMBencrypt_hash(hash.out(), c8, p24);
    return fits;
}
void SMBNTencrypt(std::string_view password, bytes_in<8> c8, bytes_out<24> p24) {
    SMBNTencrypt_hash(nt_hash_of(password).out(), c8, p24);
}

// ---- NTLMv2

void SMBOWFencrypt_ntv2(bytes_in<16> kr, std::span<const uint8_t> server_challenge,
                        std::span<const uint8_t> client_data, bytes_out<16> out) {
    hmac_md5(kr, {server_challenge, client_data}, out);
}

DATA_BLOB NTLMv2_generate_names_blob(std::string_view hostname, std::string_view domain) {
    enum : uint8_t { MsvAvEOL, MsvAvNbComputerName, MsvAvNbDomainName };
    DATA_BLOB blob;
    auto add_pair = [&](uint8_t type, std::string_view value) {
        DATA_BLOB bytes = utf16(value);
        data_blob_append(blob, std::array<uint8_t, 4>{type, 0, uint8_t(bytes.size()),
                                                      uint8_t(bytes.size() >> 8)});
        data_blob_append(blob, bytes);
    };
    add_pair(MsvAvNbDomainName, domain);
    add_pair(MsvAvNbComputerName, hostname);
    add_pair(MsvAvEOL, "");
    return blob;
}

static std::array<uint8_t, 8> client_challenge() {
    std::array<uint8_t, 8> bytes;
    generate_random_buffer(bytes);
    return bytes;
}

// What the client says in an NTLMv2 response, after the 16 bytes that prove the password.
static DATA_BLOB client_blob(std::span<const uint8_t> names_blob) {
    std::array<uint8_t, 28> head{1, 1};
    put_le64(&head[8], unix_timespec_to_nt_time(convert_timeval_to_timespec(timeval_current())));
    std::ranges::copy(client_challenge(), &head[16]);
    DATA_BLOB blob(head.begin(), head.end());
    data_blob_append(blob, names_blob);
    return blob;
}

bool SMBNTLMv2encrypt_hash(std::string_view user, std::string_view domain, bytes_in<16> nt_hash,
                           std::span<const uint8_t> server_challenge,
                           std::span<const uint8_t> names_blob, DATA_BLOB *lm_response,
                           DATA_BLOB *nt_response, secret *lm_session_key,
                           secret *user_session_key) {
    hash16 kr;
    if (!ntv2_owf_gen(nt_hash, user, domain, true, kr.out()))
        return false;

    auto respond = [&](std::span<const uint8_t> client_data, DATA_BLOB &response,
                       secret *session_key) {
        std::array<uint8_t, 16> proof;
        SMBOWFencrypt_ntv2(kr.out(), server_challenge, client_data, proof);
        response.assign(proof.begin(), proof.end());
        data_blob_append(response, client_data);
        if (session_key) {
            hash16 key;
            SMBsesskeygen_ntv2(kr.out(), proof, key.out());
            *session_key = std::move(key);
        }
    };
    if (nt_response)
        respond(client_blob(names_blob), *nt_response, user_session_key);
    if (lm_response)
        respond(client_challenge(), *lm_response, lm_session_key);
    return true;
}

bool SMBNTLMv2encrypt(std::string_view user, std::string_view domain, std::string_view password,
                      std::span<const uint8_t> server_challenge,
                      std::span<const uint8_t> names_blob, DATA_BLOB *lm_response,
                      DATA_BLOB *nt_response, secret *lm_session_key, secret *user_session_key) {
    return SMBNTLMv2encrypt_hash(user, domain, nt_hash_of(password).out(), server_challenge,
                                 names_blob, lm_response, nt_response, lm_session_key,
                                 user_session_key);
}

// ---- Session keys

void SMBsesskeygen_ntv1(bytes_in<16> nt_hash, bytes_out<16> key) { mdfour(key, nt_hash); }

void SMBsesskeygen_ntv2(bytes_in<16> kr, bytes_in<16> response, bytes_out<16> key) {
    hmac_md5(kr, {response}, key);
}

void SMBsesskeygen_lm_sess_key(bytes_in<16> lm_hash, bytes_in<24> lm_resp, bytes_out<16> key) {
    std::array<uint8_t, 14> partial;
    partial.fill(0xBD);
    std::ranges::copy(lm_hash.first<8>(), partial.begin());
    des_crypt56(key.first<8>(), lm_resp.first<8>(), std::span(partial).first<7>(), true);
    des_crypt56(key.last<8>(), lm_resp.first<8>(), std::span(partial).last<7>(), true);
    explicit_bzero(partial.data(), partial.size());
}
