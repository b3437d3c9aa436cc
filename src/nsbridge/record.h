#pragma once
// The two records that this process and the name-service bridge send each other: a request and its
// answer, each with extra data behind it. Both may hold passwords. Numbers are in host order, texts
// end at their zero byte or with their field.
#include "base/secret.h"
#include "nsbridge/layout.h"

#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

// The text at the beginning of a field or of extra data.
inline std::string_view nsbr_text(std::span<const uint8_t> field) {
    const auto *text = reinterpret_cast<const char *>(field.data());
    return {text, strnlen(text, field.size())};
}

class nsbr_record {
  public:
    secret extra;

    std::span<const uint8_t> bytes() const { return record.bytes(); }
    std::span<const uint8_t> bytes(size_t offset, size_t size) const {
        return record.bytes().subspan(offset, size);
    }
    uint8_t *data() { return record.data(); }

    template <class T = uint32_t> T get(size_t offset) const {
        T value;
        memcpy(&value, bytes(offset, sizeof value).data(), sizeof value);
        return value;
    }
    std::string text(size_t offset) const {
        return std::string(nsbr_text(bytes(offset, NSBR_TEXT_SIZE)));
    }

    template <class T>
        requires(std::is_arithmetic_v<T> || std::is_enum_v<T>)
    void put(size_t offset, T value) {
        memcpy(record.data() + offset, &value, sizeof value);
    }
    void put(size_t offset, std::span<const uint8_t> value) {
        std::ranges::copy(value, record.data() + offset);
    }
    void put_text(size_t offset, std::string_view text) { // what does not fit is cut off
        text = text.substr(0, std::min(text.find('\0'), NSBR_TEXT_SIZE - 1));
        (void)put_whole(offset, text);
    }
    // For texts of which a part would mean something else: false when it does not fit.
    [[nodiscard]] bool put_whole(size_t offset, std::string_view text,
                                 size_t size = NSBR_TEXT_SIZE) {
        if (text.size() >= size || text.find('\0') != text.npos)
            return false;
        memset(record.data() + offset, 0, size); // an earlier text may have been longer
        put(offset, bytes_of(text));
        return true;
    }

  protected:
    explicit nsbr_record(size_t size) : record(size) {}

  private:
    secret record;
};

struct nsbr_request_record : nsbr_record {
    nsbr_request_record() : nsbr_record(NSBR_REQUEST_SIZE) {}
    // About one name, SID or id, as many commands are.
    explicit nsbr_request_record(std::string_view name) : nsbr_request_record() {
        put_text(NSBR_PAYLOAD, name);
    }
    explicit nsbr_request_record(uint32_t id) : nsbr_request_record() { put(NSBR_PAYLOAD, id); }
};
struct nsbr_response_record : nsbr_record {
    nsbr_response_record() : nsbr_record(NSBR_RESPONSE_SIZE) {}
};
