#pragma once
// A set of numbered bits whose size is known when it is made.
#include <cstdint>
#include <vector>

struct bitmap {
    std::vector<uint32_t> b; // bit i is bit i % 32 of word i / 32
    unsigned n = 0;
};

bitmap bitmap_allocate(unsigned n);
inline bitmap bitmap_hmem(unsigned n) { return bitmap_allocate(n); }
inline void bitmap_free(bitmap &bits) { bits = {}; }

bool bitmap_set(bitmap &bits, unsigned i); // false beyond the end
bool bitmap_clear(bitmap &bits, unsigned i);
bool bitmap_query(const bitmap &bits, unsigned i);
int bitmap_copy(bitmap &dst, const bitmap &src);     // whole words; the number of bits
int bitmap_find(const bitmap &bits, unsigned start); // the next clear bit, going round; or -1
