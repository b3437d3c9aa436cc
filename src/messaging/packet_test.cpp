#include "messaging/packet.h"

#include "base/bytes.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

// Packets of a length byte and as many more.
static bool full(std::span<const uint8_t> input, size_t &length) {
    if (input.empty() || input.size() < 1u + input[0])
        return false;
    length = 1 + input[0];
    return true;
}

TEST(packet, whole_packets) {
    int fds[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, fds), 0);
    packet_context *a = packet_init(nullptr, fds[0]), *b = packet_init(nullptr, fds[1]);
    std::string seen;
    const auto take = [&](DATA_BLOB packet) {
        seen += std::string(packet.begin() + 1, packet.end()) + ";";
        return NT_STATUS_OK;
    };
    NTSTATUS status;
    const timeval soon{0, 1000};
    EXPECT_EQ(packet_fd_read_sync(b, &soon), NT_STATUS_IO_TIMEOUT);
    EXPECT_EQ(packet_send(a, {bytes_of("\3ab"), bytes_of("c\1x\2"), {}}), NT_STATUS_OK);
    EXPECT_EQ(packet_outgoing_bytes(a), 7u);
    EXPECT_EQ(packet_flush(a), NT_STATUS_OK);
    EXPECT_EQ(packet_fd_read_sync(b, nullptr), NT_STATUS_OK);
    while (packet_handler(b, full, take, status))
        EXPECT_EQ(status, NT_STATUS_OK);
    EXPECT_EQ(seen, "abc;x;");
    EXPECT_EQ(packet_send(a, {bytes_of("yz")}), NT_STATUS_OK);
    EXPECT_EQ(packet_flush(a), NT_STATUS_OK);
    hmem_free(a);
    EXPECT_EQ(packet_fd_read(b), NT_STATUS_OK);
    EXPECT_TRUE(packet_handler(b, full, take, status));
    EXPECT_EQ(seen, "abc;x;yz;");
    EXPECT_EQ(packet_fd_read(b), NT_STATUS_END_OF_FILE);
    const auto lie = [](std::span<const uint8_t>, size_t &length) { return (length = 1) == 1; };
    EXPECT_TRUE(packet_handler(b, lie, take, status));
    EXPECT_EQ(status, NT_STATUS_INTERNAL_ERROR);
    EXPECT_EQ(packet_send(b, {bytes_of("x")}), NT_STATUS_OK);
    EXPECT_FALSE(NT_STATUS_IS_OK(packet_flush(b))); // and no SIGPIPE
    hmem_free(b);
}
