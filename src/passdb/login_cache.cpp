#include "passdb/login_cache.h"

#include "base/time.h"
#include "config/util_paths.h"
#include "kvs/pack.h"
#include "kvs/util_kvs.h"
#include "passdb/log.h"

#include <fcntl.h>
#include <utility>

static kvs_context *cache;

bool login_cache_init() {
    if (cache)
        return true;
    const std::string path = cache_path("login_cache.kvs");
    PASSDB_LOG(5, "Opening cache file at %s\n", path.c_str());
    cache = kvs_open_log(path.c_str(), 0, KVS_TRANSIENT, O_RDWR | O_CREAT, 0644);
    if (!cache)
        PASSDB_LOG(5, "Attempt to open %s failed.\n", path.c_str());
    return cache != nullptr;
}

bool login_cache_shutdown() {
    if (!cache)
        return false;
    PASSDB_LOG(5, "Closing cache file\n");
    return kvs_close(std::exchange(cache, nullptr)) == 0;
}

// The key of the account's record; null when there can't be one.
static const char *record_key(const samu *sam) {
    const std::string &name = pdb_get_nt_username(sam);
    return !name.empty() && login_cache_init() ? name.c_str() : nullptr;
}

std::optional<login_cache_entry> login_cache_read(const samu *sam) {
    const char *key = record_key(sam);
    if (!key)
        return {};
    PASSDB_LOG(7, "Looking up login cache for user %s\n", key);
    uint32_t timestamp, time;
    uint16_t acct_ctrl, count;
    const auto value = kvs_fetch_bystring(cache, key);
    if (!value || kvs_unpack(*value, "dwwd", timestamp, acct_ctrl, count, time) == -1) {
        PASSDB_LOG(7, "No cache entry found\n");
        return {};
    }
    PASSDB_LOG(5, "Found login cache entry: timestamp %12u, flags 0x%x, count %d, time %12u\n",
               timestamp, acct_ctrl, count, time);
    return login_cache_entry{timestamp, acct_ctrl, count, time};
}

bool login_cache_write(const samu *sam, login_cache_entry entry) {
    const char *key = record_key(sam);
    if (!key)
        return false;
    entry.entry_timestamp = timeval_current().tv_sec;
    DATA_BLOB value;
    return kvs_pack_append(value, "dwwd", entry.entry_timestamp, entry.acct_ctrl,
                           entry.bad_password_count, entry.bad_password_time) &&
           kvs_store_bystring(cache, key, {value.data(), value.size()}, KVS_REPLACE) == 0;
}

bool login_cache_delentry(const samu *sam) {
    const char *key = record_key(sam);
    if (!key)
        return false;
    PASSDB_LOG(9, "About to delete entry for %s\n", key);
    const int result = kvs_delete_bystring(cache, key);
    PASSDB_LOG(9, "kvs_delete returned %d\n", result);
    return result == 0;
}
