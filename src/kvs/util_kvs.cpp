#include "kvs/util_kvs.h"

#include "base/debug.h"
#include "base/fault.h"
#include "base/signals.h"
#include "kvs/kvs_more.h"

#include <algorithm>
#include <cstring>
#include <vector>

// --- data ---

int kvs_data_cmp(KVS_DATA a, KVS_DATA b) {
    if (a.dptr != b.dptr) {
        if (!a.dptr || !b.dptr)
            return a.dptr ? 1 : -1;
        if (int order = memcmp(a.dptr, b.dptr, std::min(a.dsize, b.dsize)))
            return order;
    }
    return a.dsize < b.dsize ? -1 : a.dsize > b.dsize;
}

bool kvs_data_equal(KVS_DATA a, KVS_DATA b) { return a.text() == b.text(); }

// --- opening ---

static kvs_settings settings;

void kvs_configure(kvs_settings wanted) { settings = std::move(wanted); }

static int configured_hash_size(const char *name, int hash_size) {
    if (hash_size != 0 || !name || !settings.hash_size)
        return hash_size;
    const char *slash = strrchr(name, '/');
    return settings.hash_size(slash ? slash + 1 : name);
}

static int configured_flags(int flags) {
    return settings.use_mmap && !settings.use_mmap() ? flags | KVS_NOMMAP : flags;
}

static const char *printable_name(const kvs_context *kvs) {
    return kvs_name(kvs) ? kvs_name(kvs) : "unnamed";
}

kvs_context *kvs_open_log(const char *name, int hash_size, int kvs_flags, int open_flags,
                          mode_t mode) {
    const kvs_logging_context log{[](kvs_context *kvs, kvs_debug_level level, const char *message) {
        if (*message)
            DEBUG(level, "kvs(%s): %s", printable_name(kvs), message);
    }};
    return kvs_open_ex(name, configured_hash_size(name, hash_size), configured_flags(kvs_flags),
                       open_flags, mode, &log, nullptr);
}

static void kvs_wrap_log(kvs_context *kvs, kvs_debug_level level, const char *message) {
    static constexpr int levels[] = {0, 1, 2, 5};
    const int debuglevel = size_t(level) < std::size(levels) ? levels[level] : 0;
    DEBUG(debuglevel, "kvs(%s): %s", printable_name(kvs), message);
}

// Never destroyed: files are also closed at the very end of the process.
static auto &wraps = *new std::vector<kvs_wrap *>;

kvs_wrap::kvs_wrap(kvs_context *kvs) : kvs(kvs) { wraps.push_back(this); }

kvs_wrap::~kvs_wrap() {
    std::erase(wraps, this);
    kvs_close(kvs);
}

kvs_wrap *kvs_wrap_open(HMEM_CTX *mem_ctx, const char *name, int hash_size, int kvs_flags,
                        int open_flags, mode_t mode) {
    if (kvs_context *open = kvs_find_open(name, kvs_flags))
        for (kvs_wrap *wrap : wraps)
            if (wrap->kvs == open)
                return hmem_reference(mem_ctx, wrap);
    const kvs_logging_context log{kvs_wrap_log};
    kvs_context *kvs = kvs_open_ex(name, configured_hash_size(name, hash_size),
                                   configured_flags(kvs_flags), open_flags, mode, &log, nullptr);
    return kvs ? hmem_make<kvs_wrap>(mem_ctx, kvs) : nullptr;
}

// --- keys from strings ---

std::optional<DATA_BLOB> kvs_fetch_bystring(kvs_context *kvs, const char *keystr) {
    return kvs_fetch(kvs, string_term_kvs_data(keystr));
}
int kvs_store_bystring(kvs_context *kvs, const char *keystr, KVS_DATA value, int mode) {
    return kvs_store(kvs, string_term_kvs_data(keystr), value, mode);
}
int kvs_delete_bystring(kvs_context *kvs, const char *keystr) {
    return kvs_delete(kvs, string_term_kvs_data(keystr));
}
int kvs_lock_bystring(kvs_context *kvs, const char *keystr) {
    return kvs_chainlock(kvs, string_term_kvs_data(keystr));
}
int kvs_unlock_bystring(kvs_context *kvs, const char *keystr) {
    return kvs_chainunlock(kvs, string_term_kvs_data(keystr));
}
int kvs_read_lock_bystring(kvs_context *kvs, const char *keystr) {
    return kvs_chainlock_read(kvs, string_term_kvs_data(keystr));
}
int kvs_read_unlock_bystring(kvs_context *kvs, const char *keystr) {
    return kvs_chainunlock_read(kvs, string_term_kvs_data(keystr));
}

// --- locks with a time limit ---

static int kvs_chainlock_with_timeout_internal(kvs_context *kvs, KVS_DATA key, unsigned seconds,
                                               int (*lock)(kvs_context *, KVS_DATA)) {
    if (seconds == 0)
        return lock(kvs, key);
    int result;
    {
        const time_limit limit(seconds);
        kvs_setalarm_sigptr(kvs, &alarm_flag);
        result = lock(kvs, key);
        kvs_setalarm_sigptr(kvs, nullptr);
    }
    if (alarm_flag && result != 0)
        DEBUG(
            0, "kvs_chainlock_with_timeout_internal: alarm (%u) timed out for key %.*s in kvs %s\n",
            seconds, int(key.dsize), reinterpret_cast<const char *>(key.dptr), printable_name(kvs));
    return result;
}

int kvs_chainlock_with_timeout(kvs_context *kvs, KVS_DATA key, unsigned seconds) {
    return kvs_chainlock_with_timeout_internal(kvs, key, seconds, kvs_chainlock);
}
int kvs_lock_bystring_with_timeout(kvs_context *kvs, const char *keystr, unsigned seconds) {
    return kvs_chainlock_with_timeout(kvs, string_term_kvs_data(keystr), seconds);
}
int kvs_read_lock_bystring_with_timeout(kvs_context *kvs, const char *keystr, unsigned seconds) {
    return kvs_chainlock_with_timeout_internal(kvs, string_term_kvs_data(keystr), seconds,
                                               kvs_chainlock_read);
}

// --- numbers ---

bool kvs_fetch_uint32_byblob(kvs_context *kvs, KVS_DATA key, uint32_t &value) {
    const std::optional<DATA_BLOB> stored = kvs_fetch(kvs, key);
    return stored && kvs_read_number(*stored, value);
}
bool kvs_store_uint32_byblob(kvs_context *kvs, KVS_DATA key, uint32_t value) {
    return kvs_store(kvs, key, kvs_number(value), KVS_REPLACE) == 0;
}
int32_t kvs_fetch_int32_byblob(kvs_context *kvs, KVS_DATA key) {
    uint32_t value;
    return kvs_fetch_uint32_byblob(kvs, key, value) ? int32_t(value) : -1;
}
int kvs_store_int32_byblob(kvs_context *kvs, KVS_DATA key, int32_t value) {
    return kvs_store_uint32_byblob(kvs, key, value) ? 0 : -1;
}

bool kvs_fetch_uint32(kvs_context *kvs, const char *keystr, uint32_t &value) {
    return kvs_fetch_uint32_byblob(kvs, string_term_kvs_data(keystr), value);
}
bool kvs_store_uint32(kvs_context *kvs, const char *keystr, uint32_t value) {
    return kvs_store_uint32_byblob(kvs, string_term_kvs_data(keystr), value);
}
int32_t kvs_fetch_int32(kvs_context *kvs, const char *keystr) {
    return kvs_fetch_int32_byblob(kvs, string_term_kvs_data(keystr));
}
int kvs_store_int32(kvs_context *kvs, const char *keystr, int32_t value) {
    return kvs_store_int32_byblob(kvs, string_term_kvs_data(keystr), value);
}

// An absent key leaves the caller's value, and that is the one to start from.
bool kvs_change_uint32_atomic(kvs_context *kvs, const char *keystr, uint32_t &old_value,
                              uint32_t change) {
    const KVS_DATA key = string_term_kvs_data(keystr);
    if (kvs_chainlock(kvs, key) != 0)
        return false;
    const int result = kvs_parse_record(kvs, key, [&](KVS_DATA, KVS_DATA stored) {
        return kvs_read_number(stored, old_value) ? 0 : -1;
    });
    const bool changed = result == 0 && kvs_store_uint32_byblob(kvs, key, old_value + change);
    kvs_chainunlock(kvs, key);
    return changed;
}
int kvs_change_int32_atomic(kvs_context *kvs, const char *keystr, int32_t &old_value,
                            int32_t change) {
    uint32_t value = old_value;
    const bool changed = kvs_change_uint32_atomic(kvs, keystr, value, change);
    old_value = value;
    return changed ? 0 : -1;
}

// --- single-operation transactions ---

template <class Operation>
static int in_transaction(kvs_context *kvs, const char *failure, Operation &&operation) {
    if (int result = kvs_transaction_start(kvs)) {
        DEBUG(5, "kvs_transaction_start failed\n");
        return result;
    }
    if (int result = operation()) {
        DEBUG(10, "%s", failure);
        if (kvs_transaction_cancel(kvs) != 0)
            smb_panic("Cancelling transaction failed");
        return result;
    }
    const int result = kvs_transaction_commit(kvs);
    if (result != 0)
        DEBUG(5, "kvs_transaction_commit failed\n");
    return result;
}

int kvs_trans_store(kvs_context *kvs, KVS_DATA key, KVS_DATA value, int mode) {
    return in_transaction(kvs, "kvs_store failed\n",
                          [&] { return kvs_store(kvs, key, value, mode); });
}
int kvs_trans_store_bystring(kvs_context *kvs, const char *keystr, KVS_DATA value, int mode) {
    return kvs_trans_store(kvs, string_term_kvs_data(keystr), value, mode);
}
int kvs_trans_delete(kvs_context *kvs, KVS_DATA key) {
    return in_transaction(kvs, "kvs_delete failed\n", [&] { return kvs_delete(kvs, key); });
}

int kvs_traverse_delete_fn(kvs_context *kvs, KVS_DATA key, KVS_DATA) {
    return kvs_delete(kvs, key);
}

NTSTATUS map_nt_error_from_kvs(KVS_ERROR error) {
    static constexpr struct {
        KVS_ERROR error;
        NTSTATUS status;
    } map[] = {
        {KVS_SUCCESS, NT_STATUS_OK},
        {KVS_ERR_CORRUPT, NT_STATUS_INTERNAL_DB_CORRUPTION},
        {KVS_ERR_IO, NT_STATUS_UNEXPECTED_IO_ERROR},
        {KVS_ERR_OOM, NT_STATUS_NO_MEMORY},
        {KVS_ERR_EXISTS, NT_STATUS_OBJECT_NAME_COLLISION},
        {KVS_ERR_LOCK, NT_STATUS_FILE_LOCK_CONFLICT},
        {KVS_ERR_NOLOCK, NT_STATUS_FILE_LOCK_CONFLICT},
        {KVS_ERR_LOCK_TIMEOUT, NT_STATUS_FILE_LOCK_CONFLICT},
        {KVS_ERR_NOEXIST, NT_STATUS_NOT_FOUND},
        {KVS_ERR_EINVAL, NT_STATUS_INVALID_PARAMETER},
        {KVS_ERR_RDONLY, NT_STATUS_ACCESS_DENIED},
    };
    for (const auto &row : map)
        if (row.error == error)
            return row.status;
    return NT_STATUS_INTERNAL_ERROR;
}
