#include "base/system.h"

#include "base/child.h"
#include "base/debug.h"
#include "base/time.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstdarg>
#include <sys/un.h>
#include <syslog.h>
#include <vector>

void unique_fd::reset(int fd) {
    int old = std::exchange(fd_, fd);
    if (old != -1) {
        int error = errno;
        close(old);
        errno = error;
    }
}

// ---- input and output

template <class Call> static auto retry(Call call) {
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
    return retry([=] { return fcntl(fd, op, argument); });
}
int sys_fcntl_ptr(int fd, int op, void *argument) {
    return retry([=] { return fcntl(fd, op, argument); });
}
int set_blocking(int fd, bool blocking) {
    int flags = fcntl(fd, F_GETFL);
    if (flags == -1)
        return -1;
    return fcntl(fd, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK);
}

bool write_all(int fd, const void *data, size_t size) {
    const char *next = static_cast<const char *>(data);
    while (size > 0) {
        ssize_t written = sys_write(fd, next, size);
        if (written <= 0)
            return false;
        next += written;
        size -= written;
    }
    return true;
}

// ---- files

static void calculate_btime(stat_ex &status) {
    timespec changed = timespec_min(status.ctime, status.mtime);
    timespec earliest = timespec_min(changed, status.atime);
    status.btime = null_timespec(earliest) ? changed : earliest;
    status.calculated_btime = true;
}

static int fill(int result, const struct stat &from, stat_ex &status) {
    if (result != 0)
        return result;
    status = {};
    status.dev = from.st_dev;
    status.ino = from.st_ino;
    status.mode = from.st_mode;
    status.nlink = uint32_t(from.st_nlink);
    status.uid = from.st_uid;
    status.gid = from.st_gid;
    status.rdev = from.st_rdev;
    status.size = S_ISDIR(from.st_mode) ? 0 : from.st_size;
    status.atime = from.st_atim;
    status.mtime = from.st_mtim;
    status.ctime = from.st_ctim;
    status.blksize = int32_t(from.st_blksize);
    status.blocks = from.st_blocks;
    calculate_btime(status);
    return 0;
}

int sys_stat(const char *path, stat_ex &status, bool) {
    struct stat from;
    return fill(stat(path, &from), from, status);
}

int sys_lstat(const char *path, stat_ex &status, bool) {
    struct stat from;
    return fill(lstat(path, &from), from, status);
}

int sys_fstat(int fd, stat_ex &status, bool) {
    struct stat from;
    return fill(fstat(fd, &from), from, status);
}

void update_stat_ex_mtime(stat_ex &status, timespec time) {
    status.mtime = time;
    if (status.calculated_btime)
        calculate_btime(status);
}

void update_stat_ex_create_time(stat_ex &status, timespec time) {
    status.btime = time;
    status.calculated_btime = false;
}

std::string sys_getwd() {
    char path[4096];
    return getcwd(path, sizeof(path)) ? path : "";
}

// ---- sockets and the host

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
    return connect(fd, address, length);
}

int sys_getnameinfo(const sockaddr *address, socklen_t length, char *host, size_t host_size,
                    char *service, size_t service_size, int flags) {
    if (length == sizeof(sockaddr_storage))
        length = address->sa_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
    return getnameinfo(address, length, host, socklen_t(host_size), service,
                       socklen_t(service_size), flags);
}

int sys_getpeereid(int fd, uid_t &uid) {
    ucred peer;
    socklen_t length = sizeof(peer);
    if (getsockopt(fd, SOL_SOCKET, SO_PEERCRED, &peer, &length) != 0)
        return -1;
    if (length != sizeof(peer)) {
        errno = EINVAL;
        return -1;
    }
    uid = peer.uid;
    return 0;
}

int groups_max() {
    long limit = sysconf(_SC_NGROUPS_MAX);
    return limit == -1 ? 65536 : int(limit);
}

int sys_usleep(long microseconds) {
    if (microseconds >= 1000000) {
        errno = EINVAL;
        return -1;
    }
    usleep(useconds_t(microseconds));
    return 0;
}

void *sys_memalign(size_t alignment, size_t size) {
    void *memory;
    return posix_memalign(&memory, alignment, size) == 0 ? memory : nullptr;
}

void sys_adminlog(int priority, const char *format, ...) {
    va_list args;
    va_start(args, format);
    char *text;
    if (vasprintf(&text, format, args) != -1) {
        syslog(priority, "%s", text);
        free(text);
    }
    va_end(args);
}

in_addr sys_inet_makeaddr(in_addr_t network, in_addr_t host) {
    return inet_makeaddr(network, host);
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

bool fill_low_fds() {
    for (int fd = 0; fd <= STDERR_FILENO; fd++) {
        const int flags =
            fd == STDIN_FILENO ? O_WRONLY : O_RDWR; // a closed input is not an empty one
        if (fcntl(fd, F_GETFD) == -1 && open("/dev/null", flags) != fd)
            return false;
    }
    return true;
}

struct popen_entry {
    int fd;
    pid_t child;
};
static std::vector<popen_entry> popen_list;

int sys_popen(const std::string &command) {
    std::vector<std::string> words;
    for (size_t begin = 0; (begin = command.find_first_not_of(" \t", begin)) != command.npos;) {
        size_t end = std::min(command.find_first_of(" \t", begin), command.size());
        words.push_back(command.substr(begin, end - begin));
        begin = end;
    }
    if (words.empty()) {
        errno = EINVAL;
        return -1;
    }
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return -1;
    unique_fd reader(ends[0]), writer(ends[1]);
    pid_t child = start_child(words, {.out = writer.get()});
    if (child == -1)
        return -1;
    popen_list.push_back({reader.get(), child});
    return reader.release();
}

int sys_pclose(int fd) {
    auto entry = std::find_if(popen_list.begin(), popen_list.end(),
                              [fd](const popen_entry &e) { return e.fd == fd; });
    if (entry == popen_list.end())
        return -1;
    pid_t child = entry->child;
    popen_list.erase(entry);
    if (close(fd) != 0)
        return -1;
    return wait_child(child);
}
