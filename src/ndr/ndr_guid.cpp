#include "ndr/ndr_guid.h"
#include "base/random.h"

GUID GUID_random() {
    flat_guid flat;
    generate_random_buffer(flat);
    GUID guid = smb_uuid_unpack(flat);
    guid.time_hi_and_version = (guid.time_hi_and_version & 0x0FFF) | 0x4000;
    guid.clock_seq[0] = (guid.clock_seq[0] & 0x3F) | 0x80;
    return guid;
}
