#include "ndr/ber_oid.h"

#include <algorithm>
#include <cstdlib>

static uint32_t arc(const char *&p) {
    char *end;
    unsigned long value = strtoul(p, &end, 10);
    p = end;
    return uint32_t(std::min<unsigned long>(value, UINT32_MAX));
}

bool ber_write_OID_String(DATA_BLOB &octets, const std::string &text) {
    const char *p = text.c_str();
    uint32_t first = arc(p);
    if (*p++ != '.')
        return false;
    uint32_t second = arc(p);
    if (*p++ != '.')
        return false;
    DATA_BLOB out{uint8_t(40 * first + second)};
    while (*p) {
        uint32_t value = arc(p);
        if (*p == '.')
            p++;
        else if (*p)
            return false;
        for (int shift = 28; shift > 0; shift -= 7)
            if (value >> shift)
                out.push_back(uint8_t(0x80 | value >> shift));
        out.push_back(value & 0x7F);
    }
    octets = std::move(out);
    return true;
}

bool ber_read_OID_String(std::span<const uint8_t> octets, std::string &text) {
    if (octets.size() < 2)
        return false;
    std::string out = std::to_string(octets[0] / 40) + "." + std::to_string(octets[0] % 40);
    uint32_t value = 0;
    for (uint8_t octet : octets.subspan(1)) {
        value = value << 7 | (octet & 0x7F);
        if (octet & 0x80)
            continue;
        out += "." + std::to_string(value);
        value = 0;
    }
    if (value != 0) // the last arc is not complete
        return false;
    text = std::move(out);
    return true;
}
