#include "registry/reg_records.h"

#include "base/bytes.h"
#include "kvs/pack.h"
#include "registry/log.h"
#include "text/charcnv.h"

#include <algorithm>
#include <cstring>

bool valid_subkey_name(std::string_view name) {
    return !name.empty() && name.size() <= 255 &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

// ---- Subkeys

DATA_BLOB pack_subkeys(const std::vector<std::string> &names) {
    DATA_BLOB record;
    kvs_pack_append(record, "d", names.size());
    for (const std::string &name : names)
        kvs_pack_append(record, "f", name);
    return record;
}

WERROR unpack_subkeys(std::span<const uint8_t> record, regsubkey_ctr &subkeys) {
    uint32_t count;
    int used = kvs_unpack(record, "d", count);
    if (used < 0)
        return WERR_NOT_FOUND;
    regsubkey_ctr found;
    for (std::string name; count > 0; count--) {
        record = record.subspan(used);
        used = kvs_unpack(record, "f", name);
        if (used < 0)
            return WERR_REG_CORRUPT;
        regsubkey_ctr_addkey(found, name);
    }
    subkeys = std::move(found);
    return WERR_OK;
}

// ---- Values

DATA_BLOB pack_values(const regval_ctr &values) {
    DATA_BLOB record;
    kvs_pack_append(record, "d", values.values.size());
    for (const regval_blob &value : values.values)
        kvs_pack_append(record, "fdB", value.valuename, value.type, value.data_p);
    return record;
}

int regdb_unpack_values(regval_ctr &values, std::span<const uint8_t> record) {
    uint32_t count;
    int used = kvs_unpack(record, "d", count);
    if (used < 0)
        return 0;
    for (; count > 0; count--) {
        std::string name;
        uint32_t type;
        DATA_BLOB data;
        const int size = kvs_unpack(record.subspan(used), "fdB", name, type, data);
        if (size < 0) {
            REG_LOG(1, "regdb_unpack_values: record ends too soon, %u values are lost\n", count);
            break;
        }
        used += size;
        REG_LOG(8, "specific: [%s], len: %d\n", name.c_str(), int(data.size()));
        if (!name.empty() && !data.empty())
            regval_ctr_addvalue(values, name, type, data);
    }
    return used;
}

// ---- Sorted subkeys

DATA_BLOB pack_sorted_subkeys(const std::vector<std::string> &names) {
    std::vector<std::string> sorted;
    sorted.reserve(names.size());
    for (const std::string &name : names)
        sorted.push_back(strupper_hmem(name));
    std::sort(sorted.begin(), sorted.end());

    DATA_BLOB record(4 + 4 * sorted.size());
    put_le32(record.data(), uint32_t(sorted.size()));
    for (size_t i = 0; i < sorted.size(); i++) {
        put_le32(&record[4 + 4 * i], uint32_t(record.size()));
        record.insert(record.end(), sorted[i].c_str(), sorted[i].c_str() + sorted[i].size() + 1);
    }
    return record;
}

std::optional<bool> search_sorted_subkeys(std::span<const uint8_t> record,
                                          std::string_view upper_name) {
    if (record.size() < 4)
        return std::nullopt;
    size_t low = 0, high = get_le32(record.data());
    if (high > (record.size() - 4) / 4)
        return std::nullopt;
    while (low < high) {
        const size_t middle = (low + high) / 2;
        const uint32_t offset = get_le32(&record[4 + 4 * middle]);
        if (offset >= record.size())
            return std::nullopt;
        const auto *name = reinterpret_cast<const char *>(&record[offset]);
        const size_t length = strnlen(name, record.size() - offset);
        if (offset + length == record.size())
            return std::nullopt;
        const int order = upper_name.compare({name, length});
        if (order == 0)
            return true;
        (order < 0 ? high : low) = order < 0 ? middle : middle + 1;
    }
    return false;
}
