#include "base/bitmap.h"

#include "base/debug.h"

#include <algorithm>

bitmap bitmap_allocate(unsigned n) { return {std::vector<uint32_t>((n + 31ul) / 32), n}; }

bool bitmap_set(bitmap &bits, unsigned i) {
    if (i >= bits.n) {
        DEBUG(0, "Setting invalid bitmap entry %d (of %d)\n", i, bits.n);
        return false;
    }
    bits.b[i / 32] |= 1u << i % 32;
    return true;
}

bool bitmap_clear(bitmap &bits, unsigned i) {
    if (i >= bits.n) {
        DEBUG(0, "clearing invalid bitmap entry %d (of %d)\n", i, bits.n);
        return false;
    }
    bits.b[i / 32] &= ~(1u << i % 32);
    return true;
}

bool bitmap_query(const bitmap &bits, unsigned i) {
    return i < bits.n && (bits.b[i / 32] >> i % 32 & 1);
}

int bitmap_copy(bitmap &dst, const bitmap &src) {
    unsigned count = std::min(dst.n, src.n);
    std::copy_n(src.b.begin(), (count + 31ul) / 32, dst.b.begin());
    return int(count);
}

int bitmap_find(const bitmap &bits, unsigned start) {
    if (start >= bits.n)
        start = 0;
    for (uint64_t step = 0; step < bits.n; step++) {
        auto i = unsigned((start + step) % bits.n);
        if (!bitmap_query(bits, i))
            return int(i);
    }
    return -1;
}
