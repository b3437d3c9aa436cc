#include "base/signals.h"

#include "base/keep_errno.h"

#include <sys/wait.h>

volatile sig_atomic_t alarm_flag = 0;

void alarm_handler(int) { alarm_flag = 1; }

time_limit::time_limit(unsigned seconds) : handler(CatchSignal(SIGALRM, alarm_handler)) {
    sigset_t before; // whoever started us may have left it blocked
    sigprocmask(SIG_BLOCK, nullptr, &before);
    blocked = sigismember(&before, SIGALRM);
    BlockSignals(false, SIGALRM);
    alarm_flag = 0;
    // Again and again: an alarm just before the wait begins would be lost.
    const itimerval limit{{0, 100000}, {time_t(seconds), 0}};
    setitimer(ITIMER_REAL, &limit, &timer);
}

time_limit::~time_limit() {
    const keep_errno keep;
    const itimerval none{};
    setitimer(ITIMER_REAL, &none, nullptr);
    if (blocked)
        BlockSignals(true, SIGALRM);
    CatchSignal(SIGALRM, handler);
    setitimer(ITIMER_REAL, &timer, nullptr);
}

signal_handler CatchSignal(int signum, signal_handler handler) {
    struct sigaction now = {}, before = {};
    now.sa_handler = handler;
    now.sa_flags = signum == SIGALRM ? 0 : SA_RESTART;
    sigemptyset(&now.sa_mask);
    sigaddset(&now.sa_mask, signum);
    sigaction(signum, &now, &before);
    return before.sa_handler;
}

signal_handler CatchChild() {
    return CatchSignal(SIGCHLD, [](int) {
        const keep_errno keep;
        while (waitpid(-1, nullptr, WNOHANG) > 0)
            ;
    });
}

signal_handler CatchChildLeaveStatus() {
    return CatchSignal(SIGCHLD, [](int) {});
}

int BlockSignals(bool block, int signum) {
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, signum);
    return sigprocmask(block ? SIG_BLOCK : SIG_UNBLOCK, &set, nullptr);
}
