// Single records: find, fetch, store, append, delete; wiping and repacking.
#include "kvs/engine.h"

#include <algorithm>
#include <cstring>
#include <source_location>

using namespace kvs_format;

// --- reading ---

void kvs_check_space(kvs_context &kvs, uint32_t off, const record &rec) {
    const uint64_t end = uint64_t(off) + sizeof(rec) + rec.rec_len;
    if (off < kvs.data_start() || !kvs.data().has(end))
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL, "kvs_oob len %llu beyond eof at %llu\n",
                        (unsigned long long)end, (unsigned long long)kvs.data().size());
}

record kvs_rec_read(kvs_context &kvs, uint32_t off) {
    kvs_storage &data = kvs.data();
    kvs_check_space(kvs, off, {});
    record rec = data.record(off);
    if (rec.magic != used_magic && rec.magic != dead_magic)
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL,
                        "kvs_rec_read bad magic 0x%x at offset=%d\n", rec.magic, int(off));
    kvs_check_space(kvs, off, rec);
    if (uint64_t(rec.key_len) + rec.data_len + 4 > rec.rec_len)
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL, "kvs_rec_read bad lengths at offset=%u\n",
                        off);
    return rec;
}

void kvs_check_steps(kvs_context &kvs, uint64_t steps, uint32_t off) {
    if (steps > kvs.data().size() / (sizeof(record) + 4))
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL,
                        "kvs_check_steps: a list leads back to offset=%u\n", off);
}

static bool bytes_equal(kvs_storage &data, uint64_t at, KVS_DATA with) {
    return kvs_parse_data(data, at, with.dsize, [&](const uint8_t *bytes) {
        return with.dsize == 0 || memcmp(bytes, with.dptr, with.dsize) == 0;
    });
}

kvs_place kvs_find(kvs_context &kvs, KVS_DATA key, uint32_t full_hash) {
    kvs_place found;
    kvs_each_in_chain(kvs, kvs.chain_of(full_hash), [&](const kvs_place &place) {
        const record &rec = place.rec;
        if (rec.magic == dead_magic || rec.full_hash != full_hash || rec.key_len != key.dsize ||
            !bytes_equal(kvs.data(), place.off + sizeof(rec), key))
            return false;
        found = place;
        return true;
    });
    if (!found)
        kvs.report.ecode = KVS_ERR_NOEXIST;
    return found;
}

static uint64_t value_at(const kvs_place &place) {
    return uint64_t(place.off) + sizeof(record) + place.rec.key_len;
}

int kvs_parse_record(kvs_context *kvs, KVS_DATA key, const kvs_parser &parser) {
    int answer = 0;
    int result = kvs_result([&] {
        const uint32_t full_hash = kvs->hash(key);
        kvs_chain_guard chain(*kvs, kvs->chain_of(full_hash), F_RDLCK);
        if (kvs_place found = kvs_find(*kvs, key, full_hash))
            answer = kvs_parse_data(
                kvs->data(), value_at(found), found.rec.data_len,
                [&](const uint8_t *bytes) { return parser(key, {bytes, found.rec.data_len}); });
    });
    return result == 0 ? answer : -1;
}

std::optional<DATA_BLOB> kvs_fetch(kvs_context *kvs, KVS_DATA key) {
    std::optional<DATA_BLOB> value;
    kvs_parse_record(kvs, key, [&](KVS_DATA, KVS_DATA found) {
        value.emplace(found.dptr, found.dptr + found.dsize);
        return 0;
    });
    return value;
}

int kvs_exists(kvs_context *kvs, KVS_DATA key) {
    bool found = false;
    kvs_result([&] {
        const uint32_t full_hash = kvs->hash(key);
        kvs_chain_guard chain(*kvs, kvs->chain_of(full_hash), F_RDLCK);
        found = bool(kvs_find(*kvs, key, full_hash));
    });
    return found;
}

// --- writing ---

// Locks the chain of a key for a change.
class write_guard {
  public:
    write_guard(kvs_context &kvs, int number) : chain(writable(kvs), number, F_WRLCK) {
        // A chain that is held for reading only counts one more.
        for (const kvs_held_chain &held : kvs.chains)
            if (held.chain == number && held.type != F_WRLCK)
                kvs.report.fail(KVS_ERR_LOCK);
    }

  private:
    static kvs_context &writable(kvs_context &kvs) {
        if (kvs.read_locked())
            kvs.report.fail(KVS_ERR_RDONLY);
        return kvs;
    }
    kvs_chain_guard chain;
};

static void count_change(kvs_context &kvs) {
    if (!(kvs.flags & KVS_SEQNUM))
        return;
    if (!kvs.transaction && kvs_brlock(kvs, sequence_lock, F_WRLCK, F_SETLKW, true, 1) != 0)
        return;
    kvs_increment_seqnum_nonblock(&kvs);
    if (!kvs.transaction)
        unlock_range(kvs, sequence_lock, 1);
}

static void mark_dead(kvs_context &kvs, const kvs_place &place) {
    record rec = kvs.data().record(place.off); // its links may have changed since
    rec.magic = dead_magic;
    kvs.data().set_record(place.off, rec);
}

// A record under a walk must stay linked, so that the walk finds on.
static bool must_stay(kvs_context &kvs, const kvs_place &place) {
    if (!kvs.walks.empty() && place.rec.magic != dead_magic)
        return true;
    if (kvs_write_lock_record(kvs, place.off) != 0)
        return true;
    kvs_write_unlock_record(kvs, place.off);
    return false;
}

void kvs_do_delete(kvs_context &kvs, const kvs_place &place) {
    if (kvs.read_locked())
        kvs.report.fail(KVS_ERR_RDONLY);
    if (must_stay(kvs, place)) {
        mark_dead(kvs, place);
        return;
    }
    kvs.data().set_word(place.link, place.rec.next);
    kvs_free(kvs, place.off, place.rec);
}

void kvs_remove(kvs_context &kvs, int chain, uint32_t off) {
    kvs_each_in_chain(kvs, chain, [&](const kvs_place &place) {
        if (place.off == off)
            kvs_do_delete(kvs, place);
        return place.off == off;
    });
}

static void kvs_purge_dead(kvs_context &kvs, int chain) {
    kvs_chain_guard list(kvs, -1, F_WRLCK);
    std::vector<uint32_t> dead;
    kvs_each_in_chain(kvs, chain, [&](const kvs_place &place) {
        if (place.rec.magic == dead_magic)
            dead.push_back(place.off);
        return false;
    });
    for (uint32_t off : dead) // one by one: freeing changes the links of the others
        kvs_remove(kvs, chain, off);
}

// In one piece: a dead record comes to life with it.
static void write_record(kvs_context &kvs, uint32_t off, record rec, uint32_t full_hash,
                         KVS_DATA key, KVS_DATA value) {
    rec.key_len = key.dsize;
    rec.data_len = value.dsize;
    rec.full_hash = full_hash;
    rec.magic = used_magic;
    secret bytes(sizeof(rec) + key.dsize + value.dsize);
    const record raw = kvs.data().ordered(rec);
    uint8_t *end = std::copy_n(reinterpret_cast<const uint8_t *>(&raw), sizeof(raw), bytes.data());
    end = std::copy_n(key.dptr, key.dsize, end);
    end = std::copy_n(value.dptr, value.dsize, end);
    kvs.data().write(off, bytes.data(), end - bytes.data());
}

static kvs_place find_dead(kvs_context &kvs, int chain, uint64_t room) {
    kvs_place dead;
    kvs_each_in_chain(kvs, chain, [&](const kvs_place &place) {
        if (place.rec.magic != dead_magic || place.rec.rec_len < room)
            return false;
        dead = place;
        return true;
    });
    return dead;
}

// Writes a new record first and only then lets it take the old one's place: until then a failure
// leaves the old value.
static void store_anew(kvs_context &kvs, const kvs_place &old, uint32_t full_hash, KVS_DATA key,
                       KVS_DATA value) {
    kvs_storage &data = kvs.data();
    const int chain = kvs.chain_of(full_hash);
    const uint64_t len = uint64_t(key.dsize) + value.dsize;

    if (kvs.max_dead > 0)
        if (const kvs_place dead = find_dead(kvs, chain, len + 4)) {
            write_record(kvs, dead.off, dead.rec, full_hash, key, value);
            if (old)
                mark_dead(kvs, old);
            return;
        }

    kvs_chain_guard list(kvs, -1, F_WRLCK);
    if (kvs.max_dead > 0)
        kvs_purge_dead(kvs, chain);
    record rec;
    const uint32_t off = kvs_allocate(kvs, len, rec);
    const bool replaces = old && kvs.max_dead == 0 && !must_stay(kvs, old);
    const uint32_t link = replaces ? old.link : chain_word(chain);
    try {
        rec.next = replaces ? old.rec.next : data.word(link);
        write_record(kvs, off, rec, full_hash, key, value);
        data.set_word(link, off);
    } catch (const kvs_failure &) {
        const KVS_ERROR why = kvs.report.ecode;
        kvs_result([&] { kvs_free(kvs, off, rec); });
        kvs.report.ecode = why;
        throw;
    }
    if (replaces)
        kvs_free(kvs, old.off, old.rec);
    else if (old)
        mark_dead(kvs, old);
}

// Writes over the old value where it fits.
static bool store_in_place(kvs_context &kvs, kvs_place place, KVS_DATA value) {
    kvs_storage &data = kvs.data();
    if (place.rec.data_len == value.dsize && bytes_equal(data, value_at(place), value))
        return true;
    if (place.rec.rec_len < uint64_t(place.rec.key_len) + value.dsize + 4)
        return false;
    return kvs_result([&] {
               if (value.dsize > 0)
                   data.write(value_at(place), value.dptr, value.dsize);
               if (place.rec.data_len != value.dsize) {
                   place.rec.data_len = value.dsize;
                   data.set_record(place.off, place.rec);
               }
           }) == 0;
}

int kvs_store(kvs_context *kvs, KVS_DATA key, KVS_DATA value, int mode) {
    return kvs_result([&] {
        const uint32_t full_hash = kvs->hash(key);
        write_guard chain(*kvs, kvs->chain_of(full_hash));
        const kvs_place old = kvs_find(*kvs, key, full_hash);
        if (old && mode == KVS_INSERT)
            kvs->report.fail(KVS_ERR_EXISTS);
        if (!old && mode == KVS_MODIFY)
            kvs->report.fail(KVS_ERR_NOEXIST);
        if (!old || !store_in_place(*kvs, old, value))
            store_anew(*kvs, old, full_hash, key, value);
        kvs->report.ecode = KVS_SUCCESS;
        count_change(*kvs);
    });
}

int kvs_append(kvs_context *kvs, KVS_DATA key, KVS_DATA value) {
    return kvs_result([&] {
        write_guard chain(*kvs, kvs->chain_of(kvs->hash(key)));
        kvs->report.ecode = KVS_SUCCESS;
        std::optional<DATA_BLOB> whole = kvs_fetch(kvs, key);
        if (!whole && kvs->report.ecode != KVS_ERR_NOEXIST)
            throw kvs_failure(); // unknown is not absent
        if (!whole)
            whole.emplace();
        whole->insert(whole->end(), value.dptr, value.dptr + value.dsize);
        if (kvs_store(kvs, key, *whole, 0) != 0)
            throw kvs_failure();
    });
}

int kvs_delete(kvs_context *kvs, KVS_DATA key) {
    return kvs_result([&] {
        const uint32_t full_hash = kvs->hash(key);
        const int number = kvs->chain_of(full_hash);
        write_guard chain(*kvs, number);
        if (kvs->max_dead > 0) {
            int dead = 0;
            kvs_each_in_chain(*kvs, number, [&](const kvs_place &place) {
                dead += place.rec.magic == dead_magic;
                return false;
            });
            if (dead >= kvs->max_dead)
                kvs_purge_dead(*kvs, number);
        }
        const kvs_place found = kvs_find(*kvs, key, full_hash);
        if (!found)
            throw kvs_failure();
        if (kvs->max_dead > 0)
            mark_dead(*kvs, found);
        else
            kvs_do_delete(*kvs, found);
        count_change(*kvs);
    });
}

// --- the whole database ---

static void free_region(kvs_context &kvs, uint64_t from, uint64_t to) {
    if (to > kvs.data().size())
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL,
                        "kvs_free_region: adding region beyond end of file\n");
    if (to <= from + sizeof(record))
        return;
    record rec{};
    rec.rec_len = to - from - sizeof(rec);
    kvs.report.step("kvs_free_region: failed to add free record\n",
                    [&] { kvs_push_free(kvs, from, rec); });
}

static void wipe(kvs_context &kvs) {
    kvs_storage &data = kvs.data();
    data.refresh();
    const uint32_t area = kvs.report.step("kvs_wipe_all: failed to read recovery head\n",
                                          [&] { return data.word(recovery_word); });
    uint64_t area_end = 0;
    if (area != 0)
        area_end = area + sizeof(record) +
                   kvs.report.step("kvs_wipe_all: failed to read recovery record\n",
                                   [&] { return uint64_t(data.record(area).rec_len); });
    for (uint32_t chain = 0; chain < kvs.hash_size; chain++)
        try {
            data.set_word(chain_word(chain), 0);
        } catch (const kvs_failure &) {
            kvs.report.log(KVS_DEBUG_FATAL, "kvs_wipe_all: failed to write hash %d\n", int(chain));
            throw;
        }
    kvs.report.step("kvs_wipe_all: failed to write freelist\n",
                    [&] { data.set_word(freelist_word, 0); });
    if (area == 0) {
        free_region(kvs, kvs.data_start(), data.size());
    } else { // the recovery area stays where it is
        free_region(kvs, kvs.data_start(), area);
        free_region(kvs, area_end, data.size());
    }
}

int kvs_wipe_all(kvs_context *kvs) {
    if (kvs_lockall(kvs) != 0)
        return -1;
    const int result = kvs_result([&] { wipe(*kvs); });
    if (kvs_unlockall(kvs) == 0)
        return result;
    kvs->report.log(KVS_DEBUG_FATAL, "kvs_wipe_all: failed to unlock\n");
    return -1;
}

static int repack_failed(kvs_context &kvs, const char *why,
                         std::source_location where = std::source_location::current()) {
    kvs.report.log(KVS_DEBUG_FATAL, "%s:%d %s", where.file_name(), int(where.line()), why);
    return -1;
}

// Copies every record. `stored` tells a failed store from a failed walk.
static bool copy_all(kvs_context *from, kvs_context *to, bool &stored) {
    stored = true;
    return kvs_traverse_read(from, [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
               stored = kvs_store(to, key, value, KVS_INSERT) == 0;
               return int(!stored);
           }) >= 0;
}

static int rewrite(kvs_context &kvs) {
    std::unique_ptr<kvs_context, int (*)(kvs_context *)> copy(
        kvs_open("tmpdb", kvs.hash_size, KVS_INTERNAL, O_RDWR | O_CREAT, 0), kvs_close);
    bool stored;
    if (!copy)
        return repack_failed(kvs, "Failed to create tmp_db\n");
    if (!copy_all(&kvs, copy.get(), stored))
        return repack_failed(kvs, "Failed to traverse copying out\n");
    if (!stored)
        return repack_failed(kvs, "Error during traversal\n");
    if (kvs_wipe_all(&kvs) != 0)
        return repack_failed(kvs, "Failed to wipe database\n");
    if (!copy_all(copy.get(), &kvs, stored))
        return repack_failed(kvs, "Failed to traverse copying back\n");
    if (!stored)
        return repack_failed(kvs, "Error during second traversal\n");
    return 0;
}

int kvs_repack(kvs_context *kvs) {
    if (kvs_transaction_start(kvs) != 0)
        return repack_failed(*kvs, "Failed to start transaction\n");
    if (rewrite(*kvs) != 0) {
        kvs_transaction_cancel(kvs);
        return -1;
    }
    kvs->repacking = true; // its commit may grow the file, and must not repack again
    const int result = kvs_transaction_commit(kvs);
    kvs->repacking = false;
    return result == 0 ? 0 : repack_failed(*kvs, "Failed to commit\n");
}
