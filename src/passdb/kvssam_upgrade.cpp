#include "passdb/kvssam_upgrade.h"

#include "base/bytes.h"
#include "base/fault.h"
#include "base/frame.h"
#include "base/nterr.h"
#include "base/state_file.h"
#include "config/loadparm.h"
#include "config/util_paths.h"
#include "dbwrap/dbwrap_util.h"
#include "passdb/local_domain.h"
#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/named_mutex.h"
#include "passdb/samu_codec.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>
#include <vector>

static const char cancel_panic[] = "kvssam_convert: transaction_cancel failed";

db_context *kvssam_open_file(HMEM_CTX *ctx, const std::string &path) {
    return db_open(ctx, path.c_str(), 0, KVS_DEFAULT, O_RDWR | O_CREAT, 0600);
}

std::optional<int32_t> kvssam_fetch_version(db_context *db, const char *key) {
    std::optional<DATA_BLOB> stored;
    if (db->fetch(string_term_kvs_data(key), stored) != 0)
        return {};
    return stored && stored->size() == 4 ? int32_t(get_le32(stored->data())) : 0;
}

// ---- a fresh copy of the file takes its place

static bool copy_records(db_context *from, db_context *to) {
    bool copied = true;
    const int walked = from->traverse([&](db_record *record) {
        copied = NT_STATUS_IS_OK(dbwrap_store(to, record->key, record->value, KVS_INSERT));
        return copied ? 0 : -1;
    });
    if (walked < 0)
        PASSDB_LOG(0, "kvssam_convert_backup: traverse failed\n");
    else if (!copied)
        PASSDB_LOG(0, "kvssam_convert_backup: Rewriting records failed\n");
    return walked >= 0 && copied;
}

static bool copy_file(db_context *from, db_context *to) {
    db_transaction reading(*from, cancel_panic);
    if (!reading.started()) {
        PASSDB_LOG(0, "kvssam_convert_backup: Could not start transaction (1)\n");
        return false;
    }
    db_transaction writing(*to, cancel_panic);
    if (!writing.started()) {
        PASSDB_LOG(0, "kvssam_convert_backup: Could not start transaction (2)\n");
        return false;
    }
    if (!copy_records(from, to))
        return false;
    if (!reading.commit() || !writing.commit())
        smb_panic("kvssam_convert_backup: orig commit failed\n");
    return true;
}

static bool kvssam_convert_backup(HMEM_CTX *ctx, const std::string &path, db_context *&db) {
    const std::string file = resolve_store(path), copy_path = file + ".tmp";
    unlink(copy_path.c_str()); // left by a process that was killed
    const std::string final_name = path.substr(path.rfind('/') + 1); // the one that settings know
    const int hash_size = lp_parm_int(-1, "kvs_hashsize", final_name, 0);
    db_context *copy =
        db_open(ctx, copy_path.c_str(), hash_size, KVS_DEFAULT, O_RDWR | O_CREAT | O_EXCL, 0600);
    if (!copy) {
        PASSDB_LOG(0, "kvssam_convert_backup: Failed to create backup KVS passwd [%s]\n",
                   copy_path.c_str());
        return false;
    }
    const bool copied = copy_file(db, copy);
    hmem_free(copy);
    if (!copied) {
        unlink(copy_path.c_str());
        return false;
    }

    hmem_free(db);
    db = nullptr;
    if (rename(copy_path.c_str(), file.c_str()) == -1) {
        PASSDB_LOG(0, "kvssam_convert_backup: rename of %s to %s failed %s\n", copy_path.c_str(),
                   file.c_str(), strerror(errno));
        smb_panic("kvssam_convert_backup: replace passdb failed\n");
    }
    db = kvssam_open_file(ctx, path);
    if (!db) {
        PASSDB_LOG(0, "kvssam_convert_backup: Failed to re-open converted passdb KVS [%s]\n",
                   path.c_str());
        return false;
    }
    PASSDB_LOG(1, "kvssam_convert_backup: updated %s file.\n", path.c_str());
    return true;
}

// ---- the records in their new form

namespace {
struct user_record {
    std::string key; // with its NUL
    secret value;
};
} // namespace

static bool read_users(db_context *db, std::vector<user_record> &users) {
    const int walked = db->traverse_read([&](db_record *record) {
        const auto key = record->key.text();
        if (key.size() >= 5 && key.starts_with("USER_"))
            users.push_back({std::string(key), secret(record->value.bytes())});
        return 0;
    });
    if (walked < 0)
        PASSDB_LOG(0, "kvssam_convert: traverse failed\n");
    return walked >= 0;
}

static bool kvssam_convert_one(user_record &user, uint32_t version) {
    hmem_frame frame;
    samu *sam = samu_new(frame);
    PASSDB_LOG(10, "kvssam_convert: Try unpacking a record with (key:%s) (version:%u)\n",
               user.key.c_str(), version);
    if (!init_samu_from_buffer(sam, version, user.value.bytes())) {
        PASSDB_LOG(0,
                   "kvssam_convert: Bad struct samu entry returned from KVS (key:%s) "
                   "(version:%u)\n",
                   user.key.c_str(), version);
        return false;
    }
    // Nobody reads the stored group. Finding the real one would read accounts that are not yet
    // converted.
    sam->group_sid = local_sid(RID_USERS);
    user.value = init_buffer_from_samu(sam);
    return true;
}

// The counter may come from the id mapping of the name-service bridge, which used to hand out RIDs.
static bool kvssam_upgrade_next_rid(db_context *db) {
    uint32_t rid;
    if (dbwrap_fetch_uint32(db, "NEXT_RID", rid))
        return true;
    rid = 1000;
    if (kvs_context *idmap = kvs_open_log(state_path("nsbridged_idmap.kvs").c_str(), 0, KVS_DEFAULT,
                                          O_RDONLY, 0644)) {
        if (!kvs_fetch_uint32(idmap, "RID_COUNTER", rid))
            rid = 1000;
        kvs_close(idmap);
    }
    return dbwrap_store_uint32(db, "NEXT_RID", rid) == 0;
}

static bool store_converted(db_context *db, const std::vector<user_record> &users) {
    db_transaction transaction(*db, cancel_panic);
    if (!transaction.started()) {
        PASSDB_LOG(0, "kvssam_convert: Could not start transaction\n");
        return false;
    }
    if (!kvssam_upgrade_next_rid(db)) {
        PASSDB_LOG(0, "kvssam_convert: kvssam_upgrade_next_rid failed\n");
        return false;
    }
    for (const auto &user : users) {
        const NTSTATUS status =
            dbwrap_store(db, std::string_view(user.key), user.value.bytes(), KVS_MODIFY);
        if (!NT_STATUS_IS_OK(status)) {
            PASSDB_LOG(0, "Could not store the new record: %s\n", nt_errstr(status).c_str());
            PASSDB_LOG(0, "kvssam_convert: Converting records failed\n");
            return false;
        }
    }
    if (dbwrap_store_int32(db, "INFO/version", KVSSAM_VERSION) != 0) {
        PASSDB_LOG(0, "kvssam_convert: Could not store kvssam version\n");
        return false;
    }
    if (dbwrap_store_int32(db, "INFO/minor_version", KVSSAM_MINOR_VERSION) != 0) {
        PASSDB_LOG(0, "kvssam_convert: Could not store kvssam minor version\n");
        return false;
    }
    if (!transaction.commit()) {
        PASSDB_LOG(0, "kvssam_convert: Could not commit transaction\n");
        return false;
    }
    return true;
}

static bool kvssam_convert(HMEM_CTX *ctx, const std::string &path, db_context *&db,
                           uint32_t version) {
    if (!kvssam_convert_backup(ctx, path, db)) {
        PASSDB_LOG(0, "kvssam_convert: Could not backup %s\n", path.c_str());
        return false;
    }
    // Reading and packing an account opens and locks other databases, so it comes before the
    // transaction. Nobody else writes: all wait for the mutex.
    std::vector<user_record> users;
    if (!read_users(db, users))
        return false;
    for (auto &user : users)
        if (!kvssam_convert_one(user, version)) {
            PASSDB_LOG(0, "kvssam_convert: Converting records failed\n");
            return false;
        }
    return store_converted(db, users);
}

static bool upgrade_under_mutex(HMEM_CTX *ctx, const std::string &path, db_context *&db) {
    const auto version = kvssam_fetch_version(db, "INFO/version");
    const auto minor_version = kvssam_fetch_version(db, "INFO/minor_version");
    if (!version || !minor_version)
        return false;
    if (*version > KVSSAM_VERSION) {
        PASSDB_LOG(0, "kvssam_open: unknown version => %d\n", *version);
        return false;
    }
    if (*version == KVSSAM_VERSION && *minor_version >= KVSSAM_MINOR_VERSION)
        return true;
    PASSDB_LOG(1, "kvssam_open: Converting version %d.%d database to version %d.%d.\n", *version,
               *minor_version, KVSSAM_VERSION, KVSSAM_MINOR_VERSION);
    if (!kvssam_convert(ctx, path, db, uint32_t(*version))) {
        PASSDB_LOG(0, "kvssam_open: Error when trying to convert kvssam [%s]\n", path.c_str());
        return false;
    }
    PASSDB_LOG(3, "KVSSAM converted successfully.\n");
    return true;
}

bool kvssam_upgrade(HMEM_CTX *ctx, const std::string &path, db_context *&db) {
    hmem_frame frame;
    bool current = false;
    if (!grab_named_mutex(frame, "kvssam_upgrade_mutex", 600)) {
        PASSDB_LOG(0, "kvssam_open: failed to grab mutex.\n");
    } else {
        // While we waited another process may have put a new file in the place of this one. The old
        // handle must be gone first, since handles of one path are shared.
        hmem_free(db);
        db = kvssam_open_file(ctx, path);
        current = db && upgrade_under_mutex(ctx, path, db);
    }
    if (!current) {
        hmem_free(db);
        db = nullptr;
    }
    return current;
}
