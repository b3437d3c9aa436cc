// Inside the engine: the handle and what its files need of each other. Functions that return
// nothing or a value throw kvs_failure; those that return int give 0 or -1.
#pragma once

#include "kvs/storage.h"

#include <fcntl.h>
#include <memory>
#include <string>
#include <vector>

// A walk over the records. While it stands on a record, it holds a read lock on its first byte, so
// that nobody frees the record: it is only marked dead.
struct kvs_cursor {
    uint32_t off = 0; // 0: on no record
    int chain = 0;
    int type = F_RDLCK;
    uint64_t steps = 0; // in this chain
};

struct kvs_held_chain { // POSIX locks do not nest, so we count
    int chain;
    int count;
    int type;
};

struct kvs_transaction {
    explicit kvs_transaction(kvs_context &kvs);

    kvs_pages pages; // frozen once the commit is prepared
    int nesting = 0;
    bool open_lock_taken = false;
    uint32_t armed_area = 0; // the recovery area of this commit: now only recovery leads back
};

struct kvs_context {
    kvs_report report;
    std::string name; // empty for a database in memory
    int fd = -1;
    int flags = 0;
    bool read_only = false;
    bool exposed = false; // others can lock the file, see kvs_patience
    kvs_hash_func hash = kvs_default_hash;
    uint32_t hash_size = 0;
    size_t page_size = 4096;
    int max_dead = 0;

    std::unique_ptr<kvs_storage> file; // the file itself, or the memory
    std::unique_ptr<kvs_transaction> transaction;
    // What records and lists are read from and written to.
    kvs_storage &data() { return transaction ? transaction->pages : *file; }

    std::vector<kvs_held_chain> chains;
    int allrecord_count = 0, allrecord_type = 0;
    int transaction_lock_count = 0;
    volatile int *interrupt = nullptr;

    int traverse_read = 0;                 // read-only walks that run
    std::vector<const kvs_cursor *> walks; // the writing ones
    kvs_cursor key_cursor;                 // of kvs_firstkey

    bool repacking = false;

    ~kvs_context();
    int chain_of(uint32_t full_hash) const { return full_hash % hash_size; }
    bool read_locked() const { return read_only || traverse_read > 0; }
    uint64_t data_start() const { return kvs_format::data_start(hash_size); }
};

// For the functions that callers see.
template <class F> int kvs_result(F &&f) {
    try {
        f();
        return 0;
    } catch (const kvs_failure &) {
        return -1;
    }
}

// --- locks (lock.cpp) ---
// Who can read a file can lock it, and keep the lock for ever. A cache that other users can read is
// not worth that wait: so many milliseconds in all, then its locks are only tried. Each lock that
// comes at once gives 10 back: where many work at a time, all of them wait a little again and
// again.
inline int kvs_patience = 5000;
// fcntl with that rule; errno says why it failed
int kvs_set_lock(kvs_context &kvs, uint64_t offset, int type, int form, uint64_t len);
int kvs_brlock(kvs_context &kvs, uint64_t offset, int type, int form, bool probe, uint64_t len);
int unlock_range(kvs_context &kvs, uint64_t offset, uint64_t len); // 0: up to the end
int kvs_brlock_upgrade(kvs_context &kvs, uint64_t offset, uint64_t len);
int kvs_lock(kvs_context &kvs, int chain, int type); // chain -1: the free list
int kvs_unlock(kvs_context &kvs, int chain, int type);
int kvs_transaction_lock(kvs_context &kvs, int type);
int kvs_transaction_unlock(kvs_context &kvs);
int kvs_lock_record(kvs_context &kvs, uint32_t off);
int kvs_unlock_record(kvs_context &kvs, uint32_t off);
int kvs_write_lock_record(kvs_context &kvs, uint32_t off); // fails while a walk stands there
int kvs_write_unlock_record(kvs_context &kvs, uint32_t off);

class kvs_chain_guard {
  public:
    kvs_chain_guard(kvs_context &kvs, int chain, int type) : kvs(kvs), chain(chain), type(type) {
        if (kvs_lock(kvs, chain, type) != 0)
            throw kvs_failure();
    }
    kvs_chain_guard(const kvs_chain_guard &) = delete;
    ~kvs_chain_guard() { kvs_unlock(kvs, chain, type); }

  private:
    kvs_context &kvs;
    const int chain, type;
};

// --- records (record.cpp) ---
using kvs_format::record;

// A record and the word that points to it.
struct kvs_place {
    uint32_t off = 0; // 0: none
    uint32_t link = 0;
    record rec{};
    explicit operator bool() const { return off != 0; }
};

record kvs_rec_read(kvs_context &kvs, uint32_t off);                     // used or dead
void kvs_check_space(kvs_context &kvs, uint32_t off, const record &rec); // inside the file?
// Is the list longer than can be? `off` is where it has come to.
void kvs_check_steps(kvs_context &kvs, uint64_t steps, uint32_t off);
kvs_place kvs_find(kvs_context &kvs, KVS_DATA key, uint32_t full_hash);
// Frees a record, or marks it dead while a walk stands on it.
void kvs_do_delete(kvs_context &kvs, const kvs_place &place);
void kvs_remove(kvs_context &kvs, int chain,
                uint32_t off); // the same, for one whose link is not known
// Calls f(place) for the records of a chain until it gives true.
template <class F> void kvs_each_in_chain(kvs_context &kvs, int chain, F &&f) {
    kvs_place place;
    place.link = kvs_format::chain_word(chain);
    place.off = kvs.data().word(place.link);
    for (uint64_t steps = 0; place.off != 0; steps++) {
        kvs_check_steps(kvs, steps, place.off);
        place.rec = kvs_rec_read(kvs, place.off);
        const uint32_t next = place.rec.next; // f may free the record
        if (next == place.off)
            kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL, "kvs_find: loop detected.\n");
        if (f(place))
            return;
        place.link = place.off;
        place.off = next;
    }
}
// Calls f(bytes) with direct access where there is some, else with a copy.
template <class F> auto kvs_parse_data(kvs_storage &data, uint64_t at, size_t len, F &&f) {
    if (const uint8_t *bytes = data.view(at, len))
        return f(bytes);
    secret copy(len);
    data.read(at, copy.data(), len);
    return f(static_cast<const uint8_t *>(copy.data()));
}

// --- free space (freelist.cpp) ---
// A record with room for len bytes and the tailer: rec_len and magic are set, on disk too.
uint32_t kvs_allocate(kvs_context &kvs, uint64_t len, record &rec);
void kvs_free(kvs_context &kvs, uint32_t off, record rec);
void kvs_push_free(kvs_context &kvs, uint32_t off, record rec);

// --- transactions (transaction.cpp) ---
bool kvs_commit_died(kvs_context &kvs); // the file is armed, and nobody is at work on it
// The same for an open, which also drops a word that points to no recovery area.
bool kvs_needs_recovery(kvs_context &kvs);
// Takes the locks of a commit and recovers.
int kvs_recover_locked(kvs_context &kvs);
int kvs_transaction_recover(kvs_context &kvs);
void kvs_drop_transaction(kvs_context &kvs); // whatever its nesting

// --- opening (open.cpp) ---
// Reads the header, or makes a new one where nothing is and `create` allows it. Sets errno.
void kvs_attach(kvs_context &kvs, uint32_t hash_size, bool create);
