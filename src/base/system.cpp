/*
 * Wraps descriptor calls so that a signal does not make them fail, and looks after the process
 * itself. The input and output wrappers pass through retry, and write_all builds on sys_write to
 * finish partial writes. sys_getpid and sys_fork share the cached process number, so a child that
 * will ask for its number has to be made with sys_fork. The two functions for the low descriptors
 * rely on open returning the lowest free number.
 */
#include "base/system.h"

#include "base/debug.h"
#include "base/keep_errno.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <ctime>
#include <netinet/in.h>
#include <sys/un.h>

void unique_fd::reset(int fd) {
    // The new descriptor is stored before the old one is closed. Moving an object onto itself
    // works, as release has already emptied it; passing the descriptor it still holds would close
    // that one.
    int old = std::exchange(fd_, fd);
    const keep_errno keep;
    if (old != -1)
        close(old);
}

// ---- input and output

template <class Call> static auto retry(Call call) {
    // Repeats only after EINTR. Other errors and short counts go back to the caller as they are.
    decltype(call()) result;
    while ((result = call()) == -1 && errno == EINTR)
        ;
    return result;
}

ssize_t sys_read(int fd, void *data, size_t size) {
    return retry([=] { return read(fd, data, size); });
}
ssize_t sys_write(int fd, const void *data, size_t size) {
    return retry([=] { return write(fd, data, size); });
}
ssize_t sys_writev(int fd, const iovec *parts, int count) {
    return retry([=] { return writev(fd, parts, count); });
}
ssize_t sys_pread(int fd, void *data, size_t size, off_t offset) {
    return retry([=] { return pread(fd, data, size, offset); });
}
ssize_t sys_pwrite(int fd, const void *data, size_t size, off_t offset) {
    return retry([=] { return pwrite(fd, data, size, offset); });
}
ssize_t sys_send(int fd, const void *data, size_t size, int flags) {
    // With MSG_NOSIGNAL a peer that has gone away gives EPIPE instead of a SIGPIPE that could end
    // the process.
    return retry([=] { return send(fd, data, size, flags | MSG_NOSIGNAL); });
}
ssize_t sys_sendto(int fd, const void *data, size_t size, int flags, const sockaddr *to,
                   socklen_t length) {
    return retry([=] { return sendto(fd, data, size, flags | MSG_NOSIGNAL, to, length); });
}
ssize_t sys_recv(int fd, void *data, size_t size, int flags) {
    return retry([=] { return recv(fd, data, size, flags); });
}
ssize_t sys_recvfrom(int fd, void *data, size_t size, int flags, sockaddr *from,
                     socklen_t *length) {
    return retry([=] { return recvfrom(fd, data, size, flags, from, length); });
}
int sys_fcntl_long(int fd, int op, long argument) {
    // fcntl takes its argument untyped, so an integer and a pointer each need a wrapper that
    // passes the right type.
    return retry([=] { return fcntl(fd, op, argument); });
}
int sys_fcntl_ptr(int fd, int op, void *argument) {
    return retry([=] { return fcntl(fd, op, argument); });
}
int set_blocking(int fd, bool blocking) {
    // F_SETFL replaces all the status flags; without reading them first, others such as O_APPEND
    // would be lost.
    int flags = fcntl(fd, F_GETFL);
    if (flags == -1)
        return -1;
    return fcntl(fd, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK);
}

bool write_all(int fd, const void *data, size_t size) {
    const char *next = static_cast<const char *>(data);
    while (size > 0) {
        ssize_t written = sys_write(fd, next, size);
        // A write of zero bytes counts as failure, since repeating it might never end.
        if (written <= 0)
            return false;
        next += written;
        size -= written;
    }
    return true;
}

int sys_connect(int fd, const sockaddr *address) {
    socklen_t length = -1; // which the system refuses
    switch (address->sa_family) {
    case AF_INET:
        length = sizeof(sockaddr_in);
        break;
    case AF_INET6:
        length = sizeof(sockaddr_in6);
        break;
    case AF_UNIX:
        length = sizeof(sockaddr_un);
        break;
    }
    // Not repeated after EINTR: the attempt goes on in the background, and a second call would
    // report EALREADY.
    return connect(fd, address, length);
}

// ---- processes

static pid_t cached_pid = -1;

pid_t sys_getpid() {
    if (cached_pid == -1)
        cached_pid = getpid();
    return cached_pid;
}

pid_t sys_fork() {
    pid_t child = fork();
    // The child has inherited the parent's number and must ask anew; in the parent the cached one
    // still holds.
    if (child == 0)
        cached_pid = -1;
    return child;
}

void close_low_fds(bool stderr_too) {
    int last = stderr_too ? STDERR_FILENO : STDOUT_FILENO;
    for (int fd = 0; fd <= last; fd++)
        close(fd);
    // All were closed first, so each open should return exactly the next number, from 0 upwards. A
    // different number means that something else took the place.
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

bool fill_low_fds() {
    for (int fd = 0; fd <= STDERR_FILENO; fd++) {
        // Reading a closed input fails; it is not empty.
        const int flags = fd == STDIN_FILENO ? O_WRONLY : O_RDWR;
        // F_GETFD fails on a closed descriptor. Going upwards, all lower ones are open by now, so
        // open must return this very number.
        if (fcntl(fd, F_GETFD) == -1 && open("/dev/null", flags) != fd)
            return false;
    }
    return true;
}

bool process_exists_by_pid(pid_t pid) {
    // Zero and negative numbers would address process groups in kill.
    if (pid <= 0)
        log_assertion(DEBUG_ALL, "pid > 0");
    // Signal 0 is only a test and delivers nothing. EPERM means that the process exists but
    // belongs to somebody else, so only ESRCH counts as absent.
    return kill(pid, 0) == 0 || errno != ESRCH;
}

void msleep(unsigned milliseconds) {
    // 1500 becomes 1 second and 500000000 nanoseconds.
    timespec left = {milliseconds / 1000, long(milliseconds % 1000) * 1000000};
    // An interrupted nanosleep stores the remaining time in left, so the next round sleeps only
    // for the rest.
    while (nanosleep(&left, &left) == -1 && errno == EINTR)
        ;
}

std::string get_myname() {
    char name[64] = "";
    // The last byte of the zeroed array is held back, so the name stays terminated even when it
    // was cut short.
    if (gethostname(name, sizeof(name) - 1) != 0 && errno != ENAMETOOLONG) {
        DEBUG(0, "gethostname failed\n");
        return {};
    }
    // "host.example.com" gives "host"; a name without a dot is taken whole.
    return std::string(name, strcspn(name, "."));
}
