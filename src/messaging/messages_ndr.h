#pragma once
// The records of the messaging: a queue of messages in its file, and what a database tells about
// its changes.
#include "messaging/message_types.h"
#include "ndr/ndr_describe.h"

#include <vector>

inline constexpr ndr_value_name messaging_type_names[] = {
#define X(name, number) {name, #name},
    MESSAGE_TYPES(X)
#undef X
};

struct messaging_rec {
    uint32_t msg_version = 2;
    uint32_t msg_type = 0;
    server_id dest, src;
    DATA_BLOB buf;
    bool operator==(const messaging_rec &) const = default;

    static constexpr auto ndr_name = "messaging_rec";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("msg_version", r.msg_version);
        v("msg_type", r.msg_type, wire::enumeration<>{messaging_type_names});
        v("dest", r.dest);
        v("src", r.src);
        v("buf", r.buf);
    }
};

struct messaging_array {
    uint32_t num_messages = 0; // counted when it is written
    std::vector<messaging_rec> messages;

    static constexpr auto ndr_name = "messaging_array";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        constexpr uint32_t smallest = 20; // a message without contents
        v.computed("num_messages", r.num_messages, [&] { return r.messages.size(); });
        if (v.pulling && v.scalars() && r.num_messages > v.remaining() / smallest)
            ndr_must(NDR_ERR_ARRAY_SIZE);
        v("messages", r.messages,
          wire::array<>{v.pulling ? r.num_messages : r.messages.size(), {}, true});
    }
};

struct dbwrap_kvs2_changes {
    std::string magic_string;
    uint32_t magic_version = 0;
    std::string name;
    uint32_t old_seqnum = 0, new_seqnum = 0, num_changes = 0;
    uint32_t num_keys = 0; // counted when it is written
    std::vector<DATA_BLOB> keys;

    static constexpr auto ndr_name = "dbwrap_kvs2_changes";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v.computed(
            "magic_string", r.magic_string, [] { return std::string("KVS2"); },
            wire::field{4, CHARSET_DOS});
        v.computed("magic_version", r.magic_version, [] { return 1; });
        v("name", r.name, wire::text{CHARSET_UTF8});
        v("old_seqnum", r.old_seqnum);
        v("new_seqnum", r.new_seqnum);
        v("num_changes", r.num_changes);
        v.computed("num_keys", r.num_keys, [&] { return r.keys.size(); });
        if (v.pulling && v.scalars() && r.num_keys > v.remaining() / 4)
            ndr_must(NDR_ERR_ARRAY_SIZE);
        v("keys", r.keys, wire::array<>{v.pulling ? r.num_keys : r.keys.size()});
    }
};

NDR_PUBLIC(messaging_rec)
NDR_PUBLIC(messaging_array)
NDR_PUBLIC(dbwrap_kvs2_changes)
