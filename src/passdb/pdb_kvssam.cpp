// The default backend: every account in one key-value file, under its name and under its RID.
#include "base/frame.h"
#include "base/nterr.h"
#include "config/loadparm.h"
#include "dbwrap/dbwrap_util.h"
#include "passdb/admin_script.h"
#include "passdb/kvssam_upgrade.h"
#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/pdb_methods.h"
#include "passdb/samu_codec.h"
#include "security/util_sid.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <cstdlib>

namespace {

const char cancel_panic[] = "transaction_cancel failed";

std::string user_key(std::string_view name) { return "USER_" + strlower_hmem(name); }
std::string rid_key(uint32_t rid) { return format_string("RID_%.8x", rid); }

struct kvssam_methods final : pdb_methods {
    std::string path;
    db_context *db = nullptr; // open from the first operation on

    explicit kvssam_methods(const std::string &path) : path(path) { name = "kvssam"; }

    NTSTATUS getsampwnam(samu *user, const std::string &name) override;
    NTSTATUS getsampwsid(samu *user, const dom_sid &sid) override;
    NTSTATUS add_sam_account(samu *user) override { return update(user, KVS_INSERT); }
    NTSTATUS update_sam_account(samu *user) override { return update(user, KVS_MODIFY); }
    NTSTATUS delete_sam_account(samu *user) override;
    NTSTATUS rename_sam_account(samu *user, const std::string &new_name) override;
    bool search_users(pdb_search *search, uint32_t acct_ctrl) override;
    uint32_t capabilities() override { return PDB_CAP_STORE_RIDS; }
    bool new_rid(uint32_t &rid) override;

  private:
    NTSTATUS read_account(samu *user, const std::string &name);
    bool open(const char *operation); // the name that the log has for it
    NTSTATUS getsampwrid(samu *user, uint32_t rid);
    NTSTATUS update(samu *user, int mode);
    bool was_changed(const samu *user);
    bool update_samacct_only(samu *user, const secret &packed, int mode);
    bool has_rid_of_another(const std::string &name, uint32_t rid);
    bool update_ridrec_only(samu *user, int mode, const std::string &old_name);
    bool replace_rid_record(samu *user, uint32_t old_rid);
    uint32_t stored_rid(const samu *user);
    bool next_entry(const std::vector<uint32_t> &rids, size_t &next, uint32_t acct_ctrl,
                    pdb_search_entry &entry);
};

// Opening may read accounts while it converts them, and so come here again: the handle counts as
// open as soon as it is there.
bool kvssam_methods::open(const char *operation) {
    if (db)
        return true;
    db = kvssam_open_file(this, path);
    const auto version = db ? kvssam_fetch_version(db, "INFO/version") : std::nullopt;
    const auto minor_version =
        version == KVSSAM_VERSION ? kvssam_fetch_version(db, "INFO/minor_version") : std::nullopt;
    if ((minor_version && *minor_version >= KVSSAM_MINOR_VERSION) ||
        (version && *version <= KVSSAM_VERSION && kvssam_upgrade(this, path, db))) {
        PASSDB_LOG(4, "kvssam_open: successfully opened %s\n", path.c_str());
        return true;
    }
    if (!version) {
        const std::string why = db ? "version cannot be read" : db_open_error();
        PASSDB_LOG(0, "kvssam_open: Failed to open/create KVS passwd [%s]\n", path.c_str());
        DEBUG_MORE(0, " %s\n", why.c_str());
    } else if (*version > KVSSAM_VERSION)
        PASSDB_LOG(0, "kvssam_open: unknown version => %d\n", *version);
    hmem_free(db);
    db = nullptr;
    PASSDB_LOG(0, "%s: failed to open %s!\n", operation, path.c_str());
    return false;
}

// ---- reading

// The record may be that of another: names with bytes that the unix charset lacks have "_" there in
// lower case, and so one key, and people mend stores by hand.
NTSTATUS kvssam_methods::getsampwnam(samu *user, const std::string &name) {
    const NTSTATUS status = read_account(user, name);
    const bool another = status == NT_STATUS_OK && !strequal(user->username, name);
    return another ? NT_STATUS_NO_SUCH_USER : status;
}

NTSTATUS kvssam_methods::read_account(samu *user, const std::string &name) {
    if (!open("kvssam_getsampwnam"))
        return NT_STATUS_ACCESS_DENIED;
    const std::string key = user_key(name);
    secret packed;
    const int read = db->parse_record(string_term_kvs_data(key), [&](KVS_DATA, KVS_DATA value) {
        packed = secret(value.bytes());
        return 0;
    });
    if (packed.empty()) {
        PASSDB_LOG(5, "pdb_getsampwnam (KVS): error fetching database.\n");
        DEBUG_MORE(5, " Key: %s\n", key.c_str());
        return read == 0 ? NT_STATUS_NO_SUCH_USER : NT_STATUS_INTERNAL_DB_CORRUPTION;
    }
    if (!init_samu_from_buffer(user, SAMU_BUFFER_LATEST, packed.bytes())) {
        PASSDB_LOG(0, "pdb_getsampwent: Bad struct samu entry returned from KVS!\n");
        return NT_STATUS_NO_MEMORY;
    }
    user->stored = std::move(packed);
    user->stored_rid = pdb_get_user_rid(user);
    return NT_STATUS_OK;
}

NTSTATUS kvssam_methods::getsampwrid(samu *user, uint32_t rid) {
    if (!open("kvssam_getsampwrid"))
        return NT_STATUS_ACCESS_DENIED;
    const std::string key = rid_key(rid);
    const auto name = dbwrap_fetch_bystring(db, key.c_str());
    if (!name) {
        PASSDB_LOG(5, "pdb_getsampwrid (KVS): error looking up RID %u by key %s.\n", rid,
                   key.c_str());
        return NT_STATUS_UNSUCCESSFUL;
    }
    return read_account(user, std::string(kvs_text(*name)));
}

NTSTATUS kvssam_methods::getsampwsid(samu *user, const dom_sid &sid) {
    uint32_t rid;
    return sid_peek_check_rid(get_global_sam_sid(), sid, rid) ? getsampwrid(user, rid)
                                                              : NT_STATUS_UNSUCCESSFUL;
}

// ---- writing

bool kvssam_methods::update_samacct_only(samu *user, const secret &packed, int mode) {
    const std::string key = user_key(user->username);
    PASSDB_LOG(5, "Storing %saccount %s with RID %u\n", mode == KVS_INSERT ? "(new) " : "",
               key.c_str() + 5, pdb_get_user_rid(user));
    const NTSTATUS status = dbwrap_store_bystring(db, key.c_str(), packed.bytes(), mode);
    if (!NT_STATUS_IS_OK(status))
        PASSDB_LOG(0, "Unable to modify passwd KVS: %s!", nt_errstr(status).c_str());
    return NT_STATUS_IS_OK(status);
}

// In a store that was mended by hand two accounts may have one RID. Its record stays with the one
// that it names, which could not be deleted without it.
bool kvssam_methods::has_rid_of_another(const std::string &name, uint32_t rid) {
    const auto owner = dbwrap_fetch_bystring(db, rid_key(rid).c_str());
    if (!owner || strequal(kvs_text(*owner), name))
        return false;
    hmem_frame frame;
    return getsampwnam(samu_new(frame), std::string(kvs_text(*owner))) != NT_STATUS_NO_SUCH_USER;
}

// The account may have had another name until now.
bool kvssam_methods::update_ridrec_only(samu *user, int mode, const std::string &old_name) {
    if (mode == KVS_MODIFY && has_rid_of_another(old_name, pdb_get_user_rid(user)))
        return true;
    const std::string name = strlower_hmem(user->username);
    const NTSTATUS status = dbwrap_store_bystring(db, rid_key(pdb_get_user_rid(user)).c_str(),
                                                  string_term_kvs_data(name), mode);
    if (!NT_STATUS_IS_OK(status))
        PASSDB_LOG(0, "Unable to modify KVS passwd: %s!\n", nt_errstr(status).c_str());
    return NT_STATUS_IS_OK(status);
}

bool kvssam_methods::replace_rid_record(samu *user, uint32_t old_rid) {
    const std::string old_key = rid_key(old_rid);
    PASSDB_LOG(10, "kvs_update_sam: Deleting key for RID %u\n", old_rid);
    if (!has_rid_of_another(user->username, old_rid) &&
        !NT_STATUS_IS_OK(dbwrap_delete_bystring(db, old_key.c_str()))) {
        PASSDB_LOG(0, "kvs_update_sam: Can't delete %s\n", old_key.c_str());
        return false;
    }
    PASSDB_LOG(10, "kvs_update_sam: Inserting key for RID %u\n", pdb_get_user_rid(user));
    return update_ridrec_only(user, KVS_INSERT, user->username);
}

// The RID under which an account stands in the file; 0 after a failure.
uint32_t kvssam_methods::stored_rid(const samu *user) {
    if (!user->stored.empty()) // the record is still the one that was read
        return user->stored_rid;
    const std::string &name = user->username;
    hmem_frame frame;
    samu *stored = samu_new(frame);
    if (!NT_STATUS_IS_OK(getsampwnam(stored, name))) {
        PASSDB_LOG(0, "kvs_update_sam: kvssam_getsampwnam() for %s failed\n", name.c_str());
        return 0;
    }
    const uint32_t rid = pdb_get_user_rid(stored);
    if (rid == 0)
        PASSDB_LOG(0, "kvs_update_sam: pdb_get_user_rid() failed\n");
    return rid;
}

// Has the record changed since this account was read?
bool kvssam_methods::was_changed(const samu *user) {
    if (user->stored.empty())
        return false;
    bool changed = false;
    db->parse_record(string_term_kvs_data(user_key(user->username)), [&](KVS_DATA, KVS_DATA now) {
        changed = !equal_in_constant_time(now.bytes(), user->stored.bytes());
        return 0;
    });
    return changed;
}

NTSTATUS kvssam_methods::update(samu *user, int mode) {
    const uint32_t rid = pdb_get_user_rid(user);
    if (rid == 0) {
        PASSDB_LOG(0, "kvs_update_sam: struct samu (%s) with no RID!\n", user->username.c_str());
        return NT_STATUS_UNSUCCESSFUL;
    }
    if (!open("kvssam_getsampwnam"))
        return NT_STATUS_UNSUCCESSFUL;
    // Packing opens and locks other databases: not inside the transaction.
    const secret packed = init_buffer_from_samu(user);

    db_transaction transaction(*db, cancel_panic);
    if (!transaction.started()) {
        PASSDB_LOG(0, "Could not start transaction\n");
        return NT_STATUS_UNSUCCESSFUL;
    }
    if (mode == KVS_MODIFY && was_changed(user))
        return NT_STATUS_RETRY;
    const uint32_t old_rid = mode == KVS_MODIFY ? stored_rid(user) : rid;
    if (old_rid == 0 || !update_samacct_only(user, packed, mode))
        return NT_STATUS_UNSUCCESSFUL;
    if (old_rid != rid) {
        if (!replace_rid_record(user, old_rid))
            return NT_STATUS_UNSUCCESSFUL;
    } else {
        PASSDB_LOG(10, "kvs_update_sam: %s key for RID %u\n",
                   mode == KVS_MODIFY ? "Updating" : "Inserting", rid);
        if (!update_ridrec_only(user, mode, user->username))
            return NT_STATUS_UNSUCCESSFUL;
    }
    if (!transaction.commit()) {
        PASSDB_LOG(0, "Could not commit transaction\n");
        return NT_STATUS_UNSUCCESSFUL;
    }
    user->stored = packed;
    user->stored_rid = rid;
    return NT_STATUS_OK;
}

NTSTATUS kvssam_methods::delete_sam_account(samu *user) {
    if (!open("kvssam_delete_sam_account"))
        return NT_STATUS_ACCESS_DENIED;
    const uint32_t rid = pdb_get_user_rid(user);
    db_transaction transaction(*db, cancel_panic);
    if (!transaction.started()) {
        PASSDB_LOG(0, "Could not start transaction\n");
        return NT_STATUS_UNSUCCESSFUL;
    }
    NTSTATUS status = dbwrap_delete_bystring(db, user_key(user->username).c_str());
    if (!NT_STATUS_IS_OK(status)) {
        PASSDB_LOG(5, "Error deleting entry from kvs passwd database: %s!\n",
                   nt_errstr(status).c_str());
        return status;
    }
    if (!has_rid_of_another(user->username, rid))
        status = dbwrap_delete_bystring(db, rid_key(rid).c_str());
    if (!NT_STATUS_IS_OK(status)) {
        PASSDB_LOG(5, "Error deleting entry from kvs rid database: %s!\n",
                   nt_errstr(status).c_str());
        return status;
    }
    if (!transaction.commit()) {
        PASSDB_LOG(0, "Could not commit transaction\n");
        return NT_STATUS_INTERNAL_DB_CORRUPTION;
    }
    return NT_STATUS_OK;
}

// The script renames the Unix user. It runs inside the transaction, so that the account is renamed
// together with the user or not at all, and must not write accounts itself.
NTSTATUS kvssam_methods::rename_sam_account(samu *user, const std::string &new_name) {
    const std::string script = lp_renameuser_script();
    if (script.empty())
        return NT_STATUS_ACCESS_DENIED;
    hmem_frame frame;
    samu *renamed = samu_new(frame);
    if (!pdb_copy_sam_account(renamed, user) ||
        !pdb_set_username(renamed, new_name, SAMU_VALUE_CHANGED))
        return NT_STATUS_NO_MEMORY;
    if (!open("kvssam_getsampwnam"))
        return NT_STATUS_ACCESS_DENIED;
    const secret packed = init_buffer_from_samu(renamed);

    db_transaction transaction(*db, cancel_panic);
    if (!transaction.started()) {
        PASSDB_LOG(0, "Could not start transaction\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    if (was_changed(user))
        return NT_STATUS_RETRY;
    const std::string old_name = script_user_name(user->username);
    if (!update_samacct_only(renamed, packed, KVS_INSERT) ||
        run_admin_script("", script,
                         {{"%unew", script_user_name(new_name)}, {"%uold", old_name}}) != 0 ||
        !update_ridrec_only(renamed, KVS_MODIFY, user->username))
        return NT_STATUS_ACCESS_DENIED;
    const NTSTATUS status = dbwrap_delete_bystring(db, user_key(old_name).c_str());
    if (!NT_STATUS_IS_OK(status))
        PASSDB_LOG(5, "Error deleting entry from kvs passwd database: %s!\n",
                   nt_errstr(status).c_str());
    if (!transaction.commit()) {
        PASSDB_LOG(0, "transaction_commit failed\n");
        return NT_STATUS_INTERNAL_DB_CORRUPTION;
    }
    return NT_STATUS_OK;
}

bool kvssam_methods::new_rid(uint32_t &rid) {
    if (!open("kvssam_new_rid"))
        return false;
    rid = 1000; // the first one of a new file
    const NTSTATUS status = dbwrap_trans_change_uint32_atomic(db, "NEXT_RID", rid, 1);
    if (!NT_STATUS_IS_OK(status))
        PASSDB_LOG(3, "kvssam_new_rid: Failed to increase %s: %s\n", "NEXT_RID",
                   nt_errstr(status).c_str());
    return NT_STATUS_IS_OK(status);
}

// ---- searching

bool kvssam_methods::search_users(pdb_search *search, uint32_t acct_ctrl) {
    if (!open("kvssam_getsampwnam"))
        return false;
    std::vector<uint32_t> rids;
    const int walked = db->traverse_read([&](db_record *record) {
        const std::string key(record->key.text());
        if (key.starts_with("RID_"))
            rids.push_back(uint32_t(strtoul(key.c_str() + 4, nullptr, 16)));
        return 0;
    });
    if (walked < 0)
        return false;
    hmem_reference(search, this); // the configuration may choose another backend meanwhile
    search->next_entry = [this, rids = std::move(rids), next = size_t(0),
                          acct_ctrl](pdb_search_entry &entry) mutable {
        return next_entry(rids, next, acct_ctrl, entry);
    };
    return true;
}

bool kvssam_methods::next_entry(const std::vector<uint32_t> &rids, size_t &next, uint32_t acct_ctrl,
                                pdb_search_entry &entry) {
    while (next < rids.size()) {
        hmem_frame frame;
        samu *user = samu_new(frame);
        const uint32_t rid = rids[next++];
        const NTSTATUS status = getsampwrid(user, rid);
        if (!NT_STATUS_IS_OK(status)) { // deleted meanwhile, or damaged
            PASSDB_LOG(10, "kvssam_getsampwrid failed: %s\n", nt_errstr(status).c_str());
            continue;
        }
        if (acct_ctrl != 0 && !(user->acct_ctrl & acct_ctrl))
            continue;
        entry = {.rid = rid,
                 .acct_ctrl = user->acct_ctrl,
                 .account_name = user->username,
                 .fullname = user->full_name,
                 .description = user->acct_desc};
        return true;
    }
    return false;
}

NTSTATUS init(pdb_methods *&methods, const char *location) {
    methods = hmem_make<kvssam_methods>(hmem_autofree_context(),
                                        location ? location : lp_private_dir() + "/passdb.kvs");
    return NT_STATUS_OK;
}

} // namespace

NTSTATUS pdb_kvssam_init() { return smb_register_passdb(PASSDB_INTERFACE_VERSION, "kvssam", init); }
