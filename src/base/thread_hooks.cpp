#include "base/thread_hooks.h"

#include "base/fault.h"

const smb_thread_functions *global_tfp;
static void *global_lock_array[1];
static void *once_mutex;

int smb_thread_set_functions(const smb_thread_functions *functions) {
    const auto here = std::source_location::current();
    global_tfp = functions;
    if (functions->create_mutex("global_lock_0", global_lock_array[0], here) != 0)
        smb_panic("smb_thread_set_functions: create mutexes failed");
    if (functions->create_mutex("smb_once", once_mutex, here) != 0)
        smb_panic("smb_thread_set_functions: failed to create 'once' mutex");
    return 0;
}

bool smb_thread_once(bool &once, const std::function<void()> &function) {
    const auto here = std::source_location::current();
    if (global_tfp && global_tfp->lock_mutex(once_mutex, SMB_THREAD_LOCK, here) != 0)
        smb_panic("error locking 'once'");
    const bool first = !once;
    if (first) {
        function();
        once = true;
    }
    if (global_tfp && global_tfp->lock_mutex(once_mutex, SMB_THREAD_UNLOCK, here) != 0)
        smb_panic("error unlocking 'once'");
    return first;
}
