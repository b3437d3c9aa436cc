// The keys and values that every registry has.
#include "registry/log.h"
#include "registry/reg_backend_db.h"
#include "registry/reg_path.h"
#include "registry/reg_records.h"

#include <algorithm>

static WERROR init_registry_key_internal(const std::string &path) {
    REG_LOG(6, "init_registry_key: Adding [%s]\n", path.c_str());
    std::string base;
    for (std::string_view rest = path, name, next; !rest.empty(); rest = next) {
        reg_split_path(rest, name, next);
        next.remove_prefix(std::min(next.find_first_not_of('\\'), next.size()));
        if (!valid_subkey_name(name))
            return WERR_INVALID_PARAM;
        base = base.empty() ? std::string(name) : reg_join_path(base, name);
        std::string_view subkey, unused;
        reg_split_path(next, subkey, unused);
        REG_LOG(10, "init_registry_key: Storing key [%s] with subkey [%s]\n", base.c_str(),
                subkey.empty() ? "NULL" : std::string(subkey).c_str());

        regsubkey_ctr subkeys;
        if (WERROR status = regdb_fetch_keys_internal(base, subkeys);
            !W_ERROR_IS_OK(status) && status != WERR_NOT_FOUND)
            return status;
        if (!subkey.empty())
            regsubkey_ctr_addkey(subkeys, subkey);
        if (!regdb_store_keys(base, subkeys))
            return WERR_CAN_NOT_COMPLETE;
    }
    return WERR_OK;
}

WERROR init_registry_key(const std::string &path) {
    if (regdb_key_exists(path))
        return WERR_OK;
    return regdb_trans_do([&] { return init_registry_key_internal(path); });
}

#define CURRENT_VERSION R"(HKLM\SOFTWARE\Microsoft\Windows NT\CurrentVersion)"
#define CONTROL_SET R"(HKLM\SYSTEM\CurrentControlSet)"

static constexpr const char *builtin_registry_paths[] = {
    CURRENT_VERSION R"(\Print\Printers)",
    CURRENT_VERSION R"(\Ports)",
    CONTROL_SET R"(\Control\Print)",
    CONTROL_SET R"(\Services\LanmanServer\Shares)",
    CONTROL_SET R"(\Services\Eventlog)",
    R"(HKLM\SOFTWARE\Vexil\lanconf)",
    CURRENT_VERSION R"(\Perflib)",
    CURRENT_VERSION R"(\Perflib\009)",
    CURRENT_VERSION R"(\Group Policy)",
    R"(HKLM\SOFTWARE\Vexil\Group Policy)",
    R"(HKLM\Software\Policies)",
    R"(HKLM\Software\Microsoft\Windows\CurrentVersion\Policies)",
    R"(HKCU)",
    R"(HKCU\Software\Policies)",
    R"(HKCU\Software\Microsoft\Windows\CurrentVersion\Policies)",
    R"(HKLM\Software\Microsoft\Windows NT\CurrentVersion\Winlogon\GPExtensions)",
    CONTROL_SET R"(\Control\Print\Monitors)",
    CONTROL_SET R"(\Control\ProductOptions)",
    CONTROL_SET R"(\Control\Terminal Server\DefaultUserConfiguration)",
    CONTROL_SET R"(\Services\Tcpip\Parameters)",
    CONTROL_SET R"(\Services\Netlogon\Parameters)",
    R"(HKU)",
    R"(HKCR)",
    R"(HKPD)",
    R"(HKPT)",
};

static constexpr struct {
    const char *path, *valuename;
    uint32_t type;
    const char *sz;
    uint32_t dword;
} builtin_registry_values[] = {
    {CURRENT_VERSION R"(\Ports)", "Vexil Printer Port", REG_SZ, "", 0},
    {CURRENT_VERSION R"(\Print\Printers)", "DefaultSpoolDirectory", REG_SZ,
     R"(C:\Windows\System32\Spool\Printers)", 0},
    {CONTROL_SET R"(\Services\Eventlog)", "DisplayName", REG_SZ, "Event Log", 0},
    {CONTROL_SET R"(\Services\Eventlog)", "ErrorControl", REG_DWORD, "", 1},
};

static bool has_value(const char *path, const char *name, regval_ctr &values) {
    return regdb_fetch_values(path, values) >= 0 && regval_ctr_key_exists(values, name);
}

static bool builtin_data_complete() {
    for (const char *path : builtin_registry_paths)
        if (!regdb_key_exists(path))
            return false;
    for (const auto &value : builtin_registry_values)
        if (regval_ctr values; !has_value(value.path, value.valuename, values))
            return false;
    return true;
}

static WERROR init_registry_data_action() {
    for (const char *path : builtin_registry_paths)
        if (!regdb_key_exists(path))
            if (WERROR status = init_registry_key_internal(path); !W_ERROR_IS_OK(status))
                return status;
    for (const auto &builtin : builtin_registry_values) {
        regval_ctr values;
        if (has_value(builtin.path, builtin.valuename, values))
            continue;
        registry_value value{builtin.type, builtin.dword, builtin.sz, {}, {}};
        DATA_BLOB data;
        if (WERROR status = registry_push_value(value, data); !W_ERROR_IS_OK(status))
            return status;
        regval_ctr_addvalue(values, builtin.valuename, builtin.type, data);
        if (!regdb_store_values(builtin.path, values))
            return WERR_REG_IO_FAILURE;
    }
    // The test leaves its sorted records behind, so that the next one writes nothing.
    return builtin_data_complete() ? WERR_OK : WERR_CAN_NOT_COMPLETE;
}

WERROR init_registry_data() {
    return builtin_data_complete() ? WERR_OK : regdb_trans_do(init_registry_data_action);
}
