// What the rest of the system needs around the engine: opening with logging, keys from strings,
// numbers, single-operation transactions, locks with a time limit.
#pragma once

#include "base/bytes.h"
#include "base/hmem.h"
#include "base/ntstatus.h"
#include "kvs/kvs.h"

#include <string>

inline KVS_DATA make_kvs_data(const void *data, size_t size) { return {data, size}; }
// The text without its NUL, and with it. Nearly all stores count the NUL into their keys.
inline KVS_DATA string_kvs_data(const char *text) {
    return text ? KVS_DATA(std::string_view(text)) : kvs_null;
}
inline KVS_DATA string_term_kvs_data(const char *text) {
    return text ? KVS_DATA(text, std::string_view(text).size() + 1) : kvs_null;
}
inline KVS_DATA string_term_kvs_data(const std::string &text) {
    return {text.c_str(), text.size() + 1};
}
// A stored text without its NUL and what stands behind it.
inline std::string_view kvs_text(KVS_DATA value) {
    return value.text().substr(0, value.text().find('\0'));
}

// A number as it is stored: 4 bytes, least significant first.
struct kvs_number {
    uint8_t bytes[4];
    explicit kvs_number(uint32_t value) { put_le32(bytes, value); }
    operator KVS_DATA() const { return {bytes, sizeof(bytes)}; }
};
// False for a value that is none.
template <class Number> bool kvs_read_number(KVS_DATA value, Number &number) {
    if (value.dsize != 4)
        return false;
    number = Number(get_le32(value.dptr));
    return true;
}

int kvs_data_cmp(KVS_DATA a, KVS_DATA b);
bool kvs_data_equal(KVS_DATA a, KVS_DATA b);

// Pushed once the configuration is loaded. Until then: default hash sizes, files are mapped.
struct kvs_settings {
    std::function<int(const char *base_name)> hash_size;
    std::function<bool()> use_mmap;
};
void kvs_configure(kvs_settings settings);

// Opens with messages going to the debug log.
kvs_context *kvs_open_log(const char *name, int hash_size, int kvs_flags, int open_flags,
                          mode_t mode);

// One handle for a file, shared by all who open it, whatever path they use; it closes with its last
// holder. Flags and mode of a later open are ignored.
struct kvs_wrap {
    kvs_context *const kvs;

    explicit kvs_wrap(kvs_context *kvs);
    kvs_wrap(const kvs_wrap &) = delete;
    ~kvs_wrap();
};
kvs_wrap *kvs_wrap_open(HMEM_CTX *mem_ctx, const char *name, int hash_size, int kvs_flags,
                        int open_flags, mode_t mode);

std::optional<DATA_BLOB> kvs_fetch_bystring(kvs_context *kvs, const char *keystr);
int kvs_store_bystring(kvs_context *kvs, const char *keystr, KVS_DATA value, int mode);
int kvs_delete_bystring(kvs_context *kvs, const char *keystr);
int kvs_lock_bystring(kvs_context *kvs, const char *keystr);
int kvs_unlock_bystring(kvs_context *kvs, const char *keystr);
int kvs_read_lock_bystring(kvs_context *kvs, const char *keystr);
int kvs_read_unlock_bystring(kvs_context *kvs, const char *keystr);

// 0 seconds: no limit. One such lock at a time in a process.
int kvs_chainlock_with_timeout(kvs_context *kvs, KVS_DATA key, unsigned seconds);
int kvs_lock_bystring_with_timeout(kvs_context *kvs, const char *keystr, unsigned seconds);
int kvs_read_lock_bystring_with_timeout(kvs_context *kvs, const char *keystr, unsigned seconds);

// A signed -1 cannot be told from an absent one.
int32_t kvs_fetch_int32_byblob(kvs_context *kvs, KVS_DATA key);
int32_t kvs_fetch_int32(kvs_context *kvs, const char *keystr);
int kvs_store_int32_byblob(kvs_context *kvs, KVS_DATA key, int32_t value);
int kvs_store_int32(kvs_context *kvs, const char *keystr, int32_t value);
bool kvs_fetch_uint32_byblob(kvs_context *kvs, KVS_DATA key, uint32_t &value);
bool kvs_fetch_uint32(kvs_context *kvs, const char *keystr, uint32_t &value);
bool kvs_store_uint32_byblob(kvs_context *kvs, KVS_DATA key, uint32_t value);
bool kvs_store_uint32(kvs_context *kvs, const char *keystr, uint32_t value);
// Adds under the key's lock. `old_value` receives the value before the change; it is the start
// value when the key is absent, and then stays as it is.
int kvs_change_int32_atomic(kvs_context *kvs, const char *keystr, int32_t &old_value,
                            int32_t change);
bool kvs_change_uint32_atomic(kvs_context *kvs, const char *keystr, uint32_t &old_value,
                              uint32_t change);

// A store or delete in a transaction of its own.
int kvs_trans_store(kvs_context *kvs, KVS_DATA key, KVS_DATA value, int mode);
int kvs_trans_store_bystring(kvs_context *kvs, const char *keystr, KVS_DATA value, int mode);
int kvs_trans_delete(kvs_context *kvs, KVS_DATA key);

// For kvs_traverse: empties the database.
int kvs_traverse_delete_fn(kvs_context *kvs, KVS_DATA key, KVS_DATA value);

NTSTATUS map_nt_error_from_kvs(KVS_ERROR error);
