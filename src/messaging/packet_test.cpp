#include "base/bytes.h"
#include "messaging/packet.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

struct packet : testing::Test {
    packet_context *near, *far;
    NTSTATUS status;
    std::string seen;

    packet() {
        int fds[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds), 0);
        near = packet_init(nullptr, fds[0]);
        far = packet_init(nullptr, fds[1]);
    }
    ~packet() override {
        hmem_free(near);
        hmem_free(far);
    }
    void say(std::initializer_list<std::span<const uint8_t>> pieces) {
        EXPECT_EQ(packet_send(far, pieces), NT_STATUS_OK);
        EXPECT_EQ(packet_flush(far), NT_STATUS_OK);
    }
    // Packets of a length byte and as many more.
    bool take() {
        const auto full = [](std::span<const uint8_t> input, size_t &length) {
            if (input.empty() || input.size() < 1u + input[0])
                return false;
            length = 1 + input[0];
            return true;
        };
        const auto note = [&](DATA_BLOB packet) {
            seen += std::string(packet.begin() + 1, packet.end()) + ";";
            return NT_STATUS_OK;
        };
        return packet_handler(near, full, note, status);
    }
};

TEST_F(packet, whole_ones_are_handed_over) {
    const timeval soon{0, 1000};
    EXPECT_EQ(packet_fd_read_sync(near, &soon), NT_STATUS_IO_TIMEOUT);
    say({bytes_of("\3ab"), bytes_of("c\1x\2"), {}});
    EXPECT_EQ(packet_fd_read_sync(near, nullptr), NT_STATUS_OK);
    while (take())
        EXPECT_EQ(status, NT_STATUS_OK);
    EXPECT_EQ(seen, "abc;x;");
    say({bytes_of("yz")});
    EXPECT_EQ(packet_fd_read(near), NT_STATUS_OK);
    EXPECT_TRUE(take());
    EXPECT_EQ(seen, "abc;x;yz;");
}

TEST_F(packet, a_length_beyond_the_input_is_refused) {
    const auto lie = [](std::span<const uint8_t>, size_t &length) { return (length = 1) == 1; };
    const auto never = [](const DATA_BLOB &) { return NT_STATUS_OK; };
    EXPECT_TRUE(packet_handler(near, lie, never, status));
    EXPECT_EQ(status, NT_STATUS_INTERNAL_ERROR);
}

TEST_F(packet, a_peer_that_has_closed) {
    say({bytes_of("\1x")});
    hmem_free(std::exchange(far, nullptr));
    EXPECT_EQ(packet_fd_read(near), NT_STATUS_OK); // what it said before still counts
    EXPECT_EQ(packet_fd_read(near), NT_STATUS_END_OF_FILE);
    EXPECT_EQ(packet_send(near, {bytes_of("x")}), NT_STATUS_OK);
    EXPECT_EQ(packet_outgoing_bytes(near), 1u);
    EXPECT_FALSE(NT_STATUS_IS_OK(packet_flush(near))); // and no SIGPIPE
}

TEST_F(packet, signals_do_not_end_the_sending) {
    const pid_t reader = fork();
    if (reader == 0) {
        hmem_free(far);
        usleep(20'000); // until the sender waits
        while (NT_STATUS_IS_OK(packet_fd_read_sync(near, nullptr)))
            ;
        _exit(0);
    }
    struct sigaction before, interrupt = {}; // without SA_RESTART, as the event loop has them
    interrupt.sa_handler = [](int) {};
    sigaction(SIGALRM, &interrupt, &before);
    const itimerval often{{0, 1000}, {0, 1000}}, never{};
    setitimer(ITIMER_REAL, &often, nullptr);
    say({DATA_BLOB(1'000'000)});
    setitimer(ITIMER_REAL, &never, nullptr);
    sigaction(SIGALRM, &before, nullptr);
    hmem_free(std::exchange(far, nullptr));
    waitpid(reader, nullptr, 0);
}
