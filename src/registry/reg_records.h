#pragma once
// The records of "registry.kvs" as bytes. All numbers are least significant byte first, every text
// and every key ends with a NUL.
//
//   key                            value
//   INFO/version                   the number 1
//   HKLM/SOFTWARE                  the subkeys: their number, their names as they were added
//   VEXIL_REGVAL/HKLM/SOFTWARE     the values: their number, for each name, type, size, data
//   VEXIL_SECDESC/HKLM/SOFTWARE    the security descriptor, self-relative
//   VEXIL_SORTED_SUBKEYS/...       the subkeys again, made for quick searches and anew when missing
#include "registry/reg_objects.h"

#include <optional>

inline constexpr char REGDB_VERSION_KEY[] = "INFO/version";
inline constexpr int32_t REGDB_VERSION = 1;

// Record keys, from the normalised path of a registry key.
inline std::string values_record(const std::string &path) { return "VEXIL_REGVAL/" + path; }
inline std::string secdesc_record(const std::string &path) { return "VEXIL_SECDESC/" + path; }
inline std::string sorted_record(const std::string &path) { return "VEXIL_SORTED_SUBKEYS/" + path; }

// 1 to 255 bytes without a separator: longer names could not be read back.
bool valid_subkey_name(std::string_view name);

DATA_BLOB pack_subkeys(const std::vector<std::string> &names);
// WERR_NOT_FOUND without a whole number, WERR_REG_CORRUPT for a list that ends too soon. Then the
// container is as it was: a part of the list, stored again, would delete the rest.
WERROR unpack_subkeys(std::span<const uint8_t> record, regsubkey_ctr &subkeys);

DATA_BLOB pack_values(const regval_ctr &values);
// Adds the values and gives the number of bytes read. Values without a name or data are left out; a
// record that ends too soon gives those before its end.
int regdb_unpack_values(regval_ctr &values, std::span<const uint8_t> record);

// The names in upper case, in the order of their bytes, behind a table of their offsets.
DATA_BLOB pack_sorted_subkeys(const std::vector<std::string> &names);
// Is the name, in upper case, in the record? None when the record is damaged.
std::optional<bool> search_sorted_subkeys(std::span<const uint8_t> record,
                                          std::string_view upper_name);
