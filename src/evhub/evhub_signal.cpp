// Signals as events. The real handlers only count, keep what SA_SIGINFO tells and end the wait; the
// loop delivers.
#include "base/signals.h"
#include "evhub/evhub_internal.h"
#include "evhub/select.h"

#include <algorithm>
#include <atomic>
#include <cerrno>

namespace {

// The signal handler moves `count` on, the loop `seen`.
struct counter {
    std::atomic<uint32_t> count{0}, seen{0};
    uint32_t pending() const { return count - seen; }
};
static_assert(std::atomic<uint32_t>::is_always_lock_free);

constexpr int signal_limit = 64; // of the numbers
constexpr uint32_t ring_size = 64;

struct signal_slot {
    counter received, blocked;
    siginfo_t *ring = nullptr; // of SA_SIGINFO: the records received - seen, by their number
    std::vector<evhub_signal *> events; // of all contexts
    struct sigaction previous;
};

} // namespace

static signal_slot *slots; // by number; never freed: a signal may come until the end

static void evhub_signal_catcher(int signum) {
    slots[signum].received.count++;
    sys_select_signal(0);
}

static void evhub_signal_catcher_info(int signum, siginfo_t *info, void *machine) {
    signal_slot &slot = slots[signum];
    const uint32_t pending = slot.received.pending();
    slot.ring[slot.received.count % ring_size] = *info;
    evhub_signal_catcher(signum);
    if (pending + 1 == ring_size) {
        // The ring is full. This mask, of the interrupted program, comes back when we return.
        sigaddset(&static_cast<ucontext_t *>(machine)->uc_sigmask, signum);
        slot.blocked.count++;
    }
}

// All signals up to a number are taken. Only then is there room in a full ring.
static void forget_pending(int signum, signal_slot &slot, uint32_t end) {
    slot.received.seen = end;
    if (slot.blocked.pending()) {
        slot.blocked.seen = slot.blocked.count.load();
        BlockSignals(false, signum);
    }
}

void evhub_cleanup_pending_signal_handlers(evhub_signal *event) {
    signal_slot &slot = slots[event->signum];
    if (std::erase(slot.events, event) == 0 || !slot.events.empty())
        return;
    if (slot.blocked.pending())
        signal(event->signum, SIG_IGN); // drops what had no room in the ring
    sigaction(event->signum, &slot.previous, nullptr);
    delete[] std::exchange(slot.ring, nullptr);
    forget_pending(event->signum, slot, slot.received.count);
}

static int signal_destructor(evhub_signal *event) {
    if (event->ev)
        event->ev->signals.erase(event->position);
    evhub_cleanup_pending_signal_handlers(event);
    return 0;
}

// For the first event of a signal.
static bool install_catcher(int signum, int sa_flags, signal_slot &slot) {
    struct sigaction action{};
    sigfillset(&action.sa_mask); // an interrupted handler, at its end, would unblock a full ring
    action.sa_flags = sa_flags | (signum == SIGALRM ? 0 : SA_RESTART);
    if (sa_flags & SA_SIGINFO) {
        slot.ring = new siginfo_t[ring_size]{};
        action.sa_sigaction = evhub_signal_catcher_info;
    } else {
        action.sa_handler = evhub_signal_catcher;
    }
    if (sigaction(signum, &action, &slot.previous) == 0)
        return true;
    delete[] std::exchange(slot.ring, nullptr);
    return false;
}

evhub_signal *evhub_common_add_signal(evhub_context *ev, HMEM_CTX *ctx, int signum, int sa_flags,
                                      evhub_signal_handler handler, const char *handler_name,
                                      evhub_place place) {
    if (signum < 1 || signum >= signal_limit) {
        errno = EINVAL;
        return nullptr;
    }
    if (!slots)
        slots = new signal_slot[signal_limit];
    signal_slot &slot = slots[signum];
    if (!evhub_make_signal_pipe() ||
        (slot.events.empty() && !install_catcher(signum, sa_flags, slot)))
        return nullptr;
    auto shared = std::make_shared<evhub_signal_handler>(std::move(handler));
    auto *event = hmem_make<evhub_signal>(ctx ? ctx : ev, ev, signum, sa_flags, std::move(shared),
                                          handler_name, place);
    event->position = ev->signals.insert(ev->signals.begin(), event);
    slot.events.insert(slot.events.begin(), event);
    hmem_set_destructor(event, signal_destructor);
    return event;
}

// Calls every event of one signal. Any handler may free any event.
static void deliver(evhub_context *ev, int signum, const signal_slot &slot, uint32_t count,
                    std::vector<siginfo_t> &records) {
    const std::vector<evhub_signal *> events = slot.events;
    const auto lives = [&](evhub_signal *event) {
        return std::ranges::count(slot.events, event) != 0;
    };
    for (evhub_signal *event : events) {
        if (!lives(event))
            continue;
        const auto handler = event->handler;
        if (event->sa_flags & SA_SIGINFO && !records.empty()) {
            for (siginfo_t &info : records)
                if (lives(event))
                    (*handler)(ev, event, signum, 1, &info);
        } else {
            (*handler)(ev, event, signum, int(count), nullptr);
        }
        if (lives(event) && event->sa_flags & SA_RESETHAND)
            hmem_free(event);
    }
}

bool evhub_common_check_signal(evhub_context *ev) {
    evhub_make_signal_pipe(); // before looking: what comes later must be able to end the wait
    bool delivered = false;
    for (int signum = 1; slots && signum < signal_limit; signum++) {
        signal_slot &slot = slots[signum];
        const uint32_t first = slot.received.seen, count = slot.received.pending();
        if (count == 0)
            continue;
        std::vector<siginfo_t> records;
        for (uint32_t i = 0; slot.ring && i < count; i++)
            records.push_back(slot.ring[(first + i) % ring_size]);
        forget_pending(signum, slot, first + count); // first: a handler may run the loop
        deliver(ev, signum, slot, count, records);
        delivered = true;
    }
    return delivered;
}
