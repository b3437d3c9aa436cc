/*
 * Keeps a database in a std::map, so walks visit the keys in byte order. fetch_locked makes a
 * record with its own copy of the key and a view of the value in the map; store and delete_rec
 * then change the map under that name. The transaction calls report success and do nothing, so a
 * cancel takes no change back.
 */
#include "dbwrap/dbwrap.h"

#include <map>
#include <string>

namespace {

struct db_rbt_ctx : db_context {
    std::map<std::string, DATA_BLOB> records;

    db_record *fetch_locked(HMEM_CTX *mem_ctx, KVS_DATA key) override;

    int fetch(KVS_DATA key, std::optional<DATA_BLOB> &value) override {
        auto found = records.find(std::string(key.text()));
        if (found != records.end())
            value = found->second;
        else
            value.reset();
        return 0;
    }

    int traverse(const db_visitor &visit) override { return traverse_read(visit); }
    int traverse_read(const db_visitor &visit) override;

    int get_seqnum() override { return 0; }
    int get_flags() override { return 0; }
    int transaction_start() override { return 0; }
    int transaction_commit() override { return 0; }
    int transaction_cancel() override { return 0; }
};

// Nobody else sees the tree, so a record needs no lock.
struct db_rbt_record : db_record {
    // The value is a view into the map and must not be read after this key has been stored or
    // deleted.
    db_rbt_record(db_rbt_ctx &db, KVS_DATA wanted) : db(db), name(wanted.text()) {
        key = std::string_view(name);
        // An empty value gets a pointer that is not null, as a null one would mean an absent key.
        if (auto found = db.records.find(name); found != db.records.end())
            value = found->second.empty() ? KVS_DATA("", 0) : KVS_DATA(found->second);
    }

    // The mode has no effect: the data replaces any old value.
    NTSTATUS store(KVS_DATA data, int) override {
        // Copied first: the data may be the old value, or a part of it.
        db.records[name] = DATA_BLOB(data.dptr, data.dptr + data.dsize);
        return NT_STATUS_OK;
    }

    // Deleting an absent key succeeds here, while the file backend answers NT_STATUS_NOT_FOUND.
    NTSTATUS delete_rec() override {
        db.records.erase(name);
        return NT_STATUS_OK;
    }

    // Not owned: the context must outlive its records.
    db_rbt_ctx &db;
    const std::string name;
};

db_record *db_rbt_ctx::fetch_locked(HMEM_CTX *mem_ctx, KVS_DATA key) {
    return hmem_make<db_rbt_record>(mem_ctx, *this, key);
}

int db_rbt_ctx::traverse_read(const db_visitor &visit) {
    for (const auto &[key, value] : records) {
        db_record rec;
        rec.key = std::string_view(key);
        rec.value = value;
        if (int result = visit(&rec))
            return result;
    }
    return 0;
}

} // namespace

db_context *db_open_rbt(HMEM_CTX *mem_ctx) { return hmem_make<db_rbt_ctx>(mem_ctx); }
