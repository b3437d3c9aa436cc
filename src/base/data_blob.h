#pragma once
// Bytes that own their memory. Readers take std::span<const uint8_t>.
#include "base/bytes.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

using DATA_BLOB = std::vector<uint8_t>; // where none and empty differ: std::optional<DATA_BLOB>

// A copy of length bytes, or that many zeros when bytes is null.
DATA_BLOB data_blob_named(const void *bytes, size_t length);
inline DATA_BLOB data_blob_hmem_named(const void *bytes, size_t length) {
    return data_blob_named(bytes, length);
}
inline DATA_BLOB data_blob_hmem_zero(size_t length) { return DATA_BLOB(length); }
inline DATA_BLOB data_blob_hmem_reference(const DATA_BLOB &blob) { return blob; }

// Views of memory that somebody else owns. The last one counts the terminator.
inline std::span<const uint8_t> data_blob_const(const void *bytes, size_t length) {
    return {static_cast<const uint8_t *>(bytes), length};
}
inline std::span<const uint8_t> data_blob_string_const(std::string_view text) {
    return bytes_of(text);
}
inline std::span<const uint8_t> data_blob_string_const_null(const char *text) {
    return data_blob_const(text, text ? std::string_view(text).size() + 1 : 0);
}

inline void data_blob_realloc(DATA_BLOB &blob, size_t length) { blob.resize(length); }
void data_blob_append(DATA_BLOB &blob, std::span<const uint8_t> bytes);
DATA_BLOB &hmem_append_blob(DATA_BLOB &buffer, std::span<const uint8_t> blob);
void data_blob_clear(DATA_BLOB &blob); // overwrites with zeros
void data_blob_free(DATA_BLOB &blob);  // empties
void data_blob_clear_free(DATA_BLOB &blob);
// For a blob that grows and may hold passwords: wipes the memory that it gives back.
void resize_wiped(DATA_BLOB &blob, size_t size);

// Like memcmp; of two that are equal as far as they go, the shorter one comes first.
int data_blob_cmp(std::span<const uint8_t> a, std::span<const uint8_t> b);
// Two digits for every byte, each pair behind the prefix.
std::string hex_text(std::span<const uint8_t> bytes, std::string_view digits = "0123456789ABCDEF",
                     std::string_view prefix = {});
std::string data_blob_hex_string(std::span<const uint8_t> blob); // lower-case digits
