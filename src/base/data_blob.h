#pragma once
// Bytes that own their memory. Readers take std::span<const uint8_t>.
#include <cstdint>
#include <span>
#include <vector>

using DATA_BLOB = std::vector<uint8_t>; // where none and empty differ: std::optional<DATA_BLOB>
