#pragma once
// RC4 and AES (FIPS 197). DES stands with the password hashes that need it, in crypto/des.h.
#include <array>
#include <cstdint>
#include <span>

struct arcfour_state {
    std::array<uint8_t, 256> sbox{};
    uint8_t index_i = 0, index_j = 0;
    ~arcfour_state();
};

// False, with nothing done, for an empty key: what should have been encrypted must then not be
// sent.
[[nodiscard]] bool arcfour_init(arcfour_state &state, std::span<const uint8_t> key);
// In place; goes on with the key stream.
void arcfour_crypt_sbox(arcfour_state &state, std::span<uint8_t> data);
[[nodiscard]] bool arcfour_crypt_blob(std::span<uint8_t> data, std::span<const uint8_t> key);
void arcfour_crypt(std::span<uint8_t> data, std::span<const uint8_t, 16> key);

struct AES_KEY {
    std::array<uint32_t, 60> key{};
    int rounds = 0; // 10, 12 or 14; 0 when the key had a length that AES does not know
    ~AES_KEY();
};

// 0, or -1 for a bad length.
int vexil_AES_set_encrypt_key(const uint8_t *user_key, int bits, AES_KEY &key);
int vexil_AES_decrypt_key(const uint8_t *user_key, int bits, AES_KEY &key);
void vexil_AES_encrypt(std::span<const uint8_t, 16> in, std::span<uint8_t, 16> out,
                       const AES_KEY &key);
void vexil_AES_decrypt(std::span<const uint8_t, 16> in, std::span<uint8_t, 16> out,
                       const AES_KEY &key);

// CBC over size bytes. A last partial block is padded with zeros and takes 16 bytes, on both sides:
// in and out must have room for whole blocks (encrypting reads only size bytes of in). iv moves on
// to the last block.
void vexil_AES_cbc_encrypt(const uint8_t *in, uint8_t *out, size_t size, const AES_KEY &key,
                           std::span<uint8_t, 16> iv, bool forward_encrypt);
