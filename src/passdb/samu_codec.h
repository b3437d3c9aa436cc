#pragma once
// The stored form of an account record: always written in the newest layout, read in all of them.
#include "base/secret.h"
#include "passdb/samu.h"

#include <span>

inline constexpr uint32_t SAMU_BUFFER_LATEST = 4; // reads the same layout as level 3

// Computes the group, so it may open other databases.
secret init_buffer_from_samu(samu *sam);
// Levels 0 to 3 are the layouts of the file versions of the same numbers.
bool init_samu_from_buffer(samu *sam, uint32_t level, std::span<const uint8_t> buffer);
