#pragma once
// Messages travel through a file: each process has a queue there, and a signal says that something
// has come.
#include "kvs/util_kvs.h"
#include "messaging/messages.h"
#include "messaging/messages_ndr.h"

// One way to deliver messages.
struct messaging_backend {
    virtual ~messaging_backend() = default;
    virtual NTSTATUS send(const server_id &dest, uint32_t msg_type,
                          std::span<const uint8_t> data) = 0;
};

NTSTATUS messaging_kvs_init(HMEM_CTX *mem_ctx, messaging_context *msg_ctx,
                            messaging_backend *&backend);
NTSTATUS messaging_mkvsd_init(HMEM_CTX *mem_ctx, messaging_context *msg_ctx,
                              messaging_backend *&backend); // the clustered one: not implemented

std::string message_key_pid(const server_id &pid); // with its NUL

// The queue of a process; an empty one has no record.
NTSTATUS messaging_kvs_fetch(kvs_context *kvs, const std::string &key, messaging_array &array);
NTSTATUS messaging_kvs_store(kvs_context *kvs, const std::string &key,
                             const messaging_array &array);

// NT_STATUS_INVALID_HANDLE: there is no such process.
NTSTATUS message_notify(const server_id &pid);
