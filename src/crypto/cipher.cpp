#include "crypto/cipher.h"

#include "base/bytes.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

// ---- RC4

arcfour_state::~arcfour_state() { explicit_bzero(this, sizeof *this); }

bool arcfour_init(arcfour_state &state, std::span<const uint8_t> key) {
    if (key.empty())
        return false;
    for (int i = 0; i < 256; i++)
        state.sbox[i] = uint8_t(i);
    uint8_t j = 0;
    for (int i = 0; i < 256; i++) {
        j += state.sbox[i] + key[i % key.size()];
        std::swap(state.sbox[i], state.sbox[j]);
    }
    state.index_i = state.index_j = 0;
    return true;
}

void arcfour_crypt_sbox(arcfour_state &state, std::span<uint8_t> data) {
    for (uint8_t &byte : data) {
        uint8_t &a = state.sbox[++state.index_i];
        state.index_j += a;
        uint8_t &b = state.sbox[state.index_j];
        std::swap(a, b);
        byte ^= state.sbox[uint8_t(a + b)];
    }
}

bool arcfour_crypt_blob(std::span<uint8_t> data, std::span<const uint8_t> key) {
    arcfour_state state;
    if (!arcfour_init(state, key))
        return false;
    arcfour_crypt_sbox(state, data);
    return true;
}

void arcfour_crypt(std::span<uint8_t> data, std::span<const uint8_t, 16> key) {
    (void)arcfour_crypt_blob(data, key); // 16 bytes are a key
}

// ---- AES: 32-bit words with the first byte on top, as FIPS 197 writes them

namespace {

constexpr uint8_t times(uint8_t a, uint8_t b) { // in the field of AES
    uint8_t product = 0;
    for (; b; b >>= 1, a = uint8_t(a << 1 ^ (a & 0x80 ? 0x1B : 0)))
        if (b & 1)
            product ^= a;
    return product;
}

struct aes_tables {
    std::array<uint8_t, 256> sbox{}, inverse_sbox{};
    std::array<uint32_t, 256> encrypt{}, decrypt{}; // S-box and column mix in one step

    constexpr aes_tables() {
        uint8_t p = 1, q = 1; // q is the inverse of p, while p runs through all powers of 3
        do {
            p = times(p, 3);
            q = times(q, 0xF6);
            sbox[p] = uint8_t(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^
                              std::rotl(q, 4) ^ 0x63);
        } while (p != 1);
        sbox[0] = 0x63;
        for (int i = 0; i < 256; i++)
            inverse_sbox[sbox[i]] = uint8_t(i);
        for (int i = 0; i < 256; i++) {
            uint8_t s = sbox[i], r = inverse_sbox[i];
            encrypt[i] = uint32_t(times(s, 2)) << 24 | s << 16 | s << 8 | times(s, 3);
            decrypt[i] =
                uint32_t(times(r, 14)) << 24 | times(r, 9) << 16 | times(r, 13) << 8 | times(r, 11);
        }
    }
};
constexpr aes_tables aes;

constexpr uint8_t byte_of(uint32_t word, int place) { return uint8_t(word >> (24 - 8 * place)); }

uint32_t substitute(uint32_t word) {
    return uint32_t(aes.sbox[byte_of(word, 0)]) << 24 | aes.sbox[byte_of(word, 1)] << 16 |
           aes.sbox[byte_of(word, 2)] << 8 | aes.sbox[byte_of(word, 3)];
}

// The number of rounds, 0 for a key length that AES does not have.
int _vexil_rijndaelKeySetupEnc(uint32_t *keys, const uint8_t *user_key, int bits) {
    if (bits != 128 && bits != 192 && bits != 256)
        return 0;
    int words = bits / 32, rounds = words + 6;
    for (int i = 0; i < words; i++)
        keys[i] = get_be32(user_key + 4 * i);
    uint8_t round_constant = 1;
    for (int i = words; i < 4 * (rounds + 1); i++) {
        uint32_t word = keys[i - 1];
        if (i % words == 0) {
            word = substitute(std::rotl(word, 8)) ^ uint32_t(round_constant) << 24;
            round_constant = times(round_constant, 2);
        } else if (words == 8 && i % words == 4) {
            word = substitute(word);
        }
        keys[i] = keys[i - words] ^ word;
    }
    return rounds;
}

int _vexil_rijndaelKeySetupDec(uint32_t *keys, const uint8_t *user_key, int bits) {
    int rounds = _vexil_rijndaelKeySetupEnc(keys, user_key, bits);
    for (int i = 0, j = 4 * rounds; i < j; i += 4, j -= 4)
        std::swap_ranges(keys + i, keys + i + 4, keys + j);
    for (int i = 4; i < 4 * rounds; i++) { // mix the columns: the decryption table undoes the S-box
        uint32_t mixed = 0;
        for (int place = 0; place < 4; place++)
            mixed ^= std::rotr(aes.decrypt[aes.sbox[byte_of(keys[i], place)]], 8 * place);
        keys[i] = mixed;
    }
    return rounds;
}

// Both directions: they differ in their tables and in the way the rows shift.
void rijndael(const uint32_t *keys, int rounds, const uint8_t *in, uint8_t *out,
              const std::array<uint32_t, 256> &table, const std::array<uint8_t, 256> &last,
              int shift) {
    std::array<uint32_t, 4> state, next;
    for (int i = 0; i < 4; i++)
        state[i] = get_be32(in + 4 * i) ^ keys[i];
    for (int round = 1; round < rounds; round++, state = next)
        for (int i = 0; i < 4; i++) {
            next[i] = keys[4 * round + i];
            for (int place = 0; place < 4; place++)
                next[i] ^=
                    std::rotr(table[byte_of(state[(i + place * shift) % 4], place)], 8 * place);
        }
    for (int i = 0; i < 4; i++) {
        uint32_t word = 0;
        for (int place = 0; place < 4; place++)
            word = word << 8 | last[byte_of(state[(i + place * shift) % 4], place)];
        put_be32(out + 4 * i, word ^ keys[4 * rounds + i]);
    }
}
void _vexil_rijndaelEncrypt(const uint32_t *keys, int rounds, const uint8_t *in, uint8_t *out) {
    rijndael(keys, rounds, in, out, aes.encrypt, aes.sbox, 1);
}
void _vexil_rijndaelDecrypt(const uint32_t *keys, int rounds, const uint8_t *in, uint8_t *out) {
    rijndael(keys, rounds, in, out, aes.decrypt, aes.inverse_sbox, 3);
}

} // namespace

AES_KEY::~AES_KEY() { explicit_bzero(this, sizeof *this); }

int vexil_AES_set_encrypt_key(const uint8_t *user_key, int bits, AES_KEY &key) {
    key.rounds = _vexil_rijndaelKeySetupEnc(key.key.data(), user_key, bits);
    return key.rounds ? 0 : -1;
}

int vexil_AES_decrypt_key(const uint8_t *user_key, int bits, AES_KEY &key) {
    key.rounds = _vexil_rijndaelKeySetupDec(key.key.data(), user_key, bits);
    return key.rounds ? 0 : -1;
}

void vexil_AES_encrypt(std::span<const uint8_t, 16> in, std::span<uint8_t, 16> out,
                       const AES_KEY &key) {
    _vexil_rijndaelEncrypt(key.key.data(), key.rounds, in.data(), out.data());
}

void vexil_AES_decrypt(std::span<const uint8_t, 16> in, std::span<uint8_t, 16> out,
                       const AES_KEY &key) {
    _vexil_rijndaelDecrypt(key.key.data(), key.rounds, in.data(), out.data());
}

void vexil_AES_cbc_encrypt(const uint8_t *in, uint8_t *out, size_t size, const AES_KEY &key,
                           std::span<uint8_t, 16> iv, bool forward_encrypt) {
    for (size_t at = 0; at < size; at += 16) {
        size_t n = std::min<size_t>(size - at, 16);
        std::array<uint8_t, 16> block;
        if (forward_encrypt) {
            for (size_t i = 0; i < n; i++)
                iv[i] ^= in[at + i];
            vexil_AES_encrypt(iv, block, key);
            std::ranges::copy(block, iv.begin());
        } else {
            std::array<uint8_t, 16> cipher;
            std::copy_n(in + at, 16, cipher.begin()); // out may be in
            vexil_AES_decrypt(cipher, block, key);
            for (size_t i = 0; i < n; i++)
                block[i] ^= iv[i];
            std::ranges::copy(cipher, iv.begin());
        }
        std::ranges::copy(block, out + at);
        explicit_bzero(block.data(), block.size());
    }
}
