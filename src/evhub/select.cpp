#include "evhub/select.h"

#include "base/debug.h"
#include "base/keep_errno.h"
#include "evhub/evhub_internal.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

// ---- sets of descriptors

void evhub_fdset::add(int fd, uint16_t flags) {
    const short events =
        short((flags & EVHUB_FD_READ ? POLLIN : 0) | (flags & EVHUB_FD_WRITE ? POLLOUT : 0));
    const auto known = std::ranges::find(fds_, fd, &pollfd::fd);
    // poll waits for ever for a negative number, and refuses this one like any that is closed.
    const int number = fd < 0 ? INT_MAX : fd;
    if (known != fds_.end())
        known->events |= events;
    else if (events)
        fds_.push_back({number, events, 0});
}

uint16_t evhub_fdset::ready(int fd) const {
    const auto known = std::ranges::find(fds_, fd, &pollfd::fd);
    if (known == fds_.end())
        return 0;
    const auto one = [&](short asked, uint16_t flag) {
        const bool is_ready = known->revents & (asked | POLLHUP | POLLERR);
        return (known->events & asked) && is_ready ? flag : 0;
    };
    return uint16_t(one(POLLIN, EVHUB_FD_READ) | one(POLLOUT, EVHUB_FD_WRITE));
}

void evhub_fdset::clear_ready() {
    for (pollfd &entry : fds_)
        entry.revents = 0;
}

int evhub_fdset::wait(const timeval *timeout) {
    timespec left{};
    if (timeout)
        left = convert_timeval_to_timespec(timeval_sum(*timeout, timeval_zero())); // carries
    int result = ppoll(fds_.data(), fds_.size(), timeout ? &left : nullptr, nullptr);
    if (result > 0 &&
        std::ranges::any_of(fds_, [](auto &entry) { return entry.revents & POLLNVAL; })) {
        errno = EBADF;
        result = -1;
    }
    if (result <= 0)
        clear_ready();
    return result;
}

// ---- waiting

// One pipe for the process, through which signal handlers end a wait. A forked child makes its own.
static int signal_pipe[2] = {-1, -1};
static std::atomic<pid_t> signal_pipe_owner;
static std::atomic<uint32_t> signal_bytes_written, signal_bytes_read;
static_assert(std::atomic<uint32_t>::is_always_lock_free);

bool evhub_make_signal_pipe() {
    if (signal_pipe_owner == getpid())
        return true;
    if (pipe2(signal_pipe, O_NONBLOCK | O_CLOEXEC) == -1) {
        DEBUG(0, "sys_select: pipe failed (%s)\n", strerror(errno));
        return false;
    }
    signal_bytes_written = signal_bytes_read = 0;
    signal_pipe_owner = getpid();
    return true;
}

void sys_select_signal(char byte) {
    const keep_errno keep;
    if (signal_pipe_owner == getpid() && signal_bytes_written - signal_bytes_read <= 256 &&
        write(signal_pipe[1], &byte, 1) == 1)
        signal_bytes_written++;
}

int sys_select(evhub_fdset &set, const timeval *timeout) {
    if (!evhub_make_signal_pipe()) {
        set.clear_ready();
        return -1;
    }
    set.fds_.push_back({signal_pipe[0], POLLIN, 0});
    const int result = set.wait(timeout);
    const bool signalled = set.fds_.back().revents != 0;
    set.fds_.pop_back();
    char byte;
    if (!signalled)
        return result;
    if (read(signal_pipe[0], &byte, 1) != 1)
        return result - 1;
    signal_bytes_read++;
    errno = EINTR; // and the set still tells which descriptors are ready
    return -1;
}

int sys_select_intr(evhub_fdset &set, const timeval *timeout) {
    timeval left = timeout ? *timeout : timeval_zero();
    const timeval end = timeval_sum(timeval_current(), left);
    for (;;) {
        const int result = set.wait(timeout ? &left : nullptr);
        if (result != -1 || errno != EINTR)
            return result;
        left = timeval_until(timeval_current(), end);
        if (timeout && timeval_is_zero(left))
            return 0;
    }
}

// ---- one turn

bool run_events(evhub_context *ev, int result, const evhub_fdset &set) {
    if (!ev->signals.empty() && evhub_common_check_signal(ev))
        return true;
    if (evhub_common_loop_immediate(ev) || evhub_common_loop_timer(ev))
        return true;
    if (result == 0)
        return false;
    for (evhub_fd *event : ev->fds)
        if (const uint16_t ready = set.ready(event->fd) & event->flags) {
            const auto handler = event->handler;
            (*handler)(ev, event, ready);
            return true;
        }
    return false;
}

bool event_add_to_select_args(evhub_context *ev, timeval now, evhub_fdset &set, timeval &timeout) {
    bool waiting = !ev->signals.empty();
    for (const evhub_fd *event : ev->fds) {
        set.add(event->fd, event->flags);
        waiting = waiting || event->flags;
    }
    if (!ev->immediates.empty()) {
        timeout = timeval_zero();
        return true;
    }
    if (ev->timers.empty())
        return waiting;
    timeout = timeval_min(timeout, timeval_until(now, ev->timers.begin()->first));
    return true;
}

timeval *get_timed_events_timeout(evhub_context *ev, timeval *timeout) {
    if (ev->timers.empty() && ev->immediates.empty())
        return nullptr;
    if (!ev->immediates.empty()) {
        *timeout = timeval_zero();
        return timeout;
    }
    *timeout = timeval_until(timeval_current(), ev->timers.begin()->first);
    DEBUG(10, "timed_events_timeout: %d/%d\n", int(timeout->tv_sec), int(timeout->tv_usec));
    return timeout;
}

void dump_event_list(evhub_context *ev) {
    if (!ev)
        return;
    DEBUG(10, "dump_event_list:\n");
    const timeval now = timeval_current();
    for (const auto &[due, timer] : ev->timers)
        DEBUG(10, "Timed Event \"%s\" %p handled in %d seconds (at %s)\n", timer->handler_name,
              static_cast<void *>(timer), int(timeval_until(now, due).tv_sec),
              http_timestring(due.tv_sec).c_str());
    for (evhub_fd *event : ev->fds)
        DEBUG(10, "FD Event %d %p, flags: 0x%04x\n", event->fd, static_cast<void *>(event),
              event->flags);
}

int event_context_reinit(evhub_context *ev) { return evhub_common_context_destructor(ev); }

static void change_flags(evhub_fd *event, uint16_t set, uint16_t clear) {
    evhub_fd_set_flags(event, uint16_t((evhub_fd_get_flags(event) | set) & ~clear));
}
void event_fd_set_readable(evhub_fd *event) { change_flags(event, EVHUB_FD_READ, 0); }
void event_fd_set_not_readable(evhub_fd *event) { change_flags(event, 0, EVHUB_FD_READ); }
void event_fd_set_writeable(evhub_fd *event) { change_flags(event, EVHUB_FD_WRITE, 0); }
void event_fd_set_not_writeable(evhub_fd *event) { change_flags(event, 0, EVHUB_FD_WRITE); }
