#pragma once
// The one place where passwords, hashes and keys live. The memory is wiped before it is released,
// and there is no way from here into a format or a log.
#include "base/bytes.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

class secret {
  public:
    secret() = default;
    explicit secret(std::string_view text);
    explicit secret(std::span<const uint8_t> bytes);
    explicit secret(size_t size); // zeros, to be filled through data()
    secret(const secret &other);
    secret(secret &&other) noexcept;
    secret &operator=(secret other) noexcept;
    ~secret();

    const char *c_str() const; // always 0-terminated
    std::string_view text() const { return {c_str(), size_}; }
    std::span<const uint8_t> bytes() const { return bytes_of(text()); }
    uint8_t *data() { return data_.get(); }
    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    void resize(size_t size); // keeps what fits, the rest is zeros

    bool operator==(const secret &other) const {
        return equal_in_constant_time(bytes(), other.bytes());
    }

  private:
    std::unique_ptr<uint8_t[]> data_; // size_ bytes and a zero
    size_t size_ = 0;
};
