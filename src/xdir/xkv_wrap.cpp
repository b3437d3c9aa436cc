// The open files that connections share.
#include "xdir/xkv.h"

#include <fcntl.h>

static std::vector<xkv_wrap *> &open_files() {
    static std::vector<xkv_wrap *> files;
    return files;
}

xkv_wrap::~xkv_wrap() {
    std::erase(open_files(), this);
    if (kvs)
        kvs_close(kvs);
}

static void join(xkv_wrap &wrap, xkv_private &connection) {
    connection.wrap = &wrap;
    wrap.connections.push_back(&connection);
    hmem_set_destructor(&connection, [](xkv_private *leaving) {
        xkv_wrap &wrap = *leaving->wrap;
        // What it has begun nobody would end, and the others' changes would wait for ever.
        for (int &open = leaving->context.transaction_depth; wrap.kvs && open > 0; --open) {
            kvs_transaction_cancel(wrap.kvs);
            ++wrap.cancelled;
        }
        std::erase(wrap.connections, leaving);
        return 0;
    });
}

xkv_wrap *xkv_wrap_open(xkv_private &owner, const std::string &path, int hash_size, int kvs_flags,
                        int open_flags, mode_t mode) {
    if (kvs_context *open = kvs_find_open(path.c_str()))
        for (xkv_wrap *wrap : open_files())
            if (wrap->kvs == open) {
                hmem_reference(&owner, wrap);
                join(*wrap, owner);
                return wrap;
            }
    auto *wrap = hmem_make<xkv_wrap>(&owner);
    join(*wrap, owner);
    kvs_logging_context log;
    log.log_fn = [wrap](kvs_context *kvs, kvs_debug_level level, const char *message) {
        const char *name = kvs ? kvs_name(kvs) : nullptr; // none while the file is being opened
        if (!wrap->connections.empty())
            xdir_debug(wrap->connections[0]->context, level <= KVS_DEBUG_TRACE ? level : 0,
                       "xkv: kvs(%s): %s", name ? name : "unnamed", message);
    };
    wrap->kvs = kvs_open_ex(path.c_str(), hash_size, kvs_flags, open_flags, mode, &log, nullptr);
    if (!wrap->kvs)
        return nullptr; // it goes with its owner
    wrap->read_only = (open_flags & O_ACCMODE) == O_RDONLY;
    open_files().push_back(wrap);
    return wrap;
}
