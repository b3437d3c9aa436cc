#pragma once
// Values of the registry (MS-RRP) in their stored form, by type.
#include "ndr/ndr_describe.h"

struct winreg_Data {
    std::string string;
    uint32_t value = 0;
    ndr_strings string_array;
    DATA_BLOB data;

    static constexpr auto ndr_name = "winreg_Data";
    static constexpr uint32_t ndr_align = 1;
    static constexpr std::nullptr_t ndr_level = nullptr; // the type is stored elsewhere
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case 0: // REG_NONE
            return;
        case 1: // REG_SZ
        case 2: // REG_EXPAND_SZ
            return v("string", r.string, wire::string{NDR_STR_NULLTERM});
        case 4: // REG_DWORD
            return v.with_flags(NDR_LITTLE_ENDIAN, [&] { v("value", r.value); });
        case 5: // REG_DWORD_BIG_ENDIAN
            return v.with_flags(NDR_BIG_ENDIAN, [&] { v("value", r.value); });
        case 7: // REG_MULTI_SZ
            return v("string_array", r.string_array, wire::string_list{});
        default:
            return v("data", r.data, wire::rest{});
        }
    }
};
NDR_PUBLIC_UNION(winreg_Data)
