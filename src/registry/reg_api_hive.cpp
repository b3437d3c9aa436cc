// Whole trees of keys, to and from hive files.
#include "base/nterr.h"
#include "registry/log.h"
#include "registry/reg_api.h"
#include "registry/reg_path.h"
#include "registry/regfio.h"

#include <cerrno>
#include <cstring>

static WERROR reg_write_tree(REGF_FILE &file, const std::string &path, REGF_NK_REC *parent) {
    const registry_key_handle key{0, path, 0, reghook_cache_find(path)};
    if (!key.ops)
        return WERR_BADFILE;
    regsubkey_ctr subkeys;
    regval_ctr values;
    if (fetch_reg_keys(key, subkeys) == -1 || fetch_reg_values(key, values) == -1)
        return WERR_BADFILE;
    security_descriptor sd;
    if (WERROR status = regkey_get_secdesc(key, sd); !W_ERROR_IS_OK(status))
        return status;

    std::string_view above, name;
    reg_split_key(path, above, name);
    auto record = regfio_write_key(file, std::string(name), values, subkeys, &sd, parent);
    if (!record)
        return WERR_CAN_NOT_COMPLETE;
    for (const std::string &subkey : subkeys.subkeys)
        if (WERROR status = reg_write_tree(file, reg_join_path(path, subkey), &*record);
            !W_ERROR_IS_OK(status))
            return status;
    REG_LOG(6, "reg_write_tree: wrote key [%s]\n", path.c_str());
    return WERR_OK;
}

static WERROR report_failed_open(const char *function, const std::string &filename) {
    REG_LOG(0, "%s: failed to open \"%s\" (%s)\n", function, filename.c_str(), strerror(errno));
    return map_werror_from_unix(errno);
}

WERROR reg_savekey(const registry_key &key, const std::string &filename) {
    constexpr uint32_t needed = KEY_QUERY_VALUE | KEY_ENUMERATE_SUB_KEYS;
    if ((key.key.access_granted & needed) != needed)
        return WERR_ACCESS_DENIED;
    REGF_FILE file;
    if (!regfio_open(file, filename, O_RDWR | O_CREAT | O_EXCL, 0600))
        return report_failed_open("backup_registry_key", filename);
    WERROR status = reg_write_tree(file, key.key.name, nullptr);
    if (regfio_close(file) != 0 && W_ERROR_IS_OK(status))
        status = map_werror_from_unix(errno);
    if (!W_ERROR_IS_OK(status))
        unlink(filename.c_str()); // a part of a tree must not pass for the whole
    return status;
}

static WERROR reg_load_tree(REGF_FILE &file, const std::string &path, REGF_NK_REC &record) {
    const registry_key_handle key{0, path, 0, reghook_cache_find(path)};
    if (!key.ops) {
        REG_LOG(0, "reg_load_tree: Failed to assign registry_ops to [%s]\n", path.c_str());
        return WERR_BADFILE;
    }
    regval_ctr values;
    for (const regval_blob &value : record.values.values)
        regval_ctr_copyvalue(values, value);
    regsubkey_ctr subkeys;
    while (const auto subkey = regfio_fetch_subkey(file, record))
        regsubkey_ctr_addkey(subkeys, subkey->keyname);
    if (!store_reg_values(key, values) || !store_reg_keys(key, subkeys)) {
        REG_LOG(0, "reg_load_tree: Failed to load %s!\n", path.c_str());
        return WERR_REG_IO_FAILURE;
    }
    record.subkey_index = 0;
    while (auto subkey = regfio_fetch_subkey(file, record))
        if (WERROR status = reg_load_tree(file, reg_join_path(path, subkey->keyname), *subkey);
            !W_ERROR_IS_OK(status))
            return status;
    return WERR_OK;
}

WERROR reg_restorekey(const registry_key &key, const std::string &filename) {
    constexpr uint32_t needed = KEY_SET_VALUE | KEY_CREATE_SUB_KEY;
    if ((key.key.access_granted & needed) != needed)
        return WERR_ACCESS_DENIED;
    REGF_FILE file;
    if (!regfio_open(file, filename, O_RDONLY, 0))
        return report_failed_open("restore_registry_key", filename);
    auto root = regfio_rootkey(file);
    const WERROR status = root ? reg_load_tree(file, key.key.name, *root) : WERR_REG_FILE_INVALID;
    regfio_close(file);
    return status;
}
