#pragma once
// The operating system: descriptors, with interrupted calls taken up again, and processes. Files:
// base/sysfile.h; users and groups: base/sys_accounts.h; programs to run: base/child.h.
#include <fcntl.h>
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
int set_blocking(int fd, bool blocking);          // 0 or -1
int sys_connect(int fd, const sockaddr *address); // knows the length of each family

// Writes everything, however many calls it takes.
bool write_all(int fd, const void *data, size_t size);

// ---- processes

pid_t sys_getpid(); // asks the system once
pid_t sys_fork();
bool process_exists_by_pid(pid_t pid);
void msleep(unsigned milliseconds); // the whole time, whatever signals come
std::string get_myname();           // the host, up to its first full stop; empty when unknown

// Puts "/dev/null" in the place of standard input and output, and of standard error when asked.
void close_low_fds(bool stderr_too);

// Puts "/dev/null" in the place of each standard descriptor that is closed. To be called before any
// file is opened: one that became standard output would receive the messages. False on failure.
bool fill_low_fds();
