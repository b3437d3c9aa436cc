#include "messaging/messages.h"

#include "base/debug.h"
#include "base/format.h"
#include "base/nterr.h"
#include "base/random.h"
#include "dbwrap/conn_kvs.h"
#include "evhub/select.h"
#include "messaging/messages_local.h"

#include <algorithm>
#include <memory>

namespace {

struct messaging_callback {
    const void *owner;
    uint32_t msg_type;
    messaging_handler handler;
};

} // namespace

struct messaging_context {
    server_id id;
    evhub_context *event_ctx;
    std::vector<std::shared_ptr<const messaging_callback>> callbacks; // newest last
    messaging_backend *local = nullptr;
};

// --- the context ---

static NTSTATUS open_backend(messaging_context *msg_ctx) {
    const NTSTATUS status = messaging_kvs_init(msg_ctx, msg_ctx, msg_ctx->local);
    if (!NT_STATUS_IS_OK(status))
        DEBUG(0, "messaging_kvs_init failed: %s\n", nt_errstr(status).c_str());
    return status;
}

static void ping_message(messaging_context *msg_ctx, uint32_t, const server_id &src,
                         std::span<const uint8_t> data) {
    DEBUG(1, "INFO: Received PING message from PID %s [%.*s]\n", procid_str_static(src).c_str(),
          data.data() ? int(data.size()) : 4,
          data.data() ? reinterpret_cast<const char *>(data.data()) : "none");
    (void)messaging_send(msg_ctx, src, MSG_PONG, data);
}

messaging_context *messaging_init(HMEM_CTX *mem_ctx, const server_id &own, evhub_context *ev) {
    auto *msg_ctx = hmem_make<messaging_context>(mem_ctx);
    msg_ctx->id = own;
    msg_ctx->event_ctx = ev;
    if (!NT_STATUS_IS_OK(open_backend(msg_ctx))) {
        hmem_free(msg_ctx);
        return nullptr;
    }
    (void)messaging_register(msg_ctx, nullptr, MSG_PING, ping_message);
    register_msg_pool_usage(msg_ctx);
    register_dmalloc_msgs(msg_ctx);
    debug_register_msgs(msg_ctx);
    return msg_ctx;
}

NTSTATUS messaging_reinit(messaging_context *msg_ctx) {
    hmem_free(std::exchange(msg_ctx->local, nullptr));
    return open_backend(msg_ctx);
}

evhub_context *messaging_event_context(messaging_context *msg_ctx) { return msg_ctx->event_ctx; }

NTSTATUS reinit_after_fork(messaging_context *msg_ctx, evhub_context *ev, bool parent_longlived) {
    set_need_random_reseed();
    if (kvs_reopen_all(parent_longlived) != 0) {
        DEBUG(0, "kvs_reopen_all failed.\n");
        return NT_STATUS_OPEN_FAILED;
    }
    if (ev)
        event_context_reinit(ev);
    if (!msg_ctx)
        return NT_STATUS_OK;
    const NTSTATUS status = messaging_reinit(msg_ctx);
    if (!NT_STATUS_IS_OK(status))
        DEBUG(0, "messaging_reinit() failed: %s\n", nt_errstr(status).c_str());
    return status;
}

// --- handlers ---

NTSTATUS messaging_register(messaging_context *msg_ctx, const void *owner, uint32_t msg_type,
                            messaging_handler handler) {
    auto callback = std::make_shared<const messaging_callback>(
        messaging_callback{owner, msg_type, std::move(handler)});
    for (auto &old : msg_ctx->callbacks)
        if (old->msg_type == msg_type && old->owner == owner) {
            DEBUG(5, "Overriding messaging pointer for type %u - private_data=%p\n", msg_type,
                  owner);
            old = std::move(callback);
            return NT_STATUS_OK;
        }
    msg_ctx->callbacks.push_back(std::move(callback));
    return NT_STATUS_OK;
}

void messaging_deregister(messaging_context *msg_ctx, uint32_t msg_type, const void *owner) {
    std::erase_if(msg_ctx->callbacks, [&](const auto &callback) {
        if (callback->msg_type != msg_type || callback->owner != owner)
            return false;
        DEBUG(5, "Deregistering messaging pointer for type %u - private_data=%p\n", msg_type,
              owner);
        return true;
    });
}

void messaging_dispatch_rec(messaging_context *msg_ctx, const messaging_rec &rec) {
    // Handlers may change the list: who was deregistered meanwhile is not called any more.
    const auto callbacks = msg_ctx->callbacks;
    for (auto callback = callbacks.rbegin(); callback != callbacks.rend(); ++callback)
        if ((*callback)->msg_type == rec.msg_type &&
            std::find(msg_ctx->callbacks.begin(), msg_ctx->callbacks.end(), *callback) !=
                msg_ctx->callbacks.end())
            (*callback)->handler(msg_ctx, rec.msg_type, rec.src, rec.buf);
}

// --- sending ---

NTSTATUS messaging_send(messaging_context *msg_ctx, const server_id &dest, uint32_t msg_type,
                        std::span<const uint8_t> data) {
    return msg_ctx->local ? msg_ctx->local->send(dest, msg_type, data) : NT_STATUS_UNSUCCESSFUL;
}

NTSTATUS messaging_send_buf(messaging_context *msg_ctx, const server_id &dest, uint32_t msg_type,
                            const uint8_t *buf, size_t len) {
    return messaging_send(msg_ctx, dest, msg_type, {buf, len});
}

// Which interest a message meets; 0 for the types that reach nobody.
static uint32_t broadcast_flag(int msg_type) {
    static constexpr struct {
        int first, last;
        uint32_t flag;
    } ranges[] = {
        {INT32_MIN, 999, 0x0001}, {1001, 1999, 0x0004}, {2001, 2099, 0x0008},
        {2101, 2999, 0x0010},     {3001, 3999, 0x0002}, {4001, 4999, 0x0020},
    };
    for (const auto &range : ranges)
        if (msg_type >= range.first && msg_type <= range.last)
            return range.flag;
    return 0;
}

bool message_send_all(messaging_context *msg_ctx, int msg_type, const void *buf, size_t len,
                      int *n_sent) {
    const uint32_t flag = broadcast_flag(msg_type);
    if (flag == 0)
        return false;
    int sent = 0;
    connections_forall([&](db_record *rec, const connections_data &data) {
        if (data.cnum != -1 || !(data.bcast_msg_flags & flag))
            return 0;
        sent++;
        const NTSTATUS status =
            messaging_send_buf(msg_ctx, data.pid, msg_type, static_cast<const uint8_t *>(buf), len);
        if (status == NT_STATUS_INVALID_HANDLE) {
            DEBUG(2, "pid %s doesn't exist - deleting connections %d [%s]\n",
                  procid_str_static(data.pid).c_str(), int(data.cnum), data.servicename.c_str());
            (void)rec->delete_rec();
        }
        return 0;
    });
    if (n_sent)
        *n_sent = sent;
    return true;
}

// --- what every process answers ---

// The memory of the process as text.
static std::string pool_usage() {
    std::string text =
        format_string("full hmem report on 'null_context' (total %6zu bytes in %3zu blocks)\n",
                      hmem_total_size(nullptr), hmem_total_blocks(nullptr));
    hmem_report_depth_cb(nullptr, 1, -1, [&](const void *block, int depth, int, bool is_ref) {
        if (is_ref)
            text += format_string("%*sreference to: %s\n", depth * 4, "", hmem_get_name(block));
        else
            text += format_string("%*s%-30s contains %6zu bytes in %3zu blocks (ref %d)\n",
                                  depth * 4, "", hmem_get_name(block), hmem_total_size(block),
                                  hmem_total_blocks(block), int(hmem_reference_count(block)));
    });
    return text;
}

// Texts travel with their NUL.
static void reply(messaging_context *msg_ctx, const server_id &to, uint32_t msg_type,
                  const std::string &text) {
    (void)messaging_send(msg_ctx, to, msg_type, string_term_kvs_data(text).bytes());
}

void register_msg_pool_usage(messaging_context *msg_ctx) {
    (void)messaging_register(
        msg_ctx, nullptr, MSG_REQ_POOL_USAGE,
        [](messaging_context *msg_ctx, uint32_t, const server_id &src, std::span<const uint8_t>) {
            DEBUG(2, "Got POOL_USAGE\n");
            reply(msg_ctx, src, MSG_POOL_USAGE, pool_usage());
        });
    DEBUG(2, "Registered MSG_REQ_POOL_USAGE\n");
}

void register_dmalloc_msgs(messaging_context *msg_ctx) {
    for (auto [msg_type, name] : {std::pair{MSG_REQ_DMALLOC_MARK, "MARK"},
                                  std::pair{MSG_REQ_DMALLOC_LOG_CHANGED, "LOG_CHANGED"}})
        (void)messaging_register(
            msg_ctx, nullptr, msg_type,
            [name = name](messaging_context *, uint32_t, const server_id &,
                          std::span<const uint8_t>) {
                DEBUG(2, "Got MSG_REQ_DMALLOC_%s but dmalloc not in this process\n", name);
            });
    DEBUG(2, "Registered MSG_REQ_DMALLOC_MARK and LOG_CHANGED\n");
}

static void debug_message(messaging_context *, uint32_t, const server_id &src,
                          std::span<const uint8_t> data) {
    const int self = procid_to_pid(procid_self()), sender = procid_to_pid(src);
    if (data.empty() || data.back() != 0) {
        DEBUG(1, "Invalid debug message from pid %u to pid %u\n", sender, self);
        return;
    }
    const char *levels = reinterpret_cast<const char *>(data.data());
    DEBUG(3, "INFO: Remote set of debug to `%s'  (pid %u from pid %u)\n", levels, self, sender);
    debug_parse_levels(levels);
}

static void report_debug_levels(messaging_context *msg_ctx, uint32_t, const server_id &src,
                                std::span<const uint8_t>) {
    const std::string levels = debug_list_class_names_and_levels();
    if (levels.empty()) {
        DEBUG(0, "debuglevel_message - debug_list_class_names_and_levels returned NULL\n");
        return;
    }
    DEBUG(1, "INFO: Received REQ_DEBUGLEVEL message from PID %s\n", procid_str_static(src).c_str());
    reply(msg_ctx, src, MSG_DEBUGLEVEL, levels);
}

void debug_register_msgs(messaging_context *msg_ctx) {
    (void)messaging_register(msg_ctx, nullptr, MSG_DEBUG, debug_message);
    (void)messaging_register(msg_ctx, nullptr, MSG_REQ_DEBUGLEVEL, report_debug_levels);
}
