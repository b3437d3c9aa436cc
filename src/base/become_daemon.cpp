#include "base/become_daemon.h"

#include "base/system.h"

void become_daemon(bool do_fork, bool no_process_group) {
    if (do_fork && sys_fork() != 0)
        _exit(0);
    if (!no_process_group)
        setsid();
    close_low_fds(false);
}
