#include "base/guid.h"

#include "base/bytes.h"
#include "base/data_blob.h"

#include <algorithm>

flat_guid smb_uuid_pack(const GUID &guid) {
    flat_guid flat;
    put_le32(&flat[0], guid.time_low);
    put_le16(&flat[4], guid.time_mid);
    put_le16(&flat[6], guid.time_hi_and_version);
    std::copy(guid.clock_seq.begin(), guid.clock_seq.end(), flat.begin() + 8);
    std::copy(guid.node.begin(), guid.node.end(), flat.begin() + 10);
    return flat;
}

GUID smb_uuid_unpack(std::span<const uint8_t, 16> flat) {
    GUID guid;
    guid.time_low = get_le32(&flat[0]);
    guid.time_mid = get_le16(&flat[4]);
    guid.time_hi_and_version = get_le16(&flat[6]);
    std::copy_n(flat.begin() + 8, 2, guid.clock_seq.begin());
    std::copy_n(flat.begin() + 10, 6, guid.node.begin());
    return guid;
}

std::string guid_binstring(const GUID &guid) {
    return hex_text(smb_uuid_pack(guid), "0123456789ABCDEF", "\\");
}
