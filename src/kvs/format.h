// How a database lies in its file, and which bytes of it serve as locks.
//
//   header    168 bytes: magic text, version, hash_size, ...
//   table     the head of the free list, then one head for each hash chain
//   records   from data_start() to the end of the file without a gap
//
// All words have 32 bits, in the byte order of the machine that made the file.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kvs_format {

inline constexpr char magic_text[32] = "KVS file\n";
inline constexpr uint32_t version = 0x2601196d;
inline constexpr uint32_t default_hash_size = 131;
inline constexpr uint64_t largest_file = 0xfffff000; // whole pages that 32 bits can reach

struct header {
    char magic[32];
    uint32_t version;
    uint32_t hash_size;
    uint32_t spinlock; // must be 0
    uint32_t recovery_start;
    uint32_t sequence_number;
    uint32_t reserved[29];
};
static_assert(sizeof(header) == 168);

inline constexpr uint32_t recovery_word = offsetof(header, recovery_start);
inline constexpr uint32_t sequence_word = offsetof(header, sequence_number);
inline constexpr uint32_t freelist_word = sizeof(header);
constexpr uint32_t chain_word(uint32_t chain) { return freelist_word + 4 + 4 * chain; }
constexpr uint64_t data_start(uint32_t hash_size) {
    return freelist_word + 4 + 4 * uint64_t(hash_size);
}

// The header of a record. Its space follows: key, value, slack, and in the last 4 bytes the
// tailer, the size of the whole record.
struct record {
    uint32_t next;
    uint32_t rec_len; // the space behind the header
    uint32_t key_len;
    uint32_t data_len;
    uint32_t full_hash;
    uint32_t magic;
};
static_assert(sizeof(record) == 24);

inline constexpr uint32_t used_magic = 0x26011999;
inline constexpr uint32_t dead_magic = 0xfee1dead; // deleted, but still linked in its chain
inline constexpr uint32_t free_magic = ~used_magic;

// The recovery area is a record that only recovery_start points to. There key_len is the size to
// which the file goes back, and data_len counts the saved bytes.
inline constexpr uint32_t recovery_magic = 0xf53bc0e7;
inline constexpr uint32_t recovery_invalid_magic = 0;

inline constexpr uint8_t pad_byte = 0x42; // fills new space
inline constexpr uint32_t pad_word = 0x42424242;

// Lock positions. Locking a byte never changes it.
inline constexpr uint64_t open_lock = 0;        // while a process opens or commits
inline constexpr uint64_t active_lock = 4;      // users of a KVS_CLEAR_IF_FIRST file
inline constexpr uint64_t transaction_lock = 8; // transactions and traversals
inline constexpr uint64_t sequence_lock = sequence_word;
inline constexpr uint64_t region_start = freelist_word; // to infinity: a transaction
// The free list is chain -1.
constexpr uint64_t chain_lock(int chain) { return uint64_t(freelist_word + 4 * int64_t(chain)); }

constexpr uint32_t swapped(uint32_t word) { return __builtin_bswap32(word); }

} // namespace kvs_format
