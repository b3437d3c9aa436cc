// The backends: "v3", on which this program runs, "select", "epoll" and "standard", which is epoll
// until that fails and select from then on. All wait in sys_select, so signals reach them too.
#include "base/debug.h"
#include "base/format.h"
#include "evhub/evhub_internal.h"
#include "evhub/select.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <sys/epoll.h>
#include <unistd.h>

// The second half of a turn: waits and runs what came. -1 with errno when the wait failed.
static int wait_and_run(evhub_context *ev, evhub_fdset &set, timeval timeout) {
    const int result = sys_select(set, &timeout);
    if (result == -1 && errno != EINTR)
        return -1;
    run_events(ev, result, set);
    return 0;
}

// ---- "v3"

class v3_backend : public evhub_backend_ops {
    int loop_once(evhub_context *ev, evhub_place) override {
        evhub_fdset set;
        timeval timeout = timeval_set(9999, 0);
        if (run_events(ev, 0, set))
            return 0;
        if (!event_add_to_select_args(ev, timeval_current(), set, timeout)) {
            errno = EINVAL; // nothing would ever end the wait
            return -1;
        }
        const int result = wait_and_run(ev, set, timeout);
        if (result == -1)
            evhub_debug(ev, EVHUB_DEBUG_FATAL, "sys_select() failed: %d:%s\n", errno,
                        strerror(errno));
        return result;
    }
};

static void v3_debug(evhub_debug_level level, const char *format, va_list args) {
    constexpr int levels[] = {0, 1, 2, 11};
    const int mapped = level <= EVHUB_DEBUG_TRACE ? levels[level] : -1;
    if (!debug_enabled(DEBUG_ALL, mapped))
        return;
    DEBUG(mapped, "v3_event: %s", vformat_string(format, args).c_str());
}

evhub_context *v3_evhub_context_init(HMEM_CTX *ctx) {
    static v3_backend backend;
    static bool registered = false;
    if (!registered) {
        registered = evhub_register_backend("v3", backend);
        evhub_set_default_backend("v3");
    }
    evhub_context *ev = evhub_context_init_byname(ctx, "v3");
    evhub_set_debug(ev, v3_debug);
    return ev;
}

// ---- "select"

static int select_turn(evhub_context *ev, const char *name) {
    evhub_fdset set;
    timeval timeout = timeval_set(30, 0);
    if (run_events(ev, 0, set))
        return 0;
    event_add_to_select_args(ev, timeval_current(), set, timeout);
    if (wait_and_run(ev, set, timeout) == 0 || errno != EBADF)
        return 0;
    evhub_debug(ev, EVHUB_DEBUG_FATAL, "ERROR: EBADF on %s\n", name);
    return -1;
}

class select_backend : public evhub_backend_ops {
    int loop_once(evhub_context *ev, evhub_place) override {
        return select_turn(ev, "select_event_loop_once");
    }
};

bool evhub_select_init() {
    static select_backend backend;
    return evhub_register_backend("select", backend);
}

// ---- "epoll" and "standard"

namespace {

enum : uint16_t { HAS_REGISTRATION = 1, REPORT_ERRORS = 2, GOT_ERROR = 4 }; // additional_flags

struct epoll_event_context {
    evhub_context *ev;
    bool falls_back; // "standard"
    int epoll_fd = -1;
    pid_t pid = 0;

    void failed(const char *reason);
    bool control(int operation, evhub_fd *event);
    void add_event(evhub_fd *event);
    void del_event(evhub_fd *event);
    void mod_event(evhub_fd *event);
    void change_event(evhub_fd *event);
    void open();
    void check_fork();
    bool wait();
};

} // namespace

static epoll_event_context &record(evhub_context *ev) {
    return *hmem_get_type_abort<epoll_event_context>(ev->additional_data);
}

void epoll_event_context::failed(const char *reason) {
    evhub_debug(ev, EVHUB_DEBUG_FATAL, "%s (%s) - %s\n", reason, strerror(errno),
                falls_back ? "falling back to select()" : "calling abort()");
    if (!falls_back)
        abort();
    close(std::exchange(epoll_fd, -1));
}

bool epoll_event_context::control(int operation, evhub_fd *event) {
    epoll_event what{};
    what.data.ptr = event;
    if (event->flags)
        what.events = EPOLLERR | EPOLLHUP;
    if (event->flags & EVHUB_FD_READ)
        what.events |= EPOLLIN;
    if (event->flags & EVHUB_FD_WRITE)
        what.events |= EPOLLOUT;
    return epoll_ctl(epoll_fd, operation, event->fd, &what) == 0;
}

void epoll_event_context::add_event(evhub_fd *event) {
    event->additional_flags &= uint16_t(~REPORT_ERRORS);
    if (epoll_fd == -1 || event->flags == 0)
        return;
    if (!control(EPOLL_CTL_ADD, event))
        return failed("EPOLL_CTL_ADD failed");
    event->additional_flags |=
        HAS_REGISTRATION | (event->flags & EVHUB_FD_READ ? REPORT_ERRORS : 0);
}

void epoll_event_context::del_event(evhub_fd *event) {
    event->additional_flags &= uint16_t(~REPORT_ERRORS);
    if (epoll_fd == -1 || !(event->additional_flags & HAS_REGISTRATION))
        return;
    if (!control(EPOLL_CTL_DEL, event) && !falls_back)
        evhub_debug(ev, EVHUB_DEBUG_FATAL,
                    "epoll_del_event failed! probable early close bug (%s)\n", strerror(errno));
    event->additional_flags &= uint16_t(~HAS_REGISTRATION);
}

void epoll_event_context::mod_event(evhub_fd *event) {
    event->additional_flags &= uint16_t(~REPORT_ERRORS);
    if (epoll_fd == -1)
        return;
    if (!control(EPOLL_CTL_MOD, event))
        return failed("EPOLL_CTL_MOD failed");
    event->additional_flags |= event->flags & EVHUB_FD_READ ? REPORT_ERRORS : 0;
}

void epoll_event_context::change_event(evhub_fd *event) {
    const bool wanted = event->flags & EVHUB_FD_READ ||
                        (event->flags & EVHUB_FD_WRITE && !(event->additional_flags & GOT_ERROR));
    if (event->additional_flags & HAS_REGISTRATION)
        wanted ? mod_event(event) : del_event(event);
    else if (wanted)
        add_event(event);
}

void epoll_event_context::open() {
    epoll_fd = epoll_create1(EPOLL_CLOEXEC);
    pid = getpid();
}

// A child shares the descriptor with its parent and would change what that waits for.
void epoll_event_context::check_fork() {
    if (pid == getpid() || epoll_fd == -1)
        return;
    close(epoll_fd);
    open();
    if (epoll_fd == -1) {
        evhub_debug(ev, EVHUB_DEBUG_FATAL, "Failed to recreate epoll handle after fork\n");
        return;
    }
    for (evhub_fd *event : ev->fds) {
        event->additional_flags &= uint16_t(~HAS_REGISTRATION);
        add_event(event);
    }
}

// Takes one ready descriptor from the kernel and calls its handler; false when epoll failed.
bool epoll_event_context::wait() {
    epoll_event what{};
    const int found = epoll_wait(epoll_fd, &what, 1, 0);
    if (found == -1 && errno != EINTR) {
        failed("epoll_wait() failed");
        return false;
    }
    if (found != 1)
        return true;
    auto *event = hmem_get_type<evhub_fd>(what.data.ptr);
    if (!event) {
        failed("epoll_wait() gave bad data");
        return false;
    }
    uint16_t ready = 0;
    if (what.events & (EPOLLHUP | EPOLLERR)) {
        event->additional_flags |= GOT_ERROR;
        if (!(event->additional_flags & REPORT_ERRORS)) {
            del_event(event);
            return true;
        }
        ready |= EVHUB_FD_READ;
    }
    if (what.events & EPOLLIN)
        ready |= EVHUB_FD_READ;
    if (what.events & EPOLLOUT)
        ready |= EVHUB_FD_WRITE;
    if (ready) {
        const auto handler = event->handler;
        (*handler)(ev, event, ready);
    }
    return true;
}

class epoll_backend : public evhub_backend_ops {
  public:
    explicit epoll_backend(bool falls_back) : falls_back_(falls_back) {}

  private:
    int context_init(evhub_context *ev) override {
        auto *epoll = hmem_make<epoll_event_context>(ev, ev, falls_back_);
        epoll->open();
        if (epoll->epoll_fd == -1 && !falls_back_) {
            hmem_free(epoll);
            return -1;
        }
        hmem_set_destructor(epoll, [](epoll_event_context *dying) {
            if (dying->epoll_fd != -1)
                close(dying->epoll_fd);
            return 0;
        });
        ev->additional_data = epoll;
        return 0;
    }

    evhub_fd *add_fd(evhub_context *ev, HMEM_CTX *ctx, int fd, uint16_t flags,
                     evhub_fd_handler handler, const char *handler_name,
                     evhub_place place) override {
        record(ev).check_fork();
        evhub_fd *event =
            evhub_common_add_fd(ev, ctx, fd, flags, std::move(handler), handler_name, place);
        hmem_set_destructor(event, [](evhub_fd *dying) {
            if (dying->ev) {
                record(dying->ev).check_fork();
                record(dying->ev).del_event(dying);
            }
            return evhub_common_fd_destructor(dying);
        });
        record(ev).add_event(event);
        return event;
    }

    void set_fd_flags(evhub_fd *event, uint16_t flags) override {
        if (event->flags == flags)
            return;
        event->flags = flags;
        record(event->ev).check_fork();
        record(event->ev).change_event(event);
    }

    int loop_once(evhub_context *ev, evhub_place) override {
        epoll_event_context &epoll = record(ev);
        evhub_fdset set;
        epoll.check_fork();
        if (epoll.epoll_fd == -1)
            return falls_back_ ? select_turn(ev, "std_event_loop_once") : -1;
        if (run_events(ev, 0, set))
            return 0;
        timeval timeout = timeval_set(30, 0);
        get_timed_events_timeout(ev, &timeout);
        set.add(epoll.epoll_fd, EVHUB_FD_READ);
        sys_select(set, &timeout);
        if (run_events(ev, 0, set) || epoll.wait())
            return 0;
        return select_turn(ev, "std_event_loop_once");
    }

    bool falls_back_;
};

bool evhub_standard_init() {
    static epoll_backend backend(true);
    return evhub_register_backend("standard", backend);
}

bool evhub_epoll_init() {
    static epoll_backend backend(false);
    return evhub_register_backend("epoll", backend);
}
