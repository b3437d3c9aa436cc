#include "evhub/smb_stream.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "evhub/util_sock.h"

#include <algorithm>

constexpr uint8_t keepalive_type = 0x85;

bool send_keepalive(int fd) {
    const uint8_t header[4] = {keepalive_type};
    return write_data(fd, header, sizeof header) == sizeof header;
}

NTSTATUS read_smb_length_return_keepalive(int fd, uint8_t *buffer, unsigned timeout_ms,
                                          size_t &length) {
    const NTSTATUS status = read_fd_with_timeout(fd, buffer, 4, 4, timeout_ms);
    if (status != NT_STATUS_OK)
        return status;
    length = size_t(buffer[1] & 1) << 16 | size_t(buffer[2]) << 8 | buffer[3];
    if (buffer[0] == keepalive_type)
        DEBUG(5, "Got keepalive packet\n");
    DEBUG(10, "got smb length of %lu\n", static_cast<unsigned long>(length));
    return NT_STATUS_OK;
}

NTSTATUS read_smb_length(int fd, uint8_t *buffer, unsigned timeout_ms, size_t &length) {
    do {
        const NTSTATUS status = read_smb_length_return_keepalive(fd, buffer, timeout_ms, length);
        if (status != NT_STATUS_OK)
            return status;
    } while (buffer[0] == keepalive_type);
    DEBUG(10, "read_smb_length: got smb length of %lu\n", static_cast<unsigned long>(length));
    return NT_STATUS_OK;
}

NTSTATUS receive_smb_raw(int fd, std::span<uint8_t> buffer, size_t buflen, unsigned timeout_ms,
                         size_t maxlen, size_t &length) {
    uint8_t header[4];
    size_t size = 0;
    NTSTATUS status = read_smb_length_return_keepalive(fd, header, timeout_ms, size);
    if (status != NT_STATUS_OK) {
        DEBUG(10, "receive_smb_raw: %s!\n", nt_errstr(status).c_str());
        return status;
    }
    if (size > buflen || size + 6 > buffer.size()) {
        DEBUG(0, "Invalid packet length! (%lu bytes).\n", static_cast<unsigned long>(size));
        return NT_STATUS_INVALID_PARAMETER;
    }
    std::ranges::copy(header, buffer.begin());
    if (size > 0) {
        if (maxlen)
            size = std::min(size, maxlen);
        status = read_fd_with_timeout(fd, buffer.data() + 4, size, size, timeout_ms);
        if (status != NT_STATUS_OK)
            return status;
        buffer[4 + size] = buffer[5 + size] = 0;
    }
    length = size;
    return NT_STATUS_OK;
}

void set_smb_read_error(int *error, int code) {
    if (error)
        *error = code;
}

void cond_set_smb_read_error(int *error, int code) {
    if (error && *error == 0)
        *error = code;
}
