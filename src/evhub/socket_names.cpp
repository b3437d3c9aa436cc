#include "evhub/socket_names.h"

#include <climits>
#include <cstring>
#include <memory>
#include <unistd.h>

#include "base/child.h"
#include "base/debug.h"
#include "base/system.h"
#include "base/util_sec.h"
#include "base/util_str.h"
#include "evhub/evhub_task.h"

static bool hostname_lookups;
void socket_names_configure(bool lookups) { hostname_lookups = lookups; }

std::string print_sockaddr(const sockaddr_storage &address) {
    char text[NI_MAXHOST];
    const auto *plain = reinterpret_cast<const sockaddr *>(&address);
    if (getnameinfo(plain, sizeof address, text, sizeof text, nullptr, 0, NI_NUMERICHOST) != 0)
        return {};
    return text;
}

std::optional<std::string> print_canonical_sockaddr(const sockaddr_storage &address) {
    const std::string text = print_sockaddr(address);
    if (text.empty())
        return std::nullopt;
    return address.ss_family == AF_INET ? text : "[" + text + "]";
}

uint16_t get_sockaddr_port(const sockaddr_storage &address) {
    return ntohs(reinterpret_cast<const sockaddr_in &>(address).sin_port); // IPv6 has it there too
}

// One end of a connection by getpeername or getsockname; none, after a log line, when there is
// none.
static std::optional<sockaddr_storage> socket_end(int fd, const char *name,
                                                  int (*get)(int, sockaddr *, socklen_t *)) {
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    if (fd == -1)
        return std::nullopt;
    if (get(fd, reinterpret_cast<sockaddr *>(&address), &length) < 0) {
        DEBUG(0, "%s failed. Error was %s\n", name, strerror(errno));
        return std::nullopt;
    }
    return address;
}

std::string get_peer_addr(int fd) {
    const auto peer = socket_end(fd, "getpeername", getpeername);
    return peer ? print_sockaddr(*peer) : "0.0.0.0";
}

std::string client_addr(int fd) { return get_peer_addr(fd); }

std::string client_socket_addr(int fd) {
    const auto own = socket_end(fd, "getsockname", getsockname);
    return own ? print_sockaddr(*own) : "0.0.0.0";
}

int get_socket_port(int fd) {
    const auto own = socket_end(fd, "getsockname", getsockname);
    return own && (own->ss_family == AF_INET || own->ss_family == AF_INET6)
               ? get_sockaddr_port(*own)
               : -1;
}

bool is_a_socket(int fd) {
    int type;
    socklen_t length = sizeof type;
    return getsockopt(fd, SOL_SOCKET, SO_TYPE, &type, &length) == 0;
}

// Does the name that an address claims lead back to that address?
static bool matchname(const std::string &name, const sockaddr_storage &peer) {
    addrinfo *results;
    if (const int error =
            interpret_string_addr_internal(results, name, AI_ADDRCONFIG | AI_CANONNAME)) {
        DEBUG(3, "matchname: getaddrinfo failed for name %s [%s]\n", name.c_str(),
              gai_strerror(error));
        return false;
    }
    const std::unique_ptr<addrinfo, void (*)(addrinfo *)> owner(results, freeaddrinfo);
    const char *canonical = results->ai_canonname;
    if (!canonical || (!strequal(name, canonical) && !strequal(name, "localhost"))) {
        DEBUG(0, "matchname: host name/name mismatch: %s != %s\n", name.c_str(),
              canonical ? canonical : "(NULL)");
        return false;
    }
    for (const addrinfo *next = results; next; next = next->ai_next) {
        sockaddr_storage address{};
        memcpy(&address, next->ai_addr, next->ai_addrlen);
        if (sockaddr_equal(address, peer))
            return true;
    }
    DEBUG(0, "matchname: host name/address mismatch: %s != %s\n", print_sockaddr(peer).c_str(),
          canonical);
    return false;
}

static std::string checked_peer_name(const sockaddr_storage &peer, const std::string &numeric) {
    char name[256], clean[256];
    const auto *plain = reinterpret_cast<const sockaddr *>(&peer);
    if (const int error = getnameinfo(plain, sizeof peer, name, sizeof name, nullptr, 0, 0)) {
        DEBUG(1, "get_peer_name: getnameinfo failed for %s with error %s\n", numeric.c_str(),
              gai_strerror(error));
        strcpy(name, numeric.substr(0, sizeof name - 1).c_str());
    } else if (!matchname(name, peer)) {
        DEBUG(0, "Matchname failed on %s %s\n", name, numeric.c_str());
        strcpy(name, "UNKNOWN");
    }
    alpha_strcpy_fn(clean, name, "_-.", sizeof clean);
    return strstr(clean, "..") ? "UNKNOWN" : clean;
}

std::string get_peer_name(int fd, bool force_lookup) {
    static struct {
        sockaddr_storage peer{};
        std::string name;
    } last; // one look-up for each peer

    const auto peer = socket_end(fd, "getpeername", getpeername);
    const std::string numeric = peer ? print_sockaddr(*peer) : "0.0.0.0";
    if (!hostname_lookups && !force_lookup)
        return numeric;
    if (!peer)
        return "UNKNOWN";
    if (!sockaddr_equal(*peer, last.peer))
        last = {*peer, checked_peer_name(*peer, numeric)};
    return last.name;
}

std::string client_name(int fd) { return get_peer_name(fd, false); }

std::optional<std::string> get_mydnsfullname() {
    static std::optional<std::string> known;
    if (known)
        return known;
    char host[HOST_NAME_MAX + 1] = {};
    if (gethostname(host, sizeof host - 1) != 0) {
        DEBUG(0, "get_mydnsfullname: gethostname failed\n");
        return std::nullopt;
    }
    addrinfo *results;
    if (const int error =
            interpret_string_addr_internal(results, host, AI_ADDRCONFIG | AI_CANONNAME)) {
        DEBUG(3, "get_mydnsfullname: getaddrinfo failed for name %s [%s]\n", host,
              gai_strerror(error));
        return std::nullopt;
    }
    if (results->ai_canonname)
        known = results->ai_canonname;
    else
        DEBUG(3, "get_mydnsfullname: failed to get canonical name for %s\n", host);
    freeaddrinfo(results);
    return known;
}

std::optional<std::string> get_mydnsdomname() {
    auto name = get_mydnsfullname();
    if (name) {
        const size_t dot = name->find('.');
        name->erase(0, dot == std::string::npos ? dot : dot + 1);
    }
    return name;
}

struct getaddrinfo_state {
    addrinfo *results = nullptr;
    int code = 0;
    ~getaddrinfo_state() {
        if (results)
            freeaddrinfo(results);
    }
};

static evhub_task getaddrinfo_op(evhub_req *req, evhub_context *ev, getaddrinfo_state &state,
                                 fncall_context *fncalls, std::string node, std::string service,
                                 addrinfo hints) {
    const auto or_null = [](const std::string &text) {
        return text.empty() ? nullptr : text.c_str();
    };
    const std::function<void()> lookup = [&] {
        state.code = getaddrinfo(or_null(node), or_null(service), &hints, &state.results);
    };
    evhub_child sub = fncall_send(req, ev, fncalls, lookup);
    co_await sub;
    int err = 0;
    if (fncall_recv(sub, err) == -1)
        co_return err;
    co_return 0;
}

evhub_req *getaddrinfo_send(HMEM_CTX *ctx, evhub_context *ev, fncall_context *fncalls,
                            const std::string &node, const std::string &service,
                            const addrinfo &hints) {
    return evhub_run(ctx, ev, getaddrinfo_op, fncalls, node, service, hints);
}

int getaddrinfo_recv(evhub_req *req, addrinfo *&results) {
    int err;
    if (evhub_req_is_unix_error(req, err))
        return err == ENOMEM ? EAI_MEMORY : EAI_FAIL;
    auto &state = evhub_req_data<getaddrinfo_state>(req);
    if (state.code == 0)
        results = std::exchange(state.results, nullptr);
    return state.code;
}

// ---- sockets for other processes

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

void set_smb_read_error(int *error, int code) {
    if (error)
        *error = code;
}

void cond_set_smb_read_error(int *error, int code) {
    if (error && *error == 0)
        *error = code;
}
