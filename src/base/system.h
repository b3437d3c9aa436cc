#pragma once
// The operating system, with interrupted calls taken up again.
#include <sys/types.h>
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

// ---- processes

pid_t sys_getpid(); // asks the system once
pid_t sys_fork();

// Puts "/dev/null" in the place of standard input and output, and of standard error when asked.
void close_low_fds(bool stderr_too);
