#pragma once
// How a client proves that it knows a password, and the session keys that both sides then share
// (MS-NLMP). Passwords and names are in the unix character set.
#include "base/data_blob.h"
#include "base/secret.h"
#include "crypto/des.h"

#include <string_view>

// ---- NTLMv1

void SMBOWFencrypt(bytes_in<16> hash, bytes_in<8> c8, bytes_out<24> p24);
void SMBencrypt_hash(bytes_in<16> lm_hash, bytes_in<8> c8, bytes_out<24> p24);
void SMBNTencrypt_hash(bytes_in<16> nt_hash, bytes_in<8> c8, bytes_out<24> p24);
bool SMBencrypt(std::string_view password, bytes_in<8> c8, bytes_out<24> p24); // as E_deshash
void SMBNTencrypt(std::string_view password, bytes_in<8> c8, bytes_out<24> p24);

// ---- NTLMv2

// The hash `kr` of the following functions. False when a name has no UTF-16 form.
bool ntv2_owf_gen(bytes_in<16> nt_hash, std::string_view user, std::string_view domain,
                  bool upper_case_domain, bytes_out<16> kr);
void SMBOWFencrypt_ntv2(bytes_in<16> kr, std::span<const uint8_t> server_challenge,
                        std::span<const uint8_t> client_data, bytes_out<16> out);
DATA_BLOB NTLMv2_generate_names_blob(std::string_view hostname, std::string_view domain);
// Null outputs are not made. False only when the NTLMv2 hash cannot be made; nothing is written
// then.
bool SMBNTLMv2encrypt_hash(std::string_view user, std::string_view domain, bytes_in<16> nt_hash,
                           std::span<const uint8_t> server_challenge,
                           std::span<const uint8_t> names_blob, DATA_BLOB *lm_response,
                           DATA_BLOB *nt_response, secret *lm_session_key,
                           secret *user_session_key);
bool SMBNTLMv2encrypt(std::string_view user, std::string_view domain, std::string_view password,
                      std::span<const uint8_t> server_challenge,
                      std::span<const uint8_t> names_blob, DATA_BLOB *lm_response,
                      DATA_BLOB *nt_response, secret *lm_session_key, secret *user_session_key);

// ---- session keys

void SMBsesskeygen_ntv1(bytes_in<16> nt_hash, bytes_out<16> key);
void SMBsesskeygen_ntv2(bytes_in<16> kr, bytes_in<16> response, bytes_out<16> key);
void SMBsesskeygen_lm_sess_key(bytes_in<16> lm_hash, bytes_in<24> lm_resp, bytes_out<16> key);
