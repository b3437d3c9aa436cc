#include "evhub/smb_stream.h"
#include "evhub/testing.h"

namespace {

class smb_stream : public testing::Test {
  protected:
    smb_stream() {
        int fd[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fd), 0);
        near.reset(fd[0]);
        far.reset(fd[1]);
    }
    void say(std::vector<uint8_t> bytes) {
        EXPECT_EQ(write_data(far.get(), bytes.data(), bytes.size()), ssize_t(bytes.size()));
    }
    unique_fd near, far;
    uint8_t buffer[16] = {};
    size_t length = 99;
};

TEST_F(smb_stream, lengths_and_keepalives) {
    say({0x85, 0, 0, 0, 0, 1, 0, 2});
    EXPECT_EQ(read_smb_length_return_keepalive(near.get(), buffer, 0, length), NT_STATUS_OK);
    EXPECT_EQ(length, 0u);
    EXPECT_TRUE(send_keepalive(far.get()));
    say({0, 1, 0, 2});
    EXPECT_EQ(read_smb_length(near.get(), buffer, 100, length), NT_STATUS_OK);
    EXPECT_EQ(length, 65538u);
    EXPECT_EQ(read_smb_length(near.get(), buffer, 100, length), NT_STATUS_OK);
    EXPECT_EQ(read_smb_length(near.get(), buffer, 5, length), NT_STATUS_IO_TIMEOUT);
    far.reset();
    EXPECT_EQ(read_smb_length(near.get(), buffer, 0, length), NT_STATUS_END_OF_FILE);
}

TEST_F(smb_stream, a_packet_must_fit) {
    const auto receive = [&](size_t buflen, size_t maxlen) {
        return receive_smb_raw(near.get(), buffer, buflen, 100, maxlen, length);
    };
    buffer[7] = buffer[8] = 'x';
    say({0, 0, 0, 3, 'a', 'b', 'c'});
    EXPECT_EQ(receive(10, 0), NT_STATUS_OK);
    EXPECT_EQ(length, 3u);
    EXPECT_EQ(std::string(buffer + 4, buffer + 9), std::string("abc\0\0", 5));
    say({0, 0, 0, 11});
    EXPECT_EQ(receive(1000, 0),
              NT_STATUS_INVALID_PARAMETER); // the caller's limit is above the buffer
    say({0, 0, 0, 4, 'a', 'b', 'c', 'd'});
    EXPECT_EQ(receive(10, 2), NT_STATUS_OK);
    EXPECT_EQ(length, 2u);
}

TEST(smb_read_error, the_first_one_stays) {
    int error = 0;
    cond_set_smb_read_error(&error, 3);
    cond_set_smb_read_error(&error, 4);
    cond_set_smb_read_error(nullptr, 4);
    EXPECT_EQ(error, 3);
}

} // namespace
