#include "evhub/evhub_req.h"

#include "base/fault.h"
#include "base/format.h"
#include "base/frame.h"
#include "base/time.h"
#include "evhub/evhub_task.h"

#include <cerrno>

struct evhub_req {
    evhub_place created;
    evhub_place finished = {};
    evhub_req_state state = EVHUB_REQ_IN_PROGRESS;
    uint64_t error = 0;
    void *data = nullptr; // the state record, a child
    std::function<void(evhub_req *)> callback = {};
    std::function<bool(evhub_req *)> cancel = {};
    std::function<std::string(evhub_req *)> print = {};
    evhub_immediate *trigger = nullptr; // tells the end from the loop
    bool posted = false;                // and has still to do so
    evhub_timer *timer = nullptr;       // the end time
    timeval end = timeval_zero();

    std::coroutine_handle<> operation = nullptr;
    bool running = false;  // inside resume(): the operation cannot be destroyed now
    bool unwanted = false; // freed meanwhile
    bool returned = false;
    uint64_t result = 0;
};

// The operation's locals free what is under way: that must happen while the request's children
// live.
static void destroy_operation(evhub_req *req) {
    if (const auto operation = std::exchange(req->operation, nullptr))
        operation.destroy();
}

static int req_destructor(evhub_req *req) {
    if (req->running) {
        req->callback = nullptr;
        req->unwanted = true; // evhub_req_resume frees it
        return -1;
    }
    destroy_operation(req);
    return 0;
}

evhub_req *evhub_req_make(HMEM_CTX *ctx, evhub_place place) {
    auto *req = hmem_make<evhub_req>(ctx, place);
    hmem_set_destructor(req, req_destructor);
    return req;
}

void evhub_req_set_state(evhub_req *req, void *state) { req->data = state; }
void *evhub_req_get_state(evhub_req *req) { return req->data; }

// ---- the end

void evhub_req_set_callback(evhub_req *req, std::function<void(evhub_req *)> callback) {
    req->callback = std::move(callback);
}

void _evhub_req_notify_callback(evhub_req *req, evhub_place place) {
    req->finished = place;
    if (const auto callback = std::exchange(req->callback, nullptr))
        callback(req); // which may free the request
}

// The first end holds. Nothing may touch the request after this.
static void finish(evhub_req *req, evhub_req_state state, uint64_t error, evhub_place place) {
    if (req->state != EVHUB_REQ_IN_PROGRESS)
        return;
    req->state = state;
    req->error = error;
    hmem_free(std::exchange(req->timer, nullptr));
    if (!req->running)
        destroy_operation(req);
    _evhub_req_notify_callback(req, place);
}

void _evhub_req_done(evhub_req *req, evhub_place place) { finish(req, EVHUB_REQ_DONE, 0, place); }

bool _evhub_req_error(evhub_req *req, uint64_t error, evhub_place place) {
    if (error != 0)
        finish(req, EVHUB_REQ_USER_ERROR, error, place);
    return error != 0;
}

bool _evhub_req_nomem(const void *block, evhub_req *req, evhub_place place) {
    if (!block)
        finish(req, EVHUB_REQ_NO_MEMORY, 0, place);
    return !block;
}

bool evhub_req_nterror(evhub_req *req, NTSTATUS status, evhub_place place) {
    return _evhub_req_error(req, NT_STATUS_V(status), place);
}

evhub_req *evhub_req_post(evhub_req *req, evhub_context *ev) {
    if (!req->trigger)
        req->trigger = _evhub_create_immediate(req);
    req->posted = true;
    const auto tell = [req](evhub_context *, evhub_immediate *) {
        req->posted = false;
        _evhub_req_notify_callback(req, req->finished);
    };
    _evhub_schedule_immediate(req->trigger, ev, tell, "evhub_req_trigger");
    return req;
}

bool evhub_req_set_endtime(evhub_req *req, evhub_context *ev, timeval end) {
    hmem_free(std::exchange(req->timer, nullptr));
    if (req->state != EVHUB_REQ_IN_PROGRESS)
        return true;
    const auto timed_out = [req](evhub_context *, evhub_timer *, timeval) {
        finish(req, EVHUB_REQ_TIMED_OUT, 0, evhub_place::current());
    };
    req->timer = _evhub_add_timer(ev, req, end, timed_out, "evhub_req_timedout");
    req->end = end;
    return true;
}

timeval evhub_req_endtime(const evhub_req *req) { return req->end; }

bool evhub_req_set_timeout(evhub_req *req, evhub_context *ev, uint32_t milliseconds) {
    return evhub_req_set_endtime(
        req, ev, timeval_current_ofs(milliseconds / 1000, milliseconds % 1000 * 1000));
}

void evhub_req_received(evhub_req *req) {
    if (req->running)
        smb_panic("evhub_req_received: the operation is running");
    destroy_operation(req);
    hmem_free(std::exchange(req->data, nullptr));
    hmem_free(std::exchange(req->trigger, nullptr));
    hmem_free(std::exchange(req->timer, nullptr));
    req->posted = false;
    req->print = nullptr;
    req->state = EVHUB_REQ_RECEIVED;
}

bool evhub_req_poll(evhub_req *req, evhub_context *ev) {
    while (evhub_req_is_in_progress(req))
        if (_evhub_loop_once(ev) != 0)
            return false;
    return true;
}

// ---- what became of it

bool evhub_req_is_in_progress(const evhub_req *req) { return req->state == EVHUB_REQ_IN_PROGRESS; }
bool evhub_req_will_call_back(const evhub_req *req) {
    return req->posted || evhub_req_is_in_progress(req);
}

bool evhub_req_is_error(const evhub_req *req, evhub_req_state &state, uint64_t &error) {
    if (req->state == EVHUB_REQ_DONE)
        return false;
    state = req->state;
    if (state == EVHUB_REQ_USER_ERROR)
        error = req->error;
    return true;
}

bool evhub_req_is_unix_error(const evhub_req *req, int &perrno) {
    return evhub_req_failed(req, perrno, ETIMEDOUT, ENOMEM, EINVAL);
}

bool evhub_req_is_nterror(const evhub_req *req, NTSTATUS &status) {
    return evhub_req_failed(req, status, NT_STATUS_IO_TIMEOUT, NT_STATUS_NO_MEMORY,
                            NT_STATUS_INTERNAL_ERROR);
}

NTSTATUS evhub_req_simple_recv_ntstatus(const evhub_req *req) {
    NTSTATUS status = NT_STATUS_OK;
    (void)evhub_req_is_nterror(req, status);
    return status;
}

void evhub_req_set_cancel_fn(evhub_req *req, std::function<bool(evhub_req *)> cancel) {
    req->cancel = std::move(cancel);
}
bool _evhub_req_cancel(evhub_req *req, evhub_place) { return req->cancel && req->cancel(req); }

void evhub_req_set_print_fn(evhub_req *req, std::function<std::string(evhub_req *)> print) {
    req->print = std::move(print);
}
std::string evhub_req_print(evhub_req *req) {
    return req->print ? req->print(req) : evhub_req_default_print(req);
}
std::string evhub_req_default_print(evhub_req *req) {
    const auto error = static_cast<unsigned long long>(req->error);
    return format_string(
        "evhub_req[%p/%s:%u]: state[%d] error[%lld (0x%llX)]  state[%s (%p)] timer[%p]",
        static_cast<void *>(req), req->created.file_name(), req->created.line(), int(req->state),
        static_cast<long long>(error), error, req->data ? hmem_get_name(req->data) : "NULL",
        req->data, static_cast<void *>(req->timer));
}

// ---- operations

void evhub_req_return(evhub_req *req, evhub_end end) {
    req->returned = true;
    req->result = end.error;
}

void evhub_req_start(evhub_req *req, evhub_context *ev, evhub_task task) {
    req->operation = task.operation;
    evhub_req_resume(req);
    if (!evhub_req_is_in_progress(req))
        evhub_req_post(req, ev);
}

void evhub_req_resume(evhub_req *req) {
    if (!req->operation)
        return;
    if (req->running)
        smb_panic("evhub_req_resume: the operation is running");
    {
        struct mark {
            bool &running;
            explicit mark(bool &flag) : running(flag) { running = true; }
            ~mark() { running = false; }
        } mark(req->running);
        hmem_frame frame;
        req->operation.resume();
        if (hmem_tos() != frame)
            smb_panic("an operation left a memory frame open while it waits");
    }
    if (req->unwanted) {
        hmem_free(req);
    } else if (req->state != EVHUB_REQ_IN_PROGRESS) { // somebody else ended it meanwhile
        destroy_operation(req);
    } else if (req->operation.done()) {
        if (!req->returned)
            smb_panic("an operation ended without a result");
        finish(req, req->result ? EVHUB_REQ_USER_ERROR : EVHUB_REQ_DONE, req->result, req->created);
    }
}

// ---- function calls

struct fncall_context {};

fncall_context *fncall_context_init(HMEM_CTX *ctx, int) { return hmem_make<fncall_context>(ctx); }

evhub_req *fncall_send(HMEM_CTX *ctx, evhub_context *ev, fncall_context *,
                       const std::function<void()> &function) {
    evhub_req *req = evhub_req_make(ctx);
    function();
    _evhub_req_done(req);
    return evhub_req_post(req, ev);
}

int fncall_recv(evhub_req *, int &) { return 0; }
