#include "messaging/packet.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "base/system.h"
#include "evhub/select.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <sys/ioctl.h>

struct packet_context {
    const unique_fd fd;
    DATA_BLOB in = {}, out = {};
};

packet_context *packet_init(HMEM_CTX *mem_ctx, int fd) {
    return hmem_make<packet_context>(mem_ctx, unique_fd(fd));
}

int packet_get_fd(packet_context *ctx) { return ctx->fd.get(); }

size_t packet_outgoing_bytes(packet_context *ctx) { return ctx->out.size(); }

static NTSTATUS failed(int level, const char *what) {
    DEBUG(level, "%s %s\n", what, strerror(errno));
    return map_nt_error_from_unix(errno);
}

NTSTATUS packet_fd_read(packet_context *ctx) {
    int available;
    if (ioctl(ctx->fd.get(), FIONREAD, &available) == -1)
        return failed(10, "ioctl(FIONREAD) failed:");
    if (available == 0)
        return NT_STATUS_END_OF_FILE;
    const size_t old = ctx->in.size();
    ctx->in.resize(old + available);
    const ssize_t received = sys_recv(ctx->fd.get(), &ctx->in[old], available, 0);
    ctx->in.resize(old + std::max<ssize_t>(received, 0));
    if (received < 0)
        return failed(10, "recv failed:");
    return received == 0 ? NT_STATUS_END_OF_FILE : NT_STATUS_OK;
}

NTSTATUS packet_fd_read_sync(packet_context *ctx, const timeval *timeout) {
    evhub_fdset set;
    set.add(ctx->fd.get(), EVHUB_FD_READ);
    const int ready = sys_select_intr(set, timeout);
    if (ready < 0)
        return failed(10, "select returned");
    if (ready == 0) {
        DEBUG(10, "select timed out\n");
        return NT_STATUS_IO_TIMEOUT;
    }
    return packet_fd_read(ctx);
}

bool packet_handler(packet_context *ctx, const packet_full_req &full_req,
                    const std::function<NTSTATUS(DATA_BLOB packet)> &callback, NTSTATUS &status) {
    size_t length = 0;
    if (!full_req(ctx->in, length))
        return false;
    if (length > ctx->in.size()) {
        status = NT_STATUS_INTERNAL_ERROR;
        return true;
    }
    const auto end = ctx->in.begin() + length;
    DATA_BLOB packet(ctx->in.begin(), end);
    ctx->in.erase(ctx->in.begin(), end);
    status = callback(std::move(packet));
    return true;
}

NTSTATUS packet_send(packet_context *ctx, std::initializer_list<std::span<const uint8_t>> pieces) {
    for (const auto &piece : pieces)
        ctx->out.insert(ctx->out.end(), piece.begin(), piece.end());
    return NT_STATUS_OK;
}

NTSTATUS packet_fd_write(packet_context *ctx) {
    const ssize_t sent = sys_send(ctx->fd.get(), ctx->out.data(), ctx->out.size(), 0);
    if (sent == -1)
        return failed(0, "send failed:");
    ctx->out.erase(ctx->out.begin(), ctx->out.begin() + sent);
    return NT_STATUS_OK;
}

NTSTATUS packet_flush(packet_context *ctx) {
    while (!ctx->out.empty()) {
        const NTSTATUS status = packet_fd_write(ctx);
        if (!NT_STATUS_IS_OK(status))
            return status;
    }
    return NT_STATUS_OK;
}
