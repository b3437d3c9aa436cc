#pragma once
// Reader-writer locks that all processes of the machine know by name. A holder that dies gives its
// lock up.
#include "messaging/messages.h"

enum g_lock_type : uint32_t {
    G_LOCK_READ = 0,
    G_LOCK_WRITE = 1,
    G_LOCK_PENDING = 2, // a bit: waits for the lock
};

struct g_lock_ctx;

g_lock_ctx *g_lock_ctx_init(HMEM_CTX *mem_ctx, messaging_context *msg_ctx);

// Runs no handlers while it waits. NT_STATUS_LOCK_NOT_GRANTED when the time is over.
NTSTATUS g_lock_lock(g_lock_ctx *ctx, const char *name, uint32_t lock_type, timeval timeout);
NTSTATUS g_lock_unlock(g_lock_ctx *ctx, const char *name);

// A result other than 0 ends the walk.
int g_lock_locks(g_lock_ctx *ctx, const std::function<int(const char *name)> &fn);
NTSTATUS g_lock_dump(g_lock_ctx *ctx, const char *name,
                     const std::function<int(const server_id &pid, uint32_t lock_type)> &fn);
NTSTATUS g_lock_get(g_lock_ctx *ctx, const char *name, server_id &holder);

// For a process without contexts of its own: runs the function under the lock.
NTSTATUS g_lock_do(const char *name, uint32_t lock_type, timeval timeout,
                   const std::function<void()> &fn);
