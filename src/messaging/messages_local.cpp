#include "messaging/messages_local.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "base/signals.h"
#include "base/util_sec.h"
#include "config/util_paths.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

static constexpr size_t queue_limit = 1000; // for messages of low priority

std::string message_key_pid(const server_id &pid) { return "PID/" + procid_str_static(pid) + '\0'; }

NTSTATUS messaging_kvs_fetch(kvs_context *kvs, const std::string &key, messaging_array &array) {
    array = {};
    ndr_error_code error = NDR_ERR_SUCCESS;
    const int result = kvs_parse_record(kvs, std::string_view(key), [&](KVS_DATA, KVS_DATA data) {
        error = ndr_pull_struct_blob(data.bytes(), array);
        return 0;
    });
    if (result != 0)
        return map_nt_error_from_kvs(kvs_error(kvs));
    if (error != NDR_ERR_SUCCESS) {
        array = {};
        return ndr_map_error2ntstatus(error);
    }
    if (debug_enabled(DEBUG_ALL, 10)) {
        DEBUG(10, "messaging_kvs_fetch:\n");
        ndr_print_debug("result", array);
    }
    return NT_STATUS_OK;
}

NTSTATUS messaging_kvs_store(kvs_context *kvs, const std::string &key,
                             const messaging_array &array) {
    if (array.messages.empty()) {
        kvs_delete(kvs, std::string_view(key));
        return NT_STATUS_OK;
    }
    DATA_BLOB bytes;
    const ndr_error_code error = ndr_push_struct_blob(bytes, array);
    if (error != NDR_ERR_SUCCESS)
        return ndr_map_error2ntstatus(error);
    if (debug_enabled(DEBUG_ALL, 10)) {
        DEBUG(10, "messaging_kvs_store:\n");
        ndr_print_debug("array", array);
    }
    return kvs_store(kvs, std::string_view(key), bytes, KVS_REPLACE) == 0
               ? NT_STATUS_OK
               : NT_STATUS_INTERNAL_DB_CORRUPTION;
}

// The process id comes from a file that others write, too. 0 and below are groups of processes.
static bool may_be_signalled(const server_id &pid) { return procid_to_pid(pid) > 0; }

NTSTATUS message_notify(const server_id &pid) {
    if (!may_be_signalled(pid))
        return NT_STATUS_INVALID_PARAMETER;
    const bool become_root = geteuid() != 0;
    if (become_root) {
        save_re_uid();
        set_effective_uid(0);
    }
    const int why = kill(procid_to_pid(pid), SIGUSR1) == 0 ? 0 : errno;
    if (become_root)
        restore_re_uid_fromroot();
    if (why == 0)
        return NT_STATUS_OK;
    DEBUG(2, "message to process %d failed - %s\n", int(procid_to_pid(pid)), strerror(why));
    switch (why) {
    case ESRCH:
        return NT_STATUS_INVALID_HANDLE;
    case EINVAL:
        return NT_STATUS_INVALID_PARAMETER;
    case EPERM:
        return NT_STATUS_ACCESS_DENIED;
    default:
        return NT_STATUS_UNSUCCESSFUL;
    }
}

namespace {

struct queue_lock {
    kvs_context *const kvs;
    const std::string &key;
    const bool held = kvs_chainlock(kvs, std::string_view(key)) == 0;
    ~queue_lock() {
        if (held)
            kvs_chainunlock(kvs, std::string_view(key));
    }
};

struct messaging_kvs_context : messaging_backend {
    explicit messaging_kvs_context(messaging_context *msg_ctx) : msg_ctx(msg_ctx) {}

    messaging_context *const msg_ctx;
    kvs_wrap *wrap = nullptr;
    int received_messages = 0; // signals that were not served yet

    NTSTATUS send(const server_id &dest, uint32_t msg_type, std::span<const uint8_t> data) override;
    NTSTATUS take_queue(messaging_array &array);
    void message_dispatch();
};

} // namespace

NTSTATUS messaging_kvs_context::send(const server_id &dest, uint32_t msg_type,
                                     std::span<const uint8_t> data) {
    if ((!data.data() && !data.empty()) || !may_be_signalled(dest))
        return NT_STATUS_INVALID_PARAMETER;
    kvs_context *kvs = wrap->kvs;
    const std::string key = message_key_pid(dest);
    const queue_lock lock{kvs, key};
    if (!lock.held)
        return NT_STATUS_LOCK_NOT_GRANTED;
    messaging_array array;
    NTSTATUS status = messaging_kvs_fetch(kvs, key, array);
    if (!NT_STATUS_IS_OK(status))
        return status;
    if ((msg_type & MSG_FLAG_LOWPRIORITY) && array.messages.size() > queue_limit) {
        DEBUG(5, "Dropping message for PID %s\n", procid_str_static(dest).c_str());
        return NT_STATUS_INSUFFICIENT_RESOURCES;
    }
    array.messages.push_back(
        {2, msg_type & 0xffff, dest, procid_self(), {data.begin(), data.end()}});
    status = messaging_kvs_store(kvs, key, array);
    if (!NT_STATUS_IS_OK(status))
        return status;
    status = message_notify(dest);
    if (status == NT_STATUS_INVALID_HANDLE) {
        DEBUG(2, "pid %s doesn't exist - deleting messages record\n",
              procid_str_static(dest).c_str());
        kvs_delete(kvs, std::string_view(key));
    }
    return status;
}

NTSTATUS messaging_kvs_context::take_queue(messaging_array &array) {
    const std::string key = message_key_pid(procid_self());
    const queue_lock lock{wrap->kvs, key};
    if (!lock.held)
        return NT_STATUS_LOCK_NOT_GRANTED;
    const NTSTATUS status = messaging_kvs_fetch(wrap->kvs, key, array);
    kvs_delete(wrap->kvs, std::string_view(key)); // also one that cannot be read
    return status;
}

// One signal serves everything that has come so far.
void messaging_kvs_context::message_dispatch() {
    if (received_messages == 0)
        return;
    DEBUG(10, "message_dispatch: received_messages = %d\n", received_messages);
    messaging_array array;
    const NTSTATUS status = take_queue(array);
    if (!NT_STATUS_IS_OK(status)) {
        DEBUG(0, "message_dispatch: failed to retrieve messages: %s\n", nt_errstr(status).c_str());
        return;
    }
    received_messages = 0;
    messaging_context *const to = msg_ctx; // a handler may replace this backend
    for (const messaging_rec &rec : array.messages)
        messaging_dispatch_rec(to, rec);
}

// A message may still come when nobody listens any more, or not yet again after a fork. Its signal
// must not end the process then.
static void survive_late_signals() {
    struct sigaction now;
    if (sigaction(SIGUSR1, nullptr, &now) == 0 && now.sa_handler == SIG_DFL)
        CatchSignal(SIGUSR1, [](int) {});
}

NTSTATUS messaging_kvs_init(HMEM_CTX *mem_ctx, messaging_context *msg_ctx,
                            messaging_backend *&backend) {
    auto *context = hmem_make<messaging_kvs_context>(mem_ctx, msg_ctx);
    const auto fail = [&](const char *what) {
        const int why = errno;
        DEBUG(0, "ERROR: Failed to initialise messages %s: %s\n", what, strerror(why));
        hmem_free(context);
        return map_nt_error_from_unix(why);
    };
    context->wrap = kvs_wrap_open(context, lock_path("messages.kvs").c_str(), 0,
                                  KVS_CLEAR_IF_FIRST | KVS_VOLATILE, O_RDWR | O_CREAT, 0600);
    if (!context->wrap)
        return fail("database");
    survive_late_signals();
    const auto on_signal = [context](evhub_context *, evhub_signal *, int signum, int count,
                                     siginfo_t *) {
        context->received_messages++;
        DEBUG(10, "messaging_kvs_signal_handler: sig[%d] count[%d] msgs[%d]\n", signum, count,
              context->received_messages);
        context->message_dispatch();
    };
    if (!_evhub_add_signal(messaging_event_context(msg_ctx), context, SIGUSR1, 0, on_signal,
                           "messaging_kvs_signal_handler"))
        return fail("signal handler");
    sec_init();
    backend = context;
    return NT_STATUS_OK;
}

NTSTATUS messaging_mkvsd_init(HMEM_CTX *, messaging_context *, messaging_backend *&) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
