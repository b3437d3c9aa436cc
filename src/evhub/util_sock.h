#pragma once
// TCP and UDP connections: resolving, connecting, blocking reads and writes, options.
#include "base/ntstatus.h"
#include "evhub/async_sock.h"
#include "evhub/util_addr.h"

#include <span>
#include <string>
#include <sys/uio.h>

// Looks a name up. It blocks the loop while the resolver works. The result list is released with
// freeaddrinfo.
evhub_req *getaddrinfo_send(HMEM_CTX *ctx, evhub_context *ev, fncall_context *fncalls,
                            const std::string &node, const std::string &service,
                            const addrinfo &hints);
int getaddrinfo_recv(evhub_req *req, addrinfo *&results); // 0 or an EAI_ code

// Connects, trying again at growing intervals until the time is over. The descriptor is the
// caller's.
evhub_req *open_socket_out_send(HMEM_CTX *ctx, evhub_context *ev, const sockaddr_storage &address,
                                uint16_t port, int timeout_ms);
NTSTATUS open_socket_out_recv(evhub_req *req, int &fd);
NTSTATUS open_socket_out(const sockaddr_storage &address, uint16_t port, int timeout_ms, int &fd);
evhub_req *open_socket_out_defer_send(HMEM_CTX *ctx, evhub_context *ev, timeval wait,
                                      const sockaddr_storage &address, uint16_t port,
                                      int timeout_ms);
NTSTATUS open_socket_out_defer_recv(evhub_req *req, int &fd);
// The first address that answers; each carries its own port.
bool open_any_socket_out(std::span<const sockaddr_storage> addresses, int timeout_ms, size_t &index,
                         int &fd);

int open_socket_in(int type, uint16_t port, int debug_level, const sockaddr_storage &address,
                   bool rebind);
int open_udp_socket(const std::string &host, uint16_t port);

// Blocking reads and writes. Without a time-out a minimum of 0 means all of it; the time-out counts
// anew for each read.
NTSTATUS read_fd_with_timeout(int fd, void *buffer, size_t mincnt, size_t maxcnt,
                              unsigned timeout_ms, size_t *size = nullptr);
NTSTATUS read_data(int fd, void *buffer, size_t size);
ssize_t write_data_iov(int fd, std::span<const iovec> vector); // a later failure: a short count
ssize_t write_data(int fd, const void *buffer, size_t size);   // all or -1
ssize_t read_udp_v4_socket(int fd, void *buffer, size_t size, sockaddr_storage &address);

// "TCP_NODELAY SO_KEEPALIVE SO_SNDBUF=8192": bad tokens are logged and skipped.
void set_socket_options(int fd, const std::string &options);
