// Walks over all records while other processes go on working.
#include "kvs/engine.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

using namespace kvs_format;

namespace {

// The transaction lock for the time of a walk. With the all-record lock held it is not needed, and
// then it is not released either.
class transaction_lock_guard {
  public:
    transaction_lock_guard(kvs_context &kvs, int type) : kvs(kvs), taken(!kvs.allrecord_count) {
        if (taken && kvs_transaction_lock(kvs, type) != 0)
            throw kvs_failure();
    }
    transaction_lock_guard(const transaction_lock_guard &) = delete;
    ~transaction_lock_guard() {
        if (taken)
            kvs_transaction_unlock(kvs);
    }

  private:
    kvs_context &kvs;
    const bool taken;
};

// While it lives, the handle lets nobody write.
struct read_only_walk {
    explicit read_only_walk(kvs_context &kvs) : kvs(kvs) { kvs.traverse_read++; }
    read_only_walk(const read_only_walk &) = delete;
    ~read_only_walk() { kvs.traverse_read--; }

    kvs_context &kvs;
};

// While it lives, deleted records stay in their chains.
struct writing_walk {
    explicit writing_walk(kvs_context &kvs) : kvs(kvs) { kvs.walks.push_back(&cursor); }
    writing_walk(const writing_walk &) = delete;
    ~writing_walk() {
        kvs_unlock_record(kvs, cursor.off);
        std::erase(kvs.walks, &cursor);
    }

    kvs_context &kvs;
    kvs_cursor cursor{0, 0, F_WRLCK};
};

} // namespace

// The first chain from this one on that is not empty. Read without a lock: a chain that gets its
// first record just now need not be in the walk.
static int next_chain(kvs_context &kvs, int chain) {
    const int count = kvs.hash_size;
    if (const uint8_t *heads = kvs.data().view(chain_word(0), 4 * size_t(count))) {
        static constexpr uint8_t none[4]{};
        while (chain < count && memcmp(heads + 4 * size_t(chain), none, 4) == 0)
            chain++;
    } else {
        while (chain < count && kvs.data().word(chain_word(chain)) == 0)
            chain++;
    }
    return chain;
}

// Moves the cursor to the next live record of its chain, which is locked, and locks the record.
// None at the end. Dead records on the way go, when the lock allows it.
static kvs_place next_in_chain(kvs_context &kvs, kvs_cursor &cursor) {
    if (cursor.off == 0) {
        cursor.off = kvs.data().word(chain_word(cursor.chain));
        cursor.steps = 0;
    } else {
        if (kvs_unlock_record(kvs, cursor.off) != 0)
            throw kvs_failure();
        cursor.off = kvs_rec_read(kvs, cursor.off).next;
    }
    while (cursor.off != 0) {
        kvs_check_steps(kvs, cursor.steps++, cursor.off);
        const kvs_place place{cursor.off, 0, kvs_rec_read(kvs, cursor.off)};
        if (place.rec.next == place.off)
            kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL, "kvs_next_lock: loop detected.\n");
        if (place.rec.magic != dead_magic) {
            if (kvs_lock_record(kvs, place.off) != 0)
                throw kvs_failure();
            return place;
        }
        cursor.off = place.rec.next;
        if (cursor.type == F_WRLCK)
            kvs_remove(kvs, cursor.chain, place.off);
    }
    return {};
}

// The same over all chains. That of the record stays locked.
static kvs_place kvs_next_lock(kvs_context &kvs, kvs_cursor &cursor) {
    for (; cursor.chain < int(kvs.hash_size); cursor.chain++) {
        if (cursor.off == 0 && (cursor.chain = next_chain(kvs, cursor.chain)) == int(kvs.hash_size))
            break;
        if (kvs_lock(kvs, cursor.chain, cursor.type) != 0)
            throw kvs_failure();
        try {
            if (const kvs_place found = next_in_chain(kvs, cursor))
                return found;
        } catch (const kvs_failure &) {
            cursor.off = 0;
            if (kvs_unlock(kvs, cursor.chain, cursor.type) != 0)
                kvs.report.log(KVS_DEBUG_FATAL, "kvs_next_lock: On error unlock failed!\n");
            throw;
        }
        if (kvs_unlock(kvs, cursor.chain, cursor.type) != 0)
            throw kvs_failure();
    }
    kvs.report.ecode = KVS_SUCCESS;
    return {};
}

int kvs_traverse(kvs_context *kvs, const kvs_traverse_func &fn) {
    if (kvs->read_locked())
        return kvs_traverse_read(kvs, fn);
    int count = 0;
    const int result = kvs_result([&] {
        transaction_lock_guard lock(*kvs, F_WRLCK);
        writing_walk walk(*kvs);
        while (const kvs_place place = kvs_next_lock(*kvs, walk.cursor)) {
            count++;
            const size_t key_len = place.rec.key_len, data_len = place.rec.data_len;
            secret bytes(key_len + data_len);
            const int read = kvs_result([&] {
                kvs->data().read(place.off + sizeof(record), bytes.data(), key_len + data_len);
            });
            if (kvs_unlock(*kvs, walk.cursor.chain, F_WRLCK) != 0 || read != 0)
                throw kvs_failure();
            if (fn && fn(kvs, {bytes.data(), key_len}, {bytes.data() + key_len, data_len}) != 0)
                return;
        }
    });
    return result == 0 ? count : -1;
}

namespace {

// Holds some neighbouring chains for reading, with one file lock for all.
class chains_read_guard {
  public:
    chains_read_guard(kvs_context &kvs, int first, int count)
        : kvs(kvs), offset(chain_lock(first)), len(4 * uint64_t(count)),
          covered(kvs.allrecord_count || kvs.transaction) {
        if (!covered && kvs_brlock(kvs, offset, F_RDLCK, F_SETLKW, false, len) != 0)
            throw kvs_failure();
    }
    chains_read_guard(const chains_read_guard &) = delete;
    ~chains_read_guard() {
        if (!covered)
            unlock_range(kvs, offset, len);
    }

  private:
    kvs_context &kvs;
    const uint64_t offset, len;
    const bool covered;
};

struct copied_records {
    std::vector<record> headers;
    secret bytes = secret(size_t{4096}); // key and value of each, and room for more
    size_t used = 0;

    void clear() {
        headers.clear();
        used = 0;
    }
    void add_chain(kvs_context &kvs, int chain) {
        kvs_each_in_chain(kvs, chain, [&](const kvs_place &place) {
            if (place.rec.magic == dead_magic)
                return false;
            headers.push_back(place.rec);
            const size_t len = size_t(place.rec.key_len) + place.rec.data_len;
            if (used + len > bytes.size())
                bytes.resize(2 * (used + len));
            kvs.data().read(place.off + sizeof(record), bytes.data() + used, len);
            used += len;
            return false;
        });
    }
};

} // namespace

// Copies some chains at a time, so that the callback runs without any lock on records. The number
// follows their size. A chain that the handle holds already has to be locked by itself, or our
// release would free it.
int kvs_traverse_read(kvs_context *kvs, const kvs_traverse_func &fn) {
    constexpr size_t small = 16384, large = 262144;
    int count = 0;
    const int result = kvs_result([&] {
        transaction_lock_guard lock(*kvs, F_RDLCK);
        read_only_walk walk(*kvs);
        const int chains = kvs->hash_size;
        copied_records copied;
        for (int chain = 0, run = 1; (chain = next_chain(*kvs, chain)) < chains;) {
            copied.clear();
            if (kvs->chains.empty()) {
                run = std::min(run, chains - chain);
                chains_read_guard held(*kvs, chain, run);
                for (int end = chain + run; chain < end; chain++)
                    copied.add_chain(*kvs, chain);
                run = copied.used < small   ? run * 2
                      : copied.used > large ? std::max(run / 2, 1)
                                            : run;
            } else {
                kvs_chain_guard held(*kvs, chain, F_RDLCK);
                copied.add_chain(*kvs, chain++);
            }
            const uint8_t *at = copied.bytes.data();
            for (const record &rec : copied.headers) {
                count++;
                const KVS_DATA key(at, rec.key_len), value(at + rec.key_len, rec.data_len);
                at += key.dsize + value.dsize;
                if (fn && fn(kvs, key, value) != 0)
                    return;
            }
        }
    });
    return result == 0 ? count : -1;
}

// --- the cursor of a handle ---

static DATA_BLOB read_key(kvs_context &kvs, const kvs_place &place) {
    DATA_BLOB key(place.rec.key_len);
    kvs.data().read(place.off + sizeof(record), key.data(), key.size());
    return key;
}

// The key after the one the cursor stands on.
static std::optional<DATA_BLOB> step_key(kvs_context &kvs) {
    kvs_cursor &cursor = kvs.key_cursor;
    std::optional<DATA_BLOB> key;
    if (const kvs_place place = kvs_next_lock(kvs, cursor)) {
        const int read = kvs_result([&] { key = read_key(kvs, place); });
        if (kvs_unlock(kvs, cursor.chain, cursor.type) != 0)
            kvs.report.log(KVS_DEBUG_FATAL, "kvs_nextkey: WARNING kvs_unlock failed!\n");
        if (read != 0)
            throw kvs_failure();
    }
    return key;
}

std::optional<DATA_BLOB> kvs_firstkey(kvs_context *kvs) {
    std::optional<DATA_BLOB> key;
    kvs_result([&] {
        if (kvs_unlock_record(*kvs, kvs->key_cursor.off) != 0)
            throw kvs_failure();
        kvs->key_cursor = {};
        key = step_key(*kvs);
    });
    return key;
}

std::optional<DATA_BLOB> kvs_nextkey(kvs_context *kvs, KVS_DATA old_key) {
    kvs_cursor &cursor = kvs->key_cursor;
    std::optional<DATA_BLOB> key;
    kvs_result([&] {
        if (cursor.off != 0) {
            kvs_chain_guard chain(*kvs, cursor.chain, cursor.type);
            DATA_BLOB here;
            const int read = kvs_result(
                [&] { here = read_key(*kvs, {cursor.off, 0, kvs_rec_read(*kvs, cursor.off)}); });
            if (read != 0 ||
                !std::equal(here.begin(), here.end(), old_key.dptr, old_key.dptr + old_key.dsize)) {
                const int unlocked = kvs_unlock_record(*kvs, cursor.off);
                cursor.off = 0;
                if (unlocked != 0)
                    throw kvs_failure();
            }
        }
        if (cursor.off == 0) {
            const uint32_t full_hash = kvs->hash(old_key);
            const int number = kvs->chain_of(full_hash);
            kvs_chain_guard chain(*kvs, number, cursor.type);
            const kvs_place found = kvs_find(*kvs, old_key, full_hash);
            if (!found)
                return;
            if (kvs_lock_record(*kvs, found.off) != 0) {
                kvs->report.log(KVS_DEBUG_FATAL, "kvs_nextkey: lock_record failed (%s)!\n",
                                strerror(errno));
                throw kvs_failure();
            }
            cursor = {found.off, number, cursor.type};
        }
        key = step_key(*kvs);
    });
    return key;
}
