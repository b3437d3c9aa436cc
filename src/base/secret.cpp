#include "base/secret.h"

#include <algorithm>
#include <cstring>
#include <utility>

secret::secret(size_t size) : data_(new uint8_t[size + 1]()), size_(size) {}

secret::secret(std::span<const uint8_t> bytes) : secret(bytes.size()) {
    std::copy(bytes.begin(), bytes.end(), data_.get());
}

secret::secret(std::string_view text) : secret(bytes_of(text)) {}

secret::secret(const secret &other) : secret(other.bytes()) {}

secret::secret(secret &&other) noexcept
    : data_(std::move(other.data_)), size_(std::exchange(other.size_, 0)) {}

secret &secret::operator=(secret other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
}

secret::~secret() {
    if (data_)
        explicit_bzero(data_.get(), size_);
}

const char *secret::c_str() const {
    return data_ ? reinterpret_cast<const char *>(data_.get()) : "";
}

void secret::resize(size_t size) {
    secret next(size);
    auto kept = bytes().first(std::min(size, size_));
    std::copy(kept.begin(), kept.end(), next.data());
    *this = std::move(next);
}
