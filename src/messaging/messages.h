#pragma once
// Small typed messages between the processes of the suite on one machine.
#include "base/hmem.h"
#include "base/ntstatus.h"
#include "base/server_id.h"
#include "evhub/evhub.h"
#include "messaging/message_types.h"

#include <functional>
#include <span>

struct messaging_context;
struct messaging_rec;

using messaging_handler = std::function<void(messaging_context *msg_ctx, uint32_t msg_type,
                                             const server_id &src, std::span<const uint8_t> data)>;

// Null when the queue or the signal cannot be had. Messages arrive while the event loop runs.
messaging_context *messaging_init(HMEM_CTX *mem_ctx, const server_id &own, evhub_context *ev);
// In a child after fork. When it fails, nothing can be sent or received any more.
NTSTATUS messaging_reinit(messaging_context *msg_ctx);
evhub_context *messaging_event_context(messaging_context *msg_ctx);

// Handlers of one type all run, the newest first. The same type and owner replaces the handler. A
// handler may deregister itself.
NTSTATUS messaging_register(messaging_context *msg_ctx, const void *owner, uint32_t msg_type,
                            messaging_handler handler);
void messaging_deregister(messaging_context *msg_ctx, uint32_t msg_type, const void *owner);

// In the type of a send: may be dropped when the receiver is busy.
inline constexpr uint32_t MSG_FLAG_LOWPRIORITY = 0x80000000;

// NT_STATUS_INVALID_HANDLE: there is no such process.
NTSTATUS messaging_send(messaging_context *msg_ctx, const server_id &dest, uint32_t msg_type,
                        std::span<const uint8_t> data);
NTSTATUS messaging_send_buf(messaging_context *msg_ctx, const server_id &dest, uint32_t msg_type,
                            const uint8_t *buf, size_t len);
// To every process that has registered an interest in this kind. False for types that have none;
// `n_sent` counts the attempts.
bool message_send_all(messaging_context *msg_ctx, int msg_type, const void *buf, size_t len,
                      int *n_sent);

void messaging_dispatch_rec(messaging_context *msg_ctx, const messaging_rec &rec);

// What messaging_init registers.
void register_msg_pool_usage(messaging_context *msg_ctx);
void register_dmalloc_msgs(messaging_context *msg_ctx);
void debug_register_msgs(messaging_context *msg_ctx);

// Puts right what a child has inherited; either context may be null.
NTSTATUS reinit_after_fork(messaging_context *msg_ctx, evhub_context *ev, bool parent_longlived);
