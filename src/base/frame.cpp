#include "base/frame.h"

#include "base/debug.h"

namespace {

struct frame {
    frame *older;
    uint64_t serial;
};

thread_local frame *top = nullptr;
thread_local uint64_t last_serial = 0;

// Frees every newer frame first; each of them takes itself off the stack here.
int close_frame(frame *closing) {
    while (top != closing)
        hmem_free(top);
    top = closing->older;
    return 0;
}

} // namespace

HMEM_CTX *hmem_stackframe() {
    frame *opened = hmem_make<frame>(top, top, ++last_serial);
    hmem_set_destructor(opened, close_frame);
    return top = opened;
}

HMEM_CTX *hmem_stackframe_pool(size_t) { return hmem_stackframe(); }

HMEM_CTX *hmem_tos() {
    if (!top) {
        hmem_stackframe();
        DEBUG(0, "no hmem stackframe around, leaking memory\n");
    }
    return top;
}

hmem_frame::hmem_frame() : frame_(hmem_stackframe()), serial_(last_serial) {}

hmem_frame::~hmem_frame() {
    for (frame *open = top; open; open = open->older) {
        if (open->serial == serial_) {
            hmem_free(open);
            return;
        }
    }
}
