// What few users of a database need. The rest is in kvs.h, also how failures are told.
#pragma once

#include "kvs/kvs.h"

// A cursor over the keys. Until it has come to the end, it keeps a lock that holds up all commits.
// Change nothing meanwhile: you would wait for a commit that waits for you, and one of you fails.
std::optional<DATA_BLOB> kvs_firstkey(kvs_context *kvs);
std::optional<DATA_BLOB> kvs_nextkey(kvs_context *kvs, KVS_DATA old_key);

// Writes the file anew, without gaps. A commit that makes the file grow does so by itself.
int kvs_repack(kvs_context *kvs);
int kvs_freelist_size(kvs_context *kvs);

// The first half of a commit: saves what the second will overwrite. No change can follow it.
int kvs_transaction_prepare_commit(kvs_context *kvs);

// kvs_reopen_all for one file.
int kvs_reopen(kvs_context *kvs);

// --- locks ---
int kvs_chainlock_nonblock(kvs_context *kvs, KVS_DATA key);
int kvs_lockall_nonblock(kvs_context *kvs);
int kvs_lockall_read_nonblock(kvs_context *kvs);
// Booked as held without a file lock, for callers whose lock is held by other means.
int kvs_chainlock_mark(kvs_context *kvs, KVS_DATA key);
int kvs_chainlock_unmark(kvs_context *kvs, KVS_DATA key);
int kvs_lockall_mark(kvs_context *kvs);
int kvs_lockall_unmark(kvs_context *kvs);
// A waiting lock that a signal interrupts gives up when the flag is set. Null: wait on.
void kvs_setalarm_sigptr(kvs_context *kvs, volatile int *flag);

// --- the handle ---
int kvs_hash_size(const kvs_context *kvs);
size_t kvs_map_size(const kvs_context *kvs);
void kvs_add_flags(kvs_context *kvs, int flags);
void kvs_remove_flags(kvs_context *kvs, int flags);
void kvs_enable_seqnum(kvs_context *kvs);
void kvs_increment_seqnum_nonblock(kvs_context *kvs);
void kvs_set_max_dead(kvs_context *kvs, int max_dead); // deleted records that a chain keeps
void kvs_set_logging_function(kvs_context *kvs, const kvs_logging_context &log_ctx);
void *kvs_get_logging_private(const kvs_context *kvs);
const kvs_log_func &kvs_log_fn(const kvs_context *kvs);

uint32_t kvs_default_hash(KVS_DATA key);
