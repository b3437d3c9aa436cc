#include "base/guid.h"
#include "base/escape.h"
#include <algorithm>

flat_guid smb_uuid_pack(const GUID &guid) {
    flat_guid flat;
    for (int i = 0; i < 4; i++)
        flat[i] = uint8_t(guid.time_low >> 8 * i);
    for (int i = 0; i < 2; i++) {
        flat[4 + i] = uint8_t(guid.time_mid >> 8 * i);
        flat[6 + i] = uint8_t(guid.time_hi_and_version >> 8 * i);
    }
    std::copy(guid.clock_seq.begin(), guid.clock_seq.end(), flat.begin() + 8);
    std::copy(guid.node.begin(), guid.node.end(), flat.begin() + 10);
    return flat;
}

GUID smb_uuid_unpack(std::span<const uint8_t, 16> flat) {
    GUID guid;
    guid.time_low = flat[0] | flat[1] << 8 | flat[2] << 16 | uint32_t(flat[3]) << 24;
    guid.time_mid = uint16_t(flat[4] | flat[5] << 8);
    guid.time_hi_and_version = uint16_t(flat[6] | flat[7] << 8);
    std::copy_n(flat.begin() + 8, 2, guid.clock_seq.begin());
    std::copy_n(flat.begin() + 10, 6, guid.node.begin());
    return guid;
}

std::string guid_binstring(const GUID &guid) { return binary_string_rfc2254(smb_uuid_pack(guid)); }
