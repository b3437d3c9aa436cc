#include "passdb/pdb.h"

#include "base/fault.h"
#include "base/format.h"
#include "config/loadparm.h"
#include "dbwrap/memcache.h"
#include "passdb/local_domain.h"
#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/unix_ids.h"
#include "security/util_sid.h"

// ---- the backend of this process

static pdb_methods *current_methods;
static evhub_context *current_event_ctx;

pdb_methods *pdb_get_methods_reload(bool reload) {
    if (current_methods && reload) {
        hmem_free(current_methods);
        current_methods = nullptr;
    }
    if (!current_methods) {
        const std::string selected = lp_passdb_backend();
        if (!NT_STATUS_IS_OK(make_pdb_method_name(current_methods, selected)))
            smb_panic(format_string("pdb_get_methods_reload: failed to get pdb methods for "
                                    "backend %s\n",
                                    selected.c_str())
                          .c_str());
    }
    return current_methods;
}

pdb_methods *pdb_get_methods() { return pdb_get_methods_reload(false); }

bool initialize_password_db(bool reload, evhub_context *event_ctx) {
    current_event_ctx = event_ctx;
    return pdb_get_methods_reload(reload) != nullptr;
}

evhub_context *pdb_get_event_context() { return current_event_ctx; }

// ---- operations

// Accounts that were read by name are remembered by SID. The whole record is the key: unused places
// of a SID are zero.
static KVS_DATA cache_key(const dom_sid &sid) { return {&sid, sizeof sid}; }

bool pdb_getsampwnam(samu *user, const std::string &name) {
    if (!NT_STATUS_IS_OK(pdb_get_methods()->getsampwnam(user, name)))
        return false;
    if (memcache_has_global()) {
        samu *copy = samu_new(nullptr);
        if (pdb_copy_sam_account(copy, user))
            memcache_add_hmem(nullptr, MEMCACHE_ACCOUNT, cache_key(user->user_sid), copy);
        hmem_free(copy);
    }
    return true;
}

bool pdb_getsampwsid(samu *user, const dom_sid &sid) {
    uint32_t rid;
    if (!sid_peek_check_rid(get_global_sam_sid(), sid, rid))
        return false;
    if (rid == RID_GUEST) {
        PASSDB_LOG(6, "pdb_getsampwsid: Building guest account\n");
        return guest_user_info(user);
    }
    if (samu *known = memcache_lookup_hmem<samu>(nullptr, MEMCACHE_ACCOUNT, cache_key(sid)))
        return pdb_copy_sam_account(user, known);
    return NT_STATUS_IS_OK(pdb_get_methods()->getsampwsid(user, sid));
}

static void forget_accounts() {
    memcache_flush(nullptr, MEMCACHE_ACCOUNT);
    forget_unix_ids();
}

NTSTATUS pdb_add_sam_account(samu *user) {
    forget_unix_ids();
    return pdb_get_methods()->add_sam_account(user);
}

NTSTATUS pdb_update_sam_account(samu *user) {
    forget_accounts();
    return pdb_get_methods()->update_sam_account(user);
}

NTSTATUS pdb_delete_sam_account(samu *user) {
    forget_accounts();
    return pdb_get_methods()->delete_sam_account(user);
}

// The account of user id 0 is neither deleted nor renamed.
static NTSTATUS check_not_root(const samu *user) {
    uid_t uid;
    if (!sid_to_uid(pdb_get_user_sid(user), uid))
        return NT_STATUS_NO_SUCH_USER;
    return uid == 0 ? NT_STATUS_ACCESS_DENIED : NT_STATUS_OK;
}

NTSTATUS pdb_rename_sam_account(samu *user, const std::string &new_name) {
    forget_accounts();
    if (const NTSTATUS status = check_not_root(user); !NT_STATUS_IS_OK(status))
        return status;
    const NTSTATUS status = pdb_get_methods()->rename_sam_account(user, new_name);
    flush_pwnam_cache();
    return status;
}

NTSTATUS pdb_delete_user(samu *user) {
    if (const NTSTATUS status = check_not_root(user); !NT_STATUS_IS_OK(status))
        return status;
    return pdb_get_methods()->delete_user(user);
}

NTSTATUS pdb_enum_group_members(const dom_sid &group, std::vector<uint32_t> &rids) {
    const NTSTATUS status = pdb_get_methods()->enum_group_members(group, rids);
    uint32_t rid;
    if (!NT_STATUS_IS_OK(status) && sid_peek_rid(group, rid) && rid == RID_USERS) {
        rids.clear();
        return NT_STATUS_OK;
    }
    return status;
}

bool pdb_new_rid(uint32_t &rid) {
    if (!(pdb_capabilities() & PDB_CAP_STORE_RIDS)) {
        PASSDB_LOG(0, "Trying to allocate a RID when algorithmic RIDs are active\n");
        return false;
    }
    if (algorithmic_rid_base() != 1000) {
        PASSDB_LOG(0, "'algorithmic rid base' is set but a passdb backend without algorithmic "
                      "RIDs is chosen.\n");
        DEBUG_MORE(0, "Please map all used groups using 'domtool groupmap add', set the maximum "
                      "used RID\n");
        DEBUG_MORE(0, "and remove the parameter\n");
        return false;
    }
    for (int attempt = 0; attempt < 250; attempt++) {
        std::string name;
        lsa_SidType type;
        if (!pdb_get_methods()->new_rid(rid))
            return false;
        if (!lookup_global_sam_rid(rid, name, type))
            return true;
    }
    PASSDB_LOG(0, "pdb_new_rid: Failed to find unused RID\n");
    return false;
}
