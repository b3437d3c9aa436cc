#include "evhub/tsocket_bsd.h"

#include "evhub/evhub_task.h"
#include "text/util_str.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <memory>
#include <netdb.h>
#include <sys/ioctl.h>
#include <sys/un.h>

// ---- addresses

struct tsocket_address_bsd : tsocket_address {
    socklen_t length;
    union {
        sockaddr_storage storage;
        sockaddr plain;
        sockaddr_in in;
        sockaddr_in6 in6;
        sockaddr_un un;
    };

    tsocket_address_bsd(const sockaddr *address, socklen_t size) : length(size), storage() {
        memcpy(&storage, address, size);
    }
    std::string string() const override;
    tsocket_address *copy(HMEM_CTX *ctx) const override {
        return hmem_make<tsocket_address_bsd>(ctx, &plain, length);
    }
};

static const tsocket_address_bsd *bsd(const tsocket_address *address) {
    return dynamic_cast<const tsocket_address_bsd *>(address);
}

int tsocket_bsd_family(const tsocket_address *address) {
    return bsd(address) ? bsd(address)->storage.ss_family : AF_UNSPEC;
}

// Leaves EINVAL behind when the address is no IP address.
static bool is_inet(const tsocket_address *address) {
    const int family = tsocket_bsd_family(address);
    if (family == AF_INET || family == AF_INET6)
        return true;
    errno = EINVAL;
    return false;
}

int _tsocket_address_bsd_from_sockaddr(HMEM_CTX *ctx, const sockaddr *address, size_t length,
                                       tsocket_address *&out) {
    const auto fail = [](int error) {
        errno = error;
        return -1;
    };
    if (length < sizeof address->sa_family)
        return fail(EINVAL);
    size_t wanted;
    switch (address->sa_family) {
    case AF_UNIX:
        wanted = std::min(length, sizeof(sockaddr_un));
        break;
    case AF_INET:
        wanted = sizeof(sockaddr_in);
        break;
    case AF_INET6:
        wanted = sizeof(sockaddr_in6);
        break;
    default:
        return fail(EAFNOSUPPORT);
    }
    if (length < wanted)
        return fail(EINVAL);
    out = hmem_make<tsocket_address_bsd>(ctx, address, socklen_t(wanted));
    return 0;
}

ssize_t tsocket_address_bsd_sockaddr(const tsocket_address *address, sockaddr *buffer,
                                     size_t size) {
    const auto *from = bsd(address);
    if (!from || size < from->length) {
        errno = EINVAL;
        return -1;
    }
    memset(buffer, 0, size);
    memcpy(buffer, &from->storage, from->length);
    return from->length;
}

int _tsocket_address_inet_from_strings(HMEM_CTX *ctx, const char *family, const char *address,
                                       uint16_t port, tsocket_address *&out) {
    static constexpr struct {
        const char *name;
        int family;
        const char *any;
    } families[] = {
        {"ip", AF_UNSPEC, "::"}, {"ipv4", AF_INET, "0.0.0.0"}, {"ipv6", AF_INET6, "::"}};
    const auto row =
        std::ranges::find_if(families, [&](auto &f) { return strequal(f.name, family); });
    if (row == std::end(families)) {
        errno = EAFNOSUPPORT;
        return -1;
    }
    addrinfo hints{}, *results;
    hints.ai_family = row->family;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
    errno = 0;
    if (getaddrinfo(address ? address : row->any, std::to_string(port).c_str(), &hints, &results)) {
        if (errno == 0)
            errno = EINVAL;
        return -1;
    }
    const std::unique_ptr<addrinfo, void (*)(addrinfo *)> owner(results, freeaddrinfo);
    return _tsocket_address_bsd_from_sockaddr(ctx, results->ai_addr, results->ai_addrlen, out);
}

std::optional<std::string> tsocket_address_inet_addr_string(const tsocket_address *address) {
    char text[INET6_ADDRSTRLEN];
    if (!is_inet(address))
        return std::nullopt;
    const auto *from = bsd(address);
    const void *ip = from->storage.ss_family == AF_INET
                         ? static_cast<const void *>(&from->in.sin_addr)
                         : &from->in6.sin6_addr;
    return inet_ntop(from->storage.ss_family, ip, text, sizeof text);
}

uint16_t tsocket_address_inet_port(const tsocket_address *address) {
    return is_inet(address) ? ntohs(bsd(address)->in.sin_port) : 0; // IPv6 has it there too
}

int tsocket_address_inet_set_port(tsocket_address *address, uint16_t port) {
    if (!is_inet(address))
        return -1;
    dynamic_cast<tsocket_address_bsd *>(address)->in.sin_port = htons(port);
    return 0;
}

int _tsocket_address_unix_from_path(HMEM_CTX *ctx, const char *path, tsocket_address *&out) {
    const size_t length = path ? strlen(path) : 0;
    sockaddr_un un{};
    if (length >= sizeof un.sun_path) {
        errno = ENAMETOOLONG;
        return -1;
    }
    un.sun_family = AF_UNIX;
    memcpy(un.sun_path, path ? path : "", length);
    return _tsocket_address_bsd_from_sockaddr(ctx, reinterpret_cast<sockaddr *>(&un), sizeof un,
                                              out);
}

std::optional<std::string> tsocket_address_unix_path(const tsocket_address *address) {
    if (tsocket_bsd_family(address) != AF_UNIX) {
        errno = EINVAL;
        return std::nullopt;
    }
    const char *path = bsd(address)->un.sun_path;
    return std::string(path, strnlen(path, sizeof(sockaddr_un::sun_path)));
}

std::string tsocket_address_bsd::string() const {
    if (storage.ss_family == AF_UNIX)
        return "unix:" + *tsocket_address_unix_path(this);
    if (!is_inet(this))
        return {}; // the sender of a local datagram may have no address
    return (storage.ss_family == AF_INET ? "ipv4:" : "ipv6:") +
           *tsocket_address_inet_addr_string(this) + ":" +
           std::to_string(tsocket_address_inet_port(this));
}

// ---- descriptors

int tsocket_bsd_setup_fd(int fd) {
    unique_fd owner(fd);
    if (fd >= 0 && fd <= 2)
        owner.reset(fcntl(fd, F_DUPFD_CLOEXEC, 3)); // the standard ones stay free
    if (!owner || set_blocking(owner.get(), false) == -1 ||
        fcntl(owner.get(), F_SETFD, FD_CLOEXEC) == -1)
        return -1;
    return owner.release();
}

int tsocket_bsd_classify_error(ssize_t result, int sys_errno, bool &retry) {
    retry = result == -1 && (sys_errno == EINTR || sys_errno == EINPROGRESS || sys_errno == EAGAIN);
    if (result >= 0)
        return 0;
    return result == -1 && sys_errno != 0 ? sys_errno : EIO;
}

ssize_t tsocket_bsd_readable_bytes(int fd) {
    int bytes = 0, error = 0;
    socklen_t length = sizeof error;
    if (ioctl(fd, FIONREAD, &bytes) == -1)
        return -1;
    if (bytes > 0)
        return bytes;
    if (getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &length) == -1)
        return -1;
    errno = error;
    return error ? -1 : 0;
}

int tsocket_bsd_open(int type, const tsocket_address *local, const tsocket_address *remote,
                     unique_fd &fd) {
    int family = tsocket_bsd_family(local);
    bool bind_it = false, reuse = false, v6_only = family == AF_INET6;
    if (family == AF_UNIX) {
        bind_it = reuse = !tsocket_address_unix_path(local)->empty();
    } else if (is_inet(local)) {
        const bool any = family == AF_INET ? bsd(local)->in.sin_addr.s_addr == INADDR_ANY
                                           : IN6_IS_ADDR_UNSPECIFIED(&bsd(local)->in6.sin6_addr);
        reuse = tsocket_address_inet_port(local) != 0;
        bind_it = reuse || !any;
        if (!bind_it && remote) {
            family = tsocket_bsd_family(remote);
            v6_only = family == AF_INET6;
        }
    } else {
        return -1;
    }
    const auto set = [&](int level, int option) {
        const int on = 1;
        return setsockopt(fd.get(), level, option, &on, sizeof on) == 0;
    };
    fd.reset(tsocket_bsd_setup_fd(socket(family, type | SOCK_CLOEXEC, 0)));
    if (!fd || (v6_only && !set(IPPROTO_IPV6, IPV6_V6ONLY)) ||
        (reuse && !set(SOL_SOCKET, SO_REUSEADDR)) ||
        (bind_it && bind(fd.get(), &bsd(local)->plain, bsd(local)->length) == -1))
        return -1;
    if (remote && tsocket_bsd_family(remote) != family) {
        errno = EINVAL;
        return -1;
    }
    return 0;
}

int tsocket_bsd_connect(int fd, const tsocket_address *remote) {
    return connect(fd, &bsd(remote)->plain, bsd(remote)->length);
}

// ---- datagram sockets

struct tdgram_bsd : tdgram_context {
    unique_fd fd;

    explicit tdgram_bsd(unique_fd socket) : fd(std::move(socket)) {}
    evhub_req *recvfrom_send(HMEM_CTX *ctx, evhub_context *ev) override;
    ssize_t recvfrom_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx, DATA_BLOB &data,
                          tsocket_address **source) override;
    evhub_req *sendto_send(HMEM_CTX *ctx, evhub_context *ev, std::span<const uint8_t> data,
                           const tsocket_address *destination) override;
    ssize_t sendto_recv(evhub_req *req, int &perrno) override;
    int disconnect() override { return !fd ? ENOTCONN : close(fd.release()) == 0 ? 0 : errno; }
};

struct tdgram_bsd_recvfrom_state {
    DATA_BLOB data;
    tsocket_address *source;
};

static evhub_task tdgram_bsd_recvfrom_op(evhub_req *req, evhub_context *,
                                         tdgram_bsd_recvfrom_state &state, int fd) {
    if (fd == -1)
        co_return ENOTCONN;
    for (;;) {
        ssize_t got = recv(fd, nullptr, 0, MSG_PEEK | MSG_TRUNC); // the length of the next one
        if (got > 0) {
            sockaddr_storage from{};
            socklen_t length = sizeof from;
            auto *plain = reinterpret_cast<sockaddr *>(&from);
            state.data.resize(size_t(got));
            got = recvfrom(fd, state.data.data(), state.data.size(), 0, plain, &length);
            if (got >= 0) {
                state.data.resize(size_t(got));
                state.source = hmem_make<tsocket_address_bsd>(req, plain, length);
                co_return 0;
            }
        }
        bool retry;
        if (got == 0)
            recv(fd, nullptr, 0, 0); // is empty: nobody wants it, and it hides the ones behind it
        else if (const int err = tsocket_bsd_classify_error(got, errno, retry); !retry)
            co_return err;
        co_await evhub_ready(fd, EVHUB_FD_READ); // so that a flood of empty ones holds nobody up
    }
}

evhub_req *tdgram_bsd::recvfrom_send(HMEM_CTX *ctx, evhub_context *ev) {
    return evhub_run(ctx, ev, tdgram_bsd_recvfrom_op, fd.get());
}

ssize_t tdgram_bsd::recvfrom_recv(evhub_req *req, int &perrno, HMEM_CTX *ctx, DATA_BLOB &data,
                                  tsocket_address **source) {
    if (tsocket_simple_int_recv(req, perrno) == -1)
        return -1;
    auto &state = evhub_req_data<tdgram_bsd_recvfrom_state>(req);
    data = std::move(state.data);
    if (source)
        *source = hmem_move(ctx, state.source);
    return ssize_t(data.size());
}

struct tdgram_bsd_sendto_state {
    ssize_t count;
};

static evhub_task tdgram_bsd_sendto_op(evhub_req *, evhub_context *, tdgram_bsd_sendto_state &state,
                                       int fd, std::span<const uint8_t> data,
                                       const tsocket_address *destination) {
    const auto *to = bsd(destination);
    if (fd == -1)
        co_return ENOTCONN;
    for (;;) {
        bool retry;
        state.count = sendto(fd, data.data(), data.size(), MSG_NOSIGNAL, to ? &to->plain : nullptr,
                             to ? to->length : 0);
        const int err = tsocket_bsd_classify_error(state.count, errno, retry);
        if (!retry)
            co_return err;
        co_await evhub_ready(fd, EVHUB_FD_WRITE);
    }
}

evhub_req *tdgram_bsd::sendto_send(HMEM_CTX *ctx, evhub_context *ev, std::span<const uint8_t> data,
                                   const tsocket_address *destination) {
    return evhub_run(ctx, ev, tdgram_bsd_sendto_op, fd.get(), data, destination);
}

ssize_t tdgram_bsd::sendto_recv(evhub_req *req, int &perrno) {
    return tsocket_count_recv<tdgram_bsd_sendto_state>(req, perrno);
}

static int open_dgram(const tsocket_address *local, const tsocket_address *remote, HMEM_CTX *ctx,
                      tdgram_context *&out) {
    unique_fd fd;
    if (tsocket_bsd_open(SOCK_DGRAM, local, remote, fd) == -1 ||
        (remote && tsocket_bsd_connect(fd.get(), remote) == -1))
        return -1;
    out = hmem_make<tdgram_bsd>(ctx, std::move(fd));
    return 0;
}

int _tdgram_inet_udp_socket(const tsocket_address *local, const tsocket_address *remote,
                            HMEM_CTX *ctx, tdgram_context *&out) {
    return is_inet(local) ? open_dgram(local, remote, ctx, out) : -1;
}

int _tdgram_unix_socket(const tsocket_address *local, const tsocket_address *remote, HMEM_CTX *ctx,
                        tdgram_context *&out) {
    if (tsocket_bsd_family(local) == AF_UNIX)
        return open_dgram(local, remote, ctx, out);
    errno = EINVAL;
    return -1;
}
