/*
 * Keeps databases in files of the key-value engine. db_open makes a context that owns the engine's
 * handle; fetch_locked locks the chain of a key, reads the value and returns a record that unlocks
 * the chain when it is freed. Such a record refers to the handle as well, so it can outlive its
 * context. Walks instead build short-lived records around the data that the engine passes in,
 * writable in traverse and refusing changes in traverse_read.
 */
#include "base/debug.h"
#include "base/secret.h"
#include "dbwrap/dbwrap.h"

#include <cerrno>
#include <cstring>

namespace {

struct db_kvs_ctx : db_context {
    kvs_wrap *wrap = nullptr; // held by this block

    db_record *fetch_locked(HMEM_CTX *mem_ctx, KVS_DATA key) override;

    int fetch(KVS_DATA key, std::optional<DATA_BLOB> &value) override {
        // Cleared first: the lambda does not run for an absent key, and the caller's earlier value
        // must not pass for a find.
        value.reset();
        return kvs_parse_record(wrap->kvs, key, [&](KVS_DATA, KVS_DATA found) {
            value.emplace(found.dptr, found.dptr + found.dsize);
            return 0;
        });
    }
    int parse_record(KVS_DATA key, const db_parser &parser) override {
        return kvs_parse_record(wrap->kvs, key, parser);
    }

    int traverse(const db_visitor &visit) override;
    int traverse_read(const db_visitor &visit) override;

    int get_seqnum() override { return kvs_get_seqnum(wrap->kvs); }
    int get_flags() override { return kvs_get_flags(wrap->kvs); }
    int transaction_start() override { return kvs_transaction_start(wrap->kvs); }
    int transaction_commit() override { return kvs_transaction_commit(wrap->kvs); }
    int transaction_cancel() override { return kvs_transaction_cancel(wrap->kvs); }
};

// Writes straight through the engine and takes no lock itself. Whoever creates it must set the
// key, since store and delete_rec act on that.
struct db_kvs_record : db_record {
    explicit db_kvs_record(kvs_context *kvs) : kvs(kvs) {}

    NTSTATUS store(KVS_DATA data, int mode) override {
        return kvs_store(kvs, key, data, mode) == 0 ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
    }
    NTSTATUS delete_rec() override {
        if (kvs_delete(kvs, key) == 0)
            return NT_STATUS_OK;
        return kvs_error(kvs) == KVS_ERR_NOEXIST ? NT_STATUS_NOT_FOUND : NT_STATUS_UNSUCCESSFUL;
    }

    kvs_context *const kvs;
};

// Holds the chain of its key, once that is locked.
struct db_kvs_locked_record : db_kvs_record {
    // Copies the key, because the caller's bytes may be gone when the record is stored or
    // unlocked.
    db_kvs_locked_record(kvs_context *kvs, KVS_DATA wanted)
        : db_kvs_record(kvs), key_bytes(wanted.dptr, wanted.dptr + wanted.dsize) {
        key = key_bytes;
    }
    // Runs before the record lets go of the file.
    static int db_kvs_record_destr(db_kvs_locked_record *rec) {
        rec->log_key("Unlocking");
        if (kvs_chainunlock(rec->kvs, rec->key) != 0)
            DEBUG(0, "kvs_chainunlock failed\n");
        return 0;
    }
    void log_key(const char *what) const {
        // Level 11 shows the whole key. Below that the text is cut to 20 digits, the first 10
        // bytes.
        if (debug_enabled(DEBUG_ALL, 11))
            DEBUG(10, "%s key %s\n", what, hex_text(key_bytes).c_str());
        else
            DEBUG(10, "%s key %.20s\n", what, hex_text(key_bytes).c_str());
    }

    const DATA_BLOB key_bytes;
    secret value_bytes; // who knows what they hold
};

db_record *db_kvs_ctx::fetch_locked(HMEM_CTX *mem_ctx, KVS_DATA key) {
    kvs_context *kvs = wrap->kvs;
    auto *rec = hmem_make<db_kvs_locked_record>(mem_ctx, kvs, key);
    rec->log_key("Locking");
    if (kvs_chainlock(kvs, key) != 0) {
        DEBUG(3, "kvs_chainlock failed\n");
        hmem_free(rec);
        return nullptr;
    }
    hmem_reference(rec, wrap); // the file stays open while the record lives
    // Set only after the chain is locked, so that the hmem_free after a failed lock does not
    // unlock what was never locked. From here on, freeing the record unlocks the chain, also when
    // the read below fails.
    hmem_set_destructor(rec, db_kvs_locked_record::db_kvs_record_destr);
    const int result = kvs_parse_record(kvs, key, [&](KVS_DATA, KVS_DATA found) {
        // Copied so that the value outlives the callback.
        rec->value_bytes = secret(found.bytes());
        return 0;
    });
    if (result != 0) { // unknown is not absent
        hmem_free(rec);
        return nullptr;
    }
    if (!rec->value_bytes.empty())
        rec->value = rec->value_bytes.bytes();
    DEBUG(10, "Allocated locked data 0x%p\n", static_cast<void *>(rec));
    return rec;
}

int db_kvs_ctx::traverse(const db_visitor &visit) {
    return kvs_traverse(wrap->kvs, [&](kvs_context *kvs, KVS_DATA key, KVS_DATA value) {
        db_kvs_record rec(kvs);
        rec.key = key;
        rec.value = value;
        return visit(&rec);
    });
}

int db_kvs_ctx::traverse_read(const db_visitor &visit) {
    return kvs_traverse_read(wrap->kvs, [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
        db_record rec;
        rec.key = key;
        rec.value = value;
        return visit(&rec);
    });
}

} // namespace

db_context *db_open(HMEM_CTX *mem_ctx, const char *name, int hash_size, int kvs_flags,
                    int open_flags, mode_t mode) {
    auto *db = hmem_make<db_kvs_ctx>(mem_ctx);
    // The context is the owner, so freeing it closes the file unless a record still refers to the
    // handle.
    db->wrap = kvs_wrap_open(db, name, hash_size, kvs_flags, open_flags, mode);
    if (!db->wrap) {
        // Saved because logging and freeing may change errno, from which db_open_error makes its
        // text.
        const int why = errno;
        DEBUG(3, "Could not open kvs: %s\n", strerror(why));
        hmem_free(db);
        errno = why;
        return nullptr;
    }
    // Contents that the first opener clears do not outlive their users.
    db->persistent = !(kvs_flags & KVS_CLEAR_IF_FIRST);
    return db;
}
