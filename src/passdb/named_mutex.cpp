#include "passdb/named_mutex.h"

#include "config/util_paths.h"
#include "kvs/util_kvs.h"
#include "passdb/log.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>

struct named_mutex {
    std::string name;
    kvs_wrap *file = nullptr;

    explicit named_mutex(const std::string &name) : name(name) {}
};

named_mutex *grab_named_mutex(HMEM_CTX *ctx, const std::string &name, int timeout_seconds) {
    auto *mutex = hmem_make<named_mutex>(ctx, name);
    mutex->file = kvs_wrap_open(mutex, lock_path("mutex.kvs").c_str(), 0, KVS_TRANSIENT,
                                O_RDWR | O_CREAT, 0600);
    if (!mutex->file) {
        PASSDB_LOG(1, "Could not open mutex.kvs: %s\n", strerror(errno));
        hmem_free(mutex);
        return nullptr;
    }
    if (kvs_lock_bystring_with_timeout(mutex->file->kvs, name.c_str(), unsigned(timeout_seconds)) ==
        -1) {
        PASSDB_LOG(1, "Could not get the lock for %s\n", name.c_str());
        hmem_free(mutex);
        return nullptr;
    }
    hmem_set_destructor(mutex, [](named_mutex *held) {
        kvs_unlock_bystring(held->file->kvs, held->name.c_str());
        return 0;
    });
    return mutex;
}
