// Two files. Every change goes at once into a scratch file, which the first user of the machine
// empties; from time to time its entries move into the stable file, which changes only inside
// transactions. Readers look into the scratch file first.
#include "dbwrap/gencache.h"

#include "base/debug.h"
#include "base/fault.h"
#include "config/loadparm.h"
#include "config/util_paths.h"
#include "kvs/util_kvs.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <fcntl.h>
#include <fnmatch.h>
#include <unistd.h>

#define DEBUG_CACHE(level, ...) DEBUG_CLASS(DEBUG_KVS, level, __VA_ARGS__)

// Handles of the stable and the scratch file. gencache_init sets both or neither and assigns this
// one last, so it stands for both.
static kvs_context *cache;
static kvs_context *cache_notrans;

// Key of the scratch file's record of the last move. The length counts 16 characters and the NUL,
// since string_term_kvs_data includes it for a caller's key.
static constexpr std::string_view last_stabilized("@LAST_STABILIZED\0", 17);

static bool is_reserved(const char *keystr) {
    return kvs_data_equal(string_term_kvs_data(keystr), last_stabilized);
}

// --- entries: the time as text in 12 places, a slash, the data ---

struct entry {
    time_t timeout;
    KVS_DATA data;
};

// Splits a stored value into time and data. Leading spaces are skipped by hand because from_chars
// accepts none. Eight spaces and "1000/x" give the time 1000 and the data "x". The data is a view
// into the given value, which must outlive the entry.
static std::optional<entry> parse_entry(KVS_DATA value) {
    const std::string_view text = value.text();
    const size_t start = std::min(text.find_first_not_of(' '), text.size());
    entry found{};
    const auto [end, error] =
        std::from_chars(text.data() + start, text.data() + text.size(), found.timeout);
    if (error != std::errc() || end == text.data() + text.size() || *end != '/') {
        DEBUG_CACHE(2, "Invalid gencache data format: %.*s\n", int(text.size()), text.data());
        return std::nullopt;
    }
    found.data = text.substr(end + 1 - text.data());
    return found;
}

// ctime_r ends its text with a newline, so messages that finish with this text add none.
static std::string text_of(time_t when) {
    char text[32];
    return ctime_r(&when, text) ? text : "never\n";
}

static std::string printable(KVS_DATA data) { // up to a NUL
    return std::string(kvs_text(data));
}

// --- opening ---

static kvs_context *open_cache_file(const std::string &path, int flags, int open_flags) {
    return kvs_open_log(path.c_str(), 0, flags | KVS_TRANSIENT, open_flags, 0644);
}

// The stable file, whole: a damaged one loses its contents.
static kvs_context *open_stable(const std::string &path, int open_flags) {
    kvs_context *kvs = open_cache_file(path, KVS_DEFAULT, open_flags);
    if (!kvs && errno == EIO && unlink(path.c_str()) == 0) // its header is damaged
        kvs = open_cache_file(path, KVS_DEFAULT, open_flags);
    if (!kvs || kvs_check(kvs) == 0)
        return kvs;
    // The check did not get its lock, which says nothing about the contents. Giving up here keeps
    // the records, and the next call of gencache_init tries again.
    if (kvs_error(kvs) == KVS_ERR_LOCK) { // busy, not damaged
        kvs_close(kvs);
        errno = EAGAIN;
        return nullptr;
    }
    DEBUG_CACHE(0, "gencache_init: kvs_check(%s) failed - retry after CLEAR_IF_FIRST\n",
                path.c_str());
    // Wiping keeps the file in place, so it is tried before a replacement, and a second check
    // decides whether it was enough.
    if (kvs_wipe_all(kvs) == 0 && kvs_check(kvs) == 0)
        return kvs;
    kvs_close(kvs); // what is wrong lies outside of the records: a new file is whole
    kvs = unlink(path.c_str()) == 0 ? open_cache_file(path, KVS_DEFAULT, open_flags) : nullptr;
    if (!kvs || kvs_check(kvs) == 0)
        return kvs;
    DEBUG_CACHE(0, "gencache_init: kvs_check(%s) failed\n", path.c_str());
    kvs_close(kvs);
    errno = EIO;
    return nullptr;
}

static bool gencache_init() {
    if (cache)
        return true;
    std::string path = lock_path("gencache.kvs");
    DEBUG_CACHE(5, "Opening cache file at %s\n", path.c_str());
    int open_flags = O_RDWR | O_CREAT;
    kvs_context *stable = open_stable(path, open_flags);
    if (!stable && errno == EACCES) {
        open_flags = O_RDONLY;
        stable = open_cache_file(path, KVS_DEFAULT, open_flags);
        if (stable)
            DEBUG_CACHE(5, "gencache_init: Opening cache file %s read-only.\n", path.c_str());
    }
    if (!stable) {
        DEBUG_CACHE(5, "Attempt to open gencache.kvs has failed.\n");
        return false;
    }
    path = lock_path("gencache_notrans.kvs");
    DEBUG_CACHE(5, "Opening cache file at %s\n", path.c_str());
    cache_notrans = open_cache_file(path, KVS_CLEAR_IF_FIRST, open_flags);
    if (!cache_notrans) {
        DEBUG_CACHE(5, "Opening %s failed: %s\n", path.c_str(), strerror(errno));
        kvs_close(stable);
        return false;
    }
    cache = stable;
    return true;
}

// --- setting ---

// Is it time to move the entries? Counts the changes of this process.
static void stabilize_sometimes() {
    static int changes;
    // With the default of 100, the 101st change since the last reset starts a move. The count
    // restarts even if that move fails.
    if (++changes > lp_parm_int(-1, "gencache", "stabilize_count", 100)) {
        gencache_stabilize();
        changes = 0;
        return;
    }
    // Stays 0 without a record, so the first change after the scratch file was emptied finds the
    // interval long over.
    time_t last = 0;
    kvs_parse_record(cache_notrans, last_stabilized, [&](KVS_DATA, KVS_DATA value) {
        last = atoll(std::string(value.text()).c_str());
        return 0;
    });
    if (last + lp_parm_int(-1, "gencache", "stabilize_interval", 300) < time(nullptr))
        gencache_stabilize();
}

bool gencache_set_data_blob(const char *keystr, std::span<const uint8_t> blob, time_t timeout) {
    if (keystr && is_reserved(keystr)) {
        DEBUG_CACHE(10, "Can't store %s as a key\n", keystr);
        return false;
    }
    if (!keystr || !gencache_init())
        return false;

    char head[16];
    // Times below 0 become 0, which readers take as deleted, and the largest end at UINT32_MAX.
    // Its 10 digits fit into the 12 places, so the slash stays at index 12 and head needs 14 bytes
    // with the NUL.
    const unsigned stored = std::clamp<time_t>(timeout, 0, UINT32_MAX);
    const int len = snprintf(head, sizeof(head), "%12u/", stored);
    DATA_BLOB value(head, head + len);
    value.insert(value.end(), blob.begin(), blob.end());

    const time_t now = time(nullptr);
    DEBUG_CACHE(10, "Adding cache entry with key = %s and timeout = %s (%d seconds %s)\n", keystr,
                text_of(timeout).c_str(), int(timeout - now),
                now < timeout ? "ahead" : "in the past");
    if (kvs_store_bystring(cache_notrans, keystr, value, 0) != 0)
        return false;
    stabilize_sometimes();
    return true;
}

// The blob includes the terminating NUL, because gencache_get refuses data without one at the end.
// Even an empty text is one byte long.
bool gencache_set(const char *keystr, const char *value, time_t timeout) {
    return value && gencache_set_data_blob(keystr, string_term_kvs_data(value).bytes(), timeout);
}

// --- getting ---

bool gencache_get_data_blob(const char *keystr, DATA_BLOB *blob, time_t *timeout,
                            bool *was_expired) {
    // Set before the first return, so that the caller may pass an uninitialized variable, as
    // gencache_del does.
    if (was_expired)
        *was_expired = false;
    if (keystr && is_reserved(keystr)) {
        DEBUG_CACHE(10, "Can't get %s as a key\n", keystr);
        return false;
    }
    if (!keystr || !gencache_init())
        return false;
    std::optional<DATA_BLOB> value = kvs_fetch_bystring(cache_notrans, keystr);
    if (!value && kvs_error(cache_notrans) == KVS_ERR_NOEXIST) // else it may have been deleted
        value = kvs_fetch_bystring(cache, keystr);
    if (!value) {
        DEBUG_CACHE(10, "Cache entry with key = %s couldn't be found \n", keystr);
        return false;
    }
    const std::optional<entry> found = parse_entry(*value);
    if (!found)
        return false;
    const bool valid = time(nullptr) < found->timeout;
    DEBUG_CACHE(10, "Returning %s cache entry: key = %s, value = %s, timeout = %s",
                valid ? "valid" : "expired", keystr, printable(found->data).c_str(),
                text_of(found->timeout).c_str());
    if (found->timeout == 0) // deleted
        return false;
    if (!valid) {
        // Turns the expired entry into a deletion mark. Once that is stored, the next read finds
        // the time 0 and reports no expiry.
        gencache_set(keystr, "", 0);
        if (was_expired)
            *was_expired = true;
        return false;
    }
    if (blob)
        blob->assign(found->data.dptr, found->data.dptr + found->data.dsize);
    if (timeout)
        *timeout = found->timeout;
    return true;
}

bool gencache_get(const char *keystr, std::string *value, time_t *timeout) {
    DATA_BLOB blob;
    time_t until;
    if (!gencache_get_data_blob(keystr, &blob, &until) || blob.empty() || blob.back() != 0)
        return false;
    if (value)
        *value = printable(blob);
    if (timeout)
        *timeout = until;
    return true;
}

// Looks the key up first, so an absent or already deleted one gives false, while one that has just
// expired counts as deleted.
bool gencache_del(const char *keystr) {
    if (!keystr || !gencache_init())
        return false;
    DEBUG_CACHE(10, "Deleting cache entry (key = %s)\n", keystr);
    bool was_expired;
    if (!gencache_get_data_blob(keystr, nullptr, nullptr, &was_expired))
        return was_expired; // then it is deleted by now
    // A mark with the time 0 is stored instead of removing the key from the scratch file, since a
    // copy in the stable file would then show again.
    return gencache_set(keystr, "", 0);
}

// --- moving the entries ---

static void cancel(kvs_context *kvs) {
    if (kvs_transaction_cancel(kvs) != 0)
        smb_panic("kvs_transaction_cancel failed\n");
}

// Moves one entry into the stable file. False on an error.
static bool transfer(KVS_DATA key, KVS_DATA value, bool &written) {
    if (kvs_data_equal(key, last_stabilized))
        return true;
    const std::optional<entry> found = parse_entry(value);
    if (!found) {
        DEBUG_CACHE(10, "Ignoring invalid entry\n");
        return true;
    }
    // Marks and expired entries become deletions from the stable file. An entry whose time is now
    // still counts as live here, though readers already refuse it.
    const bool live = found->timeout >= time(nullptr);
    if ((live ? kvs_store(cache, key, value, 0) : kvs_delete(cache, key)) == 0) {
        // Set only when the stable file changed. Deleting a key that it lacks is no error, but
        // does not count as a change.
        written = true;
    } else if (live || kvs_error(cache) != KVS_ERR_NOEXIST) {
        DEBUG_CACHE(10, "Transfer to gencache.kvs failed: %s\n", kvs_errorstr(cache));
        return false;
    }
    if (kvs_delete(cache_notrans, key) != 0) {
        DEBUG_CACHE(10, "kvs_delete from gencache_notrans.kvs failed: %s\n",
                    kvs_errorstr(cache_notrans));
        return false;
    }
    return true;
}

// Moves everything under transactions on both files. The stable file's starts first in every call,
// so two processes do not each hold the file that the other waits for.
bool gencache_stabilize() {
    if (!gencache_init())
        return false;
    if (kvs_transaction_start(cache) != 0) {
        DEBUG_CACHE(10, "Could not start transaction on gencache.kvs: %s\n", kvs_errorstr(cache));
        return false;
    }
    if (kvs_transaction_start(cache_notrans) != 0) {
        cancel(cache);
        DEBUG_CACHE(10, "Could not start transaction on gencache_notrans.kvs: %s\n",
                    kvs_errorstr(cache_notrans));
        return false;
    }
    bool written = false, error = false;
    const int visited =
        kvs_traverse(cache_notrans, [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
            error = !transfer(key, value, written);
            return error ? -1 : 0;
        });
    // Having written nothing is a success, yet both are cancelled. This also undoes the deletions
    // from the scratch file, so a mark for a key that the stable file lacks stays there.
    if (visited < 0 || error || !written) {
        cancel(cache_notrans);
        cancel(cache);
        return visited >= 0 && !error;
    }
    // The stable file goes first. If the second commit fails, the entries are in both files and
    // can be moved again; the other order could lose them.
    if (kvs_transaction_commit(cache) != 0) {
        DEBUG_CACHE(10, "kvs_transaction_commit on gencache.kvs failed: %s\n", kvs_errorstr(cache));
        cancel(cache_notrans);
        return false;
    }
    if (kvs_transaction_commit(cache_notrans) != 0) {
        DEBUG_CACHE(10, "kvs_transaction_commit on gencache_notrans.kvs failed: %s\n",
                    kvs_errorstr(cache_notrans));
        return false;
    }
    // Recorded only after both commits, so a failed move leaves the old time and the next change
    // after the interval tries again.
    const std::string now = std::to_string(time(nullptr));
    kvs_store(cache_notrans, last_stabilized, string_term_kvs_data(now), 0);
    return true;
}

// --- all entries ---

void gencache_iterate(
    const std::function<void(const char *key, const char *value, time_t timeout)> &fn,
    const char *pattern) {
    if (!fn || !pattern || !gencache_init())
        return;
    DEBUG_CACHE(5, "Searching cache keys with pattern %s\n", pattern);

    const auto visit = [&](kvs_context *kvs, KVS_DATA key, KVS_DATA value) {
        const std::string keystr = printable(key);
        // A key that is also in the scratch file is left to the first walk, as the stable copy is
        // older and perhaps deleted since.
        const bool seen = kvs == cache && kvs_exists(cache_notrans, key);
        if (seen || kvs_data_equal(key, last_stabilized) || value.dsize < 13 ||
            value.dptr[12] != '/' || fnmatch(pattern, keystr.c_str(), 0) != 0)
            return 0;
        const std::optional<entry> found = parse_entry(value);
        // The number must fill the 12 places. "1000/abcdefg/x" has a slash at index 12 too, but
        // its data would start at 5 instead of 13, so it is skipped.
        if (!found || found->data.dptr != value.dptr + 13)
            return 0;
        const std::string text = printable(found->data);
        DEBUG_CACHE(10, "Calling function with arguments (key = %s, value = %s, timeout = %s)\n",
                    keystr.c_str(), text.c_str(), text_of(found->timeout).c_str());
        fn(keystr.c_str(), text.c_str(), found->timeout);
        return 0;
    };
    kvs_traverse_read(cache_notrans, visit);
    kvs_traverse_read(cache, visit);
}
