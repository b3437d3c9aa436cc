#include "smb/async_smb.h"

#include "base/debug.h"
#include "evhub/async_sock.h"
#include "smb/exchange.h"

#include <cerrno>
#include <cmath>

constexpr uint8_t LOCKING_ANDX_OPLOCK_RELEASE = 2;
constexpr uint16_t OPLOCK_BREAK_MID = 0xFFFF;

bool cli_has_async_calls(const cli_state *cli) { return !cli->exchanges.empty(); }

// ---- the connection on the event loop

static void cli_smb_received(cli_state *cli);

// Reads for as long as somebody may get a reply, on the loop of the first of them.
static void watch(cli_state *cli) {
    const auto sent = std::ranges::find_if(
        cli->exchanges, [](auto *one) { return one->mid != 0 && !one->one_way; });
    evhub_context *ev = cli->fd && sent != cli->exchanges.end() ? (*sent)->ev : nullptr;
    if (ev == cli->reader_ev)
        return;
    hmem_free(std::exchange(cli->reader, nullptr));
    cli->reader_ev = ev;
    if (ev)
        cli->reader = _evhub_add_fd(
            ev, cli, cli->fd.get(), EVHUB_FD_READ,
            [cli](evhub_context *, evhub_fd *, uint16_t) { cli_smb_received(cli); },
            "cli_smb_received");
}

// A write that has begun may still watch the descriptor: it stays open until no request is left.
static void disconnect(cli_state *cli) {
    if (!cli->fd)
        return;
    shutdown(cli->fd.get(), SHUT_RDWR);
    cli->rw_error = CLI_RW_OK; // each request tells the reason
    cli->closing = std::move(cli->fd);
    cli->incoming = {};
    watch(cli);
    if (cli->exchanges.empty())
        cli->closing.reset();
}

void cli_end_requests(cli_state *cli, NTSTATUS status) {
    disconnect(cli);
    while (!cli->exchanges.empty())
        evhub_req_nterror(cli->exchanges.front()->req, status);
}

// Ends one request in each turn: whoever hears of it may free the connection.
static void end_next_request(cli_state *cli, size_t next, NTSTATUS status) {
    if (next >= cli->exchanges.size())
        return;
    const auto end_one = [cli, status](evhub_context *, evhub_immediate *) {
        if (cli->exchanges.empty())
            return;
        end_next_request(cli, 1, status);
        evhub_req_nterror(cli->exchanges.front()->req, status);
    };
    _evhub_schedule_immediate(cli->ending, cli->exchanges[next]->ev, end_one, "cli_state_notify");
}

void cli_connection_failed(cli_state *cli, NTSTATUS status) {
    disconnect(cli);
    end_next_request(cli, 0, status);
}

static void cli_smb_received(cli_state *cli) {
    const int error = cli->incoming.read(cli->fd.get());
    if (error == EAGAIN)
        return;
    if (error)
        return cli_connection_failed(cli, map_nt_error_from_unix(error));
    DATA_BLOB packet = cli->incoming.take();
    if (is_keepalive(packet))
        return;
    const NTSTATUS status = smb_open_packet(cli, packet);
    if (status != NT_STATUS_OK)
        return cli_connection_failed(cli, status);

    smb_view view;
    const bool whole = smb_parse(packet, view);
    const auto exchange = std::ranges::find(cli->exchanges, view.mid, &cli_exchange::mid);
    if (view.mid == 0 || exchange == cli->exchanges.end())
        return;
    if (view.mid == OPLOCK_BREAK_MID) {
        if (!whole || !is_oplock_break(view))
            return;
    } else if (!cli_check_sign_mac(cli, packet, (*exchange)->seqnum + 1)) {
        DEBUG(10, "cli_check_sign_mac failed\n");
        return cli_connection_failed(cli, NT_STATUS_ACCESS_DENIED);
    }
    (*exchange)->deliver(std::move(packet)); // the connection may be gone now
}

// ---- one multiplex id

cli_exchange::cli_exchange(cli_state *connection, evhub_req *request, evhub_context *context,
                           uint16_t multiplex_id)
    : cli(connection), req(request), ev(context), mid(multiplex_id), timeout_(cli->timeout) {
    start_time(timeval_current());
    cli->exchanges.push_back(this);
    watch(cli);
}

cli_exchange::~cli_exchange() {
    std::erase(cli->exchanges, this);
    watch(cli);
    if (cli->exchanges.empty())
        cli->closing.reset();
}

void cli_exchange::start_time(timeval now) {
    if (timeout_ == 0 || timeval_compare(evhub_req_endtime(req), end_) != 0)
        return;
    // Every write comes here for each request that waits, and a new timer has its price.
    if (std::abs(timeval_elapsed2(end_, now) * 1000 + timeout_) < timeout_ / 100.0)
        return;
    evhub_req_set_timeout(req, ev, uint32_t(timeout_));
    end_ = evhub_req_endtime(req);
}

void cli_exchange::deliver(DATA_BLOB received) {
    constexpr size_t most = 16; // that come while the request is still being written
    if (arrived_.size() == most)
        return cli_connection_failed(cli, NT_STATUS_INVALID_NETWORK_RESPONSE);
    arrived_.push_back(std::move(received));
    if (std::exchange(waiting_, false))
        evhub_req_resume(req);
}

void cli_exchange::await_resume() {
    packet = std::move(arrived_.front());
    arrived_.pop_front();
}

// What was numbered must reach the server whole, or it takes nothing that follows.
struct half_written {
    int fd;
    ~half_written() {
        if (fd != -1)
            shutdown(fd, SHUT_RDWR); // the reader finds the end and tells all others
    }
};

static evhub_task cli_packet_op(evhub_req *, evhub_context *, smb_packet &packet,
                                cli_exchange *exchange, std::vector<smb_request> chain) {
    cli_state *const cli = exchange->cli;
    NTSTATUS status = smb_check_requests(chain);
    if (status != NT_STATUS_OK)
        co_return status;
    exchange->sending = true;
    co_await evhub_turn(cli->outgoing);
    if (!cli->fd)
        co_return NT_STATUS_CONNECTION_INVALID;
    if (exchange->mid == 0) {
        exchange->mid = cli_next_mid(cli);
        exchange->seqnum = cli->signing.seqnum; // the next one: no old reply fits it
    }
    watch(cli); // whoever cannot get its replies out may read nothing
    const int fd = cli->fd.get();
    co_await evhub_ready(fd, EVHUB_FD_WRITE); // who gives up until then has used no number
    if (!cli->fd)
        co_return NT_STATUS_CONNECTION_INVALID;

    half_written unfinished{fd};
    status = smb_make_packet(cli, chain, exchange->mid, packet);
    if (status != NT_STATUS_OK) {
        DEBUG(0, "Error in encrypting client message: %s\n", nt_errstr(status).c_str());
        cli_connection_failed(cli, status);
        co_return status;
    }
    exchange->seqnum = packet.seqnum;

    iovec parts[] = {{packet.head.data(), packet.head.size()},
                     {const_cast<uint8_t *>(packet.data.data()), packet.data.size()}};
    for (std::span<iovec> left = parts; !left.empty();) {
        const ssize_t written = write_vector(fd, left, MSG_DONTWAIT);
        if (written > 0) {
            iov_advance(left, size_t(written));
            const timeval now = timeval_current();
            for (cli_exchange *one : cli->exchanges) // those that wait behind it, too
                if (one->sending)
                    one->start_time(now);
        } else if (written == -1 && (errno == EAGAIN || errno == EINTR)) {
            co_await evhub_ready(fd, EVHUB_FD_WRITE);
        } else {
            status = map_nt_error_from_unix(errno);
            cli_connection_failed(cli, status);
            co_return status;
        }
    }
    exchange->sending = false;
    unfinished.fd = -1;
    co_return NT_STATUS_OK;
}

evhub_req *cli_packet_send(HMEM_CTX *ctx, evhub_context *ev, cli_exchange *exchange,
                           std::vector<smb_request> chain) {
    return evhub_run(ctx, ev, cli_packet_op, exchange, std::move(chain));
}

NTSTATUS cli_packet_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }

// ---- one round trip

struct cli_smb_state {
    cli_state *cli = nullptr;
    std::vector<smb_writer> sent = {}; // the words of each command
    DATA_BLOB packet = {};             // the reply
};

static bool gets_no_reply(const smb_request &request) {
    constexpr uint8_t commands[] = {SMBtranss, SMBtranss2, SMBnttranss, SMBntcancel};
    const le_view words{request.words};
    return std::ranges::count(commands, request.command) != 0 ||
           (request.command == SMBlockingX && words.size() == 16 &&
            words.u8(6) == LOCKING_ANDX_OPLOCK_RELEASE);
}

static evhub_task cli_smb_op(evhub_req *req, evhub_context *ev, cli_smb_state &state,
                             cli_state *cli, std::vector<smb_request> chain) {
    if (!cli->fd)
        co_return NT_STATUS_CONNECTION_INVALID;
    state.cli = cli;
    for (const smb_request &request : chain)
        state.sent.push_back(request.words);

    cli_exchange exchange(cli, req, ev);
    exchange.one_way = !chain.empty() && gets_no_reply(chain.back());
    evhub_child write = cli_packet_send(req, ev, &exchange, std::move(chain));
    co_await write;
    const NTSTATUS status = cli_packet_recv(write);
    write.reset();
    if (status != NT_STATUS_OK || exchange.one_way)
        co_return status;
    co_await exchange;
    state.packet = std::move(exchange.packet);
    co_return NT_STATUS_OK;
}

evhub_req *cli_smb_chain_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                              std::vector<smb_request> requests) {
    return evhub_run(ctx, ev, cli_smb_op, cli, std::move(requests));
}

evhub_req *cli_smb_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, smb_request request) {
    std::vector<smb_request> chain;
    chain.push_back(std::move(request));
    return cli_smb_chain_send(ctx, ev, cli, std::move(chain));
}

NTSTATUS cli_smb_recv(evhub_req *req, size_t min_words, smb_view &reply, size_t member) {
    NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (status != NT_STATUS_OK)
        return status;
    const auto &state = evhub_req_data<cli_smb_state>(req);
    if (state.packet.empty())
        return NT_STATUS_OK;
    status = smb_parse_member(state.packet, member, state.sent.size(), reply);
    return status != NT_STATUS_OK           ? status
           : NT_STATUS_IS_ERR(reply.status) ? reply.status
           : reply.word_count < min_words   ? NT_STATUS_INVALID_NETWORK_RESPONSE
                                            : NT_STATUS_OK;
}

NTSTATUS cli_smb_status(evhub_req *req) {
    smb_view ignored;
    return cli_smb_recv(req, 0, ignored);
}

cli_state *cli_smb_connection(evhub_req *req) { return evhub_req_data<cli_smb_state>(req).cli; }
le_view cli_smb_sent_words(evhub_req *req, size_t member) {
    return {evhub_req_data<cli_smb_state>(req).sent.at(member)};
}

static evhub_task refuse_op(evhub_req *, evhub_context *, cli_smb_state &, NTSTATUS status) {
    co_return status;
}

evhub_req *cli_smb_refuse(HMEM_CTX *ctx, evhub_context *ev, NTSTATUS status) {
    return evhub_run(ctx, ev, refuse_op, status);
}

// ---- echo

static evhub_task cli_echo_op(evhub_req *req, evhub_context *ev, cli_state *cli, uint16_t count,
                              DATA_BLOB data) {
    if (!cli->fd)
        co_return NT_STATUS_CONNECTION_INVALID;
    cli_exchange exchange(cli, req, ev);
    std::vector<smb_request> chain(1);
    chain[0].command = SMBecho;
    chain[0].words.u16(count);
    chain[0].bytes.raw(data);
    evhub_child write = cli_packet_send(req, ev, &exchange, std::move(chain));
    co_await write;
    const NTSTATUS status = cli_packet_recv(write);
    write.reset();
    if (status != NT_STATUS_OK)
        co_return status;
    while (count-- > 0) {
        co_await exchange;
        smb_view reply;
        if (!smb_parse(exchange.packet, reply))
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
        if (NT_STATUS_IS_ERR(reply.status))
            co_return reply.status;
        if (!std::ranges::equal(reply.bytes.bytes, data))
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
    }
    co_return NT_STATUS_OK;
}

evhub_req *cli_echo_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t count,
                         std::span<const uint8_t> data) {
    return evhub_run(ctx, ev, cli_echo_op, cli, count, DATA_BLOB(data.begin(), data.end()));
}

NTSTATUS cli_echo_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }

NTSTATUS cli_echo(cli_state *cli, uint16_t count, std::span<const uint8_t> data) {
    return cli_sync_with(cli, cli_echo_send, cli_echo_recv, count, data);
}

// ---- oplocks

struct cli_oplock_break_state {
    uint16_t fnum = 0;
    uint8_t level = 0;
};

static evhub_task cli_oplock_break_op(evhub_req *req, evhub_context *ev,
                                      cli_oplock_break_state &state, cli_state *cli) {
    if (!cli->fd)
        co_return NT_STATUS_CONNECTION_INVALID;
    cli_exchange exchange(cli, req, ev, OPLOCK_BREAK_MID);
    co_await exchange;
    smb_view view;
    if (!smb_parse(exchange.packet, view))
        co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
    state = {view.words.u16(4), view.words.u8(7)};
    co_return NT_STATUS_OK;
}

evhub_req *cli_smb_oplock_break_waiter_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli) {
    return evhub_run(ctx, ev, cli_oplock_break_op, cli);
}

NTSTATUS cli_smb_oplock_break_waiter_recv(evhub_req *req, uint16_t &fnum, uint8_t &level) {
    const NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (status != NT_STATUS_OK)
        return status;
    const auto &state = evhub_req_data<cli_oplock_break_state>(req);
    fnum = state.fnum;
    level = state.level;
    return NT_STATUS_OK;
}

void cli_oplock_handler(cli_state *cli, cli_oplock_fn handler) {
    cli->oplock_handler = std::move(handler);
}

evhub_req *cli_oplock_ack_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                               uint8_t level) {
    smb_request request{.command = SMBlockingX};
    request.words.u16(0xFF).u16(0).u16(fnum).u8(LOCKING_ANDX_OPLOCK_RELEASE).u8(level).zeros(8);
    return cli_smb_send(ctx, ev, cli, std::move(request));
}

NTSTATUS cli_oplock_ack_recv(evhub_req *req) { return cli_smb_status(req); }

NTSTATUS cli_oplock_ack(cli_state *cli, uint16_t fnum, uint8_t level) {
    return cli_sync_with(cli, cli_oplock_ack_send, cli_oplock_ack_recv, fnum, level);
}
