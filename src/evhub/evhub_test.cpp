/*
 * Checks the loop with timers, immediates, descriptors, signals and a fork, once for each of four
 * backends, and then signals, contexts and the select layer by themselves. Handlers write to a log
 * or count their calls, and a test compares that with what a given number of turns must bring.
 * Signal actions, the bytes that end a wait and the abort function belong to the whole process, so
 * tests put them back or clear them where others would notice.
 */
#include "base/format.h"
#include "base/frame.h"
#include "base/testing.h"
#include "evhub/evhub.h"
#include "evhub/evhub_internal.h"
#include "evhub/select.h"

#include <fcntl.h>
#include <unistd.h>

namespace {

struct pipe_pair {
    int fd[2];
    pipe_pair() { EXPECT_EQ(pipe2(fd, O_CLOEXEC | O_NONBLOCK), 0); }
    ~pipe_pair() {
        close(fd[0]);
        close(fd[1]);
    }
    // No test reads the byte, so the other end stays readable for as long as it is watched.
    void write() { EXPECT_EQ(::write(fd[1], "x", 1), 1); }
};

class loop : public testing::TestWithParam<const char *> {
  protected:
    void SetUp() override {
        v3_evhub_context_init(frame); // registers "v3"
        ev = evhub_context_init_byname(frame, GetParam());
        ASSERT_NE(ev, nullptr);
    }
    void note(const std::string &what) { log += what + " "; }
    void turns(int n) {
        while (n-- > 0)
            EXPECT_EQ(_evhub_loop_once(ev), 0);
    }

    hmem_frame frame;
    evhub_context *ev = nullptr;
    std::string log;
};
INSTANTIATE_TEST_SUITE_P(backends, loop, testing::Values("v3", "select", "standard", "epoll"),
                         [](const auto &info) { return std::string(info.param); });

TEST_P(loop, timers_run_by_time_then_by_age) {
    // Taken once, so that a, b and c are due at the very same time and only their age can order
    // them.
    const timeval soon = timeval_current_ofs(0, 2000);
    const auto add = [&](const char *name, timeval due) {
        return _evhub_add_timer(ev, frame, due, [=, this](auto...) { note(name); }, name);
    };
    add("a", soon);
    add("b", soon);
    hmem_free(add("gone", soon));
    add("c", soon);
    // Added last but due long ago, so it runs before the older ones.
    add("first", timeval_zero());
    turns(1);
    EXPECT_EQ(log, "first ");
    // "first " has 6 characters and each of the three others adds 2, which makes 12.
    while (log.size() < 12)
        turns(1);
    EXPECT_EQ(log, "first a b c ");
    EXPECT_TRUE(ev->timers.empty());
}

TEST_P(loop, a_timer_may_free_itself_and_its_owner) {
    HMEM_CTX *owner = hmem_new(frame);
    evhub_timer *timer = nullptr;
    const auto handler = [&](evhub_context *, evhub_timer *self, timeval now) {
        EXPECT_EQ(self, timer);
        EXPECT_FALSE(timeval_is_zero(now));
        // A timer whose handler runs is not freed at once, which the -1 tells.
        EXPECT_EQ(hmem_free(self), -1);
        hmem_free(owner);
        // Comes after both frees, to show that the handler and what it captured outlive them.
        note("ran");
    };
    timer = _evhub_add_timer(ev, owner, timeval_zero(), handler, "handler");
    const size_t blocks = hmem_total_blocks(nullptr);
    turns(1);
    EXPECT_EQ(log, "ran ");
    // The two blocks are the owner and the timer, both counted above and both gone after the turn.
    EXPECT_EQ(hmem_total_blocks(nullptr), blocks - 2);
}

TEST_P(loop, immediates_run_in_order_and_again) {
    evhub_immediate *a = _evhub_create_immediate(frame), *b = _evhub_create_immediate(frame);
    const auto schedule = [&](evhub_immediate *immediate, const std::string &name) {
        _evhub_schedule_immediate(immediate, ev, [=, this](auto...) { note(name); }, "note");
    };
    schedule(a, "a1");
    schedule(b, "b");
    schedule(a, "a2"); // moves to the end
    // A turn runs one immediate. That is b, since a has moved behind it and stays scheduled.
    turns(1);
    EXPECT_EQ(log, "b ");
    _evhub_schedule_immediate(a, ev, nullptr, nullptr); // cancels
    schedule(b, "b2");
    // Freeing a scheduled immediate takes it off the list, so "b2" never appears in the log.
    hmem_free(b);
    EXPECT_TRUE(ev->immediates.empty());
    const auto again = [&](evhub_context *, evhub_immediate *self) {
        note("once");
        schedule(self, "more");
    };
    _evhub_schedule_immediate(a, ev, again, "again");
    // What a handler schedules waits for the next turn, even for the same immediate: "once" in the
    // first, "more" in the second.
    turns(2);
    EXPECT_EQ(log, "b once more ");
}

TEST_P(loop, one_descriptor_in_each_turn) {
    pipe_pair one, two;
    const auto reader = [&](const std::string &name) {
        return [=, this](evhub_context *, evhub_fd *self, uint16_t ready) {
            EXPECT_EQ(ready, EVHUB_FD_READ);
            note(name);
            hmem_free(self); // while its handler runs
        };
    };
    _evhub_add_fd(ev, frame, one.fd[0], EVHUB_FD_READ, reader("one"), "reader");
    _evhub_add_fd(ev, frame, two.fd[0], EVHUB_FD_READ, reader("two"), "reader");
    one.write();
    two.write();
    turns(1);
    // Each name adds 4 characters. Only the length is compared, as the order of two ready
    // descriptors is left open.
    EXPECT_EQ(log.size(), 4u);
    turns(1);
    EXPECT_EQ(log.size(), 8u);
    EXPECT_TRUE(ev->fds.empty());
}

TEST_P(loop, flags_decide_what_is_reported) {
    pipe_pair pipe;
    // With no flags the event stays silent, although the pipe is readable from the write below
    // onwards.
    evhub_fd *event =
        _evhub_add_fd(ev, frame, pipe.fd[0], 0, [&](auto...) { note("read"); }, "read");
    // Gives the loop something that ends its wait while the descriptor is not reported.
    _evhub_add_timer(
        ev, frame, timeval_current_ofs(0, 3000), [&](auto...) { note("late"); }, "late");
    pipe.write();
    while (log.empty())
        turns(1);
    EXPECT_EQ(log, "late ");
    event_fd_set_readable(event);
    turns(1);
    EXPECT_EQ(log, "late read ");
    // A null event is accepted and ignored.
    evhub_fd_set_flags(nullptr, EVHUB_FD_READ);
    hmem_free(ev); // the event stays, detached
    // The event has lost its context but can still be asked and freed.
    EXPECT_EQ(evhub_fd_get_flags(event), 0);
    hmem_free(event);
}

TEST_P(loop, signals_are_counted_and_end_the_wait) {
    const auto handler = [&](evhub_context *, evhub_signal *, int signum, int count,
                             siginfo_t *info) {
        EXPECT_EQ(signum, SIGUSR1);
        EXPECT_EQ(info, nullptr);
        note(std::to_string(count));
    };
    evhub_signal *event = _evhub_add_signal(ev, frame, SIGUSR1, 0, handler, "handler");
    for (int i = 0; i < 3; i++)
        raise(SIGUSR1);
    // The three signals came while no turn was running, so they arrive as one call with a count of
    // 3.
    turns(1);
    EXPECT_EQ(log, "3 ");

    // From a timer, with nothing else to wait for: the next wait ends at once.
    _evhub_add_timer(ev, frame, timeval_zero(), [](auto...) { raise(SIGUSR1); }, "raise");
    // "3 " and "1 " make 4 characters.
    while (log.size() < 4)
        turns(1);
    EXPECT_EQ(log, "3 1 ");

    struct sigaction now;
    sigaction(SIGUSR1, nullptr, &now);
    EXPECT_NE(now.sa_handler, SIG_DFL);
    // The last event of a signal puts the previous action back, here the default one.
    hmem_free(event);
    sigaction(SIGUSR1, nullptr, &now);
    EXPECT_EQ(now.sa_handler, SIG_DFL);
    // 64 is the first number past the accepted range of 1 to 63.
    EXPECT_EQ(_evhub_add_signal(ev, frame, 64, 0, handler, "handler"), nullptr);
    EXPECT_EQ(errno, EINVAL);
}

// The child must neither change what its parent waits for nor miss a signal of its own.
TEST_P(loop, goes_on_in_a_child) {
    pipe_pair pipe;
    const auto handler = [&](auto...) { note("read"); };
    _evhub_add_fd(ev, frame, pipe.fd[0], EVHUB_FD_READ, handler, "handler");
    _evhub_add_signal(ev, frame, SIGUSR1, 0, [&](auto...) { note("signal"); }, "signal");
    const pid_t child = sys_fork();
    if (child == 0) {
        // Should the child's loop hang, SIGALRM ends it, and the parent sees a status other than
        // 0.
        alarm(10);
        _evhub_add_timer(ev, frame, timeval_zero(), [](auto...) { raise(SIGUSR1); }, "raise");
        while (log.empty())
            _evhub_loop_once(ev);
        // Written only after the signal has been logged, which fixes the order: "signal " has 7
        // characters and "read " 5, together 12.
        pipe.write();
        while (log.size() < 12)
            _evhub_loop_once(ev);
        // Leaves without destructors or the rest of the test run, which belong to the parent.
        _exit(log == "signal read " ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    // The child's byte is still in the pipe. The parent sees it only if the child has left the
    // parent's registration alone, and the missing "signal " shows that the child's signal stayed
    // there.
    turns(1);
    EXPECT_EQ(log, "read ");
}

TEST(signals, none_is_lost_when_the_ring_is_full) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    int next = 0;
    const auto handler = [&](evhub_context *, evhub_signal *, int, int count, siginfo_t *info) {
        EXPECT_EQ(count, 1);
        // Records come one for each call and in the order in which they were sent.
        EXPECT_EQ(info->si_value.sival_int, next++);
    };
    // A real-time signal, because these queue up with their values, where several pending ones of
    // an ordinary signal become one.
    _evhub_add_signal(ev, frame, SIGRTMIN, SA_SIGINFO, handler, "handler");
    for (int i = 0; i < 100; i++) {
        sigval value{};
        value.sival_int = i;
        ASSERT_EQ(sigqueue(getpid(), SIGRTMIN, value), 0);
    }
    // The ring holds 64 records, and the catcher leaves the signal blocked when the last place is
    // taken; 36 signals wait in the kernel. This turn copies the 64, then unblocks, and the 36
    // move into the ring for the next turn.
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    EXPECT_EQ(next, 64); // the rest was blocked
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    EXPECT_EQ(next, 100);
}

TEST(signals, none_is_lost_when_the_ring_fills_during_another_handler) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    int next = 0;
    const auto handler = [&](evhub_context *, evhub_signal *, int, int, siginfo_t *info) {
        // The event without SA_SIGINFO passes a null record and has no part in the count.
        if (info) {
            EXPECT_EQ(info->si_value.sival_int, next++);
        }
    };
    _evhub_add_signal(ev, frame, SIGRTMIN, 0, handler, "handler");
    _evhub_add_signal(ev, frame, SIGRTMIN + 1, SA_SIGINFO, handler, "handler");
    sigset_t both;
    sigemptyset(&both);
    sigaddset(&both, SIGRTMIN);
    sigaddset(&both, SIGRTMIN + 1);
    // Holds everything back, so that the signals of both numbers are pending together when the
    // mask is lifted.
    sigprocmask(SIG_BLOCK, &both, nullptr);
    raise(SIGRTMIN); // the lowest number begins, the others may interrupt it
    for (int i = 0; i < 100; i++) {
        sigval value{};
        value.sival_int = i;
        ASSERT_EQ(sigqueue(getpid(), SIGRTMIN + 1, value), 0);
    }
    // The ring fills while a handler of the other signal may be under way. If that handler could
    // be interrupted, its return would bring back a mask in which the full ring's signal is not
    // blocked, and records would be overwritten.
    sigprocmask(SIG_UNBLOCK, &both, nullptr);
    // Takes as many turns as the ring needs; a wrong value ends the loop too, instead of letting
    // it wait for ever.
    while (next < 100 && !HasFailure())
        EXPECT_EQ(_evhub_loop_once(ev), 0);
}

TEST(signals, what_had_no_room_in_the_ring_ends_nobody) {
    in_child([] {
        hmem_frame frame;
        evhub_context *ev = v3_evhub_context_init(frame);
        evhub_signal *event =
            _evhub_add_signal(ev, frame, SIGRTMIN, SA_SIGINFO, [](auto...) {}, "handler");
        // One more than the ring holds, so the last one stays pending and blocked.
        for (int i = 0; i < 65; i++)
            raise(SIGRTMIN);
        // Brings back the default action, which for a real-time signal ends the process. The
        // pending one has to be dropped before the signal is unblocked.
        hmem_free(event);
    });
}

TEST(signals, handlers_may_free_each_other) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    evhub_signal *events[2];
    int calls = 0;
    for (int i = 0; i < 2; i++)
        events[i] = _evhub_add_signal(
            ev, frame, SIGUSR2, SA_RESETHAND,
            [&, i](auto...) {
                calls++;
                // Whichever handler runs first frees the other event, which must then be passed
                // over. Its own event goes after the call because of SA_RESETHAND, so one call
                // leaves none.
                hmem_free(events[1 - i]);
            },
            "handler");
    raise(SIGUSR2);
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(ev->signals.empty());
}

TEST(signals, a_handler_may_run_the_loop) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    evhub_loop_allow_nesting(ev);
    std::string log;
    const auto handler = [&](auto...) {
        log += "signal ";
        // Stops the recursion if the signal were delivered again in each inner turn: "signal " has
        // 7 characters, so the third call would reach 21.
        if (log.size() < 20) {
            EXPECT_EQ(_evhub_loop_once(ev), 0);
        }
    };
    _evhub_add_signal(ev, frame, SIGUSR1, 0, handler, "handler");
    _evhub_add_timer(ev, frame, timeval_zero(), [&](auto...) { log += "timer "; }, "timer");
    raise(SIGUSR1);
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    // The signal counts as taken before its handler runs, so the inner turn finds only the timer.
    EXPECT_EQ(log, "signal timer ");
}

TEST(contexts, backends_by_name) {
    hmem_frame frame;
    EXPECT_EQ(evhub_context_init_byname(frame, "none"), nullptr);
    v3_evhub_context_init(frame);
    // The four names that the loop tests run with.
    EXPECT_EQ(evhub_backend_list().size(), 4u);
    evhub_context *ev = evhub_context_init(frame); // "v3"
    _evhub_add_fd(ev, frame, 0, 0, [](auto...) {}, "none");
    EXPECT_EQ(_evhub_loop_once(ev), -1); // an event without interest never ends a wait
    EXPECT_EQ(errno, EINVAL);
}

TEST(contexts, standard_does_without_epoll_when_it_must) {
    hmem_frame frame;
    std::string messages;
    evhub_context *ev = evhub_context_init_byname(frame, "standard");
    evhub_set_debug(ev, [&](evhub_debug_level level, const char *format, va_list args) {
        if (level == EVHUB_DEBUG_FATAL)
            messages += vformat_string(format, args);
    });
    int calls = 0;
    unique_fd file(open("/proc/self/exe", O_RDONLY | O_CLOEXEC)); // epoll takes no files
    _evhub_add_fd(ev, frame, file.get(), EVHUB_FD_READ, [&](auto...) { calls++; }, "read");
    // A regular file is ready each time select looks, so each turn brings a call. The message is
    // expected once for both turns: the change to select lasts.
    for (int i = 1; i <= 2; i++) {
        EXPECT_EQ(_evhub_loop_once(ev), 0);
        EXPECT_EQ(calls, i);
    }
    EXPECT_EQ(messages,
              "EPOLL_CTL_ADD failed (Operation not permitted) - falling back to select()\n");
}

// The abort function below captures nothing, so it leaves its text here.
static std::string abort_reason;

TEST(contexts, nesting_needs_permission) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    // This one returns, which lets the refused inner turn come back with -1 and ELOOP.
    evhub_set_abort_fn([](const char *reason) { abort_reason = reason; });
    int inner = 0;
    const auto nest = [&](auto...) {
        errno = 0;
        inner = _evhub_loop_once(ev);
        EXPECT_EQ(errno, inner ? ELOOP : 0);
    };
    _evhub_add_timer(ev, frame, timeval_zero(), nest, "nest");
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    EXPECT_EQ(inner, -1);
    // Compares the beginning only, as the place of the call follows.
    EXPECT_EQ(abort_reason.rfind("evhub_loop_once() nesting at ", 0), 0u);

    evhub_loop_allow_nesting(ev);
    _evhub_add_timer(ev, frame, timeval_zero(), nest, "nest");
    // Work for the inner turn, since the timer whose handler is running cannot serve it.
    _evhub_add_timer(ev, frame, timeval_zero(), [](auto...) {}, "inner");
    EXPECT_EQ(_evhub_loop_once(ev), 0);
    EXPECT_EQ(inner, 0);
    EXPECT_EQ(_evhub_loop_wait(ev), 0);
    // The function is set for the whole process and must not stay for later tests.
    evhub_set_abort_fn(nullptr);
}

TEST(contexts, a_nesting_hook_stands_around_each_turn) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    std::string log;
    const auto hook = [](evhub_context *, void *private_data, uint32_t level, bool begin,
                         void *&slot, evhub_place) {
        auto &text = *static_cast<std::string *>(private_data);
        text += begin ? "(" : ")";
        EXPECT_EQ(level, 1u);
        // The slot is empty when a turn begins and still holds at its end what the beginning put
        // there.
        EXPECT_EQ(slot, begin ? nullptr : private_data);
        slot = private_data;
        // The first turn writes "()". The second adds "(" and is refused with 7, so its closing
        // call never comes and its timer stays in the list.
        return text == "()(" ? 7 : 0; // refuses the second turn
    };
    evhub_loop_set_nesting_hook(ev, hook, &log);
    for (const int result : {0, 7}) {
        _evhub_add_timer(ev, frame, timeval_zero(), [](auto...) {}, "none");
        EXPECT_EQ(_evhub_loop_once(ev), result);
    }
    EXPECT_EQ(log, "()(");
    EXPECT_EQ(ev->timers.size(), 1u);
}

TEST(contexts, a_descriptor_goes_with_its_event_when_asked) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    const int fd = fcntl(0, F_DUPFD_CLOEXEC, 500);
    evhub_fd *event = _evhub_add_fd(ev, frame, fd, EVHUB_FD_READ, [](auto...) {}, "none");
    evhub_fd_set_auto_close(event);
    hmem_free(event);
    // F_GETFD fails on a closed descriptor, so this shows that freeing the event closed it.
    EXPECT_EQ(fcntl(fd, F_GETFD), -1);
}

TEST(contexts, a_closed_descriptor_fails_the_turn) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    const int closed = fcntl(0, F_DUPFD_CLOEXEC, 500); // no number that is taken again at once
    close(closed);
    for (const int fd : {closed, -1}) {
        evhub_fd *event = _evhub_add_fd(ev, frame, fd, EVHUB_FD_READ, [](auto...) {}, "none");
        EXPECT_EQ(_evhub_loop_once(ev), -1);
        EXPECT_EQ(errno, EBADF);
        // Otherwise the event for the closed number would fail the next round too, and -1 would
        // not be tested alone.
        hmem_free(event);
    }
}

TEST(select, descriptors_above_1023) {
    pipe_pair pipe;
    // A plain fd_set ends at 1023, so 1500 needs a larger one. The call fails where the process
    // may not have so many descriptors.
    const int high = fcntl(pipe.fd[0], F_DUPFD_CLOEXEC, 1500);
    if (high == -1)
        GTEST_SKIP() << "the limit of descriptors is too low";
    evhub_fdset set;
    set.add(high, EVHUB_FD_READ);
    pipe.write();
    EXPECT_EQ(sys_select_intr(set, nullptr), 1);
    EXPECT_EQ(set.ready(high), EVHUB_FD_READ);
    close(high);
}

TEST(select, a_signal_byte_ends_the_wait_and_leaves_what_is_ready) {
    pipe_pair pipe;
    evhub_fdset set;
    set.add(pipe.fd[1], EVHUB_FD_WRITE);
    const timeval no_time{};
    // With a time of zero the call only looks; it is repeated until no signal byte ends it.
    while (sys_select(set, &no_time) == -1) // bytes of other tests
        ;
    sys_select_signal(0);
    EXPECT_EQ(sys_select(set, nullptr), -1);
    EXPECT_EQ(errno, EINTR);
    // The call failed, yet the set already tells what was ready.
    EXPECT_EQ(set.ready(pipe.fd[1]), EVHUB_FD_WRITE);
    // The byte was used up by the call before, so this one succeeds.
    EXPECT_EQ(sys_select(set, &no_time), 1);
}

TEST(select, a_time_in_microseconds_alone) {
    pipe_pair pipe;
    evhub_fdset set;
    set.add(pipe.fd[1], EVHUB_FD_WRITE);
    // Microseconds normally stay below 1000000; a larger number has to be taken as two seconds,
    // not refused. The empty pipe can be written to, so nothing is waited for.
    const timeval two_seconds{0, 2000000};
    EXPECT_EQ(sys_select_intr(set, &two_seconds), 1);
}

} // namespace
