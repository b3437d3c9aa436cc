#include "smb/cli_lock.h"

#include "smb/trans2.h"

#include <limits>

constexpr uint8_t SHARED_LOCK = 0x01, LARGE_FILES = 0x10;
constexpr int for_ever = std::numeric_limits<int>::max();

enum class places { of_32_bits, of_64_bits };

static smb_request locking(const cli_state *cli, uint16_t fnum, uint8_t type, int timeout,
                           bool unlock, places form, uint64_t offset, uint64_t length) {
    smb_request request{.command = SMBlockingX};
    request.words.u16(0xFF).u16(0).u16(fnum).u16(type).u32(uint32_t(timeout));
    request.words.u16(unlock).u16(!unlock);
    request.bytes.u16(cli->pid);
    if (form == places::of_32_bits) {
        request.bytes.u32(uint32_t(offset)).u32(uint32_t(length));
    } else {
        request.bytes.u16(0).u32(uint32_t(offset >> 32)).u32(uint32_t(offset));
        request.bytes.u32(uint32_t(length >> 32)).u32(uint32_t(length));
    }
    return request;
}

static bool fits_32_bits(uint64_t offset, uint64_t length) {
    constexpr uint64_t most = std::numeric_limits<uint32_t>::max();
    return offset <= most && (length <= most || length == std::numeric_limits<uint64_t>::max());
}

// ---- unlocking

evhub_req *cli_unlock_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                           uint64_t offset, uint64_t length) {
    if (!fits_32_bits(offset, length))
        return cli_smb_refuse(ctx, ev, NT_STATUS_INVALID_PARAMETER);
    return cli_smb_send(ctx, ev, cli,
                        locking(cli, fnum, 0, 0, true, places::of_32_bits, offset, length));
}

evhub_req *cli_unlock64_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                             uint64_t offset, uint64_t length) {
    return cli_smb_send(
        ctx, ev, cli, locking(cli, fnum, LARGE_FILES, 0, true, places::of_64_bits, offset, length));
}

NTSTATUS cli_unlock(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length) {
    return cli_sync_with(cli, cli_unlock_send, cli_unlock_recv, fnum, offset, length);
}

NTSTATUS cli_unlock64(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length) {
    if (!(cli->capabilities & CAP_LARGE_FILES))
        return cli_unlock(cli, fnum, offset, length);
    return cli_sync_with(cli, cli_unlock64_send, cli_unlock64_recv, fnum, offset, length);
}

// ---- locking

// The server waits, and so its answer may come later than others: `patience` is for that. An error
// of the server is no failure here.
static NTSTATUS lock(cli_state *cli, uint16_t fnum, places form, uint64_t offset, uint64_t length,
                     int timeout, uint8_t type, int64_t patience) {
    if (form == places::of_32_bits && !fits_32_bits(offset, length)) {
        cli_set_error(cli, NT_STATUS_INVALID_PARAMETER);
        return NT_STATUS_INVALID_PARAMETER;
    }
    const int usual = cli->timeout;
    if (timeout != 0)
        cli->timeout = timeout < 0 ? for_ever : int(std::min<int64_t>(patience, for_ever));
    const bool replied =
        cli_send_smb(cli, locking(cli, fnum, type, timeout, false, form, offset, length)) &&
        cli_receive_smb(cli);
    cli->timeout = usual;
    return replied ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
}

static uint8_t type_of(int kind) { return kind == READ_LOCK ? SHARED_LOCK : 0; }

bool cli_lock(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length, int timeout,
              int kind) {
    return lock(cli, fnum, places::of_32_bits, offset, length, timeout, type_of(kind),
                2 * int64_t{timeout} + 5000) == NT_STATUS_OK &&
           !cli_is_error(cli);
}

bool cli_lock64(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length, int timeout,
                int kind) {
    if (!(cli->capabilities & CAP_LARGE_FILES))
        return cli_lock(cli, fnum, offset, length, timeout, kind);
    return lock(cli, fnum, places::of_64_bits, offset, length, timeout, LARGE_FILES | type_of(kind),
                int64_t{timeout} + 5000) == NT_STATUS_OK &&
           !cli_is_error(cli);
}

NTSTATUS cli_locktype(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length, int timeout,
                      uint8_t type) {
    const NTSTATUS status =
        lock(cli, fnum, places::of_32_bits, offset, length, timeout, type, int64_t{timeout} + 2000);
    return status == NT_STATUS_OK ? cli_nt_error(cli) : status;
}

// ---- UNIX extensions

static evhub_req *posix_lock_request_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                          uint16_t fnum, uint64_t offset, uint64_t length,
                                          bool wait, int kind) {
    constexpr uint16_t SET_POSIX_LOCK = 0x208;
    if (kind != READ_LOCK && kind != WRITE_LOCK && kind != UNLOCK_LOCK)
        return nullptr;
    trans2_call call{.setup = TRANS2_SETFILEINFO, .params = file_params(fnum, SET_POSIX_LOCK)};
    call.data.u16(kind == UNLOCK_LOCK ? 2 : uint16_t(kind)).u16(wait);
    call.data.u32(cli->pid).u64(offset).u64(length);
    return cli_trans2_send(ctx, ev, cli, std::move(call));
}

evhub_req *cli_posix_lock_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                               uint64_t offset, uint64_t length, bool wait, int kind) {
    return posix_lock_request_send(ctx, ev, cli, fnum, offset, length, wait, kind);
}

evhub_req *cli_posix_unlock_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                                 uint64_t offset, uint64_t length) {
    return posix_lock_request_send(ctx, ev, cli, fnum, offset, length, false, UNLOCK_LOCK);
}

NTSTATUS cli_posix_lock(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length, bool wait,
                        int kind) {
    if (kind != READ_LOCK && kind != WRITE_LOCK) {
        cli_set_error(cli, NT_STATUS_INVALID_PARAMETER);
        return NT_STATUS_INVALID_PARAMETER;
    }
    // Given up by the client, it might still be granted: nobody would know of it.
    const int usual = cli->timeout;
    if (wait)
        cli->timeout = for_ever;
    const NTSTATUS status = cli_sync_with(cli, cli_posix_lock_send, cli_posix_lock_recv, fnum,
                                          offset, length, wait, kind);
    cli->timeout = usual;
    return status;
}

NTSTATUS cli_posix_unlock(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length) {
    return cli_sync_with(cli, cli_posix_unlock_send, cli_posix_unlock_recv, fnum, offset, length);
}
