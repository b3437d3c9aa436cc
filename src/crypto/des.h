#pragma once
// DES (FIPS 46-3) and the ways in which SMB arranges 7-byte keys around it. forw: encrypt, else
// decrypt.
#include <cstdint>
#include <span>

template <size_t N> using bytes_in = std::span<const uint8_t, N>;
template <size_t N> using bytes_out = std::span<uint8_t, N>;

void des_crypt56(bytes_out<8> out, bytes_in<8> in, bytes_in<7> key, bool forw);

void E_P16(bytes_in<14> p14, bytes_out<16> p16);
void E_P24(bytes_in<21> p21, bytes_in<8> c8, bytes_out<24> p24);
void E_old_pw_hash(bytes_in<14> p14, bytes_in<16> in, bytes_out<16> out);
void D_P16(bytes_in<14> p14, bytes_in<16> in, bytes_out<16> out);

void des_crypt112_16(bytes_out<16> out, bytes_in<16> in, bytes_in<14> key, bool forw);

// One block with two keys. Their order is the same in both directions: des_crypt112 does not undo
// itself. des_crypt128 does not use key bytes 7 and 8.
void des_crypt112(bytes_out<8> out, bytes_in<8> in, bytes_in<14> key, bool forw);
void des_crypt128(bytes_out<8> out, bytes_in<8> in, bytes_in<16> key);
void des_crypt64(bytes_out<8> out, bytes_in<8> in, bytes_in<8> key, bool forw);

void sam_rid_crypt(uint32_t rid, bytes_in<16> in, bytes_out<16> out, bool forw);
