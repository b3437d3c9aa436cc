// Scratch memory with a stack discipline.
#pragma once

#include "base/hmem.h"

#include <cstdint>

// Opens a frame and frees it at the end of its scope, with everything that was allocated on it.
// For automatic storage only: never a member of a request's state, never across a co_await.
class hmem_frame {
  public:
    hmem_frame();
    ~hmem_frame();
    hmem_frame(const hmem_frame &) = delete;
    hmem_frame &operator=(const hmem_frame &) = delete;
    static void *operator new(size_t) = delete;

    operator HMEM_CTX *() const { return frame_; }

  private:
    HMEM_CTX *frame_;
    uint64_t serial_; // addresses come back, serial numbers do not
};

// The same by hand: hmem_free ends the frame. Freeing a frame also frees all newer ones.
HMEM_CTX *hmem_stackframe();
HMEM_CTX *hmem_stackframe_pool(size_t pool_size);

// The newest open frame. Without one, opens a frame that stays, and logs that.
HMEM_CTX *hmem_tos();
