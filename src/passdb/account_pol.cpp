#include "passdb/account_pol.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "config/loadparm.h"
#include "config/util_paths.h"
#include "dbwrap/dbwrap_util.h"
#include "dbwrap/gencache.h"
#include "passdb/privileges.h"
#include "security/util_sid.h"

#include <fcntl.h>

static constexpr struct policy_row {
    int number;
    const char *name; // also the key
    uint32_t fallback;
    const char *description, *attribute;
} policies[] = {
    {POLICY_MIN_PASSWORD_LENGTH, "min password length", 5, "Minimal password length (default: 5)",
     "vexilMinPwdLength"},
    {POLICY_PASSWORD_HISTORY, "password history", 0,
     "Length of Password History Entries (default: 0 => off)", "vexilPwdHistoryLength"},
    {POLICY_LOGON_TO_CHANGE_PASSWORD, "user must logon to change password", 0,
     "Force Users to logon for password change (default: 0 => off, 2 => on)", "vexilLogonToChgPwd"},
    {POLICY_MAX_PASSWORD_AGE, "maximum password age", 0xFFFFFFFF,
     "Maximum password age, in seconds (default: -1 => never expire passwords)", "vexilMaxPwdAge"},
    {POLICY_MIN_PASSWORD_AGE, "minimum password age", 0,
     "Minimal password age, in seconds (default: 0 => allow immediate password change)",
     "vexilMinPwdAge"},
    {POLICY_LOCKOUT_DURATION, "lockout duration", 30,
     "Lockout duration in minutes (default: 30, -1 => forever)", "vexilLockoutDuration"},
    {POLICY_RESET_COUNT_MINUTES, "reset count minutes", 30,
     "Reset time after lockout in minutes (default: 30)", "vexilLockoutObservationWindow"},
    {POLICY_BAD_LOCKOUT_ATTEMPT, "bad lockout attempt", 0,
     "Lockout users after bad logon attempts (default: 0 => off)", "vexilLockoutThreshold"},
    {POLICY_DISCONNECT_TIME, "disconnect time", 0xFFFFFFFF,
     "Disconnect Users outside logon hours (default: -1 => off, 0 => on)", "vexilForceLogoff"},
    {POLICY_REFUSE_MACHINE_PASSWORD_CHANGE, "refuse machine password change", 0,
     "Allow Machine Password changes (default: 0 => off)", "vexilRefuseMachinePwdChange"},
};

static const policy_row *find(int policy) {
    for (const policy_row &row : policies)
        if (row.number == policy)
            return &row;
    return nullptr;
}

const char *decode_account_policy_name(int policy) {
    const policy_row *row = find(policy);
    return row ? row->name : nullptr;
}
const char *account_policy_get_desc(int policy) {
    const policy_row *row = find(policy);
    return row ? row->description : nullptr;
}
const char *get_account_policy_attr(int policy) {
    const policy_row *row = find(policy);
    return row ? row->attribute : nullptr;
}

int account_policy_name_to_typenum(std::string_view name) {
    for (const policy_row &row : policies)
        if (row.name == name)
            return row.number;
    return 0;
}

bool account_policy_get_default(int policy, uint32_t &value) {
    const policy_row *row = find(policy);
    if (row)
        value = row->fallback;
    else
        DEBUG(0, "no default for account_policy index %d found. This should never happen\n",
              policy);
    return row;
}

std::vector<std::string> account_policy_names_list() {
    std::vector<std::string> names;
    for (const policy_row &row : policies)
        names.push_back(row.name);
    return names;
}

// ---- The file

static db_context *policy_db;

// Keeps what there is and adds the rest. The operations below come back to init_account_policy,
// which then finds the file open.
static bool fill_policy_db(int32_t) {
    if (dbwrap_store_uint32(policy_db, "INFO/version", 3) != 0) {
        DEBUG(0, "dbwrap_store_uint32 failed\n");
        return false;
    }
    for (const policy_row &row : policies) {
        uint32_t value;
        if (!account_policy_get(row.number, value))
            value = row.fallback;
        if (!account_policy_set(row.number, value)) {
            DEBUG(0, "failed to set default value in account policy kvs\n");
            return false;
        }
    }
    for (const dom_sid &sid :
         {global_sid_World, global_sid_Builtin_Account_Operators,
          global_sid_Builtin_Server_Operators, global_sid_Builtin_Print_Operators,
          global_sid_Builtin_Backup_Operators})
        (void)privilege_create_account(sid);
    if (lp_enable_privileges() && !grant_all_privileges(global_sid_Builtin_Administrators))
        DEBUG(1, "init_account_policy: Failed to grant privileges to BUILTIN\\Administrators!\n");
    return true;
}

bool init_account_policy() {
    if (policy_db)
        return true;
    policy_db = db_open(nullptr, state_path("account_policy.kvs").c_str(), 0, KVS_DEFAULT,
                        O_RDWR | O_CREAT, 0600);
    if (!policy_db) {
        DEBUG(0, "Failed to open account policy database\n");
        return false;
    }
    if (dbwrap_upgrade(policy_db, 3, fill_policy_db))
        return true;
    close_account_policy();
    return false;
}

void close_account_policy() {
    hmem_free(policy_db);
    policy_db = nullptr;
}

db_context *get_account_pol_db() { return init_account_policy() ? policy_db : nullptr; }

bool account_policy_get(int policy, uint32_t &value) {
    value = 0;
    if (!init_account_policy())
        return false;
    const char *name = decode_account_policy_name(policy);
    if (!name) {
        DEBUG(1,
              "account_policy_get: Field %d is not a valid account policy type!  Cannot get, "
              "returning 0.\n",
              policy);
        return false;
    }
    if (!dbwrap_fetch_uint32(policy_db, name, value)) {
        DEBUG(1, "account_policy_get: kvs_fetch_uint32 failed for type %d (%s), returning 0\n",
              policy, name);
        return false;
    }
    DEBUG(10, "account_policy_get: name: %s, val: %d\n", name, int(value));
    return true;
}

bool account_policy_set(int policy, uint32_t value) {
    if (!init_account_policy())
        return false;
    const char *name = decode_account_policy_name(policy);
    if (!name) {
        DEBUG(1, "Field %d is not a valid account policy type!  Cannot set.\n", policy);
        return false;
    }
    NTSTATUS status = dbwrap_trans_store_uint32(policy_db, name, value);
    if (!NT_STATUS_IS_OK(status)) {
        DEBUG(1, "store_uint32 failed for type %d (%s) on value %u: %s\n", policy, name, value,
              nt_errstr(status).c_str());
        return false;
    }
    DEBUG(10, "account_policy_set: name: %s, value: %d\n", name, int(value));
    return true;
}

// ---- Copies in the general cache

static std::string cache_key(int policy) {
    const char *name = decode_account_policy_name(policy);
    if (!name)
        DEBUG(0, "cache_account_policy_set: no policy found\n");
    return name ? std::string("ACCT_POL/") + name : "";
}

bool cache_account_policy_set(int policy, uint32_t value) {
    std::string key = cache_key(policy);
    if (key.empty())
        return false;
    DEBUG(10, "cache_account_policy_set: updating account pol cache\n");
    return gencache_set(key.c_str(), (std::to_string(value) + "\n").c_str(), time(nullptr) + 60);
}

bool cache_account_policy_get(int policy, uint32_t &value) {
    std::string key = cache_key(policy), text;
    if (key.empty() || !gencache_get(key.c_str(), &text))
        return false;
    value = uint32_t(strtoul(text.c_str(), nullptr, 10));
    return true;
}
