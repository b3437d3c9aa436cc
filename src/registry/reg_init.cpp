#include "registry/reg_init.h"

#include "base/nterr.h"
#include "registry/log.h"
#include "security/util_sid.h"

static bool lanconf_access_check(const std::string &, uint32_t, uint32_t &granted,
                                 const NT_USER_TOKEN &token) {
    if (!user_has_privileges(token, se_disk_operators))
        return false;
    granted = REG_KEY_ALL;
    return true;
}

// Stores like the database.
registry_ops lanconf_reg_ops = [](registry_ops ops) {
    ops.op_access_check = lanconf_access_check;
    return ops;
}(regdb_ops);

WERROR registry_init_common() {
    if (WERROR status = regdb_init(); !W_ERROR_IS_OK(status)) {
        REG_LOG(0, "Failed to initialize the registry: %s\n", win_errstr(status).c_str());
        return status;
    }
    if (WERROR status = reghook_cache_init(); !W_ERROR_IS_OK(status)) {
        REG_LOG(0, "Failed to initialize the reghook cache: %s\n", win_errstr(status).c_str());
        return status;
    }
    const WERROR status = init_registry_data();
    if (!W_ERROR_IS_OK(status))
        REG_LOG(0, "Failed to initialize data in registry!\n");
    return status;
}

WERROR registry_init_basic() {
    REG_LOG(10, "registry_init_basic called\n");
    const WERROR status = registry_init_common();
    regdb_close();
    return status;
}

static WERROR init_lanconf_key(const std::string &keyname) {
    if (WERROR status = registry_init_common(); !W_ERROR_IS_OK(status))
        return status;
    if (WERROR status = init_registry_key(keyname); !W_ERROR_IS_OK(status)) {
        REG_LOG(1, "Failed to initialize registry key '%s': %s\n", keyname.c_str(),
                win_errstr(status).c_str());
        return status;
    }
    const WERROR status = reghook_cache_add(keyname, &lanconf_reg_ops);
    if (!W_ERROR_IS_OK(status))
        REG_LOG(1, "Failed to add lanconf reghooks to reghook cache: %s\n",
                win_errstr(status).c_str());
    return status;
}

WERROR registry_init_lanconf(const std::optional<std::string> &keyname) {
    REG_LOG(10, "registry_init_lanconf called\n");
    if (!keyname)
        REG_LOG(10, "registry_init_lanconf: defaulting to key '%s'\n", KEY_LANCONF);
    const WERROR status = init_lanconf_key(keyname.value_or(KEY_LANCONF));
    regdb_close();
    return status;
}

NT_USER_TOKEN registry_create_admin_token() {
    return {{global_sid_Builtin_Administrators}, se_disk_operators};
}
