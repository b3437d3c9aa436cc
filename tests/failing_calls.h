#pragma once
// Lets the system calls that change files fail in another process, one at a time.
#include "base/system.h"

#include <cerrno>
#include <csignal>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

class failing_calls {
  public:
    // `start` starts the process. It runs in a thread of its own, which is the one that is watched.
    template <class Start> explicit failing_calls(Start &&start) {
        std::thread([&] {
            if (watch_this_thread())
                pid = start();
        }).join();
    }
    bool works() const { return pid > 0; } // not everywhere may a process watch its children

    // Answers calls until the process ends. The nth fails with `error`, or ends the process when
    // that is 0. False: there were fewer calls. Flushes are not carried out.
    bool fail(int nth, int error) {
        int count = 0;
        const unique_fd ended(int(syscall(SYS_pidfd_open, pid, 0)));
        pollfd ready[] = {{listener.get(), POLLIN, 0}, {ended.get(), POLLIN, 0}};
        while (poll(ready, 2, -1) > 0 && ready[0].revents & POLLIN) {
            seccomp_notif call = {};
            if (ioctl(listener.get(), SECCOMP_IOCTL_NOTIF_RECV, &call) != 0)
                continue; // killed meanwhile
            seccomp_notif_resp answer = {.id = call.id, .val = 0, .error = 0, .flags = 0};
            const int number = call.data.nr;
            if (++count == nth && error == 0)
                kill(pid, SIGKILL);
            else if (count == nth)
                answer.error = -error;
            else if (number != SYS_fdatasync && number != SYS_fsync)
                answer.flags = SECCOMP_USER_NOTIF_FLAG_CONTINUE;
            ioctl(listener.get(), SECCOMP_IOCTL_NOTIF_SEND, &answer);
        }
        return count >= nth;
    }

    pid_t pid = -1;

  private:
    bool watch_this_thread() {
        const auto is = [](uint32_t call, uint8_t steps) { // to the last line
            return sock_filter BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, steps, 0);
        };
        sock_filter program[] = {
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
            is(SYS_pwrite64, 4),
            is(SYS_ftruncate, 3),
            is(SYS_fdatasync, 2),
            is(SYS_fsync, 1),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF),
        };
        sock_fprog filter = {std::size(program), program};
        if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0)
            return false;
        listener = unique_fd(int(syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER,
                                         SECCOMP_FILTER_FLAG_NEW_LISTENER, &filter)));
        return bool(listener);
    }

    unique_fd listener;
};
