#pragma once
// Addresses and datagram sockets of the operating system. Functions give 0, or -1 with errno.
#include "base/system.h"
#include "evhub/tsocket.h"

#include <optional>
#include <sys/socket.h>

int _tsocket_address_bsd_from_sockaddr(HMEM_CTX *ctx, const sockaddr *address, size_t length,
                                       tsocket_address *&out);
// Copies the address and zeros the rest of the buffer; gives the length, or -1.
ssize_t tsocket_address_bsd_sockaddr(const tsocket_address *address, sockaddr *buffer, size_t size);

// The family is "ip", "ipv4" or "ipv6", the address numeric or null for the any-address.
int _tsocket_address_inet_from_strings(HMEM_CTX *ctx, const char *family, const char *address,
                                       uint16_t port, tsocket_address *&out);
std::optional<std::string> tsocket_address_inet_addr_string(const tsocket_address *address);
uint16_t tsocket_address_inet_port(const tsocket_address *address); // 0 and EINVAL when not IP
int tsocket_address_inet_set_port(tsocket_address *address, uint16_t port);
int _tsocket_address_unix_from_path(HMEM_CTX *ctx, const char *path, tsocket_address *&out);
std::optional<std::string> tsocket_address_unix_path(const tsocket_address *address);

// Bound to the local address unless that is an any-address with port 0; connected when there is a
// remote one.
int _tdgram_inet_udp_socket(const tsocket_address *local, const tsocket_address *remote,
                            HMEM_CTX *ctx, tdgram_context *&out);
int _tdgram_unix_socket(const tsocket_address *local, const tsocket_address *remote, HMEM_CTX *ctx,
                        tdgram_context *&out);

// ---- shared with the streams

// Never 0 to 2, non-blocking and closed on exec; closes the descriptor when it fails.
int tsocket_bsd_setup_fd(int fd);
// The errno of a call, 0 for success. `retry`: the socket was not ready.
int tsocket_bsd_classify_error(ssize_t result, int sys_errno, bool &retry);
ssize_t tsocket_bsd_readable_bytes(int fd);
// A socket for these addresses, bound but not connected; EINVAL when they do not go together.
int tsocket_bsd_open(int type, const tsocket_address *local, const tsocket_address *remote,
                     unique_fd &fd);
int tsocket_bsd_connect(int fd, const tsocket_address *remote);
int tsocket_bsd_family(const tsocket_address *address); // AF_UNSPEC for none
