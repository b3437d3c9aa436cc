#include "base/data_blob.h"
#include "base/guid.h"

#include <gtest/gtest.h>

namespace {

TEST(Guid, FlatForm) {
    const GUID guid{0x6ba7b810, 0x9dad, 0x11d1, {0x80, 0xb4}, {0x00, 0xc0, 0x4f, 0xd4, 0x30, 0xc8}};
    flat_guid flat = smb_uuid_pack(guid);
    EXPECT_EQ(hex_text(flat), "10B8A76BAD9DD11180B400C04FD430C8");
    EXPECT_EQ(smb_uuid_unpack(flat), guid);
}

} // namespace
