#include "evhub/local_sock.h"

#include "base/child.h"
#include "base/debug.h"
#include "base/system.h"
#include "base/util_sec.h"

#include <cerrno>
#include <cstring>
#include <netinet/in.h>
#include <sys/un.h>

// Binds and listens inside a directory that only its owner can change.
static bool listen_in(int fd, const std::string &directory, const std::string &name) {
    const std::string path = directory + "/" + name;
    sockaddr_un local{};
    local.sun_family = AF_UNIX;
    const bool fits = path.size() < sizeof local.sun_path;
    if (fits) {
        path.copy(local.sun_path, path.size());
        unlink(path.c_str());
    } else {
        errno = ENAMETOOLONG;
    }
    if (!fits || bind(fd, reinterpret_cast<sockaddr *>(&local), sizeof local) == -1) {
        DEBUG(0, "bind failed on pipe socket %s: %s\n", path.c_str(), strerror(errno));
        return false;
    }
    if (listen(fd, 5) == -1) {
        DEBUG(0, "listen failed on pipe socket %s: %s\n", path.c_str(), strerror(errno));
        return false;
    }
    return true;
}

static bool make_socket_directory(const std::string &directory, mode_t permissions) {
    struct stat status;
    if (lstat(directory.c_str(), &status) == -1) {
        if (errno != ENOENT) {
            DEBUG(0, "lstat failed on socket directory %s: %s\n", directory.c_str(),
                  strerror(errno));
            return false;
        }
        if (mkdir(directory.c_str(), permissions) == -1) {
            DEBUG(0, "error creating socket directory %s: %s\n", directory.c_str(),
                  strerror(errno));
            return false;
        }
        return true;
    }
    if (!S_ISDIR(status.st_mode)) {
        DEBUG(0, "socket directory %s isn't a directory\n", directory.c_str());
        return false;
    }
    sec_init();
    if (status.st_uid != sec_initial_uid() || (status.st_mode & 0777) != permissions) {
        DEBUG(0, "invalid permissions on socket directory %s\n", directory.c_str());
        return false;
    }
    return true;
}

int create_pipe_sock(const std::string &directory, const std::string &name, mode_t permissions) {
    struct no_umask {
        mode_t old = umask(0);
        ~no_umask() { umask(old); }
    } no_umask;
    if (!make_socket_directory(directory, permissions))
        return -1;
    unique_fd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!fd) {
        DEBUG(0, "create_pipe_sock: socket error %s\n", strerror(errno));
        return -1;
    }
    return listen_in(fd.get(), directory, name) ? fd.release() : -1;
}

// Two ends of one connection over 127.0.0.1. Others may connect there too: only the connection that
// comes from our own socket counts.
static bool socketpair_tcp(unique_fd &accepted, unique_fd &connected) {
    const auto tcp = [] { return unique_fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)); };
    const auto own_address = [](int fd, sockaddr_in &address) {
        socklen_t length = sizeof address;
        return getsockname(fd, reinterpret_cast<sockaddr *>(&address), &length) == 0;
    };
    const unique_fd listener = tcp();
    sockaddr_in server{}, client{}, peer{};
    server.sin_family = AF_INET;
    server.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto *plain = reinterpret_cast<sockaddr *>(&server);
    if (!listener || bind(listener.get(), plain, sizeof server) == -1 ||
        listen(listener.get(), 1) == -1 || !own_address(listener.get(), server))
        return false;

    connected = tcp();
    if (!connected || set_blocking(connected.get(), false) == -1 ||
        (connect(connected.get(), plain, sizeof server) == -1 && errno != EINPROGRESS) ||
        !own_address(connected.get(), client))
        return false;
    do {
        socklen_t length = sizeof peer;
        accepted.reset(TEMP_FAILURE_RETRY(
            accept4(listener.get(), reinterpret_cast<sockaddr *>(&peer), &length, SOCK_CLOEXEC)));
        if (!accepted)
            return false;
    } while (peer.sin_port != client.sin_port || peer.sin_addr.s_addr != client.sin_addr.s_addr);
    if (connect(connected.get(), plain, sizeof server) == -1 && errno != EISCONN)
        return false;
    return set_blocking(connected.get(), true) != -1;
}

int sock_exec(const std::string &command) {
    unique_fd accepted, connected;
    if (!socketpair_tcp(accepted, connected)) {
        DEBUG(0, "socketpair_tcp failed (%s)\n", strerror(errno));
        return -1;
    }
    child_options options;
    options.in = options.out = connected.get();
    options.redirect_failed = 1;
    if (start_shell(command, options) == -1) {
        DEBUG(0, "sock_exec: fork failed (%s)\n", strerror(errno));
        return -1;
    }
    return accepted.release();
}
