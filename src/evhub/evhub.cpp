/*
 * Keeps the events of a context and runs them. The public calls go through the `ops` table of the
 * backend that was chosen by name, while the evhub_common_ functions work on the context's own
 * lists of descriptors, timers, immediates and signals. An event holds its position in its list
 * and a pointer `ev` back to the context. A null `ev` means that the event is in no list, and
 * destructors and accessors test it before they touch the context. Single turns and
 * evhub_loop_until pass through nested(), which counts the depth and calls the nesting hook.
 */
#include "evhub/evhub.h"

#include "base/debug.h"
#include "base/keep_errno.h"
#include "evhub/evhub_internal.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

// ---- backends and contexts

struct backend_entry {
    std::string name;
    // Not copied: the table must outlive every context made with it.
    evhub_backend_ops *ops;
};

static std::vector<backend_entry> &backends() { // the one registered last comes first
    // Made on first use, so that a backend can register while static objects are still being set
    // up, and never freed, so that it is still there at exit.
    static auto *list = new std::vector<backend_entry>;
    return *list;
}
static std::string default_backend = "standard";

// The first registration of a name wins. A later one changes nothing and still returns true.
bool evhub_register_backend(const char *name, evhub_backend_ops &ops) {
    for (const backend_entry &known : backends())
        if (known.name == name)
            return true;
    backends().insert(backends().begin(), {name, &ops});
    return true;
}

// Runs again for each new context and each listing, so the init functions must bear repetition.
// evhub_register_backend does, because it skips names it knows.
void evhub_register_builtin_backends() {
    evhub_select_init();
    evhub_standard_init();
    evhub_epoll_init();
}

// Affects contexts made later. The name is not checked here; an unknown one shows when
// evhub_context_init returns null.
void evhub_set_default_backend(const char *name) { default_backend = name; }

std::vector<std::string> evhub_backend_list() {
    evhub_register_builtin_backends();
    std::vector<std::string> names;
    for (const backend_entry &known : backends())
        names.push_back(known.name);
    return names;
}

evhub_context *evhub_context_init_byname(HMEM_CTX *ctx, const char *name) {
    evhub_register_builtin_backends();
    const std::string wanted = name ? name : default_backend;
    for (const backend_entry &known : backends()) {
        if (known.name != wanted)
            continue;
        auto *ev = hmem_make<evhub_context>(ctx, known.ops);
        // Set before the backend starts, so that freeing a context whose start failed also
        // detaches any events the backend had already added.
        hmem_set_destructor(ev, evhub_common_context_destructor);
        if (ev->ops->context_init(ev) == 0)
            return ev;
        hmem_free(ev);
        // A backend that cannot start is not replaced by another one; the caller gets null.
        break;
    }
    return nullptr;
}

evhub_context *evhub_context_init(HMEM_CTX *ctx) { return evhub_context_init_byname(ctx, nullptr); }

// Cuts the ties to events that may hang on other memory contexts and be freed later. With `ev`
// null their destructors leave the lists alone, which by then are gone.
int evhub_common_context_destructor(evhub_context *ev) {
    for (evhub_fd *event : ev->fds)
        event->ev = nullptr;
    for (const auto &[due, timer] : ev->timers)
        timer->ev = nullptr;
    for (evhub_immediate *immediate : ev->immediates)
        immediate->ev = nullptr;
    for (evhub_signal *event : ev->signals) {
        event->ev = nullptr;
        // A signal event can also have deliveries waiting, which must not outlast the context.
        evhub_cleanup_pending_signal_handlers(event);
    }
    ev->fds.clear();
    ev->timers.clear();
    ev->immediates.clear();
    ev->signals.clear();
    return 0;
}

// ---- descriptor events

evhub_fd *evhub_common_add_fd(evhub_context *ev, HMEM_CTX *ctx, int fd, uint16_t flags,
                              evhub_fd_handler handler, const char *handler_name,
                              evhub_place place) {
    // Shared, so that whoever runs the handler can hold on to it. A handler may free its own
    // event, and the function must not be destroyed while it runs.
    auto shared = std::make_shared<evhub_fd_handler>(std::move(handler));
    auto *event =
        hmem_make<evhub_fd>(ctx ? ctx : ev, ev, fd, flags, std::move(shared), handler_name, place);
    // The newest event goes to the front. The iterator lets the destructor remove the event
    // without a search.
    event->position = ev->fds.insert(ev->fds.begin(), event);
    hmem_set_destructor(event, evhub_common_fd_destructor);
    return event;
}

// Takes the event out of the list before closing, so that the context never lists a descriptor
// number that is closed and may be in use again.
int evhub_common_fd_destructor(evhub_fd *event) {
    if (event->ev)
        event->ev->fds.erase(event->position);
    if (event->close_fn) {
        // The context passed here is null when it was freed before the event, so a close function
        // must not rely on it.
        event->close_fn(event->ev, event, event->fd);
        event->fd = -1;
    }
    return 0;
}

void evhub_common_fd_set_close_fn(evhub_fd *event, evhub_fd_close_fn close_fn) {
    event->close_fn = std::move(close_fn);
}
uint16_t evhub_common_fd_get_flags(evhub_fd *event) { return event->flags; }
void evhub_common_fd_set_flags(evhub_fd *event, uint16_t flags) { event->flags = flags; }

evhub_fd *_evhub_add_fd(evhub_context *ev, HMEM_CTX *ctx, int fd, uint16_t flags,
                        evhub_fd_handler handler, const char *handler_name, evhub_place place) {
    return ev->ops->add_fd(ev, ctx, fd, flags, std::move(handler), handler_name, place);
}

// A null event, or one whose context is gone, counts as having no flags; the setters below ignore
// such events in the same way.
uint16_t evhub_fd_get_flags(evhub_fd *event) {
    return event && event->ev ? event->ev->ops->get_fd_flags(event) : 0;
}

void evhub_fd_set_flags(evhub_fd *event, uint16_t flags) {
    if (event && event->ev)
        event->ev->ops->set_fd_flags(event, flags);
}

// On an event without a context the function is dropped, and the descriptor remains the caller's
// to close.
void evhub_fd_set_close_fn(evhub_fd *event, evhub_fd_close_fn close_fn) {
    if (event && event->ev)
        event->ev->ops->set_fd_close_fn(event, std::move(close_fn));
}

static void evhub_close_fd_fn(evhub_context *, evhub_fd *, int fd) { close(fd); }
// Hands the descriptor over to the event: freeing the event closes it, and the caller must not.
void evhub_fd_set_auto_close(evhub_fd *event) { evhub_fd_set_close_fn(event, evhub_close_fd_fn); }

// ---- timers

static int timer_destructor(evhub_timer *timer) {
    evhub_debug(timer->ev, EVHUB_DEBUG_TRACE, "Destroying timer event %p \"%s\"\n",
                static_cast<void *>(timer), timer->handler_name);
    // `ev` is null when the context is gone or the loop has already taken the timer out to run it.
    if (timer->ev)
        timer->ev->timers.erase(timer->position);
    return 0;
}

evhub_timer *evhub_common_add_timer(evhub_context *ev, HMEM_CTX *ctx, timeval due,
                                    evhub_timer_handler handler, const char *handler_name,
                                    evhub_place place) {
    auto *timer =
        hmem_make<evhub_timer>(ctx ? ctx : ev, ev, std::move(handler), handler_name, place);
    // The map is ordered by time and puts equal times behind those already there, so timers due
    // together run in the order they were made.
    timer->position = ev->timers.emplace(due, timer);
    hmem_set_destructor(timer, timer_destructor);
    evhub_debug(ev, EVHUB_DEBUG_TRACE, "Added timed event \"%s\": %p\n", handler_name,
                static_cast<void *>(timer));
    return timer;
}

evhub_timer *_evhub_add_timer(evhub_context *ev, HMEM_CTX *ctx, timeval due,
                              evhub_timer_handler handler, const char *handler_name,
                              evhub_place place) {
    return ev->ops->add_timer(ev, ctx, due, std::move(handler), handler_name, place);
}

// Runs the first timer if it is due. Without a parent and with a destructor that refuses, it
// outlives whatever its handler frees, itself included.
bool evhub_common_loop_timer(evhub_context *ev) {
    if (ev->timers.empty())
        return false;
    // Copied out of the map, because the erase below destroys the entry.
    const auto [due, timer] = *ev->timers.begin();
    const timeval now = timeval_current();
    // A timer due exactly now runs. A zero time lies in the past and so is due at the first look.
    if (now < due)
        return false;
    DEBUG(10, "Running timed event \"%s\" %p\n", timer->handler_name, static_cast<void *>(timer));
    // Removed before the handler runs: a nested turn inside the handler must not find this timer
    // and run it a second time.
    ev->timers.erase(timer->position);
    timer->ev = nullptr;
    hmem_set_destructor(timer, [](evhub_timer *) { return -1; });
    hmem_steal(nullptr, timer);
    timer->handler(ev, timer, now);
    evhub_debug(ev, EVHUB_DEBUG_TRACE, "Ending timer event %p \"%s\"\n", static_cast<void *>(timer),
                timer->handler_name);
    // Lifts the refusal again; with the other destructor in place hmem_free would leave the timer
    // alive.
    hmem_set_destructor(timer, nullptr);
    hmem_free(timer);
    return true;
}

// Tells how long a turn may sleep, and runs a due timer on the way. Without timers that is 30
// seconds. After running one it is zero, so the turn does not wait any more. Otherwise it is the
// time to the first timer: 2 seconds if that is due at 12 and it is now 10.
timeval evhub_common_loop_timer_delay(evhub_context *ev) {
    if (ev->timers.empty())
        return timeval_set(30, 0);
    if (evhub_common_loop_timer(ev))
        return timeval_zero();
    // The map cannot be empty here: it was not above, and no handler has run since.
    return timeval_until(timeval_current(), ev->timers.begin()->first);
}

// ---- immediates

static void detach(evhub_immediate *immediate) {
    // Needs an immediate that is scheduled, and must come before `ev` is cleared, since the list
    // is reached through it.
    immediate->ev->immediates.erase(immediate->position);
    immediate->ev = nullptr;
}

// Serves both as the destructor and as the cancel step of scheduling. On an immediate that is not
// waiting it does nothing, so it can be called at any time.
static int evhub_immediate_unschedule(evhub_immediate *immediate) {
    if (!immediate->ev)
        return 0;
    evhub_debug(immediate->ev, EVHUB_DEBUG_TRACE, "Cancel immediate event %p \"%s\"\n",
                static_cast<void *>(immediate), immediate->handler_name);
    detach(immediate);
    // Frees what the handler captured now, not when the immediate is next scheduled or freed.
    immediate->handler = nullptr;
    return 0;
}

evhub_immediate *_evhub_create_immediate(HMEM_CTX *ctx, evhub_place place) {
    auto *immediate = hmem_make<evhub_immediate>(ctx, place);
    hmem_set_destructor(immediate, evhub_immediate_unschedule);
    return immediate;
}

void evhub_common_schedule_immediate(evhub_immediate *immediate, evhub_context *ev,
                                     evhub_immediate_handler handler, const char *handler_name,
                                     evhub_place place) {
    // Leaves the old place first, which may be in another context. An immediate is thus in one
    // list at most, and scheduling it again moves it to the end.
    evhub_immediate_unschedule(immediate);
    // The cancel above has already done the work for a null handler.
    if (!handler)
        return;
    immediate->ev = ev;
    immediate->handler = std::move(handler);
    immediate->handler_name = handler_name;
    immediate->schedule_place = place;
    // New ones go to the end and evhub_common_loop_immediate takes from the front, so they run in
    // the order they were scheduled.
    immediate->position = ev->immediates.insert(ev->immediates.end(), immediate);
    evhub_debug(ev, EVHUB_DEBUG_TRACE, "Schedule immediate event \"%s\": %p\n", handler_name,
                static_cast<void *>(immediate));
}

void _evhub_schedule_immediate(evhub_immediate *immediate, evhub_context *ev,
                               evhub_immediate_handler handler, const char *handler_name,
                               evhub_place place) {
    ev->ops->schedule_immediate(immediate, ev, std::move(handler), handler_name, place);
}

bool evhub_common_loop_immediate(evhub_context *ev) {
    if (ev->immediates.empty())
        return false;
    evhub_immediate *immediate = ev->immediates.front();
    evhub_debug(ev, EVHUB_DEBUG_TRACE, "Run immediate event \"%s\": %p\n", immediate->handler_name,
                static_cast<void *>(immediate));
    // Detached before the call, so the handler may schedule the immediate again or free it.
    detach(immediate);
    // Moved to a local, because scheduling again from inside would overwrite the function that is
    // running. After the call the immediate is not touched, as it may be gone.
    const evhub_immediate_handler handler = std::exchange(immediate->handler, nullptr);
    handler(ev, immediate);
    return true;
}

// ---- signals

evhub_signal *_evhub_add_signal(evhub_context *ev, HMEM_CTX *ctx, int signum, int sa_flags,
                                evhub_signal_handler handler, const char *handler_name,
                                evhub_place place) {
    return ev->ops->add_signal(ev, ctx, signum, sa_flags, std::move(handler), handler_name, place);
}

bool evhub_signal_support(evhub_context *) { return true; }

// ---- the loop

static void evhub_nesting_violation(evhub_place place) {
    evhub_call_abort("evhub_loop_once() nesting at " + std::string(place.file_name()) + ":" +
                     std::to_string(place.line()));
}

// What stands around every turn: the rules of nesting and their hook.
template <class Turn> static int nested(evhub_context *ev, evhub_place place, Turn &&turn) {
    // Counts for the length of the scope, so each way out lowers the depth again, an exception
    // included. It refers to the context, which therefore must outlive the turn.
    struct level {
        uint32_t &count;
        explicit level(uint32_t &c) : count(++c) {}
        ~level() { count--; }
    } level(ev->nesting_level);

    // The outermost turn has depth 1. A turn started from a handler has depth 2 and needs
    // evhub_loop_allow_nesting.
    if (level.count > 1 && !ev->nesting_allowed) {
        evhub_nesting_violation(place);
        // Reached only when a function set with evhub_set_abort_fn returns; the turn is then
        // refused with an error.
        errno = ELOOP;
        return -1;
    }
    void *slot = nullptr;
    const auto hook = [&](bool begin) {
        return ev->nesting_hook
                   ? ev->nesting_hook(ev, ev->nesting_private, level.count, begin, slot, place)
                   : 0;
    };
    // A hook that refuses prevents the turn, and there is no closing call for it.
    if (const int refused = hook(true))
        return refused;
    const int result = turn();
    const int replaced = hook(false);
    // The closing hook has the last word: a value other than 0 hides even an error of the turn.
    return replaced ? replaced : result;
}

int _evhub_loop_once(evhub_context *ev, evhub_place place) {
    return nested(ev, place, [&] { return ev->ops->loop_once(ev, place); });
}

int _evhub_loop_until(evhub_context *ev, const std::function<bool()> &finished, evhub_place place) {
    // The whole loop counts as one turn for nested(), so the hook is called once before it and
    // once after it, however many turns run inside.
    return nested(ev, place, [&] {
        int result = 0;
        // Asked before each turn: if the condition already holds, no turn is made and the result
        // is 0. An error ends the loop with the condition still unmet.
        while (result == 0 && !finished())
            result = ev->ops->loop_once(ev, place);
        return result;
    });
}

int _evhub_loop_wait(evhub_context *ev, evhub_place place) { return ev->ops->loop_wait(ev, place); }

// Ends only when all four lists are empty, so one lasting descriptor or signal event keeps it
// going. Each turn goes through _evhub_loop_once and so through the nesting rules.
int evhub_common_loop_wait(evhub_context *ev, evhub_place place) {
    while (!ev->fds.empty() || !ev->timers.empty() || !ev->immediates.empty() ||
           !ev->signals.empty())
        if (const int result = _evhub_loop_once(ev, place)) {
            // evhub_debug keeps errno, so the caller can still read the reason after this message.
            evhub_debug(ev, EVHUB_DEBUG_FATAL, "_evhub_loop_once() failed: %d - %s\n", result,
                        strerror(errno));
            return result;
        }
    evhub_debug(ev, EVHUB_DEBUG_WARNING, "evhub_common_loop_wait() out of events\n");
    return 0;
}

void evhub_loop_allow_nesting(evhub_context *ev) { ev->nesting_allowed = true; }

void evhub_loop_set_nesting_hook(evhub_context *ev, evhub_nesting_hook hook, void *private_data) {
    // Setting the same hook with the same data again is allowed. Anything else counts as a
    // violation once a hook is set, also a null hook to remove it.
    if (ev->nesting_hook && (ev->nesting_hook != hook || ev->nesting_private != private_data))
        evhub_call_abort("evhub: Violation of nesting hook rules\n");
    ev->nesting_hook = hook;
    ev->nesting_private = private_data;
}

// ---- messages

int evhub_set_debug(evhub_context *ev, evhub_debug_fn debug) {
    ev->debug = std::move(debug);
    return 0;
}

static void evhub_stderr_debug_fn(evhub_debug_level level, const char *format, va_list args) {
    // The levels run from fatal to trace, so this prints fatal, error and warning and leaves out
    // the trace messages.
    if (level <= EVHUB_DEBUG_WARNING)
        vfprintf(stderr, format, args);
}
int evhub_set_debug_stderr(evhub_context *ev) { return evhub_set_debug(ev, evhub_stderr_debug_fn); }

void evhub_debug(evhub_context *ev, evhub_debug_level level, const char *format, ...) {
    // A null context is accepted because timers that have lost theirs still report their end in
    // timer_destructor.
    if (!ev || !ev->debug)
        return;
    // The debug function may do output of its own; errno must come through that unchanged for
    // callers that test it afterwards.
    const keep_errno keep;
    va_list args;
    va_start(args, format);
    ev->debug(level, format, args);
    va_end(args);
}

static void (*abort_fn)(const char *reason);
void evhub_set_abort_fn(void (*fn)(const char *reason)) { abort_fn = fn; }

// Can return when an abort function is set and itself returns. Callers therefore need a way to go
// on, as nested() has with ELOOP.
void evhub_call_abort(const std::string &reason) {
    DEBUG(0, "abort: %s\n", reason.c_str());
    if (!abort_fn)
        abort();
    abort_fn(reason.c_str());
}
