#pragma once
// The operating system, with interrupted calls taken up again. Users and groups:
// base/sys_accounts.h; calls that add nothing to the C library's: base/sys_calls.h.
#include <cstdint>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/types.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

// Owns a descriptor.
class unique_fd {
  public:
    unique_fd() = default;
    explicit unique_fd(int fd) : fd_(fd) {}
    unique_fd(unique_fd &&other) noexcept : fd_(other.release()) {}
    unique_fd &operator=(unique_fd &&other) noexcept {
        reset(other.release());
        return *this;
    }
    ~unique_fd() { reset(); }

    int get() const { return fd_; }
    int release() { return std::exchange(fd_, -1); }
    void reset(int fd = -1); // closes what it held; errno survives
    explicit operator bool() const { return fd_ != -1; }

  private:
    int fd_ = -1;
};

// ---- input and output

ssize_t sys_read(int fd, void *data, size_t size);
ssize_t sys_write(int fd, const void *data, size_t size);
ssize_t sys_writev(int fd, const iovec *parts, int count);
ssize_t sys_pread(int fd, void *data, size_t size, off_t offset);
ssize_t sys_pwrite(int fd, const void *data, size_t size, off_t offset);
ssize_t sys_send(int fd, const void *data, size_t size, int flags);
ssize_t sys_sendto(int fd, const void *data, size_t size, int flags, const sockaddr *to,
                   socklen_t length);
ssize_t sys_recv(int fd, void *data, size_t size, int flags);
ssize_t sys_recvfrom(int fd, void *data, size_t size, int flags, sockaddr *from, socklen_t *length);
int sys_fcntl_long(int fd, int op, long argument);
int sys_fcntl_ptr(int fd, int op, void *argument);
int set_blocking(int fd, bool blocking); // 0 or -1

// Writes everything, however many calls it takes.
bool write_all(int fd, const void *data, size_t size);

// ---- files

struct stat_ex {
    uint64_t dev = 0, ino = 0;
    uint32_t mode = 0, nlink = 0;
    uid_t uid = 0;
    gid_t gid = 0;
    uint64_t rdev = 0;
    int64_t size = 0; // 0 for a directory
    timespec atime = {}, mtime = {}, ctime = {};
    timespec btime = {}; // creation; computed from the other times unless somebody set it
    bool calculated_btime = false;
    int32_t blksize = 0;
    int64_t blocks = 0;
    uint32_t flags = 0;
};

// 0, or -1 with the record untouched.
int sys_stat(const char *path, stat_ex &status, bool fake_directory_times = false);
int sys_lstat(const char *path, stat_ex &status, bool fake_directory_times = false);
int sys_fstat(int fd, stat_ex &status, bool fake_directory_times = false);
void update_stat_ex_mtime(stat_ex &status, timespec time);
void update_stat_ex_create_time(stat_ex &status, timespec time);

inline uint32_t unix_dev_major(dev_t device) { return uint32_t(device >> 8); }
inline uint32_t unix_dev_minor(dev_t device) { return device & 0xff; }

std::string sys_getwd(); // empty on failure

// ---- sockets and the host

int sys_connect(int fd, const sockaddr *address); // knows the length of each family
int sys_getnameinfo(const sockaddr *address, socklen_t length, char *host, size_t host_size,
                    char *service, size_t service_size, int flags);
int sys_getpeereid(int fd, uid_t &uid); // who is at the other end of a local socket
int groups_max();
int sys_usleep(long microseconds); // below a second
void *sys_memalign(size_t alignment, size_t size);
void sys_adminlog(int priority, const char *format, ...) __attribute__((format(printf, 2, 3)));
in_addr sys_inet_makeaddr(in_addr_t network, in_addr_t host);

// ---- processes

pid_t sys_getpid(); // asks the system once
pid_t sys_fork();

// Puts "/dev/null" in the place of standard input and output, and of standard error when asked.
void close_low_fds(bool stderr_too);

// Puts "/dev/null" in the place of each standard descriptor that is closed. To be called before any
// file is opened: one that became standard output would receive the messages. False on failure.
bool fill_low_fds();

// Starts a program, given by its path, with arguments split at blanks, without a shell. Gives the
// end of a pipe that reads its output, or -1. sys_pclose gives its wait status.
int sys_popen(const std::string &command);
int sys_pclose(int fd);
