/*
 * Checks that byte count, length field and buffer size move together when bytes are appended, and
 * that a refused append leaves the size alone; protocol names and deny modes follow.
 */
#include "base/smb_header.h"

#include <gtest/gtest.h>

namespace {

TEST(SmbHeader, LengthsFollowTheByteCount) {
    DATA_BLOB packet(39);
    EXPECT_EQ(set_message_bcc(packet.data(), 0), 39u);
    EXPECT_EQ(message_push_blob(packet, bytes_of("0123456789")), 10);
    EXPECT_EQ(packet.size(), 49u);
    // 49 bytes less the 4 of the length itself.
    EXPECT_EQ(packet[3], 45);
    EXPECT_EQ(packet[37], 10);
    EXPECT_EQ(message_push_blob(packet, DATA_BLOB(0xFFFF)), -1);
    EXPECT_EQ(packet.size(), 49u);
    packet[36] = 200; // words that are not there
    EXPECT_EQ(message_push_blob(packet, bytes_of("x")), -1);
    EXPECT_EQ(interpret_protocol("nt1", 9), 5);
    EXPECT_EQ(interpret_protocol("SMB2", 9), 9);
    EXPECT_EQ(map_share_mode_to_deny_mode(7, 0), 4);
    EXPECT_EQ(map_share_mode_to_deny_mode(8, 0x20000), 7);
}

} // namespace
