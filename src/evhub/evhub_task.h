#pragma once
// Asynchronous operations that read from top to bottom:
//
//     static evhub_task copy_op(evhub_req *req, evhub_context *ev, copy_state &state, int from) {
//         evhub_child sub = async_recv_send(req, ev, from, state.buffer, sizeof state.buffer, 0);
//         co_await sub;
//         int err = 0;
//         state.length = async_recv_recv(sub, err);
//         co_return err;
//     }
//     evhub_req *copy_send(HMEM_CTX *ctx, evhub_context *ev, int from) {
//         return evhub_run(ctx, ev, copy_op, from);
//     }
//
// Rules for operations:
// - Arguments are copies; references, std::string_view and const char * do not compile. Buffers
//   that the caller keeps are pointers.
// - Each path ends with co_return, of 0, an errno value or an NTSTATUS. errno may be 0: give a
//   fallback then, or the failure reads as success.
// - It never frees its own request, calls no synchronous form, and awaits only its own requests.
// - Results lie in the state record; keep nothing else there but descriptors that outlive it. An
//   operation without results has no state.
// - What lies on hmem_tos() dies at the next co_await; no hmem_frame stays open across one.
// - After each co_await look again at what others may have changed.
// - A co_await is a statement of its own or the whole initialiser of one plain variable, and its
//   operand is a name or a call with simple arguments: g++ 12 destroys temporaries of richer
//   expressions twice. .ci/run looks for others.
#include "evhub/evhub_queue.h"
#include "evhub/evhub_req.h"

#include <coroutine>
#include <string_view>
#include <type_traits>

// What an operation may co_return; 0 is success.
struct evhub_end {
    uint64_t error;
    evhub_end(int perrno) : error(uint32_t(perrno)) {}
    evhub_end(NTSTATUS status) : error(uint32_t(status)) {}
};

struct evhub_task {
    struct promise_type;
    std::coroutine_handle<> operation;
};

// Runs an operation up to its first wait. A result that is there already is told on a next turn.
void evhub_req_start(evhub_req *req, evhub_context *ev, evhub_task task);
// Goes on with an operation whose wait is over; only the loop's handlers call it. Does nothing for
// a request without an operation, or whose operation has ended.
void evhub_req_resume(evhub_req *req);
void evhub_req_return(evhub_req *req, evhub_end end);

struct evhub_awaitable { // the base of all that an operation waits for; nothing else wakes it
    evhub_awaitable() = default;
    evhub_awaitable(const evhub_awaitable &) = delete;
    evhub_awaitable &operator=(const evhub_awaitable &) = delete;
};

struct evhub_task::promise_type {
    evhub_req *req;
    evhub_context *ev;

    template <class... A>
    promise_type(evhub_req *request, evhub_context *context, A &...) : req(request), ev(context) {}
    evhub_task get_return_object() {
        return {std::coroutine_handle<promise_type>::from_promise(*this)};
    }
    std::suspend_always initial_suspend() noexcept { return {}; }
    std::suspend_always final_suspend() noexcept { return {}; }
    void return_value(evhub_end end) { evhub_req_return(req, end); }
    void unhandled_exception() { throw; }
};
using evhub_operation = std::coroutine_handle<evhub_task::promise_type>;

// Owns a sub-request. `co_await child` waits for its end.
class evhub_child : public evhub_awaitable {
  public:
    evhub_child(evhub_req *req = nullptr) : req_(req) {}
    ~evhub_child() { reset(); }
    void reset(evhub_req *req = nullptr);
    operator evhub_req *() const { return req_; }

    bool await_ready() const;
    void await_suspend(evhub_operation waiting);
    void await_resume() {}

  private:
    evhub_req *req_;
};

// uint16_t got = co_await evhub_ready(fd, flags): a descriptor is ready.
class evhub_ready : public evhub_awaitable {
  public:
    evhub_ready(int fd, uint16_t flags) : fd_(fd), flags_(flags) {}
    ~evhub_ready() { hmem_free(event_); }

    bool await_ready() const { return false; }
    void await_suspend(evhub_operation waiting);
    uint16_t await_resume() { return flags_; }

  private:
    int fd_;
    uint16_t flags_;
    evhub_fd *event_ = nullptr;
};

// co_await evhub_until(when): a time has come.
class evhub_until : public evhub_awaitable {
  public:
    explicit evhub_until(timeval when) : when_(when) {}
    ~evhub_until() { hmem_free(timer_); }

    bool await_ready() const { return false; }
    void await_suspend(evhub_operation waiting);
    void await_resume() { timer_ = nullptr; }

  private:
    timeval when_;
    evhub_timer *timer_ = nullptr;
};

// co_await evhub_turn(queue): this request is at the head of the queue, until it is freed.
class evhub_turn : public evhub_awaitable {
  public:
    explicit evhub_turn(evhub_queue *queue) : queue_(queue) {}

    bool await_ready() const { return false; }
    void await_suspend(evhub_operation waiting);
    void await_resume() {}

  private:
    evhub_queue *queue_;
};

// evhub_req *which = co_await evhub_first(a, b): one of two requests has ended.
class evhub_first : public evhub_awaitable {
  public:
    evhub_first(evhub_req *a, evhub_req *b) : a_(a), b_(b) {}
    ~evhub_first() { stop(); }

    bool await_ready();
    void await_suspend(evhub_operation waiting);
    evhub_req *await_resume();

  private:
    void stop();
    evhub_req *a_, *b_;
    evhub_req *ended_ = nullptr;
    bool waiting_ = false;
};

// The owner of a new request and the place that made it, for the request's description.
struct evhub_owner {
    HMEM_CTX *ctx;
    evhub_place place;
    template <class C>
        requires std::is_convertible_v<C, HMEM_CTX *>
    evhub_owner(C &&owner, evhub_place here = evhub_place::current()) : ctx(owner), place(here) {}
};

template <class P> // what an operation may take: it outlives its caller
concept evhub_copy = !std::is_reference_v<P> && !std::is_same_v<P, std::string_view> &&
                     !std::is_same_v<P, const char *>;

template <class S, evhub_copy... P, class... A>
evhub_req *evhub_run(evhub_owner owner, evhub_context *ev,
                     evhub_task (*operation)(evhub_req *, evhub_context *, S &, P...),
                     A &&...args) {
    S *state;
    evhub_req *req = _evhub_req_create(owner.ctx, state, owner.place);
    evhub_req_start(req, ev, operation(req, ev, *state, std::forward<A>(args)...));
    return req;
}
template <evhub_copy... P, class... A> // without a state, where the end tells all
evhub_req *evhub_run(evhub_owner owner, evhub_context *ev,
                     evhub_task (*operation)(evhub_req *, evhub_context *, P...), A &&...args) {
    evhub_req *req = evhub_req_make(owner.ctx, owner.place);
    evhub_req_start(req, ev, operation(req, ev, std::forward<A>(args)...));
    return req;
}
