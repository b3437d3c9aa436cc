#include "evhub/util_sock.h"

#include "base/debug.h"
#include "base/frame.h"
#include "base/nterr.h"
#include "base/system.h"
#include "base/tokens.h"
#include "evhub/evhub_task.h"
#include "evhub/interface.h"
#include "evhub/select.h"
#include "evhub/socket_names.h"
#include "text/util_str.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <netinet/ip.h>
#include <netinet/tcp.h>

// ---- the resolver as a request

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

// ---- outgoing connections

static void set_port_and_scope(sockaddr_storage &address, uint16_t port) {
    set_sockaddr_port(address, port);
    auto &ip6 = reinterpret_cast<sockaddr_in6 &>(address);
    if (address.ss_family == AF_INET6 && ip6.sin6_scope_id == 0 &&
        IN6_IS_ADDR_LINKLOCAL(&ip6.sin6_addr))
        setup_linklocal_scope_id(address);
}

struct open_socket_out_state {
    unique_fd fd; // closes unless the result was taken
};

static evhub_task open_socket_out_op(evhub_req *req, evhub_context *ev,
                                     open_socket_out_state &state, sockaddr_storage address,
                                     uint16_t port, int timeout_ms) {
    state.fd = unique_fd(socket(address.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!state.fd)
        co_return map_nt_error_from_unix(errno);
    // What is left of a caller's time may be less than nothing.
    evhub_req_set_timeout(req, ev, uint32_t(std::max(timeout_ms, 0)));
    set_port_and_scope(address, port);
    DEBUG(3, "Connecting to %s at port %u\n", print_sockaddr(address).c_str(), port);
    for (uint32_t wait = 10000;;) {
        evhub_child sub =
            async_connect_send(req, ev, state.fd.get(), address, sockaddr_length(address));
        const timeval next = timeval_current_ofs(0, wait);
        evhub_req_set_endtime(sub, ev, next);
        co_await sub;
        int err = 0;
        if (async_connect_recv(sub, err) == 0 || err == EISCONN)
            co_return NT_STATUS_OK;
        if (err != EAGAIN && err != ETIMEDOUT && err != EALREADY && err != EINPROGRESS)
            co_return map_nt_error_from_unix(err);
        co_await evhub_until(next); // a full queue of a local server is told at once
        if (wait < 250000)
            wait = wait * 3 / 2;
    }
}

evhub_req *open_socket_out_send(HMEM_CTX *ctx, evhub_context *ev, const sockaddr_storage &address,
                                uint16_t port, int timeout_ms) {
    return evhub_run(ctx, ev, open_socket_out_op, address, port, timeout_ms);
}

NTSTATUS open_socket_out_recv(evhub_req *req, int &fd) {
    const NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (status == NT_STATUS_OK)
        fd = evhub_req_data<open_socket_out_state>(req).fd.release();
    return status;
}

NTSTATUS open_socket_out(const sockaddr_storage &address, uint16_t port, int timeout_ms, int &fd) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    evhub_req *req = open_socket_out_send(frame, ev, address, port, timeout_ms);
    if (!evhub_req_poll(req, ev))
        return NT_STATUS_INTERNAL_ERROR;
    return open_socket_out_recv(req, fd);
}

static evhub_task open_socket_out_defer_op(evhub_req *req, evhub_context *ev,
                                           open_socket_out_state &state, timeval when,
                                           sockaddr_storage address, uint16_t port,
                                           int timeout_ms) {
    co_await evhub_until(when);
    evhub_child sub = open_socket_out_send(req, ev, address, port, timeout_ms);
    co_await sub;
    int fd = -1;
    const NTSTATUS status = open_socket_out_recv(sub, fd);
    state.fd.reset(fd);
    co_return status;
}

evhub_req *open_socket_out_defer_send(HMEM_CTX *ctx, evhub_context *ev, timeval wait,
                                      const sockaddr_storage &address, uint16_t port,
                                      int timeout_ms) {
    return evhub_run(ctx, ev, open_socket_out_defer_op, timeval_sum(timeval_current(), wait),
                     address, port, timeout_ms);
}

NTSTATUS open_socket_out_defer_recv(evhub_req *req, int &fd) {
    return open_socket_out_recv(req, fd);
}

bool open_any_socket_out(std::span<const sockaddr_storage> addresses, int timeout_ms, size_t &index,
                         int &fd) {
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    std::vector<evhub_req *> requests;
    for (const sockaddr_storage &address : addresses)
        requests.push_back(
            open_socket_out_send(frame, ev, address, get_sockaddr_port(address), timeout_ms));
    for (;;) {
        for (size_t i = 0; i < requests.size(); i++)
            if (!evhub_req_is_in_progress(requests[i]) &&
                open_socket_out_recv(requests[i], fd) == NT_STATUS_OK) {
                index = i;
                return true;
            }
        if (std::ranges::none_of(requests, evhub_req_is_in_progress) || _evhub_loop_once(ev) != 0)
            return false;
    }
}

// ---- other sockets

int open_socket_in(int type, uint16_t port, int dlevel, const sockaddr_storage &address,
                   bool rebind) {
    sockaddr_storage local = address;
    set_sockaddr_port(local, port);
    unique_fd fd(socket(local.ss_family, type | SOCK_CLOEXEC, 0));
    if (!fd) {
        DEBUG(0, "open_socket_in(): socket() call failed: %s\n", strerror(errno));
        return -1;
    }
    const int reuse = rebind;
    if (setsockopt(fd.get(), SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse) == -1)
        DEBUG(dlevel,
              "open_socket_in(): setsockopt: SO_REUSEADDR = %s on port %d failed with error = %s\n",
              rebind ? "true" : "false", port, strerror(errno));
    if (bind(fd.get(), reinterpret_cast<sockaddr *>(&local), sockaddr_length(local)) == -1) {
        if (port == 137 || port == 139 || port == 445)
            DEBUG(dlevel, "bind failed on port %d socket_addr = %s.\nError = %s\n", port,
                  print_sockaddr(local).c_str(), strerror(errno));
        return -1;
    }
    DEBUG(10, "bind succeeded on port %d\n", port);
    return fd.release();
}

int open_udp_socket(const std::string &host, uint16_t port) {
    sockaddr_storage address;
    if (!interpret_string_addr(address, host, 0)) {
        DEBUG(10, "open_udp_socket: can't resolve name %s\n", host.c_str());
        return -1;
    }
    set_port_and_scope(address, port);
    unique_fd fd(socket(address.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!fd || sys_connect(fd.get(), reinterpret_cast<sockaddr *>(&address)) == -1)
        return -1;
    return fd.release();
}

ssize_t read_udp_v4_socket(int fd, void *buffer, size_t size, sockaddr_storage &address) {
    address = {};
    socklen_t length = sizeof address;
    const ssize_t got =
        sys_recvfrom(fd, buffer, size, 0, reinterpret_cast<sockaddr *>(&address), &length);
    if (got == -1) {
        if (errno == EAGAIN)
            DEBUG(10, "read_udp_v4_socket: returned EAGAIN\n");
        else
            DEBUG(2, "read_udp_v4_socket: failed. errno=%s\n", strerror(errno));
        return 0;
    }
    if (address.ss_family != AF_INET) {
        DEBUG(2, "read_udp_v4_socket: invalid address family %d (not IPv4)\n",
              int(address.ss_family));
        return 0;
    }
    DEBUG(10, "read_udp_v4_socket: ip %s port %d read: %lu\n", print_sockaddr(address).c_str(),
          int(get_sockaddr_port(address)), static_cast<unsigned long>(got));
    return got;
}

// ---- blocking reads and writes

NTSTATUS read_fd_with_timeout(int fd, void *buffer, size_t mincnt, size_t maxcnt,
                              unsigned timeout_ms, size_t *size) {
    if (size)
        *size = 0;
    if (maxcnt == 0)
        return NT_STATUS_OK;
    if (timeout_ms == 0 && mincnt == 0)
        mincnt = maxcnt;
    const timeval timeout = timeval_set(timeout_ms / 1000, timeout_ms % 1000 * 1000);
    const char *kind = timeout_ms ? "timeout" : "blocking";
    size_t have = 0;
    do {
        if (timeout_ms) {
            evhub_fdset set;
            set.add(fd, EVHUB_FD_READ);
            const int ready = sys_select_intr(set, &timeout);
            if (ready == -1) {
                DEBUG(0, "read_fd_with_timeout: timeout read. select error = %s.\n",
                      strerror(errno));
                return map_nt_error_from_unix(errno);
            }
            if (ready == 0) {
                DEBUG(10, "read_fd_with_timeout: timeout read. select timed out.\n");
                return NT_STATUS_IO_TIMEOUT;
            }
        }
        const ssize_t got = sys_read(fd, static_cast<uint8_t *>(buffer) + have, maxcnt - have);
        if (got == 0) {
            DEBUG(5, "read_fd_with_timeout: %s read. EOF from client.\n", kind);
            return NT_STATUS_END_OF_FILE;
        }
        if (got == -1) {
            DEBUG(0, "read_fd_with_timeout: %sread error = %s.\n",
                  timeout_ms ? "timeout read. " : "", strerror(errno));
            return map_nt_error_from_unix(errno);
        }
        have += size_t(got);
    } while (have < mincnt);
    if (size)
        *size = have;
    return NT_STATUS_OK;
}

NTSTATUS read_data(int fd, void *buffer, size_t size) {
    return read_fd_with_timeout(fd, buffer, size, size, 0);
}

ssize_t write_data_iov(int fd, std::span<const iovec> vector) {
    std::vector<iovec> copy(vector.begin(), vector.end());
    std::span<iovec> left = copy;
    size_t written = 0;
    for (;;) {
        const ssize_t sent = TEMP_FAILURE_RETRY(write_vector(fd, left));
        if (sent <= 0)
            return written ? ssize_t(written) : sent;
        written += size_t(sent);
        iov_advance(left, size_t(sent));
        if (left.empty())
            return ssize_t(written);
    }
}

ssize_t write_data(int fd, const void *buffer, size_t size) {
    const iovec part{const_cast<void *>(buffer), size};
    if (write_data_iov(fd, {&part, 1}) == ssize_t(size))
        return ssize_t(size);
    DEBUG(0, "write_data: write failure. Error = %s\n", strerror(errno));
    return -1;
}

// ---- socket options

static constexpr struct {
    const char *name;
    int level, option;
    int fixed = 0; // such an option is "on" and takes no value
} socket_options[] = {
    {"SO_KEEPALIVE", SOL_SOCKET, SO_KEEPALIVE},
    {"SO_REUSEADDR", SOL_SOCKET, SO_REUSEADDR},
    {"SO_BROADCAST", SOL_SOCKET, SO_BROADCAST},
    {"TCP_NODELAY", IPPROTO_TCP, TCP_NODELAY},
    {"TCP_KEEPCNT", IPPROTO_TCP, TCP_KEEPCNT},
    {"TCP_KEEPIDLE", IPPROTO_TCP, TCP_KEEPIDLE},
    {"TCP_KEEPINTVL", IPPROTO_TCP, TCP_KEEPINTVL},
    {"IPTOS_LOWDELAY", IPPROTO_IP, IP_TOS, IPTOS_LOWDELAY},
    {"IPTOS_THROUGHPUT", IPPROTO_IP, IP_TOS, IPTOS_THROUGHPUT},
    {"SO_SNDBUF", SOL_SOCKET, SO_SNDBUF},
    {"SO_RCVBUF", SOL_SOCKET, SO_RCVBUF},
    {"SO_SNDLOWAT", SOL_SOCKET, SO_SNDLOWAT},
    {"SO_RCVLOWAT", SOL_SOCKET, SO_RCVLOWAT},
    {"SO_SNDTIMEO", SOL_SOCKET, SO_SNDTIMEO},
    {"SO_RCVTIMEO", SOL_SOCKET, SO_RCVTIMEO},
    {"TCP_QUICKACK", IPPROTO_TCP, TCP_QUICKACK},
};

static void print_socket_options(int fd) {
    if (!debug_enabled(DEBUG_ALL, 5))
        return;
    DEBUG(5, "Socket options:\n");
    for (const auto &row : socket_options) {
        int value = 0;
        socklen_t length = sizeof value;
        if (getsockopt(fd, row.level, row.option, &value, &length) == -1)
            DEBUG_MORE(5, "\tCould not test socket option %s.\n", row.name);
        else
            DEBUG_MORE(5, "\t%s = %d\n", row.name, value);
    }
}

void set_socket_options(int fd, const std::string &options) {
    std::string_view rest = options;
    std::string token;
    while (next_token_hmem(rest, token, " \t,")) {
        const size_t equals = token.find('=');
        const std::string name = token.substr(0, equals);
        const auto row =
            std::ranges::find_if(socket_options, [&](auto &r) { return strequal(r.name, name); });
        if (row == std::end(socket_options)) {
            DEBUG(0, "Unknown socket option %s\n", name.c_str());
            continue;
        }
        int value = equals == std::string::npos ? 1 : atoi(token.c_str() + equals + 1);
        if (row->fixed) {
            if (equals != std::string::npos)
                DEBUG(0, "syntax error - %s does not take a value\n", name.c_str());
            value = row->fixed;
        }
        if (setsockopt(fd, row->level, row->option, &value, sizeof value) != 0)
            DEBUG(2, "Failed to set socket option %s (Error %s)\n", name.c_str(), strerror(errno));
    }
    print_socket_options(fd);
}
