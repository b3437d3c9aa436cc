#include "crypto/hash.h"

#include "base/bytes.h"

#include <algorithm>
#include <bit>
#include <cstring>

using std::rotl, std::rotr;

// ---- CRC-32

static constexpr auto crc32_table = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; i++) {
        table[i] = i;
        for (int bit = 0; bit < 8; bit++)
            table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xEDB88320 : 0);
    }
    return table;
}();

uint32_t crc32_calc_buffer(std::span<const uint8_t> data) {
    uint32_t crc = 0xFFFFFFFF;
    for (uint8_t byte : data)
        crc = crc >> 8 ^ crc32_table[(crc ^ byte) & 0xFF];
    return ~crc;
}

// ---- What the three digests share: 64-byte blocks, a length in bits, the padding

template <class Compress>
static void add(std::array<uint32_t, 2> &bits, std::array<uint8_t, 64> &block,
                std::span<const uint8_t> data, Compress compress) {
    size_t used = bits[0] / 8 % 64;
    uint64_t total = (uint64_t(bits[1]) << 32 | bits[0]) + uint64_t(data.size()) * 8;
    bits = {uint32_t(total), uint32_t(total >> 32)};
    while (data.size() >= 64 - used) {
        std::copy_n(data.begin(), 64 - used, block.begin() + used);
        data = data.subspan(64 - used);
        compress(block.data());
        used = 0;
    }
    std::ranges::copy(data, block.begin() + used);
}

// 0x80, zeros up to 8 bytes before the end of a block, and the length as it was before.
template <class Compress>
static void pad(std::array<uint32_t, 2> &bits, std::array<uint8_t, 64> &block, bool big_endian,
                Compress compress) {
    uint8_t tail[64 + 8] = {0x80};
    size_t used = bits[0] / 8 % 64;
    size_t zeros_end = (used < 56 ? 56 : 120) - used;
    if (big_endian) {
        put_be32(tail + zeros_end, bits[1]);
        put_be32(tail + zeros_end + 4, bits[0]);
    } else {
        put_le32(tail + zeros_end, bits[0]);
        put_le32(tail + zeros_end + 4, bits[1]);
    }
    add(bits, block, {tail, zeros_end + 8}, compress);
}

static constexpr std::array<uint32_t, 4> MD_START = {0x67452301, 0xEFCDAB89, 0x98BADCFE,
                                                     0x10325476};

// ---- MD4

static void md4_process_block(std::array<uint32_t, 4> &chain, const uint8_t *block) {
    uint32_t x[16];
    for (int i = 0; i < 16; i++)
        x[i] = get_le32(block + 4 * i);
    auto [a, b, c, d] = chain;
    auto step = [&](uint32_t f, uint32_t word, int shift) {
        uint32_t value = rotl(a + f + word, shift);
        a = d, d = c, c = b, b = value;
    };
    static constexpr int shifts[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
    static constexpr int order3[16] = {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15};
    for (int i = 0; i < 16; i++)
        step((b & c) | (~b & d), x[i], shifts[0][i % 4]);
    for (int i = 0; i < 16; i++)
        step(((b & c) | (b & d) | (c & d)) + 0x5A827999, x[i % 4 * 4 + i / 4], shifts[1][i % 4]);
    for (int i = 0; i < 16; i++)
        step((b ^ c ^ d) + 0x6ED9EBA1, x[order3[i]], shifts[2][i % 4]);
    chain = {chain[0] + a, chain[1] + b, chain[2] + c, chain[3] + d};
    explicit_bzero(x, sizeof x);
}

void mdfour(std::span<uint8_t, 16> digest, std::span<const uint8_t> data) {
    MD5Context ctx{MD_START, {}, {}}; // the same record serves, and wipes itself
    auto compress = [&](const uint8_t *block) { md4_process_block(ctx.buf, block); };
    add(ctx.bits, ctx.in, data, compress);
    pad(ctx.bits, ctx.in, false, compress);
    for (int i = 0; i < 4; i++)
        put_le32(&digest[4 * i], ctx.buf[i]);
}

// ---- MD5

static constexpr uint32_t md5_constants[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};

static void md5_process_block(std::array<uint32_t, 4> &chain, const uint8_t *block) {
    static constexpr int shifts[4][4] = {
        {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    uint32_t x[16];
    for (int i = 0; i < 16; i++)
        x[i] = get_le32(block + 4 * i);
    auto [a, b, c, d] = chain;
    for (int i = 0; i < 64; i++) {
        uint32_t f;
        int word;
        switch (i / 16) {
        case 0:
            f = (b & c) | (~b & d), word = i;
            break;
        case 1:
            f = (b & d) | (c & ~d), word = 5 * i + 1;
            break;
        case 2:
            f = b ^ c ^ d, word = 3 * i + 5;
            break;
        default:
            f = c ^ (b | ~d), word = 7 * i;
            break;
        }
        uint32_t value = b + rotl(a + f + x[word % 16] + md5_constants[i], shifts[i / 16][i % 4]);
        a = d, d = c, c = b, b = value;
    }
    chain = {chain[0] + a, chain[1] + b, chain[2] + c, chain[3] + d};
    explicit_bzero(x, sizeof x);
}

MD5Context::~MD5Context() { explicit_bzero(this, sizeof *this); }

void MD5Init(MD5Context &ctx) { ctx.buf = MD_START, ctx.bits = {}; }

void MD5Update(MD5Context &ctx, std::span<const uint8_t> data) {
    add(ctx.bits, ctx.in, data, [&](const uint8_t *block) { md5_process_block(ctx.buf, block); });
}

void MD5Final(std::span<uint8_t, 16> digest, MD5Context &ctx) {
    pad(ctx.bits, ctx.in, false, [&](const uint8_t *block) { md5_process_block(ctx.buf, block); });
    for (int i = 0; i < 4; i++)
        put_le32(&digest[4 * i], ctx.buf[i]);
}
void md5(std::span<uint8_t, 16> digest, hash_input data) {
    MD5Context ctx;
    MD5Init(ctx);
    for (const auto &piece : data)
        MD5Update(ctx, piece);
    MD5Final(digest, ctx);
}

// ---- SHA-256

static constexpr uint32_t sha256_constants[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2,
};

static void sha256_process_block(std::array<uint32_t, 8> &chain, const uint8_t *block) {
    uint32_t w[64];
    for (int i = 0; i < 16; i++)
        w[i] = get_be32(block + 4 * i);
    for (int i = 16; i < 64; i++) {
        uint32_t s0 = rotr(w[i - 15], 7) ^ rotr(w[i - 15], 18) ^ w[i - 15] >> 3;
        uint32_t s1 = rotr(w[i - 2], 17) ^ rotr(w[i - 2], 19) ^ w[i - 2] >> 10;
        w[i] = w[i - 16] + s0 + w[i - 7] + s1;
    }
    auto [a, b, c, d, e, f, g, h] = chain;
    for (int i = 0; i < 64; i++) {
        uint32_t t1 = h + (rotr(e, 6) ^ rotr(e, 11) ^ rotr(e, 25)) + ((e & f) ^ (~e & g)) +
                      sha256_constants[i] + w[i];
        uint32_t t2 = (rotr(a, 2) ^ rotr(a, 13) ^ rotr(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
        h = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
    }
    chain = {chain[0] + a, chain[1] + b, chain[2] + c, chain[3] + d,
             chain[4] + e, chain[5] + f, chain[6] + g, chain[7] + h};
    explicit_bzero(w, sizeof w);
}

SHA256_CTX::~SHA256_CTX() { explicit_bzero(this, sizeof *this); }

void SHA256_Init(SHA256_CTX &ctx) {
    ctx.sz = {};
    ctx.counter = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
                   0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
}

void SHA256_Update(SHA256_CTX &ctx, std::span<const uint8_t> data) {
    add(ctx.sz, ctx.save, data,
        [&](const uint8_t *block) { sha256_process_block(ctx.counter, block); });
}

void SHA256_Final(std::span<uint8_t, 32> digest, SHA256_CTX &ctx) {
    pad(ctx.sz, ctx.save, true,
        [&](const uint8_t *block) { sha256_process_block(ctx.counter, block); });
    for (int i = 0; i < 8; i++)
        put_be32(&digest[4 * i], ctx.counter[i]);
}

// ---- HMAC over either

namespace {
struct md5_hash {
    static constexpr size_t size = 16;
    static constexpr auto init = MD5Init;
    static constexpr auto update = MD5Update;
    static constexpr auto final = MD5Final;
};
struct sha256_hash {
    static constexpr size_t size = 32;
    static constexpr auto init = SHA256_Init;
    static constexpr auto update = SHA256_Update;
    static constexpr auto final = SHA256_Final;
};
} // namespace

template <class Hash, class Context>
static void hmac_init(std::span<const uint8_t> key, Context &ctx) {
    std::array<uint8_t, Hash::size> digest;
    if (key.size() > 64) {
        Hash::init(ctx.ctx);
        Hash::update(ctx.ctx, key);
        Hash::final(digest, ctx.ctx);
        key = digest;
    }
    ctx.k_ipad = {}, ctx.k_opad = {};
    for (size_t i = 0; i < 64; i++) {
        uint8_t byte = i < key.size() ? key[i] : 0;
        ctx.k_ipad[i] = byte ^ 0x36;
        ctx.k_opad[i] = byte ^ 0x5C;
    }
    explicit_bzero(digest.data(), digest.size());
    Hash::init(ctx.ctx);
    Hash::update(ctx.ctx, std::span(ctx.k_ipad).template first<64>());
}

template <class Hash, class Context>
static void hmac_final(std::span<uint8_t, Hash::size> digest, Context &ctx) {
    Hash::final(digest, ctx.ctx);
    Hash::init(ctx.ctx);
    Hash::update(ctx.ctx, std::span(ctx.k_opad).template first<64>());
    Hash::update(ctx.ctx, digest);
    Hash::final(digest, ctx.ctx);
}

HMACMD5Context::~HMACMD5Context() { explicit_bzero(this, sizeof *this); }
HMACSHA256Context::~HMACSHA256Context() { explicit_bzero(this, sizeof *this); }

void hmac_md5_init_rfc2104(std::span<const uint8_t> key, HMACMD5Context &ctx) {
    hmac_init<md5_hash>(key, ctx);
}
void hmac_md5_init_limK_to_64(std::span<const uint8_t> key, HMACMD5Context &ctx) {
    hmac_init<md5_hash>(key.first(std::min<size_t>(key.size(), 64)), ctx);
}
void hmac_md5_update(std::span<const uint8_t> data, HMACMD5Context &ctx) {
    MD5Update(ctx.ctx, data);
}
void hmac_md5_final(std::span<uint8_t, 16> digest, HMACMD5Context &ctx) {
    hmac_final<md5_hash>(digest, ctx);
}
void hmac_md5(std::span<const uint8_t, 16> key, hash_input data, std::span<uint8_t, 16> digest) {
    HMACMD5Context ctx;
    hmac_md5_init_limK_to_64(key, ctx);
    for (const auto &piece : data)
        hmac_md5_update(piece, ctx);
    hmac_md5_final(digest, ctx);
}

void hmac_sha256_init(std::span<const uint8_t> key, HMACSHA256Context &ctx) {
    hmac_init<sha256_hash>(key, ctx);
}
void hmac_sha256_update(std::span<const uint8_t> data, HMACSHA256Context &ctx) {
    SHA256_Update(ctx.ctx, data);
}
void hmac_sha256_final(std::span<uint8_t, 32> digest, HMACSHA256Context &ctx) {
    hmac_final<sha256_hash>(digest, ctx);
}
