#pragma once
// A child process that plays a server, for tests, fuzzers and programs alike. It may change what it
// likes: nothing of that reaches this process, only what it notes.
#include "base/system.h"

#include <arpa/inet.h>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <poll.h>
#include <string>
#include <sys/prctl.h>
#include <utility>
#include <vector>

class test_server { // the child ends with this object at the latest
  public:
    using play = std::function<void(int fd, std::string &note)>;

    explicit test_server(const play &serve) { // on one end of a socket pair
        auto [ours, theirs] = socket_pair();
        client = std::move(ours);
        start(theirs, [&](int fd, int, std::string &note) { serve(fd, note); });
    }

    test_server(const play &serve, uint16_t &port) { // on each connection to a port of 127.0.0.1
        unique_fd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto *any = reinterpret_cast<sockaddr *>(&address);
        if (bind(listener.get(), any, size) || listen(listener.get(), 16) ||
            getsockname(listener.get(), any, &size))
            abort();
        port = ntohs(address.sin_port);
        start(listener, [&](int listener, int parent, std::string &note) {
            for (;;) { // whoever is connected already is served before the end
                pollfd ready[] = {{listener, POLLIN, 0}, {parent, POLLIN, 0}};
                poll(ready, 2, -1);
                if (ready[0].revents)
                    serve(unique_fd(accept(listener, nullptr, nullptr)).get(), note);
                else if (ready[1].revents)
                    return;
            }
        });
    }

    ~test_server() { stop(); }
    test_server(const test_server &) = delete;
    test_server &operator=(const test_server &) = delete;

    unique_fd client; // the other end of the pair

    // Closes the client's end and waits for the child. What was noted; nothing from a child that
    // was not done in time, which is killed.
    std::string finish(int seconds = 10) {
        using namespace std::chrono;
        const auto end = steady_clock::now() + std::chrono::seconds(seconds);
        client.reset();
        shutdown(parent.get(), SHUT_WR);
        std::string note;
        for (char part[4096];;) {
            const auto left = duration_cast<milliseconds>(end - steady_clock::now()).count();
            pollfd ready{parent.get(), POLLIN, 0};
            if (left <= 0 || poll(&ready, 1, int(left)) == 0)
                break;
            const ssize_t size = sys_recv(parent.get(), part, sizeof part, 0);
            if (size <= 0)
                break;
            note.append(part, size_t(size));
        }
        stop();
        return note;
    }

  private:
    unique_fd parent; // this process's end towards the child: closed for "come to an end"
    pid_t child = -1;

    static std::pair<unique_fd, unique_fd> socket_pair() {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends))
            abort();
        return {unique_fd(ends[0]), unique_fd(ends[1])};
    }

    template <class Body> void start(const unique_fd &served, const Body &body) {
        auto [ours, theirs] = socket_pair();
        child = sys_fork();
        if (child == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            signal(SIGPIPE, SIG_IGN);
            close_sockets_but(served.get(), theirs.get());
            std::string note;
            body(served.get(), theirs.get(), note);
            write_all(theirs.get(), note.data(), note.size());
            _exit(0);
        }
        parent = std::move(ours);
    }

    // Other servers would not see that their clients hang up.
    static void close_sockets_but(int one, int other) {
        std::vector<int> sockets;
        for (const auto &entry : std::filesystem::directory_iterator("/proc/self/fd"))
            if (std::error_code error; entry.is_socket(error))
                sockets.push_back(std::stoi(entry.path().filename()));
        for (int fd : sockets)
            if (fd != one && fd != other)
                close(fd);
    }

    void stop() {
        if (child <= 0)
            return;
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        child = -1;
    }
};
