#include "base/test_server.h"
#include "base/testing.h"

static void echo(int fd, std::string &note) {
    for (char c; sys_recv(fd, &c, 1, 0) == 1; note += c)
        sys_send(fd, &c, 1, 0);
    note += '.';
}

static char ask(int fd, char question) {
    char answer = 0;
    sys_send(fd, &question, 1, 0);
    sys_recv(fd, &answer, 1, 0);
    return answer;
}

TEST(test_server, ServesAPairAndNotesWhatItSaw) {
    test_server first(echo), second(echo); // neither keeps the other's client alive
    EXPECT_EQ(ask(first.client.get(), 'a'), 'a');
    EXPECT_EQ(ask(second.client.get(), 'b'), 'b');
    EXPECT_EQ(first.finish(), "a.");
    EXPECT_EQ(second.finish(), "b.");
}

TEST(test_server, ServesEachConnectionToItsPort) {
    uint16_t port;
    test_server server(echo, port);
    for (char question : {'a', 'b'}) {
        unique_fd client(socket(AF_INET, SOCK_STREAM, 0));
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        ASSERT_EQ(sys_connect(client.get(), reinterpret_cast<const sockaddr *>(&address)), 0);
        EXPECT_EQ(ask(client.get(), question), question);
    }
    EXPECT_EQ(server.finish(), "a.b.");
}

TEST(test_server, IsKilledWhenItDoesNotComeToAnEnd) {
    test_server server([](int, std::string &note) {
        note = "never seen";
        for (;;)
            pause();
    });
    EXPECT_EQ(server.finish(0), "");
}
