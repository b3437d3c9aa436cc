#include "registry/reg_backend_db.h"

#include "base/nterr.h"
#include "base/server_stubs.h"
#include "config/loadparm.h"
#include "config/util_paths.h"
#include "dbwrap/dbwrap_util.h"
#include "registry/log.h"
#include "registry/reg_path.h"
#include "registry/reg_records.h"
#include "security/secdesc.h"
#include "text/charcnv.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- The open file

static db_context *regdb;
static int32_t regdb_refcount;
static int transactions; // running, one inside the other

db_context *regdb_db() { return regdb; }

// One more user of an open file.
static bool join_users(const char *function) {
    if (!regdb)
        return false;
    regdb_refcount++;
    REG_LOG(10, "%s: incrementing refcount (%d)\n", function, regdb_refcount);
    return true;
}

static WERROR open_registry(int open_flags) {
    const std::string path = state_path("registry.kvs");
    regdb = db_open(nullptr, path.c_str(), 0, KVS_SEQNUM, O_RDWR | open_flags, 0600);
    return regdb ? WERR_OK : map_werror_from_unix(errno);
}

// In a directory like /var/lock everybody may make the file, but root would refuse it afterwards.
static bool may_create_registry() {
    struct stat directory;
    return geteuid() == 0 ||
           (stat(lp_statedir().c_str(), &directory) == 0 && directory.st_uid == geteuid());
}

WERROR regdb_init() {
    if (join_users("regdb_init"))
        return WERR_OK;
    if (!W_ERROR_IS_OK(open_registry(0))) {
        if (WERROR status = open_registry(may_create_registry() ? O_CREAT : 0);
            !W_ERROR_IS_OK(status)) {
            const int why = errno;
            REG_LOG(1, "regdb_init: Failed to open registry %s (%s)\n",
                    state_path("registry.kvs").c_str(), strerror(why));
            return status;
        }
        REG_LOG(10, "regdb_init: Successfully created registry kvs\n");
    }
    regdb_refcount = 1;

    const char *key = REGDB_VERSION_KEY;
    const int32_t version = dbwrap_fetch_int32(regdb, key);
    if (version == REGDB_VERSION)
        return WERR_OK;
    REG_LOG(10, "regdb_init: got %s = %d != %d\n", key, version, REGDB_VERSION);
    const NTSTATUS status = dbwrap_trans_store_int32(regdb, key, REGDB_VERSION);
    if (!NT_STATUS_IS_OK(status))
        REG_LOG(1, "regdb_init: error storing %s = %d: %s\n", key, REGDB_VERSION,
                nt_errstr(status).c_str());
    else
        REG_LOG(10, "regdb_init: stored %s = %d\n", key, REGDB_VERSION);
    return ntstatus_to_werror(status);
}

WERROR regdb_open() {
    if (join_users("regdb_open"))
        return WERR_OK;
    become_root();
    const WERROR status = open_registry(0);
    const int why = errno;
    unbecome_root();
    if (!W_ERROR_IS_OK(status)) {
        REG_LOG(0, "regdb_open: Failed to open %s! (%s)\n", state_path("registry.kvs").c_str(),
                strerror(why));
        return status;
    }
    regdb_refcount = 1;
    REG_LOG(10, "regdb_open: refcount reset (%d)\n", regdb_refcount);
    return WERR_OK;
}

void regdb_close() {
    if (regdb_refcount == 0)
        return;
    regdb_refcount--;
    REG_LOG(10, "regdb_close: decrementing refcount (%d)\n", regdb_refcount);
    if (regdb_refcount > 0)
        return;
    hmem_free(regdb);
    regdb = nullptr;
    transactions = 0;
}

int regdb_get_seqnum() { return regdb ? regdb->get_seqnum() : -1; }

// For a container that is about to be filled. What is read inside a transaction may be taken back
// together with the number, so it has none.
static int seqnum_for_container() { return transactions > 0 ? 0 : regdb_get_seqnum(); }

bool regdb_subkeys_need_update(const regsubkey_ctr &subkeys) {
    return regsubkey_ctr_get_seqnum(subkeys) != regdb_get_seqnum();
}
bool regdb_values_need_update(const regval_ctr &values) {
    return values.seqnum != regdb_get_seqnum();
}

// ---- Transactions

namespace {
struct transaction_scope {
    transaction_scope() { transactions++; }
    ~transaction_scope() { transactions--; }
};
} // namespace

WERROR regdb_transaction_start() {
    if (!regdb || regdb->transaction_start() != 0)
        return WERR_REG_IO_FAILURE;
    transactions++;
    return WERR_OK;
}

static WERROR end_transaction(int (db_context::*end)()) {
    if (!regdb || transactions == 0)
        return WERR_REG_IO_FAILURE;
    transactions--;
    return (regdb->*end)() == 0 ? WERR_OK : WERR_REG_IO_FAILURE;
}
WERROR regdb_transaction_commit() { return end_transaction(&db_context::transaction_commit); }
WERROR regdb_transaction_cancel() { return end_transaction(&db_context::transaction_cancel); }

WERROR regdb_trans_do(const std::function<WERROR()> &action) {
    if (!regdb)
        return WERR_REG_IO_FAILURE;
    WERROR result = WERR_OK;
    transaction_scope scope;
    const NTSTATUS status = dbwrap_trans_do(regdb, [&](db_context *) {
        result = action();
        return W_ERROR_IS_OK(result) ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
    });
    return W_ERROR_IS_OK(result) ? ntstatus_to_werror(status) : result;
}

// ---- Records. Keys are found by their normalised path from here on.

static WERROR read_record(const std::string &key, std::optional<DATA_BLOB> &value) {
    return regdb && regdb->fetch(string_term_kvs_data(key), value) == 0 ? WERR_OK
                                                                        : WERR_REG_IO_FAILURE;
}

static WERROR write_record(const std::string &key, const DATA_BLOB &value) {
    return ntstatus_to_werror(dbwrap_store(regdb, string_term_kvs_data(key), value, KVS_REPLACE));
}

static WERROR delete_record(const std::string &key) {
    const NTSTATUS status = dbwrap_delete(regdb, string_term_kvs_data(key));
    return status == NT_STATUS_NOT_FOUND ? WERR_OK : ntstatus_to_werror(status);
}

// A key without a record has no subkeys.
static WERROR read_subkeys(const std::string &path, regsubkey_ctr &subkeys) {
    std::optional<DATA_BLOB> record;
    if (WERROR status = read_record(path, record); !W_ERROR_IS_OK(status))
        return status;
    if (record && !record->empty())
        return unpack_subkeys(*record, subkeys);
    REG_LOG(10, "regdb_fetch_keys: no subkeys found for key [%s]\n", path.c_str());
    regsubkey_ctr_reinit(subkeys);
    return WERR_OK;
}

// The list that a change starts from: none is as good as an empty one.
static WERROR read_subkeys_for_change(const std::string &path, regsubkey_ctr &subkeys) {
    const WERROR status = read_subkeys(path, subkeys);
    return status == WERR_NOT_FOUND ? WERR_OK : status;
}

static WERROR regdb_store_keys_internal2(const std::string &path, const regsubkey_ctr &subkeys) {
    const WERROR status = write_record(path, pack_subkeys(subkeys.subkeys));
    return W_ERROR_IS_OK(status) ? delete_record(sorted_record(path)) : status;
}

static std::string subkey_path(const std::string &path, const std::string &subkey) {
    return path + "/" + strupper_hmem(subkey);
}

static WERROR regdb_delete_key_lists(const std::string &path) {
    const struct {
        int place;
        std::string record;
    } lists[] = {{587, values_record(path)},
                 {594, secdesc_record(path)},
                 {601, path},
                 {601, sorted_record(path)}};
    for (const auto &[place, record] : lists)
        if (WERROR status = delete_record(record); !W_ERROR_IS_OK(status)) {
            REG_LOG(1, "registry/reg_backend_db:%d Deleting %s failed: %s\n", place, record.c_str(),
                    win_errstr(status).c_str());
            return status;
        }
    return WERR_OK;
}

// Whatever stayed below would come back with the next key of this name.
static WERROR delete_tree(const std::string &path) {
    regsubkey_ctr subkeys;
    if (WERROR status = read_subkeys_for_change(path, subkeys); !W_ERROR_IS_OK(status))
        return status;
    for (const std::string &subkey : subkeys.subkeys)
        if (WERROR status = delete_tree(subkey_path(path, subkey)); !W_ERROR_IS_OK(status))
            return status;
    return regdb_delete_key_lists(path);
}

// ---- Does a key exist?

static bool path_exists(const std::string &path);

static std::optional<bool> search_subkeys(const std::string &record, std::string_view child) {
    std::optional<bool> found;
    const int result =
        regdb->parse_record(string_term_kvs_data(record), [&](KVS_DATA, KVS_DATA value) {
            found = search_sorted_subkeys(value.bytes(), child);
            return 0;
        });
    return result == 0 ? found : std::nullopt;
}

static bool scan_parent_subkeys(const std::string &parent, std::string_view child) {
    const std::string record = sorted_record(parent);
    if (const auto found = search_subkeys(record, child))
        return *found;
    // Without this test an empty database could not be filled: nothing can be made for a parent
    // that is still to come.
    if (!path_exists(parent))
        return false;

    transaction_scope scope;
    db_transaction transaction(*regdb, "Failed to cancel transaction.");
    if (!transaction.started())
        REG_LOG(0, "error starting transacion\n");
    // The list itself answers: a sorted record that cannot be stored, as on a full disk, must not
    // make the keys disappear.
    regsubkey_ctr subkeys;
    const bool readable = W_ERROR_IS_OK(read_subkeys(parent, subkeys));
    const bool exists = readable && regsubkey_ctr_key_exists(subkeys, child);
    if (!transaction.started() ||
        (readable && !W_ERROR_IS_OK(write_record(record, pack_sorted_subkeys(subkeys.subkeys)))))
        return exists;
    if (!transaction.commit())
        REG_LOG(0, "error committing transaction\n");
    return exists;
}

static bool path_exists(const std::string &path) {
    if (!regdb || path.empty())
        return false;
    if (const size_t slash = path.rfind('/'); slash != path.npos)
        return scan_parent_subkeys(path.substr(0, slash), std::string_view(path).substr(slash + 1));
    bool exists = false;
    const int result =
        regdb->parse_record(string_term_kvs_data(path), [&](KVS_DATA, KVS_DATA value) {
            exists = value.dptr != nullptr;
            return 0;
        });
    return result == 0 && exists;
}

static bool is_base_path(const std::string &path) {
    return !path.empty() && path.find('/') == path.npos;
}

// Can the key have subkeys? A base key comes into being with its first list.
static bool can_be_parent(const std::string &path) {
    return regdb && (is_base_path(path) || path_exists(path));
}

bool regdb_key_exists(const std::string &key) { return path_exists(normalize_reg_path(key)); }
bool regdb_key_is_base_key(const std::string &key) { return is_base_path(normalize_reg_path(key)); }

// ---- Subkeys

WERROR regdb_fetch_keys_internal(const std::string &key, regsubkey_ctr &subkeys) {
    REG_LOG(11, "regdb_fetch_keys: Enter key => [%s]\n", key.c_str());
    const std::string path = normalize_reg_path(key);
    if (!path_exists(path)) {
        REG_LOG(10, "key [%s] not found\n", key.c_str());
        return WERR_NOT_FOUND;
    }
    const int seqnum = seqnum_for_container(); // before the list: a change in between counts
    if (WERROR status = read_subkeys(path, subkeys); !W_ERROR_IS_OK(status))
        return status;
    regsubkey_ctr_set_seqnum(subkeys, seqnum);
    REG_LOG(11, "regdb_fetch_keys: Exit [%d] items\n", int(regsubkey_ctr_numkeys(subkeys)));
    return WERR_OK;
}

int regdb_fetch_keys(const std::string &key, regsubkey_ctr &subkeys) {
    return W_ERROR_IS_OK(regdb_fetch_keys_internal(key, subkeys))
               ? int(regsubkey_ctr_numkeys(subkeys))
               : -1;
}

static WERROR regdb_store_keys_action(const std::string &path, const regsubkey_ctr &subkeys) {
    if (!can_be_parent(path)) // another process may have deleted it meanwhile
        return WERR_NOT_FOUND;
    regsubkey_ctr current;
    if (WERROR status = read_subkeys_for_change(path, current); !W_ERROR_IS_OK(status))
        return status;
    for (const std::string &subkey : current.subkeys)
        if (!regsubkey_ctr_key_exists(subkeys, subkey))
            if (WERROR status = delete_tree(subkey_path(path, subkey)); !W_ERROR_IS_OK(status))
                return status;

    if (WERROR status = regdb_store_keys_internal2(path, subkeys); !W_ERROR_IS_OK(status)) {
        REG_LOG(0, "regdb_store_keys: Failed to store new subkey list for parent [%s]: %s\n",
                path.c_str(), win_errstr(status).c_str());
        return status;
    }
    // A subkey whose own list is no list gets an empty one.
    for (const std::string &subkey : subkeys.subkeys) {
        const std::string below = subkey_path(path, subkey);
        if (read_subkeys(below, current) != WERR_NOT_FOUND)
            continue;
        if (WERROR status = regdb_store_keys_internal2(below, {}); !W_ERROR_IS_OK(status)) {
            REG_LOG(0, "regdb_store_keys: Failed to store new record for key [%s]: %s\n",
                    below.c_str(), win_errstr(status).c_str());
            return status;
        }
    }
    return WERR_OK;
}

bool regdb_store_keys(const std::string &key, const regsubkey_ctr &subkeys) {
    const std::string path = normalize_reg_path(key);
    if (!can_be_parent(path) ||
        !std::all_of(subkeys.subkeys.begin(), subkeys.subkeys.end(), valid_subkey_name))
        return false;
    std::optional<DATA_BLOB> stored;
    if (!W_ERROR_IS_OK(read_record(path, stored)))
        return false;
    return stored == pack_subkeys(subkeys.subkeys) ||
           W_ERROR_IS_OK(regdb_trans_do([&] { return regdb_store_keys_action(path, subkeys); }));
}

// Makes the key list the subkey, or removes the subkey with everything below it.
static WERROR change_subkey(const std::string &key, const std::string &subkey, bool listed,
                            const char *message) {
    if (!valid_subkey_name(subkey))
        return WERR_INVALID_PARAM;
    const std::string path = normalize_reg_path(key);
    if (!can_be_parent(path))
        return WERR_NOT_FOUND;
    regsubkey_ctr subkeys;
    if (path_exists(subkey_path(path, subkey)) == listed)
        return read_subkeys_for_change(path, subkeys); // a damaged list seems to hold nothing

    return regdb_trans_do([&] { // looks again: another process may have been faster
        if (!can_be_parent(path))
            return WERR_NOT_FOUND;
        if (WERROR status = read_subkeys_for_change(path, subkeys); !W_ERROR_IS_OK(status))
            return status;
        if (listed)
            regsubkey_ctr_addkey(subkeys, subkey);
        else if (W_ERROR_IS_OK(regsubkey_ctr_delkey(subkeys, subkey)))
            if (WERROR status = delete_tree(subkey_path(path, subkey)); !W_ERROR_IS_OK(status))
                return status;
        const WERROR status = regdb_store_keys_internal2(path, subkeys);
        if (!W_ERROR_IS_OK(status))
            REG_LOG(0, "registry/reg_backend_db:%s for parent key %s: %s\n", message, key.c_str(),
                    win_errstr(status).c_str());
        return status;
    });
}

WERROR regdb_add_subkey(const std::string &key, const std::string &subkey) {
    return change_subkey(key, subkey, true, "983 failed to store new subkey list");
}
WERROR regdb_remove_subkey(const std::string &key, const std::string &subkey) {
    return change_subkey(key, subkey, false, "1064 failed to store new subkey_list");
}

// ---- Values and descriptors

// Writes a record of a key, or deletes it, unless another process has deleted the key meanwhile:
// the record would come back with the next key of this name.
static WERROR change_record(const std::string &path, const std::string &record,
                            const std::optional<DATA_BLOB> &value) {
    return regdb_trans_do([&] {
        if (!path_exists(path))
            return WERR_BADFILE;
        return value ? write_record(record, *value) : delete_record(record);
    });
}

int regdb_fetch_values(const std::string &key, regval_ctr &values) {
    REG_LOG(10, "regdb_fetch_values: Looking for value of key [%s] \n", key.c_str());
    const std::string path = normalize_reg_path(key);
    if (!path_exists(path))
        return 0;
    values.seqnum = seqnum_for_container();
    std::optional<DATA_BLOB> record;
    if (!W_ERROR_IS_OK(read_record(values_record(path), record)))
        return -1;
    if (record)
        regdb_unpack_values(values, *record);
    return regval_ctr_numvals(values);
}

bool regdb_store_values(const std::string &key, const regval_ctr &values) {
    REG_LOG(10, "regdb_store_values: Looking for value of key [%s] \n", key.c_str());
    const std::string path = normalize_reg_path(key);
    std::optional<DATA_BLOB> stored;
    if (!path_exists(path) || !W_ERROR_IS_OK(read_record(values_record(path), stored)))
        return false;
    const DATA_BLOB record = pack_values(values);
    return stored == record || W_ERROR_IS_OK(change_record(path, values_record(path), record));
}

WERROR regdb_get_secdesc(const std::string &key, security_descriptor &sd) {
    REG_LOG(10, "regdb_get_secdesc: Getting secdesc of key [%s]\n", key.c_str());
    const std::string path = normalize_reg_path(key);
    if (!path_exists(path))
        return WERR_BADFILE;
    std::optional<DATA_BLOB> record;
    if (WERROR status = read_record(secdesc_record(path), record); !W_ERROR_IS_OK(status))
        return status;
    if (!record)
        return WERR_BADFILE;
    return NT_STATUS_IS_OK(unmarshall_sec_desc(*record, sd)) ? WERR_OK : WERR_REG_CORRUPT;
}

WERROR regdb_put_secdesc(const std::string &key, const security_descriptor *sd) {
    const std::string path = normalize_reg_path(key);
    if (!path_exists(path))
        return WERR_BADFILE;
    std::optional<DATA_BLOB> data;
    if (sd)
        if (NTSTATUS status = marshall_sec_desc(*sd, data.emplace()); !NT_STATUS_IS_OK(status))
            return ntstatus_to_werror(status);
    return change_record(path, secdesc_record(path), data);
}

constinit registry_ops regdb_ops = {
    .op_fetch_keys = regdb_fetch_keys,
    .op_fetch_values = regdb_fetch_values,
    .op_store_keys = regdb_store_keys,
    .op_create_subkey = regdb_add_subkey,
    .op_delete_subkey = regdb_remove_subkey,
    .op_store_values = regdb_store_values,
    .op_get_secdesc = regdb_get_secdesc,
    .op_set_secdesc = regdb_put_secdesc,
    .op_keys_need_update = regdb_subkeys_need_update,
    .op_values_need_update = regdb_values_need_update,
};
