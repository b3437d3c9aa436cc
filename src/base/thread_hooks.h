#pragma once
// Locks that an embedding program with threads may supply. Without them one thread is assumed.
#include <functional>
#include <source_location>

enum smb_thread_lock_type { SMB_THREAD_LOCK = 1, SMB_THREAD_UNLOCK = 2 };

struct smb_thread_functions { // each gives 0 for success
    int (*create_mutex)(const char *name, void *&mutex, std::source_location place);
    int (*lock_mutex)(void *mutex, smb_thread_lock_type operation, std::source_location place);
};
extern const smb_thread_functions *global_tfp;

int smb_thread_set_functions(const smb_thread_functions *functions); // 0
// Calls the function unless that happened before; true when this call did.
bool smb_thread_once(bool &once, const std::function<void()> &function);
