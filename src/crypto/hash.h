#pragma once
// Digests and checksums: MD4 (RFC 1320), MD5 (RFC 1321), SHA-256 (FIPS 180), the HMAC over the last
// two (RFC 2104) and CRC-32. Contexts wipe themselves: most of what is hashed here is a secret.
#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>

using hash_input = std::initializer_list<std::span<const uint8_t>>; // pieces, one after another

uint32_t crc32_calc_buffer(std::span<const uint8_t> data);

void mdfour(std::span<uint8_t, 16> digest, std::span<const uint8_t> data);

struct MD5Context {
    std::array<uint32_t, 4> buf{};
    std::array<uint32_t, 2> bits{}; // length so far, low word first
    std::array<uint8_t, 64> in{};
    ~MD5Context();
};
void MD5Init(MD5Context &ctx);
void MD5Update(MD5Context &ctx, std::span<const uint8_t> data);
void MD5Final(std::span<uint8_t, 16> digest, MD5Context &ctx);
void md5(std::span<uint8_t, 16> digest, hash_input data);

struct SHA256_CTX {
    std::array<uint32_t, 2> sz{}; // length so far in bits, low word first
    std::array<uint32_t, 8> counter{};
    std::array<uint8_t, 64> save{};
    ~SHA256_CTX();
};
void SHA256_Init(SHA256_CTX &ctx);
void SHA256_Update(SHA256_CTX &ctx, std::span<const uint8_t> data);
void SHA256_Final(std::span<uint8_t, 32> digest, SHA256_CTX &ctx);

struct HMACMD5Context {
    MD5Context ctx;
    std::array<uint8_t, 65> k_ipad{}, k_opad{};
    ~HMACMD5Context();
};
void hmac_md5_init_rfc2104(std::span<const uint8_t> key, HMACMD5Context &ctx);
// Cuts a key above 64 bytes instead of taking its digest.
void hmac_md5_init_limK_to_64(std::span<const uint8_t> key, HMACMD5Context &ctx);
void hmac_md5_update(std::span<const uint8_t> data, HMACMD5Context &ctx);
void hmac_md5_final(std::span<uint8_t, 16> digest, HMACMD5Context &ctx);
void hmac_md5(std::span<const uint8_t, 16> key, hash_input data, std::span<uint8_t, 16> digest);

struct HMACSHA256Context {
    SHA256_CTX ctx;
    std::array<uint8_t, 65> k_ipad{}, k_opad{};
    ~HMACSHA256Context();
};
void hmac_sha256_init(std::span<const uint8_t> key, HMACSHA256Context &ctx);
void hmac_sha256_update(std::span<const uint8_t> data, HMACSHA256Context &ctx);
void hmac_sha256_final(std::span<uint8_t, 32> digest, HMACSHA256Context &ctx);
