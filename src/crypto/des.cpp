#include "crypto/des.h"

#include "base/bytes.h"

#include <algorithm>
#include <array>
#include <cstring>

// The tables of FIPS 46-3. Bit 1 is the highest bit of the first byte.

static constexpr uint8_t initial_permutation[64] = {
    58, 50, 42, 34, 26, 18, 10, 2,  60, 52, 44, 36, 28, 20, 12, 4,  62, 54, 46, 38, 30, 22,
    14, 6,  64, 56, 48, 40, 32, 24, 16, 8,  57, 49, 41, 33, 25, 17, 9,  1,  59, 51, 43, 35,
    27, 19, 11, 3,  61, 53, 45, 37, 29, 21, 13, 5,  63, 55, 47, 39, 31, 23, 15, 7};
static constexpr auto final_permutation = [] {
    std::array<uint8_t, 64> inverse{};
    for (int i = 0; i < 64; i++)
        inverse[initial_permutation[i] - 1] = uint8_t(i + 1);
    return inverse;
}();
static constexpr uint8_t permuted_choice_1[56] = {
    57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
    35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
    46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
static constexpr uint8_t permuted_choice_2[48] = {
    14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,  26, 8,  16, 7,  27, 20, 13, 2,
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
static constexpr uint8_t expansion[48] = {
    32, 1,  2,  3,  4,  5,  4,  5,  6,  7,  8,  9,  8,  9,  10, 11, 12, 13, 12, 13, 14, 15, 16, 17,
    16, 17, 18, 19, 20, 21, 20, 21, 22, 23, 24, 25, 24, 25, 26, 27, 28, 29, 28, 29, 30, 31, 32, 1};
static constexpr uint8_t permutation_p[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23,
                                              26, 5, 18, 31, 10, 2,  8,  24, 14, 32, 27,
                                              3,  9, 19, 13, 30, 6,  22, 11, 4,  25};
static constexpr uint8_t key_shifts[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};
static constexpr uint8_t sboxes[8][4][16] = {
    {{14, 4, 13, 1, 2, 15, 11, 8, 3, 10, 6, 12, 5, 9, 0, 7},
     {0, 15, 7, 4, 14, 2, 13, 1, 10, 6, 12, 11, 9, 5, 3, 8},
     {4, 1, 14, 8, 13, 6, 2, 11, 15, 12, 9, 7, 3, 10, 5, 0},
     {15, 12, 8, 2, 4, 9, 1, 7, 5, 11, 3, 14, 10, 0, 6, 13}},
    {{15, 1, 8, 14, 6, 11, 3, 4, 9, 7, 2, 13, 12, 0, 5, 10},
     {3, 13, 4, 7, 15, 2, 8, 14, 12, 0, 1, 10, 6, 9, 11, 5},
     {0, 14, 7, 11, 10, 4, 13, 1, 5, 8, 12, 6, 9, 3, 2, 15},
     {13, 8, 10, 1, 3, 15, 4, 2, 11, 6, 7, 12, 0, 5, 14, 9}},
    {{10, 0, 9, 14, 6, 3, 15, 5, 1, 13, 12, 7, 11, 4, 2, 8},
     {13, 7, 0, 9, 3, 4, 6, 10, 2, 8, 5, 14, 12, 11, 15, 1},
     {13, 6, 4, 9, 8, 15, 3, 0, 11, 1, 2, 12, 5, 10, 14, 7},
     {1, 10, 13, 0, 6, 9, 8, 7, 4, 15, 14, 3, 11, 5, 2, 12}},
    {{7, 13, 14, 3, 0, 6, 9, 10, 1, 2, 8, 5, 11, 12, 4, 15},
     {13, 8, 11, 5, 6, 15, 0, 3, 4, 7, 2, 12, 1, 10, 14, 9},
     {10, 6, 9, 0, 12, 11, 7, 13, 15, 1, 3, 14, 5, 2, 8, 4},
     {3, 15, 0, 6, 10, 1, 13, 8, 9, 4, 5, 11, 12, 7, 2, 14}},
    {{2, 12, 4, 1, 7, 10, 11, 6, 8, 5, 3, 15, 13, 0, 14, 9},
     {14, 11, 2, 12, 4, 7, 13, 1, 5, 0, 15, 10, 3, 9, 8, 6},
     {4, 2, 1, 11, 10, 13, 7, 8, 15, 9, 12, 5, 6, 3, 0, 14},
     {11, 8, 12, 7, 1, 14, 2, 13, 6, 15, 0, 9, 10, 4, 5, 3}},
    {{12, 1, 10, 15, 9, 2, 6, 8, 0, 13, 3, 4, 14, 7, 5, 11},
     {10, 15, 4, 2, 7, 12, 9, 5, 6, 1, 13, 14, 0, 11, 3, 8},
     {9, 14, 15, 5, 2, 8, 12, 3, 7, 0, 4, 10, 1, 13, 11, 6},
     {4, 3, 2, 12, 9, 5, 15, 10, 11, 14, 1, 7, 6, 0, 8, 13}},
    {{4, 11, 2, 14, 15, 0, 8, 13, 3, 12, 9, 7, 5, 10, 6, 1},
     {13, 0, 11, 7, 4, 9, 1, 10, 14, 3, 5, 12, 2, 15, 8, 6},
     {1, 4, 11, 13, 12, 3, 7, 14, 10, 15, 6, 8, 0, 5, 9, 2},
     {6, 11, 13, 8, 1, 4, 10, 7, 9, 5, 0, 15, 14, 2, 3, 12}},
    {{13, 2, 8, 4, 6, 15, 11, 1, 10, 9, 3, 14, 5, 0, 12, 7},
     {1, 15, 13, 8, 10, 3, 7, 4, 12, 5, 6, 11, 0, 14, 9, 2},
     {7, 11, 4, 1, 9, 12, 14, 2, 0, 6, 10, 13, 15, 3, 5, 8},
     {2, 1, 14, 7, 4, 10, 8, 13, 15, 12, 9, 0, 3, 5, 6, 11}}};

static uint64_t permute(uint64_t in, int width, std::span<const uint8_t> table) {
    uint64_t out = 0;
    for (uint8_t place : table)
        out = out << 1 | (in >> (width - place) & 1);
    return out;
}

static uint32_t round_function(uint32_t half, uint64_t key) {
    uint64_t mixed = permute(half, 32, expansion) ^ key;
    uint32_t out = 0;
    for (int i = 0; i < 8; i++) {
        uint8_t six = mixed >> (42 - 6 * i) & 0x3F;
        out = out << 4 | sboxes[i][(six >> 4 & 2) | (six & 1)][six >> 1 & 0xF];
    }
    return uint32_t(permute(out, 32, permutation_p));
}

void des_crypt56(bytes_out<8> out, bytes_in<8> in, bytes_in<7> key, bool forw) {
    uint64_t bits = 0, full_key = 0;
    for (uint8_t byte : key)
        bits = bits << 8 | byte;
    for (int i = 0; i < 8; i++) // each 7 bits are the top of a key byte, its parity bit stays 0
        full_key = full_key << 8 | (bits >> (49 - 7 * i) & 0x7F) << 1;

    constexpr uint32_t half_mask = (1 << 28) - 1;
    uint64_t choice = permute(full_key, 64, permuted_choice_1);
    uint32_t c = uint32_t(choice >> 28), d = uint32_t(choice) & half_mask;
    std::array<uint64_t, 16> round_keys;
    for (int i = 0; i < 16; i++) {
        c = (c << key_shifts[i] | c >> (28 - key_shifts[i])) & half_mask;
        d = (d << key_shifts[i] | d >> (28 - key_shifts[i])) & half_mask;
        round_keys[i] = permute(uint64_t(c) << 28 | d, 56, permuted_choice_2);
    }
    if (!forw)
        std::ranges::reverse(round_keys);

    uint64_t block = uint64_t(get_be32(&in[0])) << 32 | get_be32(&in[4]);
    block = permute(block, 64, initial_permutation);
    uint32_t left = uint32_t(block >> 32), right = uint32_t(block);
    for (uint64_t round_key : round_keys) {
        uint32_t next = left ^ round_function(right, round_key);
        left = right, right = next;
    }
    block = permute(uint64_t(right) << 32 | left, 64, final_permutation);
    put_be32(&out[0], uint32_t(block >> 32));
    put_be32(&out[4], uint32_t(block));
    explicit_bzero(round_keys.data(), sizeof round_keys); // most keys are password hashes
}

static constexpr std::array<uint8_t, 8> LM_CONSTANT = {0x4B, 0x47, 0x53, 0x21,
                                                       0x40, 0x23, 0x24, 0x25};

void E_P16(bytes_in<14> p14, bytes_out<16> p16) {
    des_crypt56(p16.first<8>(), LM_CONSTANT, p14.first<7>(), true);
    des_crypt56(p16.last<8>(), LM_CONSTANT, p14.last<7>(), true);
}

void E_P24(bytes_in<21> p21, bytes_in<8> c8, bytes_out<24> p24) {
    des_crypt56(p24.subspan<0, 8>(), c8, p21.subspan<0, 7>(), true);
    des_crypt56(p24.subspan<8, 8>(), c8, p21.subspan<7, 7>(), true);
    des_crypt56(p24.subspan<16, 8>(), c8, p21.subspan<14, 7>(), true);
}

void des_crypt112_16(bytes_out<16> out, bytes_in<16> in, bytes_in<14> key, bool forw) {
    des_crypt56(out.first<8>(), in.first<8>(), key.first<7>(), forw);
    des_crypt56(out.last<8>(), in.last<8>(), key.last<7>(), forw);
}
void E_old_pw_hash(bytes_in<14> p14, bytes_in<16> in, bytes_out<16> out) {
    des_crypt112_16(out, in, p14, true);
}
void D_P16(bytes_in<14> p14, bytes_in<16> in, bytes_out<16> out) {
    des_crypt112_16(out, in, p14, false);
}

static void des_twice(bytes_out<8> out, bytes_in<8> in, bytes_in<7> key1, bytes_in<7> key2,
                      bool forw) {
    std::array<uint8_t, 8> between;
    des_crypt56(between, in, key1, forw);
    des_crypt56(out, between, key2, forw);
}
void des_crypt112(bytes_out<8> out, bytes_in<8> in, bytes_in<14> key, bool forw) {
    des_twice(out, in, key.first<7>(), key.last<7>(), forw);
}
void des_crypt128(bytes_out<8> out, bytes_in<8> in, bytes_in<16> key) {
    des_twice(out, in, key.first<7>(), key.last<7>(), true);
}
void des_crypt64(bytes_out<8> out, bytes_in<8> in, bytes_in<8> key, bool forw) {
    des_twice(out, in, key.first<7>(), std::array<uint8_t, 7>{key[7]}, forw);
}

void sam_rid_crypt(uint32_t rid, bytes_in<16> in, bytes_out<16> out, bool forw) {
    std::array<uint8_t, 14> key; // b0 b1 b2 b3 b0 b1 b2  b3 b0 b1 b2 b3 b0 b1
    for (int i = 0; i < 14; i++)
        key[i] = uint8_t(rid >> 8 * (i % 4));
    des_crypt112_16(out, in, key, forw);
}
