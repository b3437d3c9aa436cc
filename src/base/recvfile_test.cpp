#include "base/recvfile.h"
#include "base/testing.h"
#include "base/util_file.h"

namespace {

class RecvfileTest : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, ends_));
        file_save(path_, "0123456789");
        file_.reset(open(path_.c_str(), O_RDWR));
    }
    ~RecvfileTest() override {
        close(ends_[0]);
        close(ends_[1]);
    }
    std::string received() {
        char text[100];
        ssize_t got = recv(ends_[1], text, sizeof(text), MSG_DONTWAIT);
        return got > 0 ? std::string(text, got) : "";
    }
    int ends_[2];
    const std::string path_ = test_directory() + "/file";
    unique_fd file_;
};

TEST_F(RecvfileTest, FileBehindAHeader) {
    const uint8_t header[] = {'h', ':'};
    EXPECT_EQ(5, sys_sendfile(ends_[0], file_.get(), header, 4, 3));
    EXPECT_EQ("h:456", received());
    EXPECT_EQ(4, sys_sendfile(ends_[0], file_.get(), header, 8, 100)); // the file is shorter
}

TEST_F(RecvfileTest, IntoAFile) {
    write_all(ends_[1], "abcdefgh", 8);
    EXPECT_EQ(3, sys_recvfile(ends_[0], file_.get(), 2, 3));
    EXPECT_EQ(2, drain_socket(ends_[0], 2));
    EXPECT_EQ(1, sys_recvfile(ends_[0], file_.get(), -1, 1));
    EXPECT_EQ("01abcf6789", file_load(path_));

    // Nothing can be written, but the data are off the socket.
    unique_fd read_only(open(path_.c_str(), O_RDONLY));
    EXPECT_EQ(-1, sys_recvfile(ends_[0], read_only.get(), 0, 2));
    write_all(ends_[1], "x", 1);
    EXPECT_EQ(1, sys_recvfile(ends_[0], file_.get(), 0, 1));
    EXPECT_EQ("x1abcf6789", file_load(path_));
    shutdown(ends_[1], SHUT_WR);
    EXPECT_EQ(-1, sys_recvfile(ends_[0], file_.get(), 0, 1));
}

} // namespace
