/*
 * Builds numbers, counters, upgrades and single transactional operations from the calls of
 * db_context. db_transaction ties a transaction to a scope, and dbwrap_trans_do runs an action
 * inside one; the other transactional functions hand it their work as a lambda, except the
 * upgrade, which uses db_transaction itself. Locked records are fetched inside the transaction and
 * freed before it commits, since it cannot commit while one lives. The signed and unsigned
 * variants share templates or convert to uint32_t.
 */
#include "dbwrap/dbwrap_util.h"

#include "base/debug.h"
#include "base/fault.h"
#include "base/frame.h"
#include "base/nterr.h"
#include "text/charcnv.h"

// ---- Transactions

db_transaction::db_transaction(db_context &db, const char *cancel_panic)
    : db(db), cancel_panic(cancel_panic),
      state(db.transaction_start() == 0 ? RUNNING : NOT_STARTED) {}

// Cancels only what still runs: a transaction that never started has nothing to cancel, and commit
// has ended the other kind, whether it succeeded or not.
db_transaction::~db_transaction() {
    if (state == RUNNING && db.transaction_cancel() != 0)
        smb_panic(cancel_panic);
}

bool db_transaction::commit() {
    // A second commit, or one without a start, fails here and does not reach the database.
    if (state != RUNNING)
        return false;
    state = COMMITTED; // a failed commit ends the transaction too
    return db.transaction_commit() == 0;
}

NTSTATUS dbwrap_trans_do(db_context *db, const std::function<NTSTATUS(db_context *db)> &action) {
    db_transaction transaction(*db, "Cancelling transaction failed");
    if (!transaction.started()) {
        DEBUG(5, "transaction_start failed\n");
        return NT_STATUS_INTERNAL_DB_CORRUPTION;
    }
    // The action must free its locked records before it returns, or the commit below cannot
    // succeed.
    NTSTATUS status = action(db);
    // Returning without a commit leaves the cancel to the destructor of the transaction.
    if (!NT_STATUS_IS_OK(status))
        return status;
    if (!transaction.commit()) {
        DEBUG(2, "transaction_commit failed\n");
        return NT_STATUS_INTERNAL_DB_CORRUPTION;
    }
    return NT_STATUS_OK;
}

bool dbwrap_upgrade(db_context *db, int32_t version,
                    const std::function<bool(int32_t old_version)> &change) {
    const char *key = "INFO/version";
    // A first look without a transaction, so a database that is up to date costs one read. Without
    // a stored number this gives -1, which is then also what `change` receives as the old version.
    if (dbwrap_fetch_int32(db, key) == version)
        return true;
    db_transaction transaction(*db, "transaction_cancel failed");
    if (!transaction.started()) {
        DEBUG(0, "transaction_start failed\n");
        return false;
    }
    // Another process may have been faster. The empty commit, unlike a cancel, harms no outer
    // transaction.
    int32_t old_version = dbwrap_fetch_int32(db, key);
    // When the second look finds the version already reached, `change` is skipped and the commit
    // follows. When `change` fails, the destructor cancels.
    if (old_version != version && !change(old_version))
        return false;
    if (!transaction.commit()) {
        DEBUG(0, "transaction_commit failed\n");
        return false;
    }
    return true;
}

// ---- Numbers

template <class Number>
static bool fetch_number(db_context *db, const char *keystr, Number &value) {
    std::optional<DATA_BLOB> stored;
    // A failed fetch, an absent key and bytes that are not a number all give false, so callers
    // cannot tell them apart.
    return db->fetch(string_term_kvs_data(keystr), stored) == 0 && stored &&
           kvs_read_number(*stored, value);
}

int32_t dbwrap_fetch_int32(db_context *db, const char *keystr) {
    // Needs no start value, as it is read only after fetch_number has filled it.
    int32_t value;
    return fetch_number(db, keystr, value) ? value : -1;
}
bool dbwrap_fetch_uint32(db_context *db, const char *keystr, uint32_t &value) {
    return fetch_number(db, keystr, value);
}

int dbwrap_store_int32(db_context *db, const char *keystr, int32_t value) {
    // The conversion keeps the bits: -1 is stored as four bytes of 0xFF and reads back as -1.
    return dbwrap_store_uint32(db, keystr, uint32_t(value));
}
int dbwrap_store_uint32(db_context *db, const char *keystr, uint32_t value) {
    hmem_frame frame;
    db_record *rec = db->fetch_locked(frame, string_term_kvs_data(keystr));
    return rec && NT_STATUS_IS_OK(rec->store(kvs_number(value), KVS_REPLACE)) ? 0 : -1;
}

NTSTATUS dbwrap_trans_store_int32(db_context *db, const char *keystr, int32_t value) {
    return dbwrap_trans_store_uint32(db, keystr, uint32_t(value));
}
NTSTATUS dbwrap_trans_store_uint32(db_context *db, const char *keystr, uint32_t value) {
    return dbwrap_trans_store(db, string_term_kvs_data(keystr), kvs_number(value), KVS_REPLACE);
}

// Reads, adds and stores while one record holds the key, so that with a file no other process gets
// in between. With 1000 stored and a change of 1, old_value becomes 1000 and 1001 is stored.
// Without the key, the caller's old_value is the base.
template <class Number>
static NTSTATUS change_number(db_context *db, const char *keystr, Number &old_value,
                              Number change) {
    hmem_frame frame;
    db_record *rec = db->fetch_locked(frame, string_term_kvs_data(keystr));
    if (!rec)
        return NT_STATUS_UNSUCCESSFUL;
    // Stored bytes that are not a number end the change before anything is written.
    if (rec->value.dptr && !kvs_read_number(rec->value, old_value))
        return NT_STATUS_UNSUCCESSFUL;
    // Added as unsigned, because signed overflow would be undefined. 0x7FFFFFFF plus 1 stores
    // 0x80000000, which reads back as the lowest int32_t; a change of -1 becomes 0xFFFFFFFF and
    // still subtracts one.
    return rec->store(kvs_number(uint32_t(old_value) + uint32_t(change)), KVS_REPLACE);
}
// old_value is set while the action runs, so it may have changed even when the commit then fails.
template <class Number>
static NTSTATUS trans_change_number(db_context *db, const char *keystr, Number &old_value,
                                    Number change) {
    return dbwrap_trans_do(
        db, [&](db_context *db) { return change_number(db, keystr, old_value, change); });
}

NTSTATUS dbwrap_change_int32_atomic(db_context *db, const char *keystr, int32_t &old_value,
                                    int32_t change) {
    return change_number(db, keystr, old_value, change);
}
NTSTATUS dbwrap_change_uint32_atomic(db_context *db, const char *keystr, uint32_t &old_value,
                                     uint32_t change) {
    return change_number(db, keystr, old_value, change);
}
NTSTATUS dbwrap_trans_change_int32_atomic(db_context *db, const char *keystr, int32_t &old_value,
                                          int32_t change) {
    return trans_change_number(db, keystr, old_value, change);
}
NTSTATUS dbwrap_trans_change_uint32_atomic(db_context *db, const char *keystr, uint32_t &old_value,
                                           uint32_t change) {
    return trans_change_number(db, keystr, old_value, change);
}

// ---- One operation in a transaction

template <class Operation>
static NTSTATUS trans_on_record(db_context *db, KVS_DATA key, const char *name,
                                Operation operation) {
    return dbwrap_trans_do(db, [&](db_context *db) {
        // The frame belongs to the action, so the record is freed before dbwrap_trans_do commits.
        hmem_frame frame;
        db_record *rec = db->fetch_locked(frame, key);
        if (!rec) {
            DEBUG(5, "fetch_locked failed\n");
            return NT_STATUS_NO_MEMORY;
        }
        NTSTATUS status = operation(rec);
        if (!NT_STATUS_IS_OK(status))
            DEBUG(5, "%s returned %s\n", name, nt_errstr(status).c_str());
        // Passed on unchanged, since any failure status makes dbwrap_trans_do cancel.
        return status;
    });
}

NTSTATUS dbwrap_trans_store(db_context *db, KVS_DATA key, KVS_DATA data, int mode) {
    return trans_on_record(db, key, "store",
                           [&](db_record *rec) { return rec->store(data, mode); });
}
NTSTATUS dbwrap_trans_delete(db_context *db, KVS_DATA key) {
    return trans_on_record(db, key, "delete_rec", [](db_record *rec) { return rec->delete_rec(); });
}
NTSTATUS dbwrap_trans_store_bystring(db_context *db, const char *keystr, KVS_DATA data, int mode) {
    return dbwrap_trans_store(db, string_term_kvs_data(keystr), data, mode);
}
NTSTATUS dbwrap_trans_delete_bystring(db_context *db, const char *keystr) {
    return dbwrap_trans_delete(db, string_term_kvs_data(keystr));
}

// ---- Keys in upper case

std::optional<DATA_BLOB> dbwrap_fetch_bystring_upper(db_context *db, const char *keystr) {
    // The temporary with the upper-case key lives until the call has returned, so the pointer
    // stays valid.
    return dbwrap_fetch_bystring(db, strupper_hmem(keystr).c_str());
}
NTSTATUS dbwrap_store_bystring_upper(db_context *db, const char *keystr, KVS_DATA data, int mode) {
    return dbwrap_store_bystring(db, strupper_hmem(keystr).c_str(), data, mode);
}
NTSTATUS dbwrap_delete_bystring_upper(db_context *db, const char *keystr) {
    return dbwrap_delete_bystring(db, strupper_hmem(keystr).c_str());
}
