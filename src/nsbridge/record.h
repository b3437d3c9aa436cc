#pragma once
// The two records that this process and the name-service bridge send each other: a request and its
// answer, each with extra data behind it. Both may hold passwords. Numbers are in host order, texts
// end at their zero byte or with their field.
#include "base/secret.h"

#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

enum nsbr_command : uint32_t {
    NSBR_CMD_INTERFACE_VERSION,
    NSBR_CMD_USER_BY_NAME,
    NSBR_CMD_USER_BY_UID,
    NSBR_CMD_USER_BY_SID,
    NSBR_CMD_GROUP_BY_NAME,
    NSBR_CMD_GROUP_BY_GID,
    NSBR_CMD_GROUPS_OF_USER,
    NSBR_CMD_USER_ENUM_START,
    NSBR_CMD_USER_ENUM_END,
    NSBR_CMD_USER_ENUM_NEXT,
    NSBR_CMD_GROUP_ENUM_START,
    NSBR_CMD_GROUP_ENUM_END,
    NSBR_CMD_GROUP_ENUM_NEXT,
    NSBR_CMD_AUTH_PLAIN,
    NSBR_CMD_AUTH_RESPONSE,
    NSBR_CMD_CHANGE_PASSWORD,
    NSBR_CMD_LOGOFF,
    NSBR_CMD_CHANGE_PASSWORD_RESPONSE,
    NSBR_CMD_LIST_USERS,
    NSBR_CMD_LIST_GROUPS,
    NSBR_CMD_LIST_TRUSTS,
    NSBR_CMD_LOOKUP_SID,
    NSBR_CMD_LOOKUP_NAME,
    NSBR_CMD_LOOKUP_RIDS,
    NSBR_CMD_SID_TO_UID,
    NSBR_CMD_SID_TO_GID,
    NSBR_CMD_UID_TO_SID = 27,
    NSBR_CMD_GID_TO_SID,
    NSBR_CMD_ALLOCATE_UID,
    NSBR_CMD_ALLOCATE_GID,
    NSBR_CMD_SET_MAPPING,
    NSBR_CMD_REMOVE_MAPPING,
    NSBR_CMD_SET_HIGH_WATER_MARK,
    NSBR_CMD_CHECK_TRUST,
    NSBR_CMD_CHANGE_TRUST,
    NSBR_CMD_PING_DC,
    NSBR_CMD_PING,
    NSBR_CMD_INFO,
    NSBR_CMD_DOMAIN_NAME,
    NSBR_CMD_DOMAIN_INFO,
    NSBR_CMD_FIND_DC = 42,
    NSBR_CMD_WINS_BY_ADDRESS = 44,
    NSBR_CMD_WINS_BY_NAME,
    NSBR_CMD_GROUP_LIST_NEXT,
    NSBR_CMD_NETBIOS_NAME,
    NSBR_CMD_PRIV_PIPE_DIR,
    NSBR_CMD_USER_SIDS,
    NSBR_CMD_USER_DOMAIN_GROUPS,
    NSBR_CMD_SID_ALIASES,
    NSBR_CMD_CCACHE_NTLM_AUTH = 64,
    NSBR_CMD_CCACHE_SAVE,
};

constexpr size_t NSBR_REQUEST_SIZE = 2096, NSBR_RESPONSE_SIZE = 3496;
constexpr size_t NSBR_TEXT_SIZE = 256; // of most texts

// Fields of every request. What a command adds begins at NSBR_PAYLOAD.
enum : size_t {
    NSBR_TRANSPORT_FLAGS = 16,
    NSBR_FLAGS = 20,
    NSBR_DOMAIN = 24,
    NSBR_PAYLOAD = 280,
    NSBR_EXTRA_LENGTH = 2088,
};

// Of every answer; here the payload begins at 8.
enum : size_t { NSBR_LENGTH = 0, NSBR_RESULT = 4, NSBR_ANSWER = 8 };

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

    template <class T> void put(size_t offset, T value) {
        memcpy(record.data() + offset, &value, sizeof value);
    }
    void put(size_t offset, std::span<const uint8_t> value) {
        std::ranges::copy(value, record.data() + offset);
    }
    void put_text(size_t offset, std::string_view text) { // what does not fit is cut off
        text = text.substr(0, std::min(text.find('\0'), NSBR_TEXT_SIZE - 1));
        put(offset, bytes_of(text));
    }
    // For texts of which a part would mean something else: false when it does not fit.
    [[nodiscard]] bool put_whole(size_t offset, std::string_view text,
                                 size_t size = NSBR_TEXT_SIZE) {
        if (text.size() >= size || text.find('\0') != text.npos)
            return false;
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
};
struct nsbr_response_record : nsbr_record {
    nsbr_response_record() : nsbr_record(NSBR_RESPONSE_SIZE) {}
};
