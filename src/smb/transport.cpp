#include "smb/transport.h"

#include "base/debug.h"
#include "evhub/async_sock.h"
#include "evhub/select.h"
#include "evhub/smb_stream.h"
#include "smb/async_smb.h"
#include "smb/encryption.h"

#include <cerrno>
#include <cstring>

using std::chrono::steady_clock;

// ---- packets

NTSTATUS smb_check_requests(std::span<const smb_request> chain) {
    size_t at = 32; // in the packet, where offsets have 16 bits
    for (const smb_request &request : chain) {
        if (!request.words.ok() || !request.bytes.ok())
            return NT_STATUS_NO_MEMORY;
        const bool last = &request == &chain.back();
        if (!last && (!is_andx_req(request.command) || request.words.size() < 4))
            return NT_STATUS_INVALID_PARAMETER;
        if (request.words.size() > 2 * 255 || request.bytes.size() > 0xFFFF ||
            request.data.size() > 0xFFFF00)
            return NT_STATUS_INVALID_PARAMETER;
        at += 3 + request.words.size() + request.bytes.size();
        if (!last)
            at += request.data.size() + 3; // and a pad
        if (chain.size() > 1 && at > 0xFFFF)
            return NT_STATUS_INVALID_PARAMETER;
    }
    return chain.empty() ? NT_STATUS_INVALID_PARAMETER : NT_STATUS_OK;
}

static void put_header(cli_state *cli, const smb_request &request, uint16_t mid, smb_writer &out) {
    uint8_t flags = request.flags;
    uint16_t flags2 = 0;
    if (cli->protocol > PROTOCOL_CORE) {
        flags |= cli->case_sensitive ? 0 : 0x08;
        flags2 = 0x0001; // long names
        flags2 |= cli->capabilities & CAP_UNICODE ? 0x8000 : 0;
        flags2 |= cli->capabilities & CAP_DFS && cli->dfs_root ? 0x1000 : 0;
        flags2 |= cli->capabilities & CAP_STATUS32 ? 0x4000 : 0;
        flags2 |= cli->use_spnego ? 0x0800 : 0;
    }
    cli->rap_error_code = 0;
    out.zeros(4).raw(bytes_of("\xFFSMB")).u8(request.command).zeros(4).u8(flags).u16(flags2);
    out.zeros(12).u16(request.tid == -1 ? cli->tid : uint16_t(request.tid));
    out.u16(cli->pid).u16(cli->uid).u16(mid);
}

// Offsets within the packet count from the SMB header, behind the 4 bytes of the session's.
static void put_commands(std::span<const smb_request> chain, smb_writer &out) {
    for (size_t i = 0; i < chain.size(); i++) {
        const smb_request &request = chain[i];
        const size_t words_at = out.size() + 1;
        out.u8(uint8_t(request.words.size() / 2)).raw(request.words);
        out.u16(uint16_t(request.bytes.size() + request.data.size())).raw(request.bytes);
        if (request.data_offset_at >= 0)
            out.set_u16(words_at + size_t(request.data_offset_at), uint16_t(out.size() - 4));
        if (i + 1 < chain.size()) {
            out.raw(request.data).zeros(-out.size() % 4);
            out.set_u16(words_at, chain[i + 1].command);
            out.set_u16(words_at + 2, uint16_t(out.size() - 4));
        } else if (i > 0 && is_andx_req(request.command)) {
            out.set_u16(words_at, 0xFFFF);
            out.set_u16(words_at + 2, 0);
        }
    }
}

NTSTATUS smb_make_packet(cli_state *cli, std::span<const smb_request> chain, uint16_t mid,
                         smb_packet &packet) {
    smb_writer out;
    put_header(cli, chain.front(), mid, out);
    put_commands(chain, out);
    packet.head = out.take();
    packet.data = chain.back().data;

    const size_t length = packet.head.size() + packet.data.size() - 4;
    smb_setlen(packet.head.data(), uint32_t(length));
    packet.head[1] = uint8_t(length >> 16); // large writes need more than the usual 17 bits

    packet.seqnum = cli_calculate_sign_mac(cli, packet.head, packet.data);
    if (!cli_encryption_on(cli))
        return NT_STATUS_OK;
    const size_t at = packet.head.size();
    resize_wiped(packet.head, at + packet.data.size());
    std::ranges::copy(packet.data, packet.head.begin() + ptrdiff_t(at));
    packet.data = {};
    return cli_encrypt_message(cli, packet.head);
}

bool is_keepalive(std::span<const uint8_t> packet) { return packet[0] == 0x85; }

bool is_oplock_break(const smb_view &view) {
    return !(view.flags & 0x80) && view.command == SMBlockingX && view.word_count >= 8 &&
           view.words.u16(12) == 0 && view.words.u16(14) == 0;
}

NTSTATUS smb_open_packet(cli_state *cli, DATA_BLOB &packet) {
    if (cli_encryption_on(cli)) {
        const NTSTATUS status = cli_decrypt_message(cli, packet);
        if (status != NT_STATUS_OK)
            return status;
    }
    constexpr size_t header = 36;
    if (packet.size() > header && packet[0] == 0 && memcmp(&packet[4], "\xFFSMB", 4) == 0)
        return NT_STATUS_OK;
    DEBUG(10, "Got non-SMB PDU\n");
    return NT_STATUS_INVALID_NETWORK_RESPONSE;
}

// ---- round trips

void cli_hang_up(cli_state *cli, cli_rw_error reason) {
    cli->fd.reset();
    cli->incoming = {};
    cli->seqnum_list.clear();
    cli->rap_error_code = 0;
    cli->rw_error = reason;
}

static bool fail(cli_state *cli, cli_rw_error reason) {
    cli_hang_up(cli, reason);
    return false;
}

static bool may_block(cli_state *cli) {
    if (cli->fd && !cli_has_async_calls(cli))
        return true;
    cli_set_error(cli, cli->fd ? NT_STATUS_INVALID_PARAMETER : NT_STATUS_CONNECTION_INVALID);
    return false;
}

static void start_time(cli_state *cli) {
    cli->late_looks = 0;
    cli->reply_until = cli->timeout == 0
                           ? steady_clock::time_point::max()
                           : steady_clock::now() + std::chrono::milliseconds(cli->timeout);
}

// Waits until something can be read or written, or the time is over. It still looks then, for the
// process may have been stopped, but not for as long as somebody sends keepalives.
static bool wait_for(cli_state *cli, uint16_t event) {
    constexpr int most_late_looks = 100;
    const auto left = std::chrono::duration_cast<std::chrono::microseconds>(cli->reply_until -
                                                                            steady_clock::now());
    const bool late = left.count() <= 0;
    const timeval timeout =
        late ? timeval_zero() : timeval_set(left.count() / 1000000, left.count() % 1000000);
    evhub_fdset set;
    set.add(cli->fd.get(), event);
    const bool over = late && cli->late_looks++ >= most_late_looks;
    const int ready = over ? 0 : sys_select_intr(set, &timeout);
    if (ready <= 0)
        cli->rw_error = ready == 0 ? CLI_RW_TIMEOUT : CLI_RW_READ_ERROR;
    return ready > 0;
}

static bool write_parts(cli_state *cli, std::span<iovec> parts) {
    while (!parts.empty()) {
        const ssize_t written = write_vector(cli->fd.get(), parts, MSG_DONTWAIT);
        if (written > 0) {
            iov_advance(parts, size_t(written));
            start_time(cli); // anew for the rest, and for the reply
        } else if (written == -1 && (errno == EAGAIN || errno == EINTR)) {
            if (!wait_for(cli, EVHUB_FD_WRITE))
                return false;
        } else {
            cli->rw_error = CLI_RW_WRITE_ERROR;
            return false;
        }
    }
    return true;
}

static bool write_packet(cli_state *cli, const smb_packet &packet) {
    iovec parts[] = {{const_cast<uint8_t *>(packet.head.data()), packet.head.size()},
                     {const_cast<uint8_t *>(packet.data.data()), packet.data.size()}};
    const int size = int(packet.head.size() + packet.data.size());
    DEBUG(6, "write_socket(%d,%d)\n", cli->fd.get(), size);
    start_time(cli);
    const bool whole = write_parts(cli, parts);
    DEBUG(6, "write_socket(%d,%d) wrote %d\n", cli->fd.get(), size, whole ? size : -1);
    if (whole)
        return true;
    DEBUG(0, "write_socket: Error writing %d bytes to socket %d: ERRNO = %s\n", size, cli->fd.get(),
          strerror(errno));
    DEBUG(0, "Error writing %d bytes to client. %d (%s)\n", size, -1, strerror(errno));
    return fail(cli, cli->rw_error);
}

bool cli_send_smb(cli_state *cli, smb_request request) {
    if (!may_block(cli))
        return false;
    const std::span<const smb_request> chain(&request, 1);
    const uint16_t mid = request.mid ? request.mid : cli_next_mid(cli);
    if (const NTSTATUS status = smb_check_requests(chain); status != NT_STATUS_OK) {
        cli_set_error(cli, status);
        return false;
    }
    smb_packet packet;
    const NTSTATUS status = smb_make_packet(cli, chain, mid, packet);
    if (status != NT_STATUS_OK) {
        DEBUG(0, "Error in encrypting client message. Error %s\n", nt_errstr(status).c_str());
        return fail(cli, CLI_RW_WRITE_ERROR);
    }
    cli->seqnum_list[mid].seqnum = packet.seqnum;
    cli->sent_command = request.command;
    cli->sent_mid = mid;
    if (!write_packet(cli, packet))
        return false;
    std::swap(cli->out_buf, packet.head);
    return true;
}

static bool read_packet(cli_state *cli, DATA_BLOB &packet) {
    cli->rw_error = CLI_RW_OK;
    for (;;) {
        const int error = cli->incoming.read(cli->fd.get());
        if (error == 0) {
            packet = cli->incoming.take();
            if (!is_keepalive(packet))
                return true;
        } else if (error != EAGAIN) {
            cli->rw_error = error == EPIPE ? CLI_RW_EOF : CLI_RW_READ_ERROR;
            return false;
        }
        if (!wait_for(cli, EVHUB_FD_READ))
            return false;
    }
}

static bool stopped_responding(cli_state *cli) {
    DEBUG(0, "Receiving SMB: Server stopped responding\n");
    return fail(cli, cli->rw_error);
}

// The next packet that is no keepalive, in clear.
static bool receive_packet(cli_state *cli, DATA_BLOB &packet) {
    if (!read_packet(cli, packet)) {
        DEBUG(10, "client_receive_smb failed\n");
        return stopped_responding(cli);
    }
    const NTSTATUS status = smb_open_packet(cli, packet);
    if (status == NT_STATUS_OK) {
        show_msg(packet);
        return true;
    }
    cli->rw_error = CLI_RW_READ_ERROR;
    errno = EBADMSG; // cli_errstr tells it
    if (cli_encryption_on(cli)) {
        DEBUG(0, "SMB decryption failed on incoming packet! Error %s\n", nt_errstr(status).c_str());
        cli->rw_error = CLI_RW_BAD_DECRYPT;
    }
    return stopped_responding(cli);
}

// Some servers send the client's own signature back with the refusal of a logon.
static bool is_reflected_signature(const cli_state *cli, const smb_view &reply) {
    const le_view request{cli->out_buf};
    return request.u8(8) == SMBsesssetupX && reply.flags2 & 0x0004 &&
           NT_STATUS_IS_ERR(reply.status) && request.u64(18) == reply.packet.u64(14);
}

static bool accept_reply(cli_state *cli, DATA_BLOB packet, uint32_t seqnum) {
    smb_view view;
    const bool whole = smb_parse(packet, view);
    if (!cli_check_sign_mac(cli, packet, seqnum + 1)) {
        if (!is_reflected_signature(cli, view)) {
            DEBUG(0, "SMB Signature verification failed on incoming packet!\n");
            return fail(cli, CLI_RW_BAD_SIG);
        }
        cli->rw_error = CLI_RW_BAD_SIG;
    }
    cli->last_error = whole ? view.status : NT_STATUS_INVALID_NETWORK_RESPONSE;
    cli->in_buf = std::move(packet);
    return whole;
}

static bool receive_reply(cli_state *cli) {
    for (;;) {
        DATA_BLOB packet;
        if (!receive_packet(cli, packet))
            return false;
        smb_view view;
        if (smb_parse(packet, view) && is_oplock_break(view)) {
            const NTSTATUS status = cli->oplock_handler(cli, view.words.u16(4), view.words.u8(7));
            if (status != NT_STATUS_OK) {
                cli_set_error(cli, status);
                return false;
            }
        } else if (const auto entry = cli->seqnum_list.find(view.mid);
                   entry != cli->seqnum_list.end()) {
            const cli_seqnum number = entry->second;
            if (!number.persistent) {
                cli->seqnum_list.erase(entry);
                start_time(cli); // the others under way have their own
            }
            return accept_reply(cli, std::move(packet), number.seqnum);
        } // else it comes late, for a request that was given up
        if (!wait_for(cli, EVHUB_FD_READ))
            return stopped_responding(cli);
    }
}

bool cli_receive_smb(cli_state *cli) {
    if (!may_block(cli))
        return false;
    if (receive_reply(cli))
        return true;
    cli->seqnum_list.clear(); // what still comes is for nobody
    return false;
}

bool cli_call(cli_state *cli, smb_request request) {
    return cli_send_smb(cli, std::move(request)) && cli_receive_smb(cli) && !cli_is_error(cli);
}

smb_view cli_reply(const cli_state *cli) {
    smb_view view;
    smb_parse(cli->in_buf, view);
    return view;
}

bool cli_session_call(cli_state *cli, std::span<const uint8_t> message) {
    if (!may_block(cli))
        return false;
    cli->rap_error_code = 0;
    (void)cli_next_mid(cli); // it uses one up
    smb_packet packet;
    packet.head.assign(message.begin(), message.end());
    if (!write_packet(cli, packet))
        return false;
    return read_packet(cli, cli->in_buf) || stopped_responding(cli);
}

bool cli_send_keepalive(cli_state *cli) {
    if (!cli->fd) {
        DEBUG(3, "cli_send_keepalive: fd == -1\n");
        return false;
    }
    if (!may_block(cli))
        return false;
    if (send_keepalive(cli->fd.get()))
        return true;
    DEBUG(0, "Error sending keepalive packet to client.\n");
    return fail(cli, CLI_RW_WRITE_ERROR);
}

bool cli_receive_smb_data(cli_state *cli, std::span<uint8_t> buffer) {
    if (!may_block(cli))
        return false;
    cli->rw_error = CLI_RW_OK;
    start_time(cli);
    while (!buffer.empty()) {
        const ssize_t got = recv(cli->fd.get(), buffer.data(), buffer.size(), MSG_DONTWAIT);
        if (got > 0) {
            buffer = buffer.subspan(size_t(got));
        } else if (got == 0 || (errno != EAGAIN && errno != EINTR)) {
            cli->rw_error = got == 0 ? CLI_RW_EOF : CLI_RW_READ_ERROR;
            return false;
        } else if (!wait_for(cli, EVHUB_FD_READ)) {
            return false;
        }
    }
    return true;
}
