/*
 * Opens the connections database once per process and reads its fixed-size records. All access
 * goes through one static handle that is opened on first use: walks ask for an existing file,
 * while fetching a record may create it. connections_forall decodes a record's fields at fixed
 * offsets, and connections_fetch_entry builds a key from process, connection and name.
 */
#include "dbwrap/conn_kvs.h"

#include "config/util_paths.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>

static constexpr size_t name_size = 256;
static constexpr size_t key_size = 8 + name_size; // process, connection, name
static constexpr size_t data_size = 564;
static constexpr size_t pid_at = 4, cnum_at = 8, servicename_at = 20, flags_at = 560;

static db_context *connections;

bool connections_init(bool read_write) {
    if (connections)
        return true;
    const std::string path = lock_path("connections.kvs");
    if (read_write) {
        connections = db_open(nullptr, path.c_str(), 0, KVS_CLEAR_IF_FIRST, O_RDWR | O_CREAT, 0644);
        return connections;
    }
    // Writable all the same when it may be: records of dead processes go.
    connections = db_open(nullptr, path.c_str(), 0, KVS_CLEAR_IF_FIRST, O_RDWR, 0);
    // Only refused permission or a read-only file system leads to the second try. After any
    // failure the handle stays null, so the next call tries again.
    if (!connections && (errno == EACCES || errno == EPERM || errno == EROFS))
        connections = db_open(nullptr, path.c_str(), 0, KVS_CLEAR_IF_FIRST, O_RDONLY, 0);
    return connections;
}

int connections_traverse(const db_visitor &visit) {
    return connections_init(false) ? connections->traverse(visit) : -1;
}

// In the byte order of the machine: the file never leaves it.
template <class T> static T number_at(KVS_DATA data, size_t offset) {
    // Copied because the bytes at the offset need not be aligned for T.
    T value;
    memcpy(&value, data.dptr + offset, sizeof(value));
    return value;
}

int connections_forall(const std::function<int(db_record *rec, const connections_data &data)> &fn) {
    return connections_traverse([&](db_record *rec) {
        // Records of other sizes are skipped and the walk goes on. This check also keeps the fixed
        // offsets below inside the value.
        if (rec->key.dsize != key_size || rec->value.dsize != data_size)
            return 0;
        // The name field covers bytes 20 to 559, and the flags take the last four, 560 to 563.
        const std::string_view name =
            rec->value.text().substr(servicename_at, flags_at - servicename_at);
        return fn(rec, {{number_at<int32_t>(rec->value, pid_at)},
                        number_at<int32_t>(rec->value, cnum_at),
                        std::string(kvs_text(name)),
                        number_at<uint32_t>(rec->value, flags_at)});
    });
}

db_record *connections_fetch_record(HMEM_CTX *mem_ctx, KVS_DATA key) {
    return connections_init(true) ? connections->fetch_locked(mem_ctx, key) : nullptr;
}

db_record *connections_fetch_entry(HMEM_CTX *mem_ctx, int32_t cnum, std::string_view name) {
    // Zeroed, because the padding after the name is part of the key. At most 255 bytes of the name
    // are copied, so the 256-byte field keeps a NUL at its end.
    std::array<uint8_t, key_size> key{};
    const int32_t pid = procid_to_pid(procid_self());
    memcpy(key.data(), &pid, 4);
    memcpy(key.data() + 4, &cnum, 4);
    std::copy_n(name.begin(), std::min(name.size(), name_size - 1), key.begin() + 8);
    return connections_fetch_record(mem_ctx, std::span<const uint8_t>(key));
}
