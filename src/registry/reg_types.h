#pragma once
// The types of registry values, and the form in which texts are stored: UTF-16LE with terminators.
#include "base/data_blob.h"

#include <string>
#include <string_view>
#include <vector>

enum : uint32_t {
    REG_NONE = 0,
    REG_SZ = 1,
    REG_EXPAND_SZ = 2,
    REG_BINARY = 3,
    REG_DWORD = 4,
    REG_DWORD_BIG_ENDIAN = 5,
    REG_LINK = 6,
    REG_MULTI_SZ = 7,
    REG_RESOURCE_LIST = 8,
    REG_FULL_RESOURCE_DESCRIPTOR = 9,
    REG_RESOURCE_REQUIREMENTS_LIST = 10,
    REG_QWORD = 11,
};

const char *reg_type_lookup(uint32_t type); // "REG_SZ"

// False when a text has no form in the other charset.
bool push_reg_sz(DATA_BLOB &blob, std::string_view text);
bool pull_reg_sz(std::span<const uint8_t> blob, std::string &text);
// The list ends with an empty text, so it cannot hold one.
bool push_reg_multi_sz(DATA_BLOB &blob, const std::vector<std::string> &texts);
bool pull_reg_multi_sz(std::span<const uint8_t> blob, std::vector<std::string> &texts);
