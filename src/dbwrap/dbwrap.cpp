/*
 * Supplies the default behaviour of records and databases, and helpers that work on any backend. A
 * bare db_record refuses changes, so read-only walks can hand it out. By default parse_record
 * relies on fetch, and fetch on fetch_locked, so a backend overrides them only where it has a more
 * direct way. The helpers that take a string turn it into a key and pass it to those that take a
 * key.
 */
#include "dbwrap/dbwrap.h"

#include "base/frame.h"
#include "config/loadparm.h"

#include <cerrno>
#include <cstring>

NTSTATUS db_record::store(KVS_DATA, int) { return NT_STATUS_MEDIA_WRITE_PROTECTED; }
NTSTATUS db_record::delete_rec() { return NT_STATUS_MEDIA_WRITE_PROTECTED; }

int db_context::fetch(KVS_DATA key, std::optional<DATA_BLOB> &value) {
    hmem_frame frame;
    db_record *rec = fetch_locked(frame, key);
    if (!rec)
        return -1;
    // The pointer decides, not the size: an empty value with a pointer is found, a null pointer
    // means absent. The bytes are copied because the record ends with the frame.
    if (rec->value.dptr)
        value.emplace(rec->value.dptr, rec->value.dptr + rec->value.dsize);
    else
        value.reset();
    return 0;
}

int db_context::parse_record(KVS_DATA key, const db_parser &parser) {
    std::optional<DATA_BLOB> value;
    int result = fetch(key, value);
    // Here the parser does run for an absent key, and receives kvs_null.
    return result != 0 ? result : parser(key, value ? KVS_DATA(*value) : kvs_null);
}

bool db_is_local(const char *) { return true; }

std::string db_open_error() {
    return errno == EIO ? "not a database, or an input/output error" : strerror(errno);
}

std::optional<DATA_BLOB> dbwrap_fetch(db_context *db, KVS_DATA key) {
    std::optional<DATA_BLOB> value;
    return db->fetch(key, value) == 0 ? value : std::nullopt;
}

NTSTATUS dbwrap_store(db_context *db, KVS_DATA key, KVS_DATA data, int mode) {
    hmem_frame frame;
    db_record *rec = db->fetch_locked(frame, key);
    return rec ? rec->store(data, mode) : NT_STATUS_NO_MEMORY;
}

NTSTATUS dbwrap_delete(db_context *db, KVS_DATA key) {
    hmem_frame frame;
    db_record *rec = db->fetch_locked(frame, key);
    return rec ? rec->delete_rec() : NT_STATUS_NO_MEMORY;
}

std::optional<DATA_BLOB> dbwrap_fetch_bystring(db_context *db, const char *keystr) {
    return dbwrap_fetch(db, string_term_kvs_data(keystr));
}

NTSTATUS dbwrap_store_bystring(db_context *db, const char *keystr, KVS_DATA data, int mode) {
    return dbwrap_store(db, string_term_kvs_data(keystr), data, mode);
}

NTSTATUS dbwrap_delete_bystring(db_context *db, const char *keystr) {
    return dbwrap_delete(db, string_term_kvs_data(keystr));
}

void dbwrap_configure() {
    kvs_settings settings;
    settings.hash_size = [](const char *name) { return lp_parm_int(-1, "kvs_hashsize", name, 0); };
    settings.use_mmap = lp_use_mmap;
    kvs_configure(settings);
}
