#pragma once
// SMB packets on a stream, by blocking calls. Before each stands a header of 4 bytes: a type, 7
// unused bits and 17 of the length. A time-out of 0 waits without limit.
#include "base/ntstatus.h"

#include <cstddef>
#include <cstdint>
#include <span>

bool send_keepalive(int fd);

// Read a header into the first 4 bytes of `buffer`. The second skips keep-alives.
NTSTATUS read_smb_length_return_keepalive(int fd, uint8_t *buffer, unsigned timeout_ms,
                                          size_t &length);
NTSTATUS read_smb_length(int fd, uint8_t *buffer, unsigned timeout_ms, size_t &length);
// Reads a packet with its header, and puts two zeros behind it. It is refused when its length is
// above `buflen` or does not fit. `maxlen`, unless 0, cuts it: the rest stays on the stream.
NTSTATUS receive_smb_raw(int fd, std::span<uint8_t> buffer, size_t buflen, unsigned timeout_ms,
                         size_t maxlen, size_t &length);

// Note what went wrong while reading, unless `error` is null. The second keeps an earlier error.
void set_smb_read_error(int *error, int code);
void cond_set_smb_read_error(int *error, int code);
