// Numbers, counters and transactions over any database.
#pragma once

#include "dbwrap/dbwrap.h"

// A transaction that is cancelled unless it was committed. The program panics with the given text
// when the cancel fails.
class db_transaction {
  public:
    db_transaction(db_context &db, const char *cancel_panic);
    db_transaction(const db_transaction &) = delete;
    ~db_transaction();

    bool started() const { return state != NOT_STARTED; }
    bool commit();

  private:
    db_context &db;
    const char *cancel_panic;
    enum { NOT_STARTED, RUNNING, COMMITTED } state;
};

// Cancels when the action fails, commits otherwise. Panics when the cancel fails.
NTSTATUS dbwrap_trans_do(db_context *db, const std::function<NTSTATUS(db_context *db)> &action);

// Brings a database to `version`, the number under "INFO/version". When it has another one, looks
// again inside a transaction and runs `change`, which converts the contents, stores the new number
// and logs its own failures. False: the database is as it was.
bool dbwrap_upgrade(db_context *db, int32_t version,
                    const std::function<bool(int32_t old_version)> &change);

// Keys are strings with their NUL; numbers are 4 bytes, least significant first.
int32_t dbwrap_fetch_int32(db_context *db, const char *keystr); // -1: absent, or stored as -1
bool dbwrap_fetch_uint32(db_context *db, const char *keystr, uint32_t &value);
int dbwrap_store_int32(db_context *db, const char *keystr, int32_t value);
int dbwrap_store_uint32(db_context *db, const char *keystr, uint32_t value);
NTSTATUS dbwrap_trans_store_int32(db_context *db, const char *keystr, int32_t value);
NTSTATUS dbwrap_trans_store_uint32(db_context *db, const char *keystr, uint32_t value);

// Adds under the key's lock. `old_value` receives the value before the change; it is the start
// value when the key is absent, and then stays as it is.
NTSTATUS dbwrap_change_int32_atomic(db_context *db, const char *keystr, int32_t &old_value,
                                    int32_t change);
NTSTATUS dbwrap_change_uint32_atomic(db_context *db, const char *keystr, uint32_t &old_value,
                                     uint32_t change);
NTSTATUS dbwrap_trans_change_int32_atomic(db_context *db, const char *keystr, int32_t &old_value,
                                          int32_t change);
NTSTATUS dbwrap_trans_change_uint32_atomic(db_context *db, const char *keystr, uint32_t &old_value,
                                           uint32_t change);

// One operation in a transaction of its own. Deleting an absent key cancels it, which spoils an
// outer transaction.
NTSTATUS dbwrap_trans_store(db_context *db, KVS_DATA key, KVS_DATA data, int mode);
NTSTATUS dbwrap_trans_delete(db_context *db, KVS_DATA key);
NTSTATUS dbwrap_trans_store_bystring(db_context *db, const char *keystr, KVS_DATA data, int mode);
NTSTATUS dbwrap_trans_delete_bystring(db_context *db, const char *keystr);

// The key in upper case.
std::optional<DATA_BLOB> dbwrap_fetch_bystring_upper(db_context *db, const char *keystr);
NTSTATUS dbwrap_store_bystring_upper(db_context *db, const char *keystr, KVS_DATA data, int mode);
NTSTATUS dbwrap_delete_bystring_upper(db_context *db, const char *keystr);
