#include "registry/reg_types.h"
#include "base/bytes.h"
#include "base/charcnv.h"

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
    if (!convert_string_hmem(CHARSET_UNIX, CHARSET_UTF16LE, bytes_of(text), blob, false))
        return false;
    blob.insert(blob.end(), {0, 0});
    return true;
}

// The text up to its terminator, or to the end where that is missing; blob moves on behind it.
static bool pull_text(std::span<const uint8_t> &blob, std::string &text) {
    size_t size = 0;
    while (size + 2 <= blob.size() && (blob[size] || blob[size + 1]))
        size += 2;
    bool terminated = size + 2 <= blob.size();
    DATA_BLOB converted;
    if ((!terminated && size != blob.size()) || // half a character is left
        !convert_string_hmem(CHARSET_UTF16LE, CHARSET_UNIX, blob.first(size), converted, false))
        return false;
    text.assign(converted.begin(), converted.end());
    blob = blob.subspan(terminated ? size + 2 : size);
    return true;
}

bool pull_reg_sz(std::span<const uint8_t> blob, std::string &text) { return pull_text(blob, text); }

bool push_reg_multi_sz(DATA_BLOB &blob, const std::vector<std::string> &texts) {
    blob.clear();
    for (const std::string &text : texts) {
        DATA_BLOB one;
        if (!push_reg_sz(one, text))
            return false;
        blob.insert(blob.end(), one.begin(), one.end());
    }
    blob.insert(blob.end(), {0, 0});
    return true;
}

bool pull_reg_multi_sz(std::span<const uint8_t> blob, std::vector<std::string> &texts) {
    texts.clear();
    for (std::string text; pull_text(blob, text); texts.push_back(text))
        if (text.empty())
            return true;
    return false;
}
