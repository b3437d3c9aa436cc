// Databases as the rest of the system opens them: a store with locked records.
#pragma once

#include "base/hmem.h"
#include "base/ntstatus.h"
#include "kvs/util_kvs.h"

#include <functional>
#include <optional>

// A record whose key is locked until the record is freed (hmem_free, or with its context).
// Transactions can neither start nor commit while one lives.
struct db_record {
    KVS_DATA key;
    KVS_DATA value; // when the record was fetched; a null pointer: absent, or empty in a file

    virtual ~db_record() = default;
    // Records of a read-only walk refuse both.
    virtual NTSTATUS store(KVS_DATA data, int mode); // mode: KVS_REPLACE, ...
    virtual NTSTATUS delete_rec();
};

// A result other than 0 ends the walk. The record ends with the call.
using db_visitor = std::function<int(db_record *rec)>;
using db_parser = std::function<int(KVS_DATA key, KVS_DATA value)>;

struct db_context {
    bool persistent = false; // the contents outlive their users

    virtual ~db_context() = default;

    // An absent key gives a record without a value, through which it can be stored. Null: the key
    // could not be locked or read.
    virtual db_record *fetch_locked(HMEM_CTX *mem_ctx, KVS_DATA key) = 0;

    // 0, and none for an absent key; -1 when the store cannot tell.
    virtual int fetch(KVS_DATA key, std::optional<DATA_BLOB> &value);

    // The parser's result, without a copy of the value. Whether the parser is called for an absent
    // key is up to the backend: preset what it fills. For files it is not.
    virtual int parse_record(KVS_DATA key, const db_parser &parser);

    // The records of `traverse` may be changed and deleted. Negative: the walk failed.
    virtual int traverse(const db_visitor &visit) = 0;
    virtual int traverse_read(const db_visitor &visit) = 0;

    virtual int get_seqnum() = 0;
    virtual int get_flags() = 0;

    virtual int transaction_start() = 0;
    virtual int transaction_commit() = 0;
    virtual int transaction_cancel() = 0; // inside another transaction: that one cannot commit
};

// hash_size 0: the configured or the default one. Closed by freeing the handle.
db_context *db_open(HMEM_CTX *mem_ctx, const char *name, int hash_size, int kvs_flags,
                    int open_flags, mode_t mode);
bool db_is_local(const char *name);
std::string db_open_error(); // why opening has just failed

// A database in memory, in the order of its keys.
db_context *db_open_rbt(HMEM_CTX *mem_ctx);

// None for an absent key and for a failure. db_context::fetch tells them apart.
std::optional<DATA_BLOB> dbwrap_fetch(db_context *db, KVS_DATA key);
NTSTATUS dbwrap_store(db_context *db, KVS_DATA key, KVS_DATA data, int mode);
NTSTATUS dbwrap_delete(db_context *db, KVS_DATA key);

// The key is the string with its NUL.
std::optional<DATA_BLOB> dbwrap_fetch_bystring(db_context *db, const char *keystr);
NTSTATUS dbwrap_store_bystring(db_context *db, const char *keystr, KVS_DATA data, int mode);
NTSTATUS dbwrap_delete_bystring(db_context *db, const char *keystr);

// Hands the engine the settings that concern it. Call after each load of the configuration.
void dbwrap_configure();
