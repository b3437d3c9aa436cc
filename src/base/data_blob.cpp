#include "base/data_blob.h"

#include <algorithm>
#include <cstring>

DATA_BLOB data_blob_named(const void *bytes, size_t length) {
    auto start = static_cast<const uint8_t *>(bytes);
    return start ? DATA_BLOB(start, start + length) : DATA_BLOB(length);
}

void data_blob_append(DATA_BLOB &blob, std::span<const uint8_t> bytes) {
    blob.insert(blob.end(), bytes.begin(), bytes.end());
}

DATA_BLOB &hmem_append_blob(DATA_BLOB &buffer, std::span<const uint8_t> blob) {
    data_blob_append(buffer, blob);
    return buffer;
}

void data_blob_clear(DATA_BLOB &blob) {
    if (!blob.empty())
        explicit_bzero(blob.data(), blob.size());
}

void data_blob_free(DATA_BLOB &blob) { DATA_BLOB().swap(blob); }

void data_blob_clear_free(DATA_BLOB &blob) {
    data_blob_clear(blob);
    data_blob_free(blob);
}

void resize_wiped(DATA_BLOB &blob, size_t size) {
    if (size < blob.size())
        explicit_bzero(blob.data() + size, blob.size() - size);
    if (size > blob.capacity()) {
        DATA_BLOB larger;
        larger.reserve(std::max(size, 2 * blob.capacity()));
        larger.assign(blob.begin(), blob.end());
        data_blob_clear(blob);
        blob = std::move(larger);
    }
    blob.resize(size);
}

int data_blob_cmp(std::span<const uint8_t> a, std::span<const uint8_t> b) {
    size_t common = std::min(a.size(), b.size());
    int order = common ? memcmp(a.data(), b.data(), common) : 0;
    return order ? order : a.size() < b.size() ? -1 : a.size() > b.size();
}

std::string hex_text(std::span<const uint8_t> bytes, std::string_view digits,
                     std::string_view prefix) {
    std::string text;
    text.reserve(bytes.size() * (2 + prefix.size()));
    for (uint8_t byte : bytes) {
        text += prefix;
        text += digits[byte >> 4];
        text += digits[byte & 0xF];
    }
    return text;
}

std::string data_blob_hex_string(std::span<const uint8_t> blob) {
    return hex_text(blob, "0123456789abcdef");
}
