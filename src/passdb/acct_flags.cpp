#include "passdb/acct_flags.h"

#include "text/encode.h"

#include <cstring>

namespace {

constexpr struct {
    uint32_t flag;
    char letter;
} flag_letters[] = {
    // the order in which they are written
    {ACB_PWNOTREQ, 'N'}, {ACB_DISABLED, 'D'}, {ACB_HOMDIRREQ, 'H'}, {ACB_TEMPDUP, 'T'},
    {ACB_NORMAL, 'U'},   {ACB_MNS, 'M'},      {ACB_WSTRUST, 'W'},   {ACB_SVRTRUST, 'S'},
    {ACB_AUTOLOCK, 'L'}, {ACB_PWNOEXP, 'X'},  {ACB_DOMTRUST, 'I'},
};

bool from_hex(std::string_view text, std::span<uint8_t> bytes) {
    return strhex_to_str(bytes, text.substr(0, 2 * bytes.size())) == bytes.size();
}

} // namespace

std::string pdb_encode_acct_ctrl(uint32_t acct_ctrl, size_t length) {
    std::string text = "[";
    for (auto [flag, letter] : flag_letters)
        if (acct_ctrl & flag)
            text += letter;
    text.resize(length - 2, ' ');
    return text + ']';
}

uint32_t pdb_decode_acct_ctrl(std::string_view text) {
    if (!text.starts_with('['))
        return 0;
    uint32_t acct_ctrl = 0;
    for (char c : text.substr(1)) {
        if (c == ' ')
            continue;
        uint32_t found = 0;
        for (auto [flag, letter] : flag_letters)
            if (c == letter)
                found = flag;
        if (!found)
            break;
        acct_ctrl |= found;
    }
    return acct_ctrl;
}

secret pdb_sethexpwd(std::span<const uint8_t> hash, uint32_t acct_ctrl) {
    secret text(32);
    if (hash.empty()) {
        memset(text.data(), 'X', 32);
        if (acct_ctrl & ACB_PWNOTREQ)
            memcpy(text.data(), "NO PASSWORD", 11);
    } else {
        uint8_t *next = text.data();
        for (uint8_t byte : hash.first(16)) {
            *next++ = "0123456789ABCDEF"[byte >> 4];
            *next++ = "0123456789ABCDEF"[byte & 15];
        }
    }
    return text;
}

std::optional<secret> pdb_gethexpwd(std::string_view text) {
    secret hash(16);
    if (!from_hex(text, {hash.data(), 16}))
        return {};
    return hash;
}

std::string pdb_sethexhours(std::span<const uint8_t> hours) {
    return hours.empty() ? std::string(42, 'F') : hex_text(hours.first(21));
}

bool pdb_gethexhours(std::string_view text, std::span<uint8_t, 21> hours) {
    return from_hex(text, hours);
}
