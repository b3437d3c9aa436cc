#pragma once
// Signal handlers of the suite.
#include <csignal>
#include <sys/time.h>

using signal_handler = void (*)(int);

// Installs a handler and gives the one before. System calls go on after every signal but SIGALRM,
// which has to end the wait for a lock.
signal_handler CatchSignal(int signum, signal_handler handler);

signal_handler CatchChild();            // reaps every child that ends
signal_handler CatchChildLeaveStatus(); // leaves them to whoever waits for them
int BlockSignals(bool block, int signum);

// The flag and the handler of waits with a time limit.
extern volatile sig_atomic_t alarm_flag;
void alarm_handler(int signum);

// Ends waits for locks after so many seconds, as long as it lives. It sets alarm_flag then.
class time_limit {
  public:
    explicit time_limit(unsigned seconds);
    time_limit(const time_limit &) = delete;
    ~time_limit(); // errno survives

  private:
    signal_handler handler; // what was there before
    itimerval timer;
    bool blocked;
};
