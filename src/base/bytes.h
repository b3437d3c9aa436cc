#pragma once
// Numbers in the byte order of a standard, texts as bytes.
#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

inline uint16_t get_le16(const uint8_t *p) { return uint16_t(p[0] | p[1] << 8); }
inline uint32_t get_le32(const uint8_t *p) { return get_le16(p) | uint32_t{get_le16(p + 2)} << 16; }
inline uint64_t get_le64(const uint8_t *p) { return get_le32(p) | uint64_t{get_le32(p + 4)} << 32; }
inline uint16_t get_be16(const uint8_t *p) { return uint16_t(p[0] << 8 | p[1]); }
inline uint32_t get_be32(const uint8_t *p) { return uint32_t{get_be16(p)} << 16 | get_be16(p + 2); }

inline void put_le16(uint8_t *p, uint16_t value) {
    p[0] = uint8_t(value);
    p[1] = uint8_t(value >> 8);
}
inline void put_le32(uint8_t *p, uint32_t value) {
    put_le16(p, uint16_t(value));
    put_le16(p + 2, uint16_t(value >> 16));
}
inline void put_le64(uint8_t *p, uint64_t value) {
    put_le32(p, uint32_t(value));
    put_le32(p + 4, uint32_t(value >> 32));
}
inline void put_be16(uint8_t *p, uint16_t value) {
    p[0] = uint8_t(value >> 8);
    p[1] = uint8_t(value);
}
inline void put_be32(uint8_t *p, uint32_t value) {
    put_be16(p, uint16_t(value >> 16));
    put_be16(p + 2, uint16_t(value));
}

inline bool all_zero(std::span<const uint8_t> bytes) {
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

// For signatures, hashes and secrets: the time taken tells nothing about the content.
inline bool equal_in_constant_time(std::span<const uint8_t> a, std::span<const uint8_t> b) {
    if (a.size() != b.size())
        return false;
    uint8_t difference = 0;
    for (size_t i = 0; i < a.size(); ++i)
        difference |= a[i] ^ b[i];
    return difference == 0;
}

inline std::span<const uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const uint8_t *>(text.data()), text.size()};
}
