#pragma once
// An asynchronous operation is a pair of functions: NAME_send makes a request and returns at once,
// NAME_recv takes the results out of the ended request. Between them the caller lets the loop run,
// or polls. Freeing a request cancels all that it has under way.
//
// Operations are written as coroutines (evhub/evhub_task.h). A plain request is for what somebody
// else ends: a dispatcher that matches replies, say.
#include "base/ntstatus.h"
#include "evhub/evhub.h"

#include <functional>

struct evhub_req;

enum evhub_req_state {
    EVHUB_REQ_INIT,
    EVHUB_REQ_IN_PROGRESS,
    EVHUB_REQ_DONE,
    EVHUB_REQ_USER_ERROR,
    EVHUB_REQ_TIMED_OUT,
    EVHUB_REQ_NO_MEMORY,
    EVHUB_REQ_RECEIVED,
};

// A plain request with its state record, which `_recv` finds with evhub_req_data.
template <class S>
evhub_req *_evhub_req_create(HMEM_CTX *ctx, S *&state, evhub_place place = evhub_place::current());
template <class S> S &evhub_req_data(evhub_req *req); // panics when the state is of another type
evhub_req *evhub_req_make(HMEM_CTX *ctx, evhub_place place = evhub_place::current()); // without one

// Called once, when the request ends. It may free the request.
void evhub_req_set_callback(evhub_req *req, std::function<void(evhub_req *)> callback);

// Ending a request; the first end holds. The callback runs inside these calls and may free the
// request, so nothing may be done with it afterwards. An error of 0 ends nothing and gives false.
void _evhub_req_done(evhub_req *req, evhub_place place = evhub_place::current());
bool _evhub_req_error(evhub_req *req, uint64_t error, evhub_place place = evhub_place::current());
bool _evhub_req_nomem(const void *block, evhub_req *req,
                      evhub_place place = evhub_place::current());
bool evhub_req_nterror(evhub_req *req, NTSTATUS status, evhub_place place = evhub_place::current());
void _evhub_req_notify_callback(evhub_req *req, evhub_place place = evhub_place::current());

// For a request that ended inside its own `_send`: its caller hears of it on a next turn.
evhub_req *evhub_req_post(evhub_req *req, evhub_context *ev);

// The request ends as timed out when `end` comes first. A new end time replaces the old one.
bool evhub_req_set_endtime(evhub_req *req, evhub_context *ev, timeval end);
bool evhub_req_set_timeout(evhub_req *req, evhub_context *ev, uint32_t milliseconds); // from now
timeval evhub_req_endtime(const evhub_req *req); // as last set, or zero

bool evhub_req_is_in_progress(const evhub_req *req);
// False for success. True otherwise, also for a request in progress and for a received one; `error`
// is set for a user error only.
bool evhub_req_is_error(const evhub_req *req, evhub_req_state &state, uint64_t &error);
// The same in the caller's kind of error: what stands for a time-out, and so on.
template <class E>
bool evhub_req_failed(const evhub_req *req, E &error, E timed_out, E no_memory, E other);
bool evhub_req_is_unix_error(const evhub_req *req, int &perrno);   // ETIMEDOUT after the end time
bool evhub_req_is_nterror(const evhub_req *req, NTSTATUS &status); // NT_STATUS_IO_TIMEOUT then
NTSTATUS evhub_req_simple_recv_ntstatus(const evhub_req *req);     // leaves the request unreceived
// The same for a _recv whose result is the whole state record: moves it out on success.
template <class S> NTSTATUS evhub_req_take(evhub_req *req, S &result);

// The results are taken: releases the state record and all that is still under way.
void evhub_req_received(evhub_req *req);

// Runs the loop until the request has ended, for synchronous forms; false when the loop fails.
bool evhub_req_poll(evhub_req *req, evhub_context *ev);

void evhub_req_set_cancel_fn(evhub_req *req, std::function<bool(evhub_req *)> cancel);
bool _evhub_req_cancel(evhub_req *req, evhub_place place = evhub_place::current());
void evhub_req_set_print_fn(evhub_req *req, std::function<std::string(evhub_req *)> print);
std::string evhub_req_print(evhub_req *req);
std::string evhub_req_default_print(evhub_req *req);

// Calls a function that may take long: at once, on this thread; the request ends on the next turn.
struct fncall_context;
fncall_context *fncall_context_init(HMEM_CTX *ctx, int max_threads);
evhub_req *fncall_send(HMEM_CTX *ctx, evhub_context *ev, fncall_context *fncalls,
                       const std::function<void()> &function);
int fncall_recv(evhub_req *req, int &perrno);

// Behind the templates.
void evhub_req_set_state(evhub_req *req, void *state);
void *evhub_req_get_state(evhub_req *req);
bool evhub_req_will_call_back(const evhub_req *req); // in progress, or ended and not yet told

template <class S> evhub_req *_evhub_req_create(HMEM_CTX *ctx, S *&state, evhub_place place) {
    evhub_req *req = evhub_req_make(ctx, place);
    state = hmem_make<S>(req);
    evhub_req_set_state(req, state);
    return req;
}

template <class E>
bool evhub_req_failed(const evhub_req *req, E &error, E timed_out, E no_memory, E other) {
    evhub_req_state state;
    uint64_t code = 0;
    if (!evhub_req_is_error(req, state, code))
        return false;
    error = state == EVHUB_REQ_USER_ERROR  ? E(uint32_t(code))
            : state == EVHUB_REQ_TIMED_OUT ? timed_out
            : state == EVHUB_REQ_NO_MEMORY ? no_memory
                                           : other;
    return true;
}

template <class S> S &evhub_req_data(evhub_req *req) {
    return *hmem_get_type_abort<S>(evhub_req_get_state(req));
}

template <class S> NTSTATUS evhub_req_take(evhub_req *req, S &result) {
    const NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (status == NT_STATUS_OK)
        result = std::move(evhub_req_data<S>(req));
    return status;
}
