#pragma once
// Growing buffers that may hold passwords. Who owns one ends with data_blob_clear.
#include "base/data_blob.h"

#include <algorithm>
#include <cstring>

// resize() that wipes what it gives back.
inline void resize_wiped(DATA_BLOB &bytes, size_t size) {
    if (size < bytes.size())
        explicit_bzero(bytes.data() + size, bytes.size() - size);
    if (size > bytes.capacity()) {
        DATA_BLOB larger;
        larger.reserve(std::max(size, 2 * bytes.capacity()));
        larger.assign(bytes.begin(), bytes.end());
        data_blob_clear(bytes);
        bytes = std::move(larger);
    }
    bytes.resize(size);
}
