// The file is a key-value database. Key: kind, time and a running count, 32 bits each in the order
// of this machine; value: address and port, least significant byte first, and the packet.
#include "names/unexpected.h"

#include "base/debug.h"
#include "config/util_paths.h"
#include "kvs/util_kvs.h"

#include <array>
#include <cstring>
#include <fcntl.h>

constexpr time_t kept = 15; // seconds
constexpr size_t head_size = 6;

using packet_key = std::array<uint32_t, 3>; // kind, time, count

static kvs_context *store;

void unexpected_packet(const packet_record &packet) {
    if (!store)
        store = kvs_open_log(lock_path("unexpected.kvs").c_str(), 0,
                             KVS_CLEAR_IF_FIRST | KVS_TRANSIENT, O_RDWR | O_CREAT, 0644);
    if (!store) {
        DEBUG(0, "Failed to open unexpected.kvs\n");
        return;
    }
    static uint32_t count;
    const packet_key key{uint32_t(packet.packet_type()), uint32_t(packet.timestamp), count++};
    DATA_BLOB value(head_size);
    put_le32(&value[0], ntohl(packet.ip.s_addr));
    put_le16(&value[4], packet.port);
    data_blob_append(value, build_packet(packet, 1024 - head_size));
    kvs_store(store, KVS_DATA(key.data(), sizeof key), value, KVS_REPLACE);
}

static std::optional<packet_key> read_key(KVS_DATA data) {
    packet_key key;
    if (data.dsize != sizeof key)
        return {};
    memcpy(key.data(), data.dptr, sizeof key);
    return key;
}

void clear_unexpected(time_t now) {
    static time_t last;
    if (!store || (last != 0 && now < last + kept))
        return;
    last = now;
    kvs_traverse(store, [&](kvs_context *kvs, KVS_DATA key, KVS_DATA) {
        const auto parts = read_key(key);
        if (!parts || (*parts)[1] + kept < now)
            kvs_delete(kvs, key);
        return 0;
    });
}

static std::optional<packet_record> read_stored(const packet_key &key, KVS_DATA value) {
    if (value.dsize < head_size)
        return {};
    auto packet = parse_packet(value.bytes().subspan(head_size), int(key[0]),
                               {htonl(get_le32(value.dptr))}, get_le16(value.dptr + 4));
    if (packet)
        packet->timestamp = key[1];
    return packet;
}

std::optional<packet_record> receive_unexpected(int packet_type, uint16_t trn_id,
                                                const std::string &mailslot,
                                                const packet_condition &condition) {
    kvs_context *kvs = kvs_open_log(lock_path("unexpected.kvs").c_str(), 0,
                                    KVS_CLEAR_IF_FIRST | KVS_TRANSIENT, O_RDONLY, 0);
    if (!kvs)
        return {};
    std::optional<packet_record> found;
    kvs_traverse_read(kvs, [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
        const auto parts = read_key(key);
        if (!parts || int((*parts)[0]) != packet_type)
            return 0;
        auto packet = read_stored(*parts, value);
        if (!packet ||
            !(packet_type == NMB_PACKET ? packet->nmb().name_trn_id == trn_id
                                        : match_mailslot_name(packet->dgram(), mailslot)) ||
            (condition && !condition(*packet)))
            return 0;
        found = std::move(packet);
        return -1;
    });
    kvs_close(kvs);
    return found;
}
