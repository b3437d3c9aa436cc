#pragma once
// Files from and to sockets.
#include "base/data_blob.h"

#include <sys/types.h>

// Sends the header and then bytes of a file: what was sent, or -1. EINTR asks the caller to read
// and write for himself.
ssize_t sys_sendfile(int tofd, int fromfd, std::span<const uint8_t> header, off_t offset,
                     size_t count);

// Receives exactly count bytes and writes them to a file (-1: to nowhere) at an offset (-1: where
// it stands). After a failed write the rest is still received; the result is what was written, or
// -1.
ssize_t sys_recvfile(int fromfd, int tofd, off_t offset, size_t count);
ssize_t default_sys_recvfile(int fromfd, int tofd, off_t offset, size_t count);
ssize_t drain_socket(int fd, size_t count);
