#pragma once
// Account-control flags and the text forms of the password file: flags as "[DU         ]", hashes
// and logon hours as upper-case hexadecimal.
#include "base/secret.h"
#include "security/flag_mapping.h" // the ACB_ flags

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Brackets and blanks included, length - 1 characters long.
std::string pdb_encode_acct_ctrl(uint32_t acct_ctrl, size_t length);
uint32_t pdb_decode_acct_ctrl(std::string_view text);

// Without a hash the field says so in a text that depends on the flags.
secret pdb_sethexpwd(std::span<const uint8_t> hash, uint32_t acct_ctrl);
std::optional<secret> pdb_gethexpwd(std::string_view text);

std::string pdb_sethexhours(std::span<const uint8_t> hours); // 21 bytes, or none for all hours
bool pdb_gethexhours(std::string_view text, std::span<uint8_t, 21> hours);
