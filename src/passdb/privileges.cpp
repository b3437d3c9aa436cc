#include "passdb/privileges.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "config/loadparm.h"
#include "dbwrap/dbwrap_util.h"
#include "passdb/account_pol.h"
#include "security/util_sid.h"

// A record "PRIV_" + SID holds the four words of the mask, least significant bytes first.
static constexpr std::string_view PREFIX = "PRIV_";

static std::string key_of(const dom_sid &sid) { return std::string(PREFIX) + sid_string_tos(sid); }

static bool read_mask(KVS_DATA value, SE_PRIV &mask) {
    if (value.dsize != sizeof mask.mask)
        return false;
    for (size_t i = 0; i < mask.mask.size(); i++)
        mask.mask[i] = get_le32(value.dptr + 4 * i);
    return true;
}

// Null also when privileges are disabled.
static db_context *privilege_db() {
    return lp_enable_privileges() ? get_account_pol_db() : nullptr;
}

static bool get_privileges(const dom_sid &sid, SE_PRIV &mask) {
    db_context *db = privilege_db();
    if (!db)
        return false;
    auto stored = dbwrap_fetch_bystring(db, key_of(sid).c_str());
    if (!stored) {
        DEBUG(3, "get_privileges: No privileges assigned to SID [%s]\n",
              sid_string_dbg(sid).c_str());
        return false;
    }
    if (!read_mask(*stored, mask)) {
        log_assertion(DEBUG_ALL, "data.dsize == sizeof( SE_PRIV )");
        return false;
    }
    return true;
}

static bool set_privileges(const dom_sid &sid, const SE_PRIV &mask) {
    db_context *db = privilege_db();
    if (!db)
        return false;
    if (sid.num_auths == 0) {
        DEBUG(0, "set_privileges: Refusing to store empty SID!\n");
        return false;
    }
    uint8_t image[sizeof mask.mask];
    for (size_t i = 0; i < mask.mask.size(); i++)
        put_le32(image + 4 * i, mask.mask[i]);
    return NT_STATUS_IS_OK(
        dbwrap_store_bystring(db, key_of(sid).c_str(), {image, sizeof image}, KVS_REPLACE));
}

bool is_privileged_sid(const dom_sid &sid) {
    SE_PRIV mask;
    return get_privileges(sid, mask);
}

bool get_privileges_for_sids(SE_PRIV &privileges, std::span<const dom_sid> sids) {
    bool found = false;
    privileges = se_priv_none;
    for (const dom_sid &sid : sids) {
        SE_PRIV mask;
        if (!get_privileges(sid, mask))
            continue;
        DEBUG(5, "get_privileges_for_sids: sid = %s\nPrivilege set:\n",
              sid_string_dbg(sid).c_str());
        dump_se_priv(DEBUG_ALL, 5, mask);
        se_priv_add(privileges, mask);
        found = true;
    }
    return found;
}

static bool change(const char *caller, const dom_sid &sid, const SE_PRIV &old_mask,
                   const SE_PRIV &new_mask) {
    DEBUG(10, "%s: %s\n", caller, sid_string_dbg(sid).c_str());
    DEBUG_MORE(10, "original privilege mask:\n");
    dump_se_priv(DEBUG_ALL, 10, old_mask);
    DEBUG_MORE(10, "new privilege mask:\n");
    dump_se_priv(DEBUG_ALL, 10, new_mask);
    return set_privileges(sid, new_mask);
}

// One transaction from reading a mask to writing it: nobody else's change is lost.
template <class F> static bool in_transaction(F action) {
    db_context *db = privilege_db();
    return db && NT_STATUS_IS_OK(dbwrap_trans_do(db, [&](db_context *) {
               return action() ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
           }));
}

bool grant_privilege(const dom_sid &sid, const SE_PRIV &mask) {
    return in_transaction([&] {
        SE_PRIV old_mask;
        if (!get_privileges(sid, old_mask))
            old_mask = se_priv_none;
        SE_PRIV new_mask = old_mask;
        se_priv_add(new_mask, mask);
        return change("grant_privilege", sid, old_mask, new_mask);
    });
}

bool revoke_privilege(const dom_sid &sid, const SE_PRIV &mask) {
    if (!lp_enable_privileges())
        return true;
    return in_transaction([&] {
        SE_PRIV old_mask;
        if (!get_privileges(sid, old_mask))
            return true;
        SE_PRIV new_mask = old_mask;
        se_priv_remove(new_mask, mask);
        return change("revoke_privilege", sid, old_mask, new_mask);
    });
}

static bool named_privilege(const char *caller, std::string_view name, SE_PRIV &mask) {
    if (se_priv_from_name(name, mask))
        return true;
    DEBUG(3, "%s: No Such Privilege Found (%.*s)\n", caller, int(name.size()), name.data());
    return false;
}
bool grant_privilege_by_name(const dom_sid &sid, std::string_view name) {
    SE_PRIV mask;
    return named_privilege("grant_privilege_by_name", name, mask) && grant_privilege(sid, mask);
}
bool revoke_privilege_by_name(const dom_sid &sid, std::string_view name) {
    SE_PRIV mask;
    return named_privilege("revoke_privilege_by_name", name, mask) && revoke_privilege(sid, mask);
}

bool grant_all_privileges(const dom_sid &sid) {
    SE_PRIV mask;
    return se_priv_put_all_privileges(mask) && grant_privilege(sid, mask);
}
bool revoke_all_privileges(const dom_sid &sid) { return revoke_privilege(sid, se_priv_all); }

NTSTATUS privilege_create_account(const dom_sid &sid) {
    return grant_privilege(sid, se_priv_none) ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
}

NTSTATUS privilege_delete_account(const dom_sid &sid) {
    if (!lp_enable_privileges())
        return NT_STATUS_OK;
    db_context *db = privilege_db();
    if (!db)
        return NT_STATUS_INVALID_HANDLE;
    if (sid.num_auths == 0)
        return NT_STATUS_INVALID_SID;
    return dbwrap_trans_delete_bystring(db, key_of(sid).c_str());
}

// All SIDs with a record, or only those that hold one of the privileges.
static NTSTATUS enumerate(const SE_PRIV *filter, std::vector<dom_sid> &sids) {
    sids.clear();
    db_context *db = get_account_pol_db();
    if (!db)
        return NT_STATUS_ACCESS_DENIED;
    const int walked = db->traverse_read([&](db_record *rec) {
        std::string_view key = rec->key.text();
        SE_PRIV mask;
        if (!key.starts_with(PREFIX) || !read_mask(rec->value, mask))
            return 0;
        if (filter) {
            SE_PRIV rest = mask;
            se_priv_remove(rest, *filter);
            if (rest == mask)
                return 0;
        }
        key.remove_prefix(PREFIX.size());
        const std::string text(kvs_text(key));
        if (text == "S-0-0")
            return 0;
        if (auto sid = string_sid_hmem(text))
            add_sid_to_array(*sid, sids);
        else
            DEBUG(0, "travsersal_fn_enum__acct: Could not convert SID [%s]\n", text.c_str());
        return 0;
    });
    return walked < 0 ? NT_STATUS_INTERNAL_DB_CORRUPTION : NT_STATUS_OK;
}

NTSTATUS privilege_enumerate_accounts(std::vector<dom_sid> &sids) {
    return enumerate(nullptr, sids);
}
NTSTATUS privilege_enum_sids(const SE_PRIV &mask, std::vector<dom_sid> &sids) {
    return enumerate(&mask, sids);
}
