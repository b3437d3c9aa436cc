#include "registry/reg_objects.h"

#include "base/bytes.h"
#include "registry/log.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <algorithm>

// ---- Subkeys

void regsubkey_ctr_addkey(regsubkey_ctr &ctr, std::string_view name) {
    if (ctr.subkeys_hash.emplace(strupper_hmem(name), ctr.subkeys.size()).second)
        ctr.subkeys.emplace_back(name);
}

WERROR regsubkey_ctr_delkey(regsubkey_ctr &ctr, std::string_view name) {
    const auto found = ctr.subkeys_hash.find(strupper_hmem(name));
    if (found == ctr.subkeys_hash.end())
        return WERR_NOT_FOUND;
    const uint32_t index = found->second;
    ctr.subkeys_hash.erase(found);
    ctr.subkeys.erase(ctr.subkeys.begin() + index);
    if (index < ctr.subkeys.size())
        for (auto &[key, place] : ctr.subkeys_hash)
            place -= place > index;
    return WERR_OK;
}

bool regsubkey_ctr_key_exists(const regsubkey_ctr &ctr, std::string_view name) {
    return ctr.subkeys_hash.contains(strupper_hmem(name));
}

const std::string *regsubkey_ctr_specific_key(const regsubkey_ctr &ctr, size_t index) {
    return index < ctr.subkeys.size() ? &ctr.subkeys[index] : nullptr;
}

// ---- Values

static std::string_view stored_name(std::string_view name) { return name.substr(0, 255); }

static auto find_value(const regval_ctr &ctr, std::string_view name) {
    return std::find_if(ctr.values.begin(), ctr.values.end(), [&](const regval_blob &value) {
        return strequal(value.valuename, stored_name(name));
    });
}

regval_blob regval_compose(std::string_view name, uint32_t type, std::span<const uint8_t> data) {
    return {std::string(stored_name(name)), uint16_t(type), {data.begin(), data.end()}};
}

int regval_ctr_addvalue(regval_ctr &ctr, std::string_view name, uint32_t type,
                        std::span<const uint8_t> data) {
    return regval_ctr_copyvalue(ctr, regval_compose(name, type, data));
}

int regval_ctr_addvalue_sz(regval_ctr &ctr, std::string_view name, std::string_view text) {
    DATA_BLOB data;
    return push_reg_sz(data, text) ? regval_ctr_addvalue(ctr, name, REG_SZ, data) : -1;
}

int regval_ctr_addvalue_multi_sz(regval_ctr &ctr, std::string_view name,
                                 const std::vector<std::string> &texts) {
    DATA_BLOB data;
    return push_reg_multi_sz(data, texts) ? regval_ctr_addvalue(ctr, name, REG_MULTI_SZ, data) : -1;
}

int regval_ctr_copyvalue(regval_ctr &ctr, const regval_blob &value) {
    regval_blob copy = value; // it may be one of the container's own
    regval_ctr_delvalue(ctr, copy.valuename);
    ctr.values.push_back(std::move(copy));
    return regval_ctr_numvals(ctr);
}

int regval_ctr_delvalue(regval_ctr &ctr, std::string_view name) {
    if (auto found = find_value(ctr, name); found != ctr.values.end())
        ctr.values.erase(found);
    return regval_ctr_numvals(ctr);
}

const regval_blob *regval_ctr_getvalue(const regval_ctr &ctr, std::string_view name) {
    auto found = find_value(ctr, name);
    return found == ctr.values.end() ? nullptr : &*found;
}

const regval_blob *regval_ctr_specific_value(const regval_ctr &ctr, size_t index) {
    return index < ctr.values.size() ? &ctr.values[index] : nullptr;
}

uint32_t regval_dword(const regval_blob &value) {
    return value.data_p.size() < 4 ? 0 : get_le32(value.data_p.data());
}

std::string regval_sz(const regval_blob &value) {
    std::string text;
    return pull_reg_sz(value.data_p, text) ? text : std::string();
}

// ---- Typed values

WERROR registry_push_value(const registry_value &value, DATA_BLOB &data) {
    switch (value.type) {
    case REG_SZ:
    case REG_EXPAND_SZ:
        return push_reg_sz(data, value.sz) ? WERR_OK : WERR_NOMEM;
    case REG_MULTI_SZ:
        if (std::count(value.multi_sz.begin(), value.multi_sz.end(), "") > 0)
            return WERR_INVALID_PARAM; // it would end the list
        return push_reg_multi_sz(data, value.multi_sz) ? WERR_OK : WERR_NOMEM;
    case REG_BINARY:
        data = value.binary;
        return WERR_OK;
    case REG_DWORD:
        data.resize(4);
        put_le32(data.data(), value.dword);
        return WERR_OK;
    default:
        return WERR_INVALID_PARAM;
    }
}

WERROR registry_pull_value(registry_value &value, uint32_t type, std::span<const uint8_t> data) {
    registry_value pulled;
    pulled.type = type;
    bool ok = false;
    switch (type) {
    case REG_SZ:
    case REG_EXPAND_SZ:
        if (data.size() == 1) {
            REG_LOG(10, "got REG_SZ value of length 1 - workaround activated.\n");
            data = {};
        }
        ok = data.size() % 2 == 0 && pull_reg_sz(data, pulled.sz);
        break;
    case REG_MULTI_SZ:
        if (!pull_reg_multi_sz(data, pulled.multi_sz))
            return WERR_NOMEM;
        ok = true;
        break;
    case REG_BINARY:
        pulled.binary.assign(data.begin(), data.end());
        ok = true;
        break;
    case REG_DWORD:
        ok = data.size() == 4;
        pulled.dword = ok ? get_le32(data.data()) : 0;
        break;
    }
    if (!ok)
        return WERR_INVALID_PARAM;
    value = std::move(pulled);
    return WERR_OK;
}
