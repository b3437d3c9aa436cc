#pragma once
// Waiting for descriptors, and the pieces of one turn of the loop.
#include "evhub/evhub.h"

#include <cstdint>
#include <poll.h>
#include <vector>

// What to wait for, and after the wait what is ready. Any descriptor number will do.
class evhub_fdset {
  public:
    void add(int fd, uint16_t flags);
    uint16_t ready(int fd) const; // never more than was asked for

  private:
    friend int sys_select(evhub_fdset &set, const timeval *timeout);
    friend int sys_select_intr(evhub_fdset &set, const timeval *timeout);
    int wait(const timeval *timeout);
    void clear_ready();
    std::vector<pollfd> fds_;
};

// Both give the number of ready descriptors, 0 when the time is over (null: never), -1 with errno:
// EBADF when one of the descriptors is closed or negative.
int sys_select(evhub_fdset &set, const timeval *timeout);      // EINTR when a signal came
int sys_select_intr(evhub_fdset &set, const timeval *timeout); // signals neither end nor prolong it
void sys_select_signal(char byte); // for signal handlers: ends a sys_select

// Runs one thing: what signals have come, or an immediate, a due timer or, unless `result` is 0, a
// descriptor of the set that is ready. False when there was none.
bool run_events(evhub_context *ev, int result, const evhub_fdset &set);
// Adds what the context waits for and lowers the time-out to its first timer. False when nothing
// would ever end the wait.
bool event_add_to_select_args(evhub_context *ev, timeval now, evhub_fdset &set, timeval &timeout);
// How long until the first timer or immediate; null when there is none.
timeval *get_timed_events_timeout(evhub_context *ev, timeval *timeout);
void dump_event_list(evhub_context *ev);
// For a child after a fork: nothing of its parent's runs there.
int event_context_reinit(evhub_context *ev);

void event_fd_set_readable(evhub_fd *event);
void event_fd_set_not_readable(evhub_fd *event);
void event_fd_set_writeable(evhub_fd *event);
void event_fd_set_not_writeable(evhub_fd *event);
