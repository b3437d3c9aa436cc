#pragma once
#include <cerrno>

// At the end of its scope, errno is what it was at the start.
class keep_errno {
  public:
    keep_errno() = default;
    keep_errno(const keep_errno &) = delete;
    ~keep_errno() { errno = saved_; }

  private:
    const int saved_ = errno;
};
