// The key-value engine: one file of hashed records that many processes share.
//
// A function that fails returns -1 (none, null) and keeps the reason in the handle: kvs_error().
// Handles are for one thread. A file can be open only once in a process. Rarer operations are in
// kvs_more.h.
#pragma once

#include "base/data_blob.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <sys/types.h>

// A view of a key or a value. It owns nothing.
struct KVS_DATA {
    const uint8_t *dptr = nullptr;
    size_t dsize = 0;

    constexpr KVS_DATA() = default;
    KVS_DATA(const void *data, size_t size)
        : dptr(static_cast<const uint8_t *>(data)), dsize(size) {}
    KVS_DATA(std::string_view text) : KVS_DATA(text.data(), text.size()) {}
    KVS_DATA(std::span<const uint8_t> bytes) : KVS_DATA(bytes.data(), bytes.size()) {}
    KVS_DATA(const DATA_BLOB &blob) : KVS_DATA(blob.data(), blob.size()) {}

    std::span<const uint8_t> bytes() const { return {dptr, dsize}; }
    std::string_view text() const { return {reinterpret_cast<const char *>(dptr), dsize}; }
};

inline constexpr KVS_DATA kvs_null{};

struct kvs_context;

enum kvs_flags : int {
    KVS_DEFAULT = 0,
    KVS_CLEAR_IF_FIRST = 1, // the first process that opens the file empties it
    KVS_INTERNAL = 2,       // in memory only
    KVS_NOLOCK = 4,
    KVS_NOMMAP = 8,
    KVS_CONVERT = 16, // the file is in the other byte order
    KVS_BIGENDIAN = 32,
    KVS_NOSYNC = 64,         // transactions neither flush nor survive a crash
    KVS_SEQNUM = 128,        // writers count in the file: kvs_get_seqnum()
    KVS_VOLATILE = 256,      // keep a few deleted records in each chain for the next stores
    KVS_ALLOW_NESTING = 512, // the default
    KVS_DISALLOW_NESTING = 1024,
    KVS_TRANSIENT = 0x10000, // a cache or queue: what is no sound file of ours is made anew
};

enum kvs_store_mode : int {
    KVS_REPLACE = 1, // insert or overwrite; 0 means the same
    KVS_INSERT = 2,  // fail when the key exists
    KVS_MODIFY = 3,  // fail when it does not
};

enum KVS_ERROR : int {
    KVS_SUCCESS = 0,
    KVS_ERR_CORRUPT = 1,
    KVS_ERR_IO = 2,
    KVS_ERR_LOCK = 3,
    KVS_ERR_OOM = 4,
    KVS_ERR_EXISTS = 5,
    KVS_ERR_NOLOCK = 6,
    KVS_ERR_LOCK_TIMEOUT = 7,
    KVS_ERR_NOEXIST = 8,
    KVS_ERR_EINVAL = 9,
    KVS_ERR_RDONLY = 10,
    KVS_ERR_NESTING = 11,
};

enum kvs_debug_level : int {
    KVS_DEBUG_FATAL = 0,
    KVS_DEBUG_ERROR = 1,
    KVS_DEBUG_WARNING = 2,
    KVS_DEBUG_TRACE = 3,
};

using kvs_log_func =
    std::function<void(kvs_context *kvs, kvs_debug_level level, const char *message)>;
using kvs_hash_func = uint32_t (*)(KVS_DATA key);

struct kvs_logging_context {
    kvs_log_func log_fn;
    void *log_private = nullptr;
};

// Key and value are views that end with the call. The parser leaves the database alone.
using kvs_parser = std::function<int(KVS_DATA key, KVS_DATA value)>;
using kvs_traverse_func = std::function<int(kvs_context *kvs, KVS_DATA key, KVS_DATA value)>;

// --- opening and closing; a failed open returns null and sets errno ---
// hash_size is the number of chains that a new file gets, 0 for the default.
kvs_context *kvs_open(const char *name, int hash_size, int kvs_flags, int open_flags, mode_t mode);
kvs_context *kvs_open_ex(const char *name, int hash_size, int kvs_flags, int open_flags,
                         mode_t mode, const kvs_logging_context *log_ctx, kvs_hash_func hash_fn);
int kvs_close(kvs_context *kvs);
// The open handle of the file that an open with these flags would find at this path, or null.
kvs_context *kvs_find_open(const char *name, int kvs_flags = KVS_DEFAULT);

// In a child after fork: takes the locks that mark files as in use, unless the parent keeps them.
// After -1 one file is closed, and every operation on its handle fails; kvs_close frees it.
int kvs_reopen_all(bool parent_longlived);

// --- records ---
std::optional<DATA_BLOB> kvs_fetch(kvs_context *kvs, KVS_DATA key);
// The parser's result. For an absent key 0, and the parser is not called.
int kvs_parse_record(kvs_context *kvs, KVS_DATA key, const kvs_parser &parser);
int kvs_exists(kvs_context *kvs, KVS_DATA key); // 0 also when it cannot be told
int kvs_store(kvs_context *kvs, KVS_DATA key, KVS_DATA value, int mode);
int kvs_append(kvs_context *kvs, KVS_DATA key, KVS_DATA value);
int kvs_delete(kvs_context *kvs, KVS_DATA key);
int kvs_wipe_all(kvs_context *kvs);

// --- walks ---
// The number of records visited, or -1; a result other than 0 ends the walk. The callback may
// store and delete, also its own record; one that grows meanwhile may be missed or shown again.
int kvs_traverse(kvs_context *kvs, const kvs_traverse_func &fn);
int kvs_traverse_read(kvs_context *kvs, const kvs_traverse_func &fn); // no changes, each once

// Is the file consistent? The check sees every record; -1 from it fails.
int kvs_check(kvs_context *kvs, const kvs_parser &check = nullptr);

// --- transactions ---
// All changes from start to commit are in the file, or none of them, whatever dies in between. The
// handle must hold no locks when it starts and when it commits; inside a walk it cannot start.
int kvs_transaction_start(kvs_context *kvs);
// Ends the transaction, also when it fails. One inside another is written with the outer one.
int kvs_transaction_commit(kvs_context *kvs);
// Inside another transaction: that one cannot commit any more.
int kvs_transaction_cancel(kvs_context *kvs);

// --- locks: on the hash chain of a key, or on all records ---
int kvs_chainlock(kvs_context *kvs, KVS_DATA key);
int kvs_chainlock_read(kvs_context *kvs, KVS_DATA key);
int kvs_chainunlock(kvs_context *kvs, KVS_DATA key);
int kvs_chainunlock_read(kvs_context *kvs, KVS_DATA key);
int kvs_lockall(kvs_context *kvs);
int kvs_lockall_read(kvs_context *kvs);
int kvs_unlockall(kvs_context *kvs);
int kvs_unlockall_read(kvs_context *kvs);

// --- the handle ---
KVS_ERROR kvs_error(const kvs_context *kvs);
const char *kvs_errorstr(const kvs_context *kvs);
const char *kvs_name(const kvs_context *kvs); // null for a database in memory
int kvs_fd(const kvs_context *kvs);
int kvs_get_flags(const kvs_context *kvs);
int kvs_get_seqnum(kvs_context *kvs); // see KVS_SEQNUM
