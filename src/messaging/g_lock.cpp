#include "messaging/g_lock.h"

#include "base/debug.h"
#include "base/frame.h"
#include "base/nterr.h"
#include "base/system.h"
#include "config/util_paths.h"
#include "dbwrap/dbwrap.h"
#include "evhub/select.h"
#include "text/display.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>

struct g_lock_ctx {
    db_context *db;
    messaging_context *msg;
};

namespace {

// As it is stored: in the byte order of the machine, which the file never leaves.
struct g_lock_rec {
    uint32_t lock_type;
    int32_t pid;
    bool pending() const { return lock_type & G_LOCK_PENDING; }
    bool exists() const {
        return pid == procid_to_pid(procid_self()) || (pid > 0 && process_exists_by_pid(pid));
    }
};
static_assert(sizeof(g_lock_rec) == 8);

using g_lock_recs = std::vector<g_lock_rec>;

} // namespace

g_lock_ctx *g_lock_ctx_init(HMEM_CTX *mem_ctx, messaging_context *msg_ctx) {
    auto *ctx = hmem_make<g_lock_ctx>(mem_ctx, nullptr, msg_ctx);
    ctx->db = db_open(ctx, lock_path("g_lock.kvs").c_str(), 0, KVS_CLEAR_IF_FIRST, O_RDWR | O_CREAT,
                      0700);
    if (!ctx->db) {
        DEBUG(1, "g_lock_init: Could not open g_lock.kvs");
        hmem_free(ctx);
        return nullptr;
    }
    return ctx;
}

// The entries of a lock, without holders that have died. False for bytes that are no list.
static bool g_lock_parse(const char *name, KVS_DATA value, g_lock_recs &recs) {
    if (value.dsize % sizeof(g_lock_rec) != 0) {
        DEBUG(1, "invalid lock record length %d\n", int(value.dsize));
        DEBUG(10, "g_lock_parse for %s failed\n", name);
        return false;
    }
    recs.resize(value.dsize / sizeof(g_lock_rec));
    if (!recs.empty())
        memcpy(recs.data(), value.dptr, value.dsize);
    DEBUG(10, "locks:\n");
    for (const g_lock_rec &rec : recs)
        DEBUG(10, "%d: %s %s\n", rec.pid, rec.lock_type & G_LOCK_WRITE ? "write" : "read",
              rec.pending() ? "(pending)" : "(owner)");
    std::erase_if(recs, [](const g_lock_rec &rec) {
        if (rec.pending() || rec.exists())
            return false;
        DEBUG(10, "lock owner %d died -- discarding\n", rec.pid);
        return true;
    });
    return true;
}

// The record stays locked until the frame ends.
static NTSTATUS fetch_entries(g_lock_ctx *ctx, HMEM_CTX *frame, const char *name, db_record *&rec,
                              g_lock_recs &recs) {
    rec = ctx->db->fetch_locked(frame, string_term_kvs_data(name));
    if (!rec) {
        DEBUG(10, "fetch_locked(\"%s\") failed\n", name);
        return NT_STATUS_LOCK_NOT_GRANTED;
    }
    return g_lock_parse(name, rec->value, recs) ? NT_STATUS_OK : NT_STATUS_INTERNAL_ERROR;
}

static NTSTATUS store_entries(db_record *rec, const g_lock_recs &recs) {
    return rec->store({recs.data(), recs.size() * sizeof(g_lock_rec)}, 0);
}

// One attempt. When somebody is in the way, the process is entered as waiting.
static NTSTATUS g_lock_trylock(g_lock_ctx *ctx, const char *name, uint32_t wanted, bool &taken) {
    hmem_frame frame;
    db_record *rec;
    g_lock_recs recs;
    NTSTATUS status = fetch_entries(ctx, frame, name, rec, recs);
    if (!NT_STATUS_IS_OK(status))
        return status;
    const int32_t self = procid_to_pid(procid_self());
    g_lock_rec *own = nullptr;
    uint32_t lock_type = wanted;
    for (g_lock_rec &entry : recs) {
        if (entry.pid == self) {
            if (own || !entry.pending()) {
                DEBUG(1, own ? "g_lock_trylock: Added ourself twice!\n"
                             : "g_lock_trylock: Found ourself not pending!\n");
                return NT_STATUS_INTERNAL_ERROR;
            }
            own = &entry;
        } else if (!entry.pending() && (entry.lock_type | wanted) != G_LOCK_READ) {
            lock_type |= G_LOCK_PENDING;
        }
    }
    if (own)
        own->lock_type = lock_type;
    else
        recs.push_back({lock_type, self});
    taken = !(lock_type & G_LOCK_PENDING);
    if (taken) {
        DEBUG(10, "g_lock_cleanup: %d locks\n", int(recs.size()));
        std::erase_if(recs, [](const g_lock_rec &entry) {
            if (entry.exists())
                return false;
            DEBUG(10, "%d does not exist -- discarding\n", entry.pid);
            return true;
        });
    }
    status = store_entries(rec, recs);
    if (!NT_STATUS_IS_OK(status))
        DEBUG(1, "rec->store failed: %s\n", nt_errstr(status).c_str());
    return status;
}

// Takes the own entry off and gives it, with those that are left.
static NTSTATUS remove_own_entry(g_lock_ctx *ctx, const char *name, g_lock_rec &removed,
                                 g_lock_recs &left) {
    hmem_frame frame;
    db_record *rec;
    if (!NT_STATUS_IS_OK(fetch_entries(ctx, frame, name, rec, left)))
        return NT_STATUS_INTERNAL_ERROR;
    const auto found = std::ranges::find(left, procid_to_pid(procid_self()), &g_lock_rec::pid);
    if (found == left.end()) {
        DEBUG(10, "g_lock_force_unlock: Lock not found\n");
        return NT_STATUS_INTERNAL_ERROR;
    }
    removed = std::exchange(*found, left.back());
    left.pop_back();
    const NTSTATUS status = left.empty() ? rec->delete_rec() : store_entries(rec, left);
    if (!NT_STATUS_IS_OK(status))
        DEBUG(1, "g_lock_force_unlock: Could not store record: %s\n", nt_errstr(status).c_str());
    return status;
}

NTSTATUS g_lock_unlock(g_lock_ctx *ctx, const char *name) {
    g_lock_rec removed;
    g_lock_recs left;
    NTSTATUS status = remove_own_entry(ctx, name, removed, left);
    if (!NT_STATUS_IS_OK(status) || removed.pending())
        return status;
    int woken = 0;
    for (const g_lock_rec &entry : left) {
        if (!entry.pending() || !entry.exists())
            continue;
        status = messaging_send(ctx->msg, {entry.pid}, MSG_DBWRAP_G_LOCK_RETRY, {});
        if (!NT_STATUS_IS_OK(status))
            DEBUG(1, "sending retry to %d failed: %s\n", entry.pid, nt_errstr(status).c_str());
        else if (++woken > 5)
            break;
    }
    return NT_STATUS_OK; // the lock is free, whoever could be told
}

// Until a signal comes, since it may bring the message that the lock is free, or for a minute: a
// holder that was killed says nothing. The event loop stands still, for it may be what called us.
static bool wait_for_retry(timeval end) {
    evhub_fdset nothing;
    const timeval left = timeval_min(timeval_until(timeval_current(), end), timeval_set(60, 0));
    if (sys_select(nothing, &left) != -1 || errno == EINTR)
        return true;
    DEBUG(1, "error calling select: %s\n", strerror(errno));
    return false;
}

NTSTATUS g_lock_lock(g_lock_ctx *ctx, const char *name, uint32_t lock_type, timeval timeout) {
    DEBUG(10, "Trying to acquire lock %d for %s\n", int(lock_type), name);
    if (lock_type != G_LOCK_READ && lock_type != G_LOCK_WRITE) {
        DEBUG(1, "Got invalid lock type %d for %s\n", int(lock_type), name);
        return NT_STATUS_INVALID_PARAMETER;
    }
    const timeval end = timeval_sum(timeval_current(), timeout);
    for (;;) {
        const bool last = timeval_expired(end);
        bool taken = false;
        NTSTATUS status = g_lock_trylock(ctx, name, lock_type, taken);
        if (!NT_STATUS_IS_OK(status))
            return status;
        if (taken) {
            DEBUG(10, "Got lock %s\n", name);
            return NT_STATUS_OK;
        }
        DEBUG(10, "g_lock_trylock: Did not get lock, waiting...\n");
        if (!last && wait_for_retry(end))
            continue;
        if (last)
            DEBUG(10, "g_lock_lock timed out\n");
        status = last ? NT_STATUS_LOCK_NOT_GRANTED : NT_STATUS_INTERNAL_ERROR;
        if (!NT_STATUS_IS_OK(g_lock_unlock(ctx, name)))
            DEBUG(1, "Could not remove ourself from the locking db: %s\n",
                  nt_errstr(status).c_str());
        return status;
    }
}

int g_lock_locks(g_lock_ctx *ctx, const std::function<int(const char *name)> &fn) {
    return ctx->db->traverse_read([&](db_record *rec) {
        if (rec->key.dsize == 0 || rec->key.text().back() != '\0') {
            DEBUG(1, "invalid key in g_lock.kvs, ignoring\n");
            return 0;
        }
        return fn(rec->key.text().data());
    });
}

NTSTATUS g_lock_dump(g_lock_ctx *ctx, const char *name,
                     const std::function<int(const server_id &pid, uint32_t lock_type)> &fn) {
    std::optional<DATA_BLOB> value;
    if (ctx->db->fetch(string_term_kvs_data(name), value) != 0)
        return NT_STATUS_NOT_FOUND;
    if (!value || value->empty())
        return NT_STATUS_OK;
    g_lock_recs recs;
    if (!g_lock_parse(name, *value, recs))
        return NT_STATUS_INTERNAL_ERROR;
    for (const g_lock_rec &rec : recs)
        if (fn({rec.pid}, rec.lock_type) != 0)
            break;
    return NT_STATUS_OK;
}

NTSTATUS g_lock_get(g_lock_ctx *ctx, const char *name, server_id &holder) {
    bool found = false;
    const NTSTATUS status = g_lock_dump(ctx, name, [&](const server_id &pid, uint32_t lock_type) {
        if (lock_type & G_LOCK_PENDING)
            return 0;
        holder = pid;
        found = true;
        return 1;
    });
    return !NT_STATUS_IS_OK(status) || found ? status : NT_STATUS_NOT_FOUND;
}

NTSTATUS g_lock_do(const char *name, uint32_t lock_type, timeval timeout,
                   const std::function<void()> &fn) {
    hmem_frame frame;
    evhub_context *ev = evhub_context_init(frame);
    messaging_context *msg = ev ? messaging_init(frame, procid_self(), ev) : nullptr;
    g_lock_ctx *ctx = msg ? g_lock_ctx_init(frame, msg) : nullptr;
    if (!ctx) {
        d_fprintf(stderr, "ERROR: could not init %s context\n",
                  !ev    ? "event"
                  : !msg ? "messaging"
                         : "g_lock");
        return NT_STATUS_ACCESS_DENIED;
    }
    const NTSTATUS status = g_lock_lock(ctx, name, lock_type, timeout);
    if (!NT_STATUS_IS_OK(status))
        return status;
    fn();
    (void)g_lock_unlock(ctx, name);
    return NT_STATUS_OK;
}
