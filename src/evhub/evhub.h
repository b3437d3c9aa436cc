#pragma once
// The event loop that carries all network work of a process: descriptors, timers, signals and
// immediates hang on one context, and each turn of the loop does one unit of work. One thread.
//
// An event is a child of the memory context it is made on, or of the event context when that is
// null; freeing it removes it, also from inside a handler. What a handler captures must live at
// least as long as its event: make the event a child of it. No handler frees the context that runs
// it. Handler names serve the logs only.
#include "base/hmem.h"
#include "base/time.h"

#include <csignal>
#include <cstdarg>
#include <cstdint>
#include <functional>
#include <source_location>
#include <string>
#include <vector>

struct evhub_context;
struct evhub_fd;
struct evhub_timer;
struct evhub_immediate;
struct evhub_signal;

enum : uint16_t { EVHUB_FD_READ = 1, EVHUB_FD_WRITE = 2 };

using evhub_place = std::source_location;
using evhub_fd_handler = std::function<void(evhub_context *, evhub_fd *, uint16_t ready)>;
using evhub_fd_close_fn = std::function<void(evhub_context *, evhub_fd *, int fd)>;
using evhub_timer_handler = std::function<void(evhub_context *, evhub_timer *, timeval now)>;
using evhub_immediate_handler = std::function<void(evhub_context *, evhub_immediate *)>;
using evhub_signal_handler =
    std::function<void(evhub_context *, evhub_signal *, int signum, int count, siginfo_t *)>;

// The context that all of this program's work runs on. `evhub_context_init` takes the default
// backend ("standard" until v3_evhub_context_init made "v3" the default); an unknown name, or a
// backend that cannot start, gives null.
evhub_context *v3_evhub_context_init(HMEM_CTX *ctx);
evhub_context *evhub_context_init(HMEM_CTX *ctx);
evhub_context *evhub_context_init_byname(HMEM_CTX *ctx, const char *name);
void evhub_set_default_backend(const char *name);
std::vector<std::string> evhub_backend_list();

// Descriptor events. The descriptor stays the caller's unless a close function is set.
evhub_fd *_evhub_add_fd(evhub_context *ev, HMEM_CTX *ctx, int fd, uint16_t flags,
                        evhub_fd_handler handler, const char *handler_name,
                        evhub_place place = evhub_place::current());
uint16_t evhub_fd_get_flags(evhub_fd *event);
void evhub_fd_set_flags(evhub_fd *event, uint16_t flags);
void evhub_fd_set_close_fn(evhub_fd *event, evhub_fd_close_fn close_fn);
void evhub_fd_set_auto_close(evhub_fd *event);

// Timers run once, at the wall-clock time `due` or as soon as possible when it is zero, in the
// order of their times and then of their making. The loop frees a timer after its handler.
evhub_timer *_evhub_add_timer(evhub_context *ev, HMEM_CTX *ctx, timeval due,
                              evhub_timer_handler handler, const char *handler_name,
                              evhub_place place = evhub_place::current());

// An immediate runs on a next turn, before anything that waits. It can be scheduled again and
// again; scheduling it while it waits moves it to the end, a null handler cancels it.
evhub_immediate *_evhub_create_immediate(HMEM_CTX *ctx, evhub_place place = evhub_place::current());
void _evhub_schedule_immediate(evhub_immediate *immediate, evhub_context *ev,
                               evhub_immediate_handler handler, const char *handler_name,
                               evhub_place place = evhub_place::current());

// Signals are delivered by the loop, where handlers may do anything: once with the number of
// signals that came, or with SA_SIGINFO once for each of them. The first event of a signal decides
// the flags of the installed action. Null and EINVAL for a number that cannot be caught.
evhub_signal *_evhub_add_signal(evhub_context *ev, HMEM_CTX *ctx, int signum, int sa_flags,
                                evhub_signal_handler handler, const char *handler_name,
                                evhub_place place = evhub_place::current());
bool evhub_signal_support(evhub_context *ev);

// One turn: 0, or -1 with errno. A turn inside a handler needs evhub_loop_allow_nesting.
int _evhub_loop_once(evhub_context *ev, evhub_place place = evhub_place::current());
int _evhub_loop_until(evhub_context *ev, const std::function<bool()> &finished,
                      evhub_place place = evhub_place::current());
// Until no events are left.
int _evhub_loop_wait(evhub_context *ev, evhub_place place = evhub_place::current());

void evhub_loop_allow_nesting(evhub_context *ev);
// The hook runs before and after each turn; what is not 0 replaces the turn or its result. `slot`
// starts as null and is the same for both calls. One hook for each context.
using evhub_nesting_hook = int (*)(evhub_context *, void *private_data, uint32_t level, bool begin,
                                   void *&slot, evhub_place place);
void evhub_loop_set_nesting_hook(evhub_context *ev, evhub_nesting_hook hook, void *private_data);

// What the loop has to tell: nothing is formatted unless a function is set. errno survives.
enum evhub_debug_level {
    EVHUB_DEBUG_FATAL,
    EVHUB_DEBUG_ERROR,
    EVHUB_DEBUG_WARNING,
    EVHUB_DEBUG_TRACE
};
using evhub_debug_fn = std::function<void(evhub_debug_level, const char *format, va_list)>;
int evhub_set_debug(evhub_context *ev, evhub_debug_fn debug);
int evhub_set_debug_stderr(evhub_context *ev);
void evhub_debug(evhub_context *ev, evhub_debug_level level, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
// For misuse of the loop; abort() without one.
void evhub_set_abort_fn(void (*fn)(const char *reason));
