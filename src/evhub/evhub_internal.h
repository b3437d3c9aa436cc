#pragma once
// What the files of the loop share: contexts, events and backends.
#include "base/system.h"
#include "evhub/evhub.h"

#include <list>
#include <map>
#include <memory>

struct evhub_fd {
    evhub_context *ev; // null once detached, as in all events
    int fd;
    uint16_t flags;
    std::shared_ptr<evhub_fd_handler> handler; // shared with a call that may free the event
    const char *handler_name;
    evhub_place place;
    evhub_fd_close_fn close_fn = {};
    std::list<evhub_fd *>::iterator position = {};
    uint16_t additional_flags = 0; // the backend's
};

struct evhub_timer {
    evhub_context *ev;
    evhub_timer_handler handler;
    const char *handler_name;
    evhub_place place;
    std::multimap<timeval, evhub_timer *>::iterator position = {};
};

struct evhub_immediate {
    evhub_place create_place;
    evhub_context *ev = nullptr; // null while not scheduled
    evhub_immediate_handler handler = {};
    const char *handler_name = nullptr;
    evhub_place schedule_place = {};
    std::list<evhub_immediate *>::iterator position = {};
};

struct evhub_signal {
    evhub_context *ev;
    int signum;
    int sa_flags;
    std::shared_ptr<evhub_signal_handler> handler;
    const char *handler_name;
    evhub_place place;
    std::list<evhub_signal *>::iterator position = {};
};

inline bool operator<(const timeval &a, const timeval &b) { return timeval_compare(a, b) < 0; }

class evhub_backend_ops;

struct evhub_context {
    evhub_backend_ops *ops;
    std::list<evhub_fd *> fds = {};                    // newest first
    std::multimap<timeval, evhub_timer *> timers = {}; // of one time: the oldest first
    std::list<evhub_immediate *> immediates = {};
    std::list<evhub_signal *> signals = {};
    void *additional_data = nullptr; // the backend's record, a child of the context
    evhub_debug_fn debug = {};
    bool nesting_allowed = false;
    uint32_t nesting_level = 0;
    evhub_nesting_hook nesting_hook = nullptr;
    void *nesting_private = nullptr;
};

// ---- the common operations of all backends

evhub_fd *evhub_common_add_fd(evhub_context *ev, HMEM_CTX *ctx, int fd, uint16_t flags,
                              evhub_fd_handler handler, const char *handler_name,
                              evhub_place place);
int evhub_common_fd_destructor(evhub_fd *event);
void evhub_common_fd_set_close_fn(evhub_fd *event, evhub_fd_close_fn close_fn);
uint16_t evhub_common_fd_get_flags(evhub_fd *event);
void evhub_common_fd_set_flags(evhub_fd *event, uint16_t flags);
evhub_timer *evhub_common_add_timer(evhub_context *ev, HMEM_CTX *ctx, timeval due,
                                    evhub_timer_handler handler, const char *handler_name,
                                    evhub_place place);
void evhub_common_schedule_immediate(evhub_immediate *immediate, evhub_context *ev,
                                     evhub_immediate_handler handler, const char *handler_name,
                                     evhub_place place);
evhub_signal *evhub_common_add_signal(evhub_context *ev, HMEM_CTX *ctx, int signum, int sa_flags,
                                      evhub_signal_handler handler, const char *handler_name,
                                      evhub_place place);
int evhub_common_loop_wait(evhub_context *ev, evhub_place place);

// The pieces of a turn; each is true when it ran something.
bool evhub_common_check_signal(evhub_context *ev);
bool evhub_common_loop_immediate(evhub_context *ev);
bool evhub_common_loop_timer(evhub_context *ev);
// Zero: a timer ran. Otherwise how long to wait for the next one.
timeval evhub_common_loop_timer_delay(evhub_context *ev);
bool evhub_make_signal_pipe();

int evhub_common_context_destructor(evhub_context *ev); // detaches all events
void evhub_cleanup_pending_signal_handlers(evhub_signal *event);

// ---- backends

class evhub_backend_ops {
  public:
    virtual ~evhub_backend_ops() = default;
    virtual int context_init(evhub_context *) { return 0; }
    virtual evhub_fd *add_fd(evhub_context *ev, HMEM_CTX *ctx, int fd, uint16_t flags,
                             evhub_fd_handler handler, const char *handler_name,
                             evhub_place place) {
        return evhub_common_add_fd(ev, ctx, fd, flags, std::move(handler), handler_name, place);
    }
    virtual void set_fd_close_fn(evhub_fd *event, evhub_fd_close_fn close_fn) {
        evhub_common_fd_set_close_fn(event, std::move(close_fn));
    }
    virtual uint16_t get_fd_flags(evhub_fd *event) { return evhub_common_fd_get_flags(event); }
    virtual void set_fd_flags(evhub_fd *event, uint16_t flags) {
        evhub_common_fd_set_flags(event, flags);
    }
    virtual evhub_timer *add_timer(evhub_context *ev, HMEM_CTX *ctx, timeval due,
                                   evhub_timer_handler handler, const char *handler_name,
                                   evhub_place place) {
        return evhub_common_add_timer(ev, ctx, due, std::move(handler), handler_name, place);
    }
    virtual void schedule_immediate(evhub_immediate *immediate, evhub_context *ev,
                                    evhub_immediate_handler handler, const char *handler_name,
                                    evhub_place place) {
        evhub_common_schedule_immediate(immediate, ev, std::move(handler), handler_name, place);
    }
    virtual evhub_signal *add_signal(evhub_context *ev, HMEM_CTX *ctx, int signum, int sa_flags,
                                     evhub_signal_handler handler, const char *handler_name,
                                     evhub_place place) {
        return evhub_common_add_signal(ev, ctx, signum, sa_flags, std::move(handler), handler_name,
                                       place);
    }
    virtual int loop_once(evhub_context *ev, evhub_place place) = 0;
    virtual int loop_wait(evhub_context *ev, evhub_place place) {
        return evhub_common_loop_wait(ev, place);
    }
};

// The operations must live as long as the process. A name that is taken keeps its first ones.
bool evhub_register_backend(const char *name, evhub_backend_ops &ops);
void evhub_register_builtin_backends();
bool evhub_select_init();
bool evhub_standard_init();
bool evhub_epoll_init();

void evhub_call_abort(const std::string &reason);
