#include "evhub/local_sock.h"
#include "evhub/testing.h"

TEST(local_sock, sock_exec_talks_to_the_command) {
    unique_fd fd(sock_exec("read word; echo \"got $word\""));
    ASSERT_TRUE(fd);
    EXPECT_TRUE(is_a_socket(fd.get()));
    EXPECT_EQ(write_data(fd.get(), "hello\n", 6), 6);
    std::string answer(16, 0);
    size_t size = 0;
    EXPECT_EQ(read_fd_with_timeout(fd.get(), answer.data(), 10, 10, 5000, &size), NT_STATUS_OK);
    EXPECT_EQ(answer.substr(0, size), "got hello\n");
    char more;
    EXPECT_EQ(read_data(fd.get(), &more, 1),
              NT_STATUS_END_OF_FILE); // the command has the only other end
}

TEST(local_sock, pipe_sockets_need_a_private_directory) {
    const std::string dir = test_directory() + "/sockets";
    const mode_t mask = umask(022);
    for (int i = 0; i < 2; i++) { // a socket left behind is no obstacle
        unique_fd fd(create_pipe_sock(dir, "pipe", 0700));
        EXPECT_TRUE(fd);
    }
    EXPECT_EQ(create_pipe_sock(dir, "pipe", 0755), -1);
    EXPECT_EQ(create_pipe_sock(dir, std::string(120, 'x'), 0700), -1);
    EXPECT_EQ(create_pipe_sock(dir + "/pipe", "pipe", 0700), -1);
    EXPECT_EQ(umask(mask), mode_t(022));
}
