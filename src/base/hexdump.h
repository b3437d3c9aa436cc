#pragma once
// Bytes in the log. Never hand over what holds a password, a hash or a key.
#include "base/data_blob.h"

void dump_data(int level, std::span<const uint8_t> bytes);
void dump_data_skip_zeros(int level, std::span<const uint8_t> bytes); // runs of zero lines left out
void print_asc(int level, std::span<const uint8_t> bytes); // unprintable bytes as full stops
inline void dump_data_pw(const char *, std::span<const uint8_t>) {} // key material is never shown

// What dump_data writes.
std::string hexdump_text(std::span<const uint8_t> bytes, bool skip_zeros = false);
