#include "smb/readwrite.h"

#include "base/debug.h"
#include "evhub/evhub_task.h"
#include "smb/encryption.h"
#include "text/util_str.h"

#include <deque>
#include <map>

// ---- how much fits into one request

constexpr uint32_t LARGEST_UNIX = 0xFFFF00, LARGEST_VEXIL = 0x1FC00, LARGEST = 0xFFFE;

static bool is_protected(const cli_state *cli) {
    return client_is_signing_on(cli) || cli_encryption_on(cli);
}

// What one packet of the server's size holds, in whole kilobytes if it has any.
static uint32_t small_block(const cli_state *cli) {
    const uint32_t room = cli->max_buffer_size - 71;
    return room < 1024 ? room : room & ~1023u;
}

uint32_t cli_read_andx_max_size(const cli_state *cli) {
    constexpr uint32_t UNIX_LARGE_READ = 0x40;
    if (!is_protected(cli) && cli->posix_capabilities & UNIX_LARGE_READ)
        return LARGEST_UNIX;
    if (cli->capabilities & CAP_LARGE_READX)
        return cli->is_vexil ? LARGEST_VEXIL : LARGEST;
    return small_block(cli);
}

static uint32_t cli_write_andx_max_size(const cli_state *cli, uint16_t mode) {
    constexpr uint32_t UNIX_LARGE_WRITE = 0x80;
    if (mode == 0 && !is_protected(cli) && cli->posix_capabilities & UNIX_LARGE_WRITE &&
        cli->capabilities & CAP_LARGE_FILES)
        return LARGEST_UNIX;
    if (cli->is_vexil)
        return LARGEST_VEXIL;
    if (!(cli->capabilities & CAP_LARGE_WRITEX) || client_is_signing_on(cli) ||
        strequal(cli->device, "LPT1:"))
        return small_block(cli);
    return LARGEST;
}

// ---- where it lies

// A server that takes 32 bits of an offset would read or write other data.
static bool fits_32_bits(uint64_t offset, size_t size) {
    constexpr uint64_t end = uint64_t{1} << 32;
    return offset <= end && size <= end - offset;
}
static bool can_place(const cli_state *cli, uint64_t offset, size_t size) {
    return cli->capabilities & CAP_LARGE_FILES || fits_32_bits(offset, size);
}

// ---- one read

smb_request cli_read_andx_create(const cli_state *cli, uint16_t fnum, uint64_t offset,
                                 uint32_t size) {
    smb_request request{.command = SMBreadX};
    const uint32_t largest = cli_read_andx_max_size(cli);
    if (size > largest) {
        DEBUG(0, "cli_read_andx_send got size=%d, can only handle size=%d\n", int(size),
              int(largest));
        request.words.fail();
    }
    if (!can_place(cli, offset, 1))
        request.words.fail();
    request.words.u16(0xFF).u16(0).u16(fnum).u32(uint32_t(offset));
    request.words.u16(uint16_t(size)).u16(uint16_t(size)).u32(size >> 16).u16(0);
    if (offset >> 32)
        request.words.u32(uint32_t(offset >> 32));
    return request;
}

evhub_req *cli_read_andx_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                              uint64_t offset, uint32_t size) {
    smb_request request = cli_read_andx_create(cli, fnum, offset, size);
    if (!request.words.ok())
        return cli_smb_refuse(ctx, ev, NT_STATUS_INVALID_PARAMETER);
    return cli_smb_send(ctx, ev, cli, std::move(request));
}

NTSTATUS cli_read_andx_recv(evhub_req *req, std::span<const uint8_t> &data, size_t member) {
    data = {};
    smb_view reply;
    NTSTATUS status = cli_smb_recv(req, 12, reply, member);
    if (status == DOS_MORE_DATA && reply.word_count >= 12)
        status = NT_STATUS_OK;
    if (status != NT_STATUS_OK && (status != NT_STATUS_BUFFER_TOO_SMALL || reply.word_count < 12))
        return status;

    const le_view sent = cli_smb_sent_words(req, member);
    const size_t wanted = sent.u16(10) | size_t{sent.u16(14)} << 16;
    const size_t length = reply.words.u16(10) | size_t{reply.words.u16(14)} << 16;
    const size_t offset = reply.words.u16(12);
    if (length > wanted) {
        DEBUG(5, "server returned more than we wanted!\n");
        return NT_STATUS_UNEXPECTED_IO_ERROR;
    }
    const size_t bytes_at = size_t(reply.bytes.bytes.data() - reply.packet.bytes.data());
    const size_t with_pad = offset + length - bytes_at; // may be too large for the count
    if (with_pad <= 0xFFFF && length > reply.bytes.size()) {
        DEBUG(5, "server announced more bytes than sent\n");
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    }
    if (offset + length > reply.packet.size() || (length != 0 && offset < bytes_at)) {
        DEBUG(5, "server returned invalid read&x data offset\n");
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    }
    data = reply.packet.part(offset, length);
    return status;
}

// ---- one write

static smb_request write_andx(const cli_state *cli, uint16_t fnum, uint16_t mode,
                              std::span<const uint8_t> data, uint64_t offset, uint16_t remaining) {
    smb_request request{.command = SMBwriteX, .data = data, .data_offset_at = 22};
    request.words.u16(0xFF).u16(0).u16(fnum).u32(uint32_t(offset)).u32(0).u16(mode).u16(remaining);
    request.words.u16(uint16_t(data.size() >> 16)).u16(uint16_t(data.size())).u16(0);
    if (cli->capabilities & CAP_LARGE_FILES)
        request.words.u32(uint32_t(offset >> 32));
    request.bytes.u8(0);
    return request;
}

smb_request cli_write_andx_create(const cli_state *cli, uint16_t fnum, uint16_t mode,
                                  std::span<const uint8_t> data, uint64_t offset) {
    const size_t size = std::min<size_t>(data.size(), cli_write_andx_max_size(cli, mode));
    smb_request request = write_andx(cli, fnum, mode, data.first(size), offset, 0);
    if (!can_place(cli, offset, size))
        request.words.fail();
    return request;
}

evhub_req *cli_write_andx_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                               uint16_t mode, std::span<const uint8_t> data, uint64_t offset) {
    smb_request request = cli_write_andx_create(cli, fnum, mode, data, offset);
    if (!request.words.ok())
        return cli_smb_refuse(ctx, ev, NT_STATUS_INVALID_PARAMETER);
    return cli_smb_send(ctx, ev, cli, std::move(request));
}

static uint32_t written_bytes(const smb_view &reply) {
    return reply.words.u16(4) | uint32_t{reply.words.u16(8)} << 16;
}

NTSTATUS cli_write_andx_recv(evhub_req *req, uint32_t &written, size_t member) {
    smb_view reply;
    const NTSTATUS status = cli_smb_recv(req, 6, reply, member);
    if (status != NT_STATUS_OK)
        return status;
    const le_view sent = cli_smb_sent_words(req, member);
    written = written_bytes(reply);
    return written > (sent.u16(20) | uint32_t{sent.u16(18)} << 16)
               ? NT_STATUS_INVALID_NETWORK_RESPONSE
               : NT_STATUS_OK;
}

// ---- reading a range

static evhub_task cli_readall_op(evhub_req *req, evhub_context *ev, DATA_BLOB &whole,
                                 cli_state *cli, uint16_t fnum, uint64_t start, uint32_t size) {
    while (whole.size() < size) {
        const uint32_t have = uint32_t(whole.size());
        if (!can_place(cli, start + have, 1)) // no file of this server is that long
            break;
        evhub_child read = cli_read_andx_send(req, ev, cli, fnum, start + have, size - have);
        co_await read;
        std::span<const uint8_t> data;
        const NTSTATUS status = cli_read_andx_recv(read, data);
        if (status != NT_STATUS_OK)
            co_return status;
        if (data.empty()) // the end of the file
            break;
        data_blob_append(whole, data);
    }
    co_return NT_STATUS_OK;
}

// At most as many requests as the server takes at a time, and at least one.
static size_t requests_in(size_t window, uint32_t chunk, const cli_state *cli) {
    return std::max<size_t>(std::min<size_t>(window / chunk, cli->max_mpx), 1);
}

static evhub_task cli_pull_op(evhub_req *req, evhub_context *ev, uint64_t &pushed, cli_state *cli,
                              uint16_t fnum, uint64_t start, uint64_t size, size_t window,
                              cli_sink sink) {
    const uint32_t chunk = cli_read_andx_max_size(cli);
    const size_t slots = requests_in(window, chunk, cli);
    std::deque<evhub_child> reads;
    bool at_end = false;
    for (uint64_t requested = 0;;) {
        while (requested < size && reads.size() < slots) {
            const uint32_t next = uint32_t(std::min<uint64_t>(size - requested, chunk));
            reads.emplace_back(
                evhub_run(req, ev, cli_readall_op, cli, fnum, start + requested, next));
            DEBUG(10, "cli_pull_read_done: Requesting %d bytes at %d, position %d\n", int(next),
                  int(start + requested), int(requested / chunk % slots));
            requested += next;
        }
        if (reads.empty())
            co_return NT_STATUS_OK;
        evhub_child &first = reads.front(); // those behind it wait for their turn
        co_await first;
        NTSTATUS status = evhub_req_simple_recv_ntstatus(first);
        if (status != NT_STATUS_OK)
            co_return status;
        std::span<const uint8_t> data;
        if (!at_end) // what others append now would not follow the rest
            data = evhub_req_data<DATA_BLOB>(first);
        DEBUG(10, "cli_pull_read_done: Pushing %d bytes, %d already pushed\n", int(data.size()),
              int(pushed));
        status = sink(data);
        if (status != NT_STATUS_OK)
            co_return status;
        pushed += data.size();
        if (data.size() < chunk) {
            at_end = true;
            size = requested;
        }
        reads.pop_front();
    }
}

evhub_req *cli_pull_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                         uint64_t start, uint64_t size, size_t window, cli_sink sink) {
    return evhub_run(ctx, ev, cli_pull_op, cli, fnum, start, size, window, std::move(sink));
}

NTSTATUS cli_pull_recv(evhub_req *req, uint64_t &received) { return evhub_req_take(req, received); }

NTSTATUS cli_pull(cli_state *cli, uint16_t fnum, uint64_t start, uint64_t size, size_t window,
                  const cli_sink &sink, uint64_t &received) {
    return cli_sync_with(cli, cli_pull_send, cli_into(cli_pull_recv, received), fnum, start, size,
                         window, sink);
}

ssize_t cli_read(cli_state *cli, uint16_t fnum, std::span<uint8_t> buffer, uint64_t offset) {
    uint64_t received = 0;
    auto place = buffer.begin();
    const auto copy = [&](std::span<const uint8_t> data) {
        place = std::ranges::copy(data, place).out;
        return NT_STATUS_OK;
    };
    const NTSTATUS status =
        cli_pull(cli, fnum, offset, buffer.size(), buffer.size(), copy, received);
    return status == NT_STATUS_OK ? ssize_t(received) : -1;
}

// ---- writing a range

static evhub_task cli_writeall_op(evhub_req *req, evhub_context *ev, cli_state *cli, uint16_t fnum,
                                  uint16_t mode, uint64_t offset, DATA_BLOB data) {
    for (size_t done = 0; done < data.size();) {
        const std::span<const uint8_t> rest = std::span(data).subspan(done);
        evhub_child write = cli_write_andx_send(req, ev, cli, fnum, mode, rest, offset + done);
        co_await write;
        uint32_t written = 0;
        const NTSTATUS status = cli_write_andx_recv(write, written);
        if (status != NT_STATUS_OK)
            co_return status;
        if (written == 0)
            co_return NT_STATUS_UNEXPECTED_NETWORK_ERROR;
        done += written;
    }
    co_return NT_STATUS_OK;
}

static evhub_task cli_push_op(evhub_req *req, evhub_context *ev, cli_state *cli, uint16_t fnum,
                              uint16_t mode, uint64_t start, size_t window, cli_source source) {
    constexpr size_t largest_window = 16 << 20; // the server's numbers would allow a terabyte
    const uint32_t chunk = cli_write_andx_max_size(cli, mode);
    if (window == 0)
        window = std::min<size_t>(size_t{cli->max_mpx} * chunk, largest_window);
    const size_t slots = requests_in(window + chunk - 1, chunk, cli);
    std::deque<evhub_child> writes;
    for (bool at_end = false;;) {
        while (!at_end && writes.size() < slots) {
            DATA_BLOB data(chunk);
            data.resize(std::min(source(data), data.size()));
            at_end = data.empty();
            const uint64_t offset = start;
            start += data.size();
            if (!at_end)
                writes.emplace_back(
                    evhub_run(req, ev, cli_writeall_op, cli, fnum, mode, offset, std::move(data)));
        }
        if (writes.empty())
            co_return NT_STATUS_OK;
        evhub_child &first = writes.front();
        co_await first;
        const NTSTATUS status = evhub_req_simple_recv_ntstatus(first);
        if (status != NT_STATUS_OK)
            co_return status;
        writes.pop_front();
    }
}

evhub_req *cli_push_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                         uint16_t mode, uint64_t start, size_t window, cli_source source) {
    return evhub_run(ctx, ev, cli_push_op, cli, fnum, mode, start, window, std::move(source));
}

NTSTATUS cli_push_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }

NTSTATUS cli_push(cli_state *cli, uint16_t fnum, uint16_t mode, uint64_t start, size_t window,
                  const cli_source &source) {
    return cli_sync_with(cli, cli_push_send, cli_push_recv, fnum, mode, start, window, source);
}

// ---- writing by calls that block

static ssize_t refuse(cli_state *cli, NTSTATUS reason) {
    cli_set_error(cli, reason);
    return -1;
}

ssize_t cli_write(cli_state *cli, uint16_t fnum, uint16_t mode, std::span<const uint8_t> data,
                  uint64_t offset) {
    if (!can_place(cli, offset, data.size()))
        return refuse(cli, NT_STATUS_INVALID_PARAMETER);
    const size_t at_once = std::max<size_t>(cli->max_mpx, 2) - 1;
    const size_t block = cli_write_andx_max_size(cli, mode);
    const auto block_at = [&](size_t at) {
        return data.subspan(at, std::min(block, data.size() - at));
    };
    std::map<uint16_t, size_t> under_way;   // places in the data, by multiplex id
    size_t sent = 0, written = data.size(); // up to the first gap, which ends the sending
    bool believed = true;
    NTSTATUS error = NT_STATUS_OK;
    while (sent < written || !under_way.empty()) {
        while (sent < written && under_way.size() < at_once) {
            const auto part = block_at(sent);
            const uint16_t remaining = mode & PIPE_START_MESSAGE ? uint16_t(part.size()) : 0;
            if (!cli_send_smb(cli, write_andx(cli, fnum, mode, part, offset + sent, remaining)))
                return -1;
            under_way[cli->sent_mid] = sent;
            sent += part.size();
        }
        if (!cli_receive_smb(cli)) {
            for (const auto &[mid, at] : under_way)
                written = std::min(written, at);
            break;
        }
        const smb_view reply = cli_reply(cli);
        const size_t at = under_way[reply.mid], size = block_at(at).size();
        under_way.erase(reply.mid);
        if (error == NT_STATUS_OK && cli_is_error(cli))
            error = cli->last_error;
        const size_t done = cli_is_error(cli) ? 0
                            : block > 0xFFFF  ? written_bytes(reply)
                                              : reply.words.u16(4);
        believed = believed && done <= size;
        if (done < size)
            written = std::min(written, at + done);
    }
    if (error != NT_STATUS_OK)
        cli_set_error(cli, error);
    if (!believed)
        return refuse(cli, NT_STATUS_INVALID_NETWORK_RESPONSE);
    return written == 0 && !data.empty() && cli_is_error(cli) ? -1 : ssize_t(written);
}

ssize_t cli_smbwrite(cli_state *cli, uint16_t fnum, std::span<const uint8_t> data,
                     uint32_t offset) {
    if (!fits_32_bits(offset, data.size()))
        return refuse(cli, NT_STATUS_INVALID_PARAMETER);
    size_t done = 0;
    while (done < data.size()) {
        const auto part = data.subspan(
            done, std::min<size_t>({data.size() - done, cli->max_buffer_size - 48, 0xFFFF - 3}));
        smb_request request{.command = SMBwrite, .data = part};
        request.words.u16(fnum).u16(uint16_t(part.size())).u32(uint32_t(offset + done)).u16(0);
        request.bytes.u8(1).u16(uint16_t(part.size()));
        if (!cli_call(cli, std::move(request)))
            return -1;
        const size_t written = cli_reply(cli).words.u16(0);
        if (written > part.size())
            return refuse(cli, NT_STATUS_INVALID_NETWORK_RESPONSE);
        if (written == 0)
            break;
        done += written;
    }
    return ssize_t(done);
}
