/*
 * Pins the byte layout of a marshalled descriptor, checks that a descriptor with all its parts
 * survives a round trip, and feeds in shortened and altered data.
 */
#include "security/secdesc_edit.h"

#include <gtest/gtest.h>

static security_descriptor full() {
    auto sd = security_descriptor_dacl_create(
        0, "S-1-5-21-1-2-3-1000", "S-1-5-32-544",
        {{"S-1-1-0", SEC_ACE_TYPE_ACCESS_ALLOWED, 0x101F01FF, 0},
         {"S-1-5-18", SEC_ACE_TYPE_ACCESS_DENIED_OBJECT, 1, SEC_ACE_FLAG_CONTAINER_INHERIT}});
    security_ace &object = sd->dacl->aces[1];
    // The flag announces the inherited type; without it the GUID set next would not be part of the
    // encoded entry.
    object.object.flags = SEC_ACE_INHERITED_OBJECT_TYPE_PRESENT;
    object.object.inherited_type.time_low = 0x01020304;
    (void)security_descriptor_sacl_add(*sd, sd->dacl->aces[0]);
    return *sd;
}

TEST(MarshallSecDesc, Bytes) {
    auto sd = security_descriptor_dacl_create(
        0, nullptr, nullptr, {{"S-1-1-0", SEC_ACE_TYPE_ACCESS_ALLOWED, 0x101F01FF, 0}});
    DATA_BLOB data;
    ASSERT_EQ(marshall_sec_desc(*sd, data), NT_STATUS_OK);
    // The mask 0x101F01FF appears as FF011F10, lowest byte first.
    EXPECT_EQ(hex_text(data), "010004800000000000000000000000001400000002001C0001000000"
                              "00001400FF011F10010100000000000100000000");
}

TEST(MarshallSecDesc, RoundTrip) {
    security_descriptor sd = full(), back;
    DATA_BLOB data;
    ASSERT_EQ(marshall_sec_desc(sd, data), NT_STATUS_OK);
    EXPECT_EQ(data.size(), ndr_size_security_descriptor(sd));
    ASSERT_EQ(unmarshall_sec_desc(data, back), NT_STATUS_OK);
    EXPECT_EQ(back, sd);
    EXPECT_EQ(back.dacl->aces[1].object.inherited_type.time_low, 0x01020304u);

    sec_desc_buf buf;
    // The size passed in is 0, yet the real size is expected after reading back.
    ASSERT_EQ(marshall_sec_desc_buf({0, sd}, data), NT_STATUS_OK);
    ASSERT_EQ(unmarshall_sec_desc_buf(data, buf), NT_STATUS_OK);
    EXPECT_EQ(buf.sd, sd);
    EXPECT_EQ(buf.sd_size, ndr_size_security_descriptor(sd));
}

TEST(MarshallSecDesc, DamagedData) {
    security_descriptor sd;
    DATA_BLOB data;
    ASSERT_EQ(marshall_sec_desc(full(), data), NT_STATUS_OK);
    EXPECT_EQ(unmarshall_sec_desc({}, sd), NT_STATUS_INVALID_PARAMETER);
    // Starts at 1 because empty input has its own status, tested above.
    for (size_t size = 1; size < data.size(); size++)
        EXPECT_EQ(unmarshall_sec_desc(std::span(data).first(size), sd), NT_STATUS_BUFFER_TOO_SMALL);
    // The blob is shorter than 256 bytes, so the low byte of the offset is enough.
    size_t dacl = data[16];
    // Changing the lowest and highest byte turns the count 2 into 0xFF0000FF, far more entries
    // than the data can hold.
    data[dacl + 4] = data[dacl + 7] = 0xFF; // number of entries
    EXPECT_EQ(unmarshall_sec_desc(data, sd), NT_STATUS_BUFFER_TOO_SMALL);
}
