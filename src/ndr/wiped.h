#pragma once
// Buffers that may hold passwords.
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

inline void wipe(std::vector<uint8_t> &bytes) {
    if (!bytes.empty())
        explicit_bzero(bytes.data(), bytes.size());
}

// resize() for them: memory that is given back is wiped first.
inline void resize_wiped(std::vector<uint8_t> &bytes, size_t size) {
    if (size < bytes.size())
        explicit_bzero(bytes.data() + size, bytes.size() - size);
    if (size > bytes.capacity()) {
        std::vector<uint8_t> larger;
        larger.reserve(std::max(size, 2 * bytes.capacity()));
        larger.assign(bytes.begin(), bytes.end());
        wipe(bytes);
        bytes = std::move(larger);
    }
    bytes.resize(size);
}
