#pragma once
// The hashes by which SMB knows a password, the challenge responses and session keys made from them
// (MS-NLMP). Passwords and names are in the unix character set.
#include "base/data_blob.h"
#include "base/secret.h"
#include "crypto/des.h"
#include <string_view>

// The LM hash. False when the password has more than 14 bytes in the DOS code page: such a hash
// covers only its first 14 and is of no use to most callers. It is written all the same.
bool E_deshash(std::string_view password, bytes_out<16> p16);
// The NT hash. False when the password has no UTF-16 form; the hash is then one of its raw bytes.
bool E_md4hash(std::string_view password, bytes_out<16> p16);
void nt_lm_owf_gen(std::string_view password, bytes_out<16> nt_p16, bytes_out<16> lm_p16);
void E_md5hash(bytes_in<16> salt, bytes_in<16> nt_hash, bytes_out<16> out);
// The NTLMv2 hash.
bool ntv2_owf_gen(bytes_in<16> nt_hash, std::string_view user, std::string_view domain,
                  bool upper_case_domain, bytes_out<16> kr);

void SMBOWFencrypt(bytes_in<16> hash, bytes_in<8> c8, bytes_out<24> p24);
void SMBencrypt_hash(bytes_in<16> lm_hash, bytes_in<8> c8, bytes_out<24> p24);
void SMBNTencrypt_hash(bytes_in<16> nt_hash, bytes_in<8> c8, bytes_out<24> p24);
bool SMBencrypt(std::string_view password, bytes_in<8> c8, bytes_out<24> p24); // as E_deshash
void SMBNTencrypt(std::string_view password, bytes_in<8> c8, bytes_out<24> p24);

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

void SMBsesskeygen_ntv1(bytes_in<16> nt_hash, bytes_out<16> key);
void SMBsesskeygen_ntv2(bytes_in<16> kr, bytes_in<16> response, bytes_out<16> key);
void SMBsesskeygen_lm_sess_key(bytes_in<16> lm_hash, bytes_in<24> lm_resp, bytes_out<16> key);
