// Processes meet in byte-range locks on the file. These belong to the process and do not nest: a
// second lock on a byte replaces the first. So we count, and only the first lock and the last
// release reach the kernel. Inside a transaction the region lock covers all records, and a release
// of a single byte would punch a hole into it: there we only count.
#include "kvs/engine.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>

using namespace kvs_format;

// The sign bit, which no F_ lock type uses. It can be joined to a type and is taken off again
// before the type is compared or reaches fcntl.
static constexpr int mark_lock = INT32_MIN; // in a lock type: booked without a file lock

// --- byte ranges ---

int kvs_set_lock(kvs_context &kvs, uint64_t offset, int type, int form, uint64_t len) {
    // Hands back the result of fcntl with its errno and leaves ecode and the log to the callers. A
    // len of 0 reaches from offset to infinity, past any growth of the file.
    struct flock range{};
    range.l_type = type;
    range.l_whence = SEEK_SET;
    range.l_start = offset;
    range.l_len = len;
    const bool has_limit = kvs.interrupt; // an alarm ends the wait
    // What needs no bounded wait goes straight to the kernel: files that are not exposed, waits
    // that an alarm can end, single tries and releases. The rest is polled below.
    if (!kvs.exposed || has_limit || form != F_SETLKW || type == F_UNLCK)
        return fcntl(kvs.fd, form, &range);
    if (fcntl(kvs.fd, F_SETLK, &range) == 0) {
        // The patience outlives the call and so limits the waiting of many locks together. A lock
        // had at the first try earns ten more tries, up to 5000; each pause of 1 ms costs one.
        // From 5000, a wait that runs out has lasted about five seconds. With 0 left, a busy range
        // fails after its first try.
        kvs_patience = std::min(kvs_patience + 10, 5000);
        return 0;
    }
    do {
        if ((errno != EAGAIN && errno != EACCES) || kvs_patience <= 0)
            return -1;
        kvs_patience--;
        const timespec pause{0, 1000000};
        nanosleep(&pause, nullptr);
    } while (fcntl(kvs.fd, F_SETLK, &range) != 0);
    return 0;
}

int kvs_brlock(kvs_context &kvs, uint64_t offset, int type, int form, bool probe, uint64_t len) {
    if (kvs.flags & KVS_NOLOCK)
        return 0;
    if (type == F_WRLCK && kvs.read_locked()) {
        kvs.report.ecode = KVS_ERR_RDONLY;
        return -1;
    }
    while (kvs_set_lock(kvs, offset, type, form, len) != 0) {
        if (errno == EINTR && !(kvs.interrupt && *kvs.interrupt))
            continue;
        kvs.report.ecode = KVS_ERR_LOCK;
        if (!probe && form == F_SETLKW)
            kvs.report.log(KVS_DEBUG_TRACE,
                           "kvs_brlock failed (fd=%d) at offset %d rw_type=%d lck_type=%d len=%d\n",
                           kvs.fd, int(offset), type, form, int(len));
        return -1;
    }
    return 0;
}

int unlock_range(kvs_context &kvs, uint64_t offset, uint64_t len) {
    return kvs_brlock(kvs, offset, F_UNLCK, F_SETLKW, false, len);
}

// The kernel takes two processes that wait for each other's readers to finish for a deadlock. It
// is none: the other one is not upgrading. Sleeping longer each time gives it room.
int kvs_brlock_upgrade(kvs_context &kvs, uint64_t offset, uint64_t len) {
    // Microseconds: 1, 2, 4 and so on to 4096, then 5000 each time. A thousand tries thus take
    // about five seconds; an error other than EDEADLK ends them early.
    long pause = 1;
    for (int i = 0; i < 1000; i++) {
        if (kvs_brlock(kvs, offset, F_WRLCK, F_SETLKW, true, len) == 0)
            return 0;
        if (errno != EDEADLK)
            break;
        timespec time{0, pause * 1000};
        nanosleep(&time, nullptr);
        pause = std::min(pause * 2, 5000L);
    }
    kvs.report.log(KVS_DEBUG_TRACE, "kvs_brlock_upgrade failed at offset %d\n", int(offset));
    return -1;
}

// Takes a range that a live commit would deny us. The handle's first lock may therefore find what
// a dead commit has left, and puts it right before anybody reads it.
static int lock_range(kvs_context &kvs, uint64_t offset, int type, int form, uint64_t len) {
    const bool first = kvs.chains.empty() && !kvs.allrecord_count && !kvs.transaction_lock_count;
    for (;;) {
        if (kvs_brlock(kvs, offset, type, form, false, len) != 0)
            return -1;
        bool died = false;
        const int looked = first ? kvs_result([&] { died = kvs_commit_died(kvs); }) : 0;
        if (looked == 0 && !died)
            return 0;
        // The range is given back before the recovery and taken again after it. Another process
        // may get in between, so the loop looks once more instead of taking the file for whole.
        unlock_range(kvs, offset, len);
        if (looked != 0 || kvs_recover_locked(kvs) != 0)
            return -1;
    }
}

// --- chains ---

// The all-record lock stands for those of all chains, but one for reading lets nobody write.
static int covered(kvs_context &kvs, int type) {
    if (type == kvs.allrecord_type || type == F_RDLCK)
        return 0;
    kvs.report.ecode = KVS_ERR_LOCK;
    return -1;
}

static int lock_chain(kvs_context &kvs, int chain, int type, int form) {
    const bool marked = type & mark_lock;
    type &= ~mark_lock;
    // While the all-record lock is held no chain is booked. kvs_unlock() makes the same test
    // first; the two must agree, or the counts drift apart.
    if (kvs.allrecord_count)
        return covered(kvs, type);
    if (chain < -1 || chain >= int(kvs.hash_size)) {
        kvs.report.ecode = KVS_ERR_LOCK;
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_lock: invalid list %d for ltype=%d\n", chain, type);
        return -1;
    }
    if (kvs.flags & KVS_NOLOCK)
        return 0;
    for (kvs_held_chain &held : kvs.chains)
        if (held.chain == chain) {
            held.count++;
            return 0;
        }
    // Outside a transaction kvs_brlock() makes this test, but inside one no file lock is asked
    // for.
    if (kvs.transaction && type == F_WRLCK && kvs.read_locked()) {
        kvs.report.ecode = KVS_ERR_RDONLY;
        return -1;
    }
    // The chain is booked once the lock is there, so a failure leaves nothing to undo. A mark or a
    // transaction books it without asking the kernel.
    if (!marked && !kvs.transaction && lock_range(kvs, chain_lock(chain), type, form, 1) != 0)
        return -1;
    kvs.chains.push_back({chain, 1, type});
    return 0;
}

int kvs_lock(kvs_context &kvs, int chain, int type) {
    if (lock_chain(kvs, chain, type, F_SETLKW) == 0)
        return 0;
    int saved = errno;
    kvs.report.log(KVS_DEBUG_ERROR, "kvs_lock failed on list %d ltype=%d (%s)\n", chain,
                   type & ~mark_lock, strerror(saved));
    errno = saved;
    return -1;
}

static int kvs_lock_nonblock(kvs_context &kvs, int chain, int type) {
    return lock_chain(kvs, chain, type, F_SETLK);
}

int kvs_unlock(kvs_context &kvs, int chain, int type) {
    const bool marked = type & mark_lock;
    type &= ~mark_lock;
    if (kvs.allrecord_count)
        return covered(kvs, type);
    if (kvs.flags & KVS_NOLOCK)
        return 0;
    if (chain < -1 || chain >= int(kvs.hash_size)) {
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_unlock: list %d invalid (%d)\n", chain,
                       int(kvs.hash_size));
        return -1;
    }
    auto held = std::find_if(kvs.chains.begin(), kvs.chains.end(),
                             [&](const kvs_held_chain &lock) { return lock.chain == chain; });
    if (held == kvs.chains.end()) {
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_unlock: count is 0\n");
        return -1;
    }
    if (--held->count > 0)
        return 0;
    *held = kvs.chains.back();
    kvs.chains.pop_back();
    // The entry does not tell that it was marked. The mark in this call's type decides whether the
    // file lock is dropped, so a marked chain must be released by the unmark call.
    if (marked || kvs.transaction || unlock_range(kvs, chain_lock(chain), 1) == 0)
        return 0;
    kvs.report.log(KVS_DEBUG_ERROR, "kvs_unlock: An error occurred unlocking!\n");
    return -1;
}

// Keys of the same chain share one lock: locking two of them counts to 2 and takes two unlocks.
static int chain_of_key(kvs_context *kvs, KVS_DATA key) { return kvs->chain_of(kvs->hash(key)); }

int kvs_chainlock(kvs_context *kvs, KVS_DATA key) {
    return kvs_lock(*kvs, chain_of_key(kvs, key), F_WRLCK);
}
int kvs_chainlock_nonblock(kvs_context *kvs, KVS_DATA key) {
    return kvs_lock_nonblock(*kvs, chain_of_key(kvs, key), F_WRLCK);
}
int kvs_chainlock_read(kvs_context *kvs, KVS_DATA key) {
    return kvs_lock(*kvs, chain_of_key(kvs, key), F_RDLCK);
}
int kvs_chainlock_mark(kvs_context *kvs, KVS_DATA key) {
    return kvs_lock(*kvs, chain_of_key(kvs, key), F_WRLCK | mark_lock);
}
int kvs_chainunlock(kvs_context *kvs, KVS_DATA key) {
    return kvs_unlock(*kvs, chain_of_key(kvs, key), F_WRLCK);
}
int kvs_chainunlock_read(kvs_context *kvs, KVS_DATA key) {
    return kvs_unlock(*kvs, chain_of_key(kvs, key), F_RDLCK);
}
int kvs_chainlock_unmark(kvs_context *kvs, KVS_DATA key) {
    return kvs_unlock(*kvs, chain_of_key(kvs, key), F_WRLCK | mark_lock);
}

// --- all records ---

static int lock_all(kvs_context &kvs, int type, int form) {
    const bool marked = type & mark_lock;
    type &= ~mark_lock;
    const bool held = kvs.allrecord_count > 0;
    // The locks of the chains lie inside the range taken below. Taking it would replace them and
    // releasing it would drop them, so no chain may be held. Nested calls must ask for the same
    // type.
    if ((kvs.read_only && type != F_RDLCK) || kvs.traverse_read > 0 ||
        (held && kvs.allrecord_type != type) || (!held && !kvs.chains.empty())) {
        kvs.report.ecode = KVS_ERR_LOCK;
        return -1;
    }
    // With 131 chains these are the 524 bytes from 168 on, where chain 130 has byte 688. The free
    // list, at byte 164, stays outside.
    if (!held && !marked && !kvs.transaction &&
        lock_range(kvs, chain_lock(0), type, form, 4 * uint64_t(kvs.hash_size)) != 0) {
        if (form == F_SETLKW)
            kvs.report.log(KVS_DEBUG_ERROR, "kvs_lockall failed (%s)\n", strerror(errno));
        return -1;
    }
    kvs.allrecord_count++;
    kvs.allrecord_type = type;
    return 0;
}

static int unlock_all(kvs_context &kvs, int type) {
    const bool marked = type & mark_lock;
    type &= ~mark_lock;
    if ((kvs.read_only && type != F_RDLCK) || kvs.traverse_read > 0 || !kvs.allrecord_count ||
        kvs.allrecord_type != type) {
        kvs.report.ecode = KVS_ERR_LOCK;
        return -1;
    }
    // Only the last release reaches the kernel. When that fails, the count stays at 1 and the lock
    // is still booked, unlike that of a chain in kvs_unlock().
    if (kvs.allrecord_count == 1 && !marked && !kvs.transaction &&
        unlock_range(kvs, chain_lock(0), 4 * uint64_t(kvs.hash_size)) != 0) {
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_unlockall failed (%s)\n", strerror(errno));
        return -1;
    }
    if (--kvs.allrecord_count == 0)
        kvs.allrecord_type = 0;
    return 0;
}

int kvs_lockall(kvs_context *kvs) { return lock_all(*kvs, F_WRLCK, F_SETLKW); }
int kvs_lockall_nonblock(kvs_context *kvs) { return lock_all(*kvs, F_WRLCK, F_SETLK); }
int kvs_lockall_read(kvs_context *kvs) { return lock_all(*kvs, F_RDLCK, F_SETLKW); }
int kvs_lockall_read_nonblock(kvs_context *kvs) { return lock_all(*kvs, F_RDLCK, F_SETLK); }
int kvs_lockall_mark(kvs_context *kvs) { return lock_all(*kvs, F_WRLCK | mark_lock, F_SETLKW); }
int kvs_unlockall(kvs_context *kvs) { return unlock_all(*kvs, F_WRLCK); }
int kvs_unlockall_read(kvs_context *kvs) { return unlock_all(*kvs, F_RDLCK); }
int kvs_lockall_unmark(kvs_context *kvs) { return unlock_all(*kvs, F_WRLCK | mark_lock); }

// --- transactions and traversals ---

int kvs_transaction_lock(kvs_context &kvs, int type) {
    if (kvs.transaction_lock_count == 0 &&
        lock_range(kvs, transaction_lock, type, F_SETLKW, 1) != 0) {
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_transaction_lock: failed to get transaction lock\n");
        kvs.report.ecode = KVS_ERR_LOCK;
        return -1;
    }
    kvs.transaction_lock_count++;
    return 0;
}

int kvs_transaction_unlock(kvs_context &kvs) {
    if (kvs.transaction_lock_count > 1) {
        kvs.transaction_lock_count--;
        return 0;
    }
    // The count falls to 0 only when the byte is free, so a failed release can be repeated.
    int result = unlock_range(kvs, transaction_lock, 1);
    if (result == 0)
        kvs.transaction_lock_count = 0;
    return result;
}

// --- single records ---

static int walks_at(const kvs_context &kvs, uint32_t off) {
    return std::count_if(kvs.walks.begin(), kvs.walks.end(),
                         [&](const kvs_cursor *walk) { return walk->off == off; }) +
           (kvs.key_cursor.off == off);
}

int kvs_lock_record(kvs_context &kvs, uint32_t off) {
    // The read lock on the first byte of the record makes kvs_write_lock_record() fail in other
    // processes. Offset 0 means no record; an all-record lock or a transaction already covers the
    // byte.
    if (kvs.allrecord_count || off == 0 || kvs.transaction)
        return 0;
    return kvs_brlock(kvs, off, F_RDLCK, F_SETLKW, false, 1);
}

int kvs_unlock_record(kvs_context &kvs, uint32_t off) {
    // The caller's own cursor must still stand at off: a count of 1 means that it is the last one
    // there. With two, the byte stays locked for the other.
    if (kvs.allrecord_count || off == 0 || kvs.transaction || walks_at(kvs, off) != 1)
        return 0;
    return unlock_range(kvs, off, 1);
}

int kvs_write_lock_record(kvs_context &kvs, uint32_t off) {
    // The kernel would grant the lock, since those of one process do not conflict, and it would
    // replace the read lock of the walk. Hence our own cursors are asked first.
    if (walks_at(kvs, off) > 0)
        return -1;
    return kvs.transaction ? 0 : kvs_brlock(kvs, off, F_WRLCK, F_SETLK, true, 1);
}

int kvs_write_unlock_record(kvs_context &kvs, uint32_t off) {
    return kvs.transaction ? 0 : kvs_brlock(kvs, off, F_UNLCK, F_SETLK, false, 1);
}

// The pointer is kept, so the flag must live until the handle is closed or another call replaces
// it. While there is one, kvs_set_lock() leaves waits to the kernel instead of polling.
void kvs_setalarm_sigptr(kvs_context *kvs, volatile int *flag) { kvs->interrupt = flag; }
