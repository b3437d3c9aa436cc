#pragma once
// The hashes by which SMB knows a password. Passwords are in the unix character set.
#include "crypto/hash16.h"

#include <string_view>

// The LM hash. False when the password has more than 14 bytes in the DOS code page, of which the
// hash covers only the first 14, or characters that the page lacks: the hash is that of "_" in
// their places, which anybody can guess. It is written all the same.
bool E_deshash(std::string_view password, bytes_out<16> p16);
// Is it the hash of this password, at least of its first 14 bytes? Else nothing may rest on it.
bool has_lm_hash(std::string_view password);
// The NT hash. False when the password holds bytes that are no text: the hash is that of "_" in
// their places, by which older accounts are known. No new password may have it.
bool E_md4hash(std::string_view password, bytes_out<16> p16);
hash16 nt_hash_of(std::string_view password);
void nt_lm_owf_gen(std::string_view password, bytes_out<16> nt_p16, bytes_out<16> lm_p16);
void E_md5hash(bytes_in<16> salt, bytes_in<16> nt_hash, bytes_out<16> out);
