// Opening and closing, and what a handle says about itself.
#include "base/state_file.h"
#include "base/sysfile.h"
#include "kvs/engine.h"

#include <cerrno>
#include <cstring>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

using namespace kvs_format;

// A file may be open only once in a process: closing any descriptor of it drops all locks.
static std::vector<kvs_context *> &open_handles() {
    // Never destroyed: files are also closed at the very end of the process.
    static auto &handles = *new std::vector<kvs_context *>;
    return handles;
}

static state_file kind_of(int kvs_flags) {
    return kvs_flags & (KVS_CLEAR_IF_FIRST | KVS_TRANSIENT) ? state_file::transient
                                                            : state_file::store;
}

// open_file() hands the finished path to kvs_find_open(), which resolves it once more, so
// resolving a resolved store path must change nothing.
static std::string path_of(const char *name, int kvs_flags) {
    return kind_of(kvs_flags) == state_file::store ? resolve_store(name) : name;
}

// Compares device and inode, not names, so another spelling of the path or a second hard link
// leads to the same handle.
kvs_context *kvs_find_open(const char *name, int kvs_flags) {
    struct stat st;
    // A link that somebody planted leads to no file of ours; a database in memory may have no name.
    if (name && lstat(path_of(name, kvs_flags).c_str(), &st) == 0)
        for (kvs_context *kvs : open_handles())
            if (kvs->file->device == st.st_dev && kvs->file->inode == st.st_ino)
                return kvs;
    return nullptr;
}

[[noreturn]] static void fail_open(int why) {
    errno = why;
    throw kvs_failure();
}

// The file object was built on the descriptor and goes before it. The close here serves a failed
// open; kvs_close() has already closed the descriptor and left -1.
kvs_context::~kvs_context() {
    file.reset();
    if (fd >= 0)
        close(fd);
}

// --- the header ---

static header new_header(const kvs_storage &file, uint32_t hash_size) {
    header head{};
    memcpy(head.magic, magic_text, sizeof(head.magic));
    head.version = file.ordered(version);
    head.hash_size = file.ordered(hash_size);
    return head;
}

// Must it survive a power failure?
static bool is_lasting(const kvs_context &kvs) {
    return !(kvs.flags & (KVS_CLEAR_IF_FIRST | KVS_NOSYNC | KVS_TRANSIENT));
}

// The header comes last and in one write: a file that was left half-made holds only zeros, and is
// made anew.
static void kvs_new_database(kvs_context &kvs, uint32_t hash_size) {
    kvs_storage &file = *kvs.file;
    const bool lasting = is_lasting(kvs);
    file.convert = kvs.flags & KVS_CONVERT;
    file.cut(0);
    // Heads of 0 mean an empty free list and empty chains. For 131 chains the file gets 168 + 4 +
    // 524 = 696 bytes.
    file.grow(data_start(hash_size), 0);
    // The zeros must be on the disk before the header is written, or a crash could leave a valid
    // header in front of a table that is not there.
    if (lasting)
        file.flush();
    const header head = new_header(file, hash_size);
    file.write(0, &head, sizeof(head));
    if (!lasting)
        return;
    file.flush();
    if (!kvs.name.empty() && !flush_directory_of(kvs.name)) {
        const int why = errno;
        file.cut(0); // or the next one to open it would take it for whole
        fail_open(why);
    }
}

// Byte by byte: the size that we know counts whole words. A store that has lost its first sector
// still has its records, so there all bytes count.
static bool is_blank(kvs_context &kvs) {
    if (kvs.flags & KVS_TRANSIENT) { // what is no database has nothing that anybody would miss
        char magic[sizeof(header::magic)];
        return !kvs.file->peek(0, magic, sizeof(magic)) ||
               strncmp(magic, magic_text, sizeof(magic)) != 0;
    }
    const size_t end = kvs.flags & KVS_CLEAR_IF_FIRST ? sizeof(header) : SIZE_MAX;
    uint8_t byte = 0;
    // An empty file ends the loop at once and is blank. One byte other than 0 makes a store keep
    // its content: kvs_attach() then fails on a bad header instead of writing a new one.
    for (size_t at = 0; at < end && kvs.file->peek(at, &byte, 1); at++)
        if (byte != 0)
            return false;
    return true;
}

// hash_size counts for a new database alone; an existing file brings its own. The byte order, the
// flags for it and kvs.hash_size are all set from the header.
void kvs_attach(kvs_context &kvs, uint32_t hash_size, bool create) {
    kvs_storage &file = *kvs.file;
    file.refresh();
    if (create && is_blank(kvs))
        kvs_new_database(kvs, hash_size);
    if (file.size() < sizeof(header) || file.size() > UINT32_MAX)
        fail_open(EIO);
    header head;
    file.read(0, &head, sizeof(head));
    if (strncmp(head.magic, magic_text, sizeof(head.magic)) != 0 ||
        (head.version != version && head.version != swapped(version)))
        fail_open(EIO);
    // The version tells the byte order: when it reads as 0x6d190126, the file comes from a machine
    // of the other order. ordered() follows convert, so hash_size must be read after this line.
    file.convert = head.version != version;
    constexpr uint8_t big_endian[4] = {0x26, 0x01, 0x19, 0x6d};
    // What the caller asked for gives way to what the file holds. The comparison takes the raw
    // bytes, so KVS_BIGENDIAN speaks of the file and not of this machine.
    kvs.flags &= ~(KVS_CONVERT | KVS_BIGENDIAN);
    kvs.flags |= (file.convert ? KVS_CONVERT : 0) |
                 (memcmp(&head.version, big_endian, 4) == 0 ? KVS_BIGENDIAN : 0);
    if (head.spinlock != 0) {
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_open_ex: spinlocks no longer supported\n");
        fail_open(EIO);
    }
    kvs.hash_size = file.ordered(head.hash_size);
    if (kvs.hash_size == 0 || file.size() < kvs.data_start())
        fail_open(EIO);
}

// --- opening ---

// Byte 0, while we look at the file. A read-only handle locks nothing later on, but it must not
// take a running commit for a dead one.
static void set_open_lock(kvs_context &kvs, int type) {
    // kvs_brlock() would skip the lock under KVS_NOLOCK, which read-only handles carry. So this
    // goes to kvs_set_lock() directly and has to repeat after signals itself.
    while (kvs_set_lock(kvs, open_lock, type, F_SETLKW, 1) != 0)
        if (errno != EINTR) {
            kvs.report.log(KVS_DEBUG_ERROR, "kvs_open_ex: failed to get global lock on %s: %s\n",
                           kvs.name.c_str(), strerror(errno));
            throw kvs_failure();
        }
}

// As kvs_new_database() leaves a file. Emptying it again would take longer than all else.
static bool is_new(kvs_context &kvs, uint32_t hash_size) {
    kvs_storage &file = *kvs.file;
    file.refresh();
    std::vector<uint8_t> now(data_start(hash_size)), expected(now.size());
    if (file.size() != now.size())
        return false;
    file.read(0, now.data(), now.size());
    const header head = new_header(file, hash_size);
    memcpy(expected.data(), &head, sizeof(head));
    return now == expected;
}

// The first user of a clear-if-first file empties it.
static bool clear_if_first(kvs_context &kvs, uint32_t hash_size) {
    // A user of such a file keeps a read lock on this byte, so a write lock had without waiting
    // shows that no other process uses the file. Byte 0 is held meanwhile, which stops two
    // newcomers from both being first.
    if (!(kvs.flags & KVS_CLEAR_IF_FIRST) ||
        kvs_brlock(kvs, active_lock, F_WRLCK, F_SETLK, true, 1) != 0)
        return false;
    if (!is_new(kvs, hash_size) && ftruncate(kvs.fd, 0) != 0) {
        kvs.report.log(KVS_DEBUG_FATAL, "kvs_open_ex: failed to truncate %s: %s\n",
                       kvs.name.c_str(), strerror(errno));
        throw kvs_failure();
    }
    return true;
}

static void open_file(kvs_context &kvs, uint32_t hash_size, int open_flags, mode_t mode) {
    const char *name = kvs.name.c_str();
    if (kvs_context *other = kvs_find_open(name, kvs.flags)) {
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_open_ex: %s (%d,%d) is already open in this process\n",
                       name, int(other->file->device), int(other->file->inode));
        fail_open(EBUSY);
    }
    const state_file kind = kind_of(kvs.flags);
    // O_TRUNC would empty the file before any lock is held, while other processes may be using it.
    kvs.fd = open_state_file(name, open_flags & ~O_TRUNC, mode, kind);
    if (kvs.fd < 0) {
        kvs.report.log(KVS_DEBUG_WARNING, "kvs_open_ex: could not open file %s: %s\n", name,
                       strerror(errno));
        throw kvs_failure();
    }
    struct stat st;
    // Whoever can read the file can also hold a read lock on it for as long as they like. For such
    // files kvs_set_lock() polls with tries that run out instead of waiting in the kernel.
    kvs.exposed = kind == state_file::transient && fstat(kvs.fd, &st) == 0 &&
                  st.st_mode & (S_IRGRP | S_IROTH);
    const bool use_map = !(kvs.flags & KVS_NOMMAP) && !kvs.read_only;
    kvs.file = std::make_unique<kvs_file>(kvs.report, kvs.fd, use_map);

    for (;;) {
        set_open_lock(kvs, kvs.read_only ? F_RDLCK : F_WRLCK);
        const bool cleared = clear_if_first(kvs, hash_size);
        // A failed try in clear_if_first() leaves its errno behind. It is cleared so that a
        // failure without a system error ends as EIO in kvs_open_ex().
        errno = 0;
        kvs_attach(kvs, hash_size, (open_flags & O_CREAT) || cleared);
        if (!kvs_needs_recovery(kvs))
            break;
        if (kvs.read_only) {
            kvs_transaction_recover(kvs); // only says why it cannot
            fail_open(EIO);
        }
        set_open_lock(kvs, F_UNLCK); // a commit takes its locks in the other order
        // After a recovery everything starts over, with the lock on byte 0 taken anew, for others
        // may have had the file in the meantime.
        if (kvs_recover_locked(kvs) != 0)
            throw kvs_failure();
    }
    // Must come before byte 0 is released, or a newcomer could find nobody at active_lock and
    // empty the file. For the first user it turns the write lock into a read lock.
    if (kvs.flags & KVS_CLEAR_IF_FIRST &&
        kvs_brlock(kvs, active_lock, F_RDLCK, F_SETLKW, false, 1) != 0) {
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_open_ex: failed to take ACTIVE_LOCK on %s: %s\n", name,
                       strerror(errno));
        throw kvs_failure();
    }
    set_open_lock(kvs, F_UNLCK);
}

static constexpr int nesting_flags = KVS_ALLOW_NESTING | KVS_DISALLOW_NESTING;

static bool both_nestings(kvs_context &kvs, int flags, const char *where) {
    if ((flags & nesting_flags) != nesting_flags)
        return false;
    kvs.report.ecode = KVS_ERR_NESTING;
    kvs.report.log(KVS_DEBUG_FATAL,
                   "%s: allow_nesting and disallow_nesting are not allowed together!", where);
    return true;
}

static void open_handle(kvs_context &kvs, const char *name, int hash_size, int open_flags,
                        mode_t mode) {
    const int access = open_flags & O_ACCMODE;
    if (access == O_WRONLY) {
        kvs.report.log(KVS_DEBUG_ERROR, "kvs_open_ex: can't open kvs %s write-only\n", name);
        fail_open(EINVAL);
    }
    if (hash_size <= 0)
        hash_size = default_hash_size;
    if (access == O_RDONLY) {
        kvs.read_only = true;
        kvs.flags = (kvs.flags | KVS_NOLOCK) & ~KVS_CLEAR_IF_FIRST;
    }
    if (both_nestings(kvs, kvs.flags, "kvs_open_ex"))
        fail_open(EINVAL);
    if (!(kvs.flags & KVS_DISALLOW_NESTING))
        kvs.flags |= KVS_ALLOW_NESTING;
    if (kvs.flags & KVS_INTERNAL) {
        kvs.flags = (kvs.flags | KVS_NOLOCK | KVS_NOMMAP) & ~KVS_CLEAR_IF_FIRST;
        kvs.file = std::make_unique<kvs_memory>(kvs.report);
        kvs_attach(kvs, hash_size, true);
    } else {
        kvs.name = path_of(name, kvs.flags);
        open_file(kvs, hash_size, open_flags, mode);
    }
}

kvs_context *kvs_open_ex(const char *name, int hash_size, int kvs_flags, int open_flags,
                         mode_t mode, const kvs_logging_context *log_ctx, kvs_hash_func hash_fn) {
    auto kvs = std::make_unique<kvs_context>();
    kvs->report.owner = kvs.get();
    if (log_ctx)
        kvs->report.log_ctx = *log_ctx;
    if (hash_fn)
        kvs->hash = hash_fn;
    kvs->flags = kvs_flags;
    const long page_size = sysconf(_SC_PAGESIZE);
    kvs->page_size = page_size > 0 ? page_size : 8192;
    kvs->max_dead = kvs_flags & KVS_VOLATILE ? 5 : 0;
    errno = 0;
    if (kvs_result([&] { open_handle(*kvs, name, hash_size, open_flags, mode); }) != 0) {
        // Saved before the handle goes, since closing its descriptor may change errno. A failed
        // open is not yet in open_handles(), so nothing has to be taken out there.
        const int why = errno ? errno : EIO;
        kvs.reset();
        errno = why;
        return nullptr;
    }
    open_handles().insert(open_handles().begin(), kvs.get());
    return kvs.release();
}

kvs_context *kvs_open(const char *name, int hash_size, int kvs_flags, int open_flags, mode_t mode) {
    return kvs_open_ex(name, hash_size, kvs_flags, open_flags, mode, nullptr, nullptr);
}

int kvs_close(kvs_context *kvs) {
    // The transaction goes first, while the file and its locks are still there. The handle is
    // freed even when close() fails, so it must not be used after -1 either.
    kvs_drop_transaction(*kvs);
    std::erase(open_handles(), kvs);
    kvs->file.reset();
    const int result = kvs->fd < 0 ? 0 : close(kvs->fd); // drops every lock on the file
    kvs->fd = -1;
    delete kvs;
    return result;
}

// --- after a fork ---

static int reopen(kvs_context *kvs, bool active) {
    if (kvs->flags & KVS_INTERNAL)
        return 0;
    // A fork hands on the descriptor but not the locks: what the handle books as held is held by
    // the parent alone.
    const char *why = nullptr;
    if (!kvs->chains.empty() || kvs->allrecord_count)
        why = "kvs_reopen: reopen not allowed with locks held\n";
    else if (kvs->transaction)
        why = "kvs_reopen: reopen not allowed inside a transaction\n";
    if (why)
        kvs->report.log(KVS_DEBUG_ERROR, "%s", why);
    else if (!active || kvs_brlock(*kvs, active_lock, F_RDLCK, F_SETLKW, false, 1) == 0)
        return 0;
    else
        kvs->report.log(KVS_DEBUG_FATAL, "kvs_reopen: failed to obtain active lock\n");
    // Locks and transaction are the parent's: nothing of them may reach the file. The handle stays
    // as an empty one, for it may have several owners.
    kvs->transaction.reset();
    kvs->chains.clear();
    kvs->allrecord_count = kvs->transaction_lock_count = 0;
    kvs->file = std::make_unique<kvs_memory>(kvs->report);
    // Closing drops the locks of this process and leaves the parent's in place. The -1 keeps
    // kvs_close() from closing the descriptor again.
    close(std::exchange(kvs->fd, -1));
    return -1;
}

int kvs_reopen(kvs_context *kvs) { return reopen(kvs, kvs->flags & KVS_CLEAR_IF_FIRST); }

int kvs_reopen_all(bool parent_longlived) {
    const std::vector<kvs_context *> handles = open_handles();
    // When the parent lives on, its own read lock keeps the file marked as in use and the child
    // takes none; held locks and transactions are refused all the same. The first failure ends the
    // round.
    for (kvs_context *kvs : handles)
        if (reopen(kvs, !parent_longlived && (kvs->flags & KVS_CLEAR_IF_FIRST)) != 0)
            return -1;
    return 0;
}

// --- the handle ---

KVS_ERROR kvs_error(const kvs_context *kvs) { return kvs->report.ecode; }

const char *kvs_errorstr(const kvs_context *kvs) {
    static constexpr const char *texts[] = {
        "Success",
        "Corrupt database",
        "IO Error",
        "Locking error",
        "Out of memory",
        "Record exists",
        "Lock exists on other keys",
        "Invalid error code", // KVS_ERR_LOCK_TIMEOUT has no text, nor has KVS_ERR_NESTING
        "Record does not exist",
        "Invalid parameter",
        "write not permitted",
    };
    // The position of a text is its KVS_ERROR value. There are 11 texts, so KVS_ERR_NESTING, which
    // is 11, gets the fallback.
    const size_t code = kvs->report.ecode;
    return code < std::size(texts) ? texts[code] : "Invalid error code";
}

const char *kvs_name(const kvs_context *kvs) {
    return kvs->name.empty() ? nullptr : kvs->name.c_str();
}
int kvs_fd(const kvs_context *kvs) { return kvs->fd; }
int kvs_hash_size(const kvs_context *kvs) { return kvs->hash_size; }
size_t kvs_map_size(const kvs_context *kvs) { return kvs->file->size(); }
int kvs_get_flags(const kvs_context *kvs) { return kvs->flags & ~KVS_TRANSIENT; }
void kvs_set_max_dead(kvs_context *kvs, int max_dead) { kvs->max_dead = max_dead; }
void kvs_set_logging_function(kvs_context *kvs, const kvs_logging_context &log_ctx) {
    kvs->report.log_ctx = log_ctx;
}
void *kvs_get_logging_private(const kvs_context *kvs) { return kvs->report.log_ctx.log_private; }
const kvs_log_func &kvs_log_fn(const kvs_context *kvs) { return kvs->report.log_ctx.log_fn; }

void kvs_add_flags(kvs_context *kvs, int flags) {
    // Adding one nesting flag takes the other away: with KVS_ALLOW_NESTING (512) set, adding
    // KVS_DISALLOW_NESTING clears both bits and then sets 1024.
    if (!both_nestings(*kvs, flags, "kvs_add_flags"))
        kvs->flags = (flags & nesting_flags ? kvs->flags & ~nesting_flags : kvs->flags) | flags;
}

void kvs_remove_flags(kvs_context *kvs, int flags) {
    // Removing one nesting flag sets the other, so that one of them stays in force: without 512,
    // ~512 & 1536 gives 1024. Removing other flags leaves both bits as they are.
    if (!both_nestings(*kvs, flags, "kvs_remove_flags"))
        kvs->flags = (kvs->flags & ~flags) | (flags & nesting_flags ? ~flags & nesting_flags : 0);
}

void kvs_enable_seqnum(kvs_context *kvs) { kvs->flags |= KVS_SEQNUM; }

int kvs_get_seqnum(kvs_context *kvs) {
    // Stays 0 when the read fails. A count above 2147483647 comes out negative.
    uint32_t number = 0;
    kvs_result([&] { number = kvs->data().word(sequence_word); });
    return number;
}

void kvs_increment_seqnum_nonblock(kvs_context *kvs) {
    if (kvs->flags & KVS_SEQNUM)
        kvs_result([&] {
            // The read and the write are two steps without a lock, so a caller that must not lose
            // a count has to keep other writers away. After 0xffffffff comes 0.
            kvs_storage &data = kvs->data();
            data.set_word(sequence_word, data.word(sequence_word) + 1);
        });
}
