#pragma once
// The plain LZ77 form of XPRESS compression (MS-XCA 2.3, 2.4).
#include <cstdint>
#include <span>
#include <sys/types.h>

constexpr size_t lzxpress_bound(size_t plain) { return plain + 4 * (plain / 32) + 4; }

// Both give the bytes written. Compression is negative when out is shorter than the bound;
// decompression ends where out is full or the input damaged.
ssize_t lzxpress_compress(std::span<const uint8_t> plain, std::span<uint8_t> out);
ssize_t lzxpress_decompress(std::span<const uint8_t> in, std::span<uint8_t> out);
