#include "registry/reg_types.h"

#include "ndr/winreg.h"

const char *reg_type_lookup(uint32_t type) {
    static constexpr const char *names[] = {"REG_NONE",
                                            "REG_SZ",
                                            "REG_EXPAND_SZ",
                                            "REG_BINARY",
                                            "REG_DWORD",
                                            "REG_DWORD_BIG_ENDIAN",
                                            "REG_LINK",
                                            "REG_MULTI_SZ",
                                            "REG_RESOURCE_LIST",
                                            "REG_FULL_RESOURCE_DESCRIPTOR",
                                            "REG_RESOURCE_REQUIREMENTS_LIST",
                                            "REG_QWORD"};
    return type < std::size(names) ? names[type] : "REG TYPE IS UNKNOWN";
}

bool push_reg_sz(DATA_BLOB &blob, std::string_view text) {
    winreg_Data data;
    data.string = text;
    return ndr_push_union_blob(blob, data, REG_SZ, ndr_push_winreg_Data) == NDR_ERR_SUCCESS;
}

bool pull_reg_sz(std::span<const uint8_t> blob, std::string &text) {
    winreg_Data data;
    if (ndr_pull_union_blob(blob, data, REG_SZ, ndr_pull_winreg_Data) != NDR_ERR_SUCCESS)
        return false;
    size_t units = ndr_string_length(blob, 2);
    bool terminated = units && !blob[2 * units - 2] && !blob[2 * units - 1];
    text = std::move(data.string);
    return terminated || blob.size() % 2 == 0; // else half a character is left
}

bool push_reg_multi_sz(DATA_BLOB &blob, const std::vector<std::string> &texts) {
    winreg_Data data;
    data.string_array = texts;
    return ndr_push_union_blob(blob, data, REG_MULTI_SZ, ndr_push_winreg_Data) == NDR_ERR_SUCCESS;
}

bool pull_reg_multi_sz(std::span<const uint8_t> blob, std::vector<std::string> &texts) {
    winreg_Data data;
    if (ndr_pull_union_blob(blob, data, REG_MULTI_SZ, ndr_pull_winreg_Data) != NDR_ERR_SUCCESS)
        return false;
    texts = std::move(data.string_array);
    return true;
}
