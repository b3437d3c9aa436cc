#include "base/system.h"

#include "base/debug.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <unistd.h>

void unique_fd::reset(int fd) {
    int old = std::exchange(fd_, fd);
    if (old != -1) {
        int error = errno;
        close(old);
        errno = error;
    }
}

static pid_t cached_pid = -1;

pid_t sys_getpid() {
    if (cached_pid == -1)
        cached_pid = getpid();
    return cached_pid;
}

pid_t sys_fork() {
    pid_t child = fork();
    if (child == 0)
        cached_pid = -1;
    return child;
}

void close_low_fds(bool stderr_too) {
    int last = stderr_too ? STDERR_FILENO : STDOUT_FILENO;
    for (int fd = 0; fd <= last; fd++)
        close(fd);
    for (int fd = 0; fd <= last; fd++) {
        int got = open("/dev/null", O_RDWR);
        if (got == -1)
            got = open("/dev/null", O_WRONLY);
        if (got == -1) {
            DEBUG(0, "Can't open /dev/null\n");
            return;
        }
        if (got != fd) {
            DEBUG(0, "Didn't get file descriptor %d\n", fd);
            return;
        }
    }
}
