#include "messaging/messages_ndr.h"

#include "base/bytes.h"
#include "base/encode.h"
#include "base/util_str.h"
#include "messaging/message_types.h"

// Every record starts at a multiple of 4; its bytes are not padded otherwise.
static constexpr size_t header_size = 20;

const char *messaging_type_name(uint32_t type) {
    switch (type) {
#define X(name, number)                                                                            \
    case number:                                                                                   \
        return #name;
        MESSAGE_TYPES(X)
#undef X
    }
    return "unknown";
}

static void push_number(DATA_BLOB &bytes, uint32_t number) {
    bytes.resize(bytes.size() + 4);
    put_le32(&bytes[bytes.size() - 4], number);
}

DATA_BLOB push_messaging_array(const messaging_array &array) {
    DATA_BLOB bytes;
    push_number(bytes, array.size());
    for (const messaging_rec &rec : array) {
        bytes.resize((bytes.size() + 3) & ~size_t{3});
        for (uint32_t number : {rec.msg_version, rec.msg_type, uint32_t(procid_to_pid(rec.dest)),
                                uint32_t(procid_to_pid(rec.src)), uint32_t(rec.buf.size())})
            push_number(bytes, number);
        bytes.insert(bytes.end(), rec.buf.begin(), rec.buf.end());
    }
    return bytes;
}

std::optional<messaging_array> pull_messaging_array(std::span<const uint8_t> bytes) {
    if (bytes.size() < 4)
        return std::nullopt;
    const uint32_t count = get_le32(bytes.data());
    if (count > (bytes.size() - 4) / header_size)
        return std::nullopt;
    messaging_array array(count);
    size_t at = 4;
    for (messaging_rec &rec : array) {
        at = (at + 3) & ~size_t{3};
        if (at > bytes.size() || bytes.size() - at < header_size)
            return std::nullopt;
        const uint8_t *from = bytes.data() + at;
        const uint32_t len = get_le32(from + 16);
        at += header_size;
        if (len > bytes.size() - at)
            return std::nullopt;
        rec.msg_version = get_le32(from);
        rec.msg_type = get_le32(from + 4);
        rec.dest = {int32_t(get_le32(from + 8))};
        rec.src = {int32_t(get_le32(from + 12))};
        rec.buf.assign(bytes.begin() + at, bytes.begin() + at + len);
        at += len;
    }
    return array;
}

std::string print_messaging_array(const char *name, const messaging_array &array) {
    std::string text = format_string("    %s: struct messaging_array\n"
                                     "        num_messages             : %zu\n",
                                     name, array.size());
    for (const messaging_rec &rec : array)
        text += format_string("        messages: struct messaging_rec\n"
                              "            msg_version              : %u\n"
                              "            msg_type                 : %s (%u)\n"
                              "            dest                     : %d\n"
                              "            src                      : %d\n"
                              "            buf                      : %s\n",
                              rec.msg_version, messaging_type_name(rec.msg_type), rec.msg_type,
                              int(procid_to_pid(rec.dest)), int(procid_to_pid(rec.src)),
                              hex_encode(rec.buf).c_str());
    return text;
}
