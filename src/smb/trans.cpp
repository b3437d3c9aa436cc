/*
 * Sends SMBtrans, SMBtrans2 and SMBnttrans requests and puts their replies together, on an event
 * loop or by calls that block. Either way check_request comes first, trans_packets cuts the
 * request to max_buffer_size, and trans_collector gathers the pieces of the reply until both
 * totals are reached. If the first packet does not hold everything, a reply must come before the
 * rest is sent. trans_op does all this in one coroutine; cli_send_trans and cli_receive_trans
 * split it and are linked by sent_mid and sent_command in the cli_state.
 */
#include "smb/trans.h"

#include "base/debug.h"
#include "smb/exchange.h"

#include <map>

// ---- requests

namespace {

// The packets of one transaction, in their order. The old form, of calls that block, leaves more
// room and places the blocks differently.
class trans_packets {
  public:
    // Only a reference is kept, so the request must outlive this object.
    trans_packets(const cli_state *connection, const trans_request &whole, bool old_form)
        : cli(connection), request(whole), old(old_form) {}

    smb_request next();
    // True from the start for a request without parameters and data, which still needs its first
    // packet. So next() is called once before this is asked.
    bool done() const {
        return params_sent == request.params.size() && data_sent == request.data.size();
    }

  private:
    const cli_state *const cli;
    const trans_request &request;
    const bool old;
    bool first = true;
    size_t params_sent = 0, data_sent = 0;
};

} // namespace

// Outside SMBnttrans the sizes go out in 16 bits, where 65536 would become 0. With 13 setup words
// the longest first packet has 19 + 13 = 32 words.
static NTSTATUS check_request(const trans_request &request) {
    const size_t params = request.params.size(), data = request.data.size();
    if (request.command != SMBnttrans &&
        std::max({params, data, size_t{request.max_params}, size_t{request.max_data}}) > 0xFFFF) {
        DEBUG(3, "Attempt to send invalid trans2 request (setup %u, params %u/%u, data %u/%u)\n",
              unsigned(request.setup.size()), unsigned(params), request.max_params, unsigned(data),
              request.max_data);
        return NT_STATUS_INVALID_PARAMETER;
    }
    return request.setup.size() > 13 ? NT_STATUS_INVALID_PARAMETER : NT_STATUS_OK;
}

smb_request trans_packets::next() {
    const bool nt = request.command == SMBnttrans, unicode = cli_ucs2(cli);
    const size_t setup = first ? request.setup.size() : 0;
    // Must agree with the words written further down, because params_at is reckoned from it
    // beforehand. A first SMBnttrans has 3 bytes, eight 32-bit numbers and 3 more bytes before the
    // setup: 38 bytes, 19 words.
    const size_t word_count = nt                             ? (first ? 19 : 18) + setup
                              : first                        ? 14 + setup
                              : request.command == SMBtrans2 ? 9
                                                             : 8;
    // The secondary command is the next code after the primary: SMBtrans2 is 0x32, its secondary
    // 0x33.
    smb_request packet{.command = uint8_t(first ? request.command : request.command + 1)};
    smb_writer &words = packet.words, &bytes = packet.bytes;

    size_t name = 0;
    if (first && request.command == SMBtrans) {
        if (!old)
            bytes.zeros(1);
        if (request.name)
            name = old ? smb_bytes_push_str(bytes, unicode, *request.name)
                       : append_wire_string(bytes, unicode, *request.name);
    } else if (first && request.command == SMBtrans2) {
        bytes.zeros(1).u8('D').u8(' ');
    } else if (first && old) {
        bytes.zeros(3);
    }

    // A new-form SMBtrans2 with one setup word has 15 words, so 39 + 30 = 69 are taken and a
    // buffer of 16644 leaves 16575. The parameters then start at 35 + 30 + 3 = 68.
    const size_t taken = old ? 500 + 2 * setup : 39 + 2 * word_count + name;
    const size_t room = cli->max_buffer_size > taken ? cli->max_buffer_size - taken : 0;
    const auto params =
        request.params.subspan(params_sent, std::min(room, request.params.size() - params_sent));
    // Data gets what the parameters leave: with room for 1000, 600 of parameters and 700 of data,
    // the first packet takes 600 and 400, the next the other 300.
    const auto data = request.data.subspan(
        data_sent, std::min(room - params.size(), request.data.size() - data_sent));
    const size_t params_at = 35 + 2 * word_count + bytes.size(); // from the SMB header on
    // Without room no packet would carry anything, done() would stay false and the senders would
    // loop.
    if (room == 0)
        bytes.fail();
    bytes.raw(params);
    // The data stays outside bytes and follows them on the wire, hence its offset of params_at
    // plus the size of the parameters.
    packet.data = data;

    const auto number = [&](size_t value) {
        nt ? words.u32(uint32_t(value)) : words.u16(uint16_t(value));
    };
    if (nt && first)
        words.u8(request.max_setup).u16(old ? request.flags & 0xFF : 0);
    else if (nt)
        words.zeros(3);
    number(request.params.size());
    number(request.data.size());
    if (first) {
        number(request.max_params);
        number(request.max_data);
        if (!nt)
            words.u8(request.max_setup).u8(0).u16(request.flags).zeros(6);
    }
    number(params.size());
    number(params_at);
    if (!first)
        number(params_sent);
    number(data.size());
    number(params_at + params.size());
    if (!first)
        number(data_sent);
    if (first) {
        words.u8(uint8_t(setup));
        nt ? words.u16(request.function) : words.u8(0);
        for (uint16_t word : request.setup)
            words.u16(word);
    } else if (nt) {
        words.zeros(1);
    } else if (request.command == SMBtrans2) {
        words.u16(request.fid);
    }

    DEBUG(10,
          "num_setup=%u, max_setup=%u, param_total=%u, this_param=%u, max_param=%u, data_total=%u, "
          "this_data=%u, max_data=%u, param_offset=%u, param_disp=%u, data_disp=%u\n",
          unsigned(setup), request.max_setup, unsigned(request.params.size()),
          unsigned(params.size()), request.max_params, unsigned(request.data.size()),
          unsigned(data.size()), request.max_data, unsigned(params_at), unsigned(params_sent),
          unsigned(data_sent));
    // Advanced only now, because the displacements written above are the amounts sent before this
    // packet.
    params_sent += params.size();
    data_sent += data.size();
    first = false;
    return packet;
}

// ---- replies

namespace {

constexpr uint32_t MAX_BLOCK = 16 << 20; // where the caller sets no limit

struct trans_block { // comes in pieces, in any order
    uint32_t max;    // what the caller takes
    std::optional<uint32_t> total = {};
    std::map<uint64_t, DATA_BLOB> pieces = {};
    size_t received = 0;

    // An empty total equals no number, so a block is incomplete until the first packet has come; a
    // total of 0 then completes it at once.
    bool complete() const { return received == total; }
    // Pieces never overlap, so the one with the highest start also ends last.
    uint64_t end() const {
        return pieces.empty() ? 0 : pieces.rbegin()->first + pieces.rbegin()->second.size();
    }
    bool add(uint64_t at, std::span<const uint8_t> piece); // false: not beside the others
    DATA_BLOB join() const {
        DATA_BLOB whole;
        whole.reserve(received);
        for (const auto &[at, piece] : pieces)
            data_blob_append(whole, piece);
        return whole;
    }
};

class trans_collector {
  public:
    trans_collector(uint8_t of, uint32_t max_params, uint32_t max_data, bool old_form)
        : nt(of == SMBnttrans), old(old_form), params{max_params}, data{max_data} {}

    NTSTATUS add(const smb_view &reply);
    bool complete() const { return params.complete() && data.complete(); }
    trans_reply join() const { return {params.join(), data.join()}; }

  private:
    const bool nt, old;
    trans_block params, data;

    bool add_piece(trans_block &block, const smb_view &reply, uint32_t total, uint32_t length,
                   uint32_t offset, uint32_t displacement) const;
};

} // namespace

// Needs total to be set. With 0 to 99 and 200 to 299 present, 100 bytes at 100 fit exactly, while
// 100 at 150 end at 250 and run into the next piece. A duplicate fails in the same way. The piece
// is copied, so the block does not depend on the packet.
bool trans_block::add(uint64_t at, std::span<const uint8_t> piece) {
    const uint64_t end = at + piece.size();
    const auto next = pieces.lower_bound(at);
    if (end > *total || (next != pieces.end() && end > next->first))
        return false;
    if (next != pieces.begin())
        if (const auto &[begin, bytes] = *std::prev(next); begin + bytes.size() > at)
            return false;
    pieces.emplace_hint(next, at, DATA_BLOB(piece.begin(), piece.end()));
    received += piece.size();
    return true;
}

// The first packet tells the total. Old servers may lower it later on.
bool trans_collector::add_piece(trans_block &block, const smb_view &reply, uint32_t total,
                                uint32_t length, uint32_t offset, uint32_t displacement) const {
    // A higher total in a later packet leaves the first one standing: the old form ignores it, the
    // new form refuses it below.
    if (!block.total || (old && total < *block.total))
        block.total = total;
    // A lowered total must still cover the pieces that are already here.
    if (*block.total > block.max || *block.total < block.end() || (!old && total > *block.total))
        return false;
    // An empty piece is normal, for instance when a packet brings only data. The old form then
    // ignores its offset and displacement, the new one still checks them.
    if (length == 0)
        return old || (offset <= reply.packet.size() && displacement <= total);
    // The length is not 0 here, so an empty part means that the piece could not be taken from the
    // packet.
    const auto piece = reply.packet.part(offset, length);
    return !piece.empty() && (old || uint64_t{displacement} + length <= total) &&
           block.add(displacement, piece);
}

NTSTATUS trans_collector::add(const smb_view &reply) {
    // Byte 18 holds the number of setup words in the short form, and they must be there too: two
    // of them ask for 12 words.
    if (reply.word_count < (nt ? 18u : 10u + reply.words.u8(18)))
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    uint32_t n[8]; // both totals, then length, place and displacement of either piece
    // The long form has 32-bit numbers from byte 3 on, so n[7] is at 31. The short form has 16-bit
    // ones with a reserved word after the totals, so n[1] is at 2, n[2] at 6 and n[7] at 16.
    for (size_t i = 0; i < 8; i++)
        n[i] = nt ? reply.words.u32(3 + 4 * i) : reply.words.u16(2 * (i < 2 ? i : i + 1));

    // add_piece ignores a total above the first one in the old form, so an excessive total in a
    // later packet is refused here.
    for (const bool is_data : {false, true})
        if (old && n[is_data] > MAX_BLOCK) {
            DEBUG(0, "cli_receive_nt_trans: %s buffer too large %u\n", is_data ? "data" : "param",
                  n[is_data]);
            return NT_STATUS_INVALID_NETWORK_RESPONSE;
        }
    const size_t before = params.received + data.received;
    const char *fault = nullptr;
    if (!add_piece(params, reply, n[0], n[2], n[3], n[4]))
        fault = old ? "Param" : "params";
    else if (!add_piece(data, reply, n[1], n[5], n[6], n[7]))
        fault = old ? "Data" : "data";
    // Whoever brings nothing while something is missing would never come to an end.
    const bool idle = params.received + data.received == before && !complete();
    // A reply with both totals 0 brings nothing either, but it is complete and therefore not idle.
    if (!fault && !idle)
        return NT_STATUS_OK;
    if (fault && old)
        DEBUG(1, "%s overflow in cli_receive_%strans\n", fault, nt ? "nt_" : "");
    else if (fault)
        DEBUG(10, "Pulling %s failed: NT_STATUS_INVALID_NETWORK_RESPONSE\n", fault);
    return NT_STATUS_INVALID_NETWORK_RESPONSE;
}

// ---- on an event loop

static evhub_task trans_op(evhub_req *req, evhub_context *ev, trans_reply &whole, cli_state *cli,
                           trans_request request) {
    const NTSTATUS sound = check_request(request);
    if (sound != NT_STATUS_OK)
        co_return sound;
    if (!cli->fd)
        co_return NT_STATUS_CONNECTION_INVALID;
    // The request lives in the coroutine as a parameter, which keeps the reference in packets
    // valid across each wait.
    trans_packets packets(cli, request, false);
    trans_collector reply(request.command, request.max_params, request.max_data, false);
    cli_exchange exchange(cli, req, ev);
    smb_view view;
    // Runs once even if there is nothing to carry. Only after the first of several packets does it
    // wait for the server; the others go out one after another.
    for (bool first = true; first || !packets.done(); first = false) {
        std::vector<smb_request> packet(1, packets.next());
        evhub_child write = cli_packet_send(req, ev, &exchange, std::move(packet));
        co_await write;
        const NTSTATUS written = cli_packet_recv(write);
        write.reset();
        if (written != NT_STATUS_OK)
            co_return written;
        if (!first || packets.done())
            continue;
        co_await exchange; // "go on"
        if (!smb_parse(exchange.packet, view))
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
        if (NT_STATUS_IS_ERR(view.status))
            co_return view.status;
        // The reply that lets the rest go out must have no words and no bytes.
        if (view.word_count != 0 || view.bytes.size() != 0)
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
    }

    NTSTATUS result = NT_STATUS_OK;
    do {
        co_await exchange;
        if (!smb_parse(exchange.packet, view))
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
        // These two statuses come with data that was cut to the caller's limits, so reading goes
        // on. Only NT_STATUS_BUFFER_TOO_SMALL is kept as the result; after DOS_MORE_DATA the
        // caller gets NT_STATUS_OK.
        if (NT_STATUS_IS_ERR(view.status) && view.status != NT_STATUS_BUFFER_TOO_SMALL &&
            view.status != DOS_MORE_DATA)
            co_return view.status;
        if (view.status == NT_STATUS_BUFFER_TOO_SMALL)
            result = view.status;
        const NTSTATUS added = reply.add(view);
        // If the server sends NT_STATUS_BUFFER_TOO_SMALL without a usable body, the caller learns
        // that status and not the complaint about the format; whole is left unfilled.
        if (added != NT_STATUS_OK)
            co_return result == NT_STATUS_OK ? added : result;
    } while (!reply.complete());
    whole = reply.join();
    co_return result;
}

// Parameters and data are spans, so moving the request does not copy their bytes; the caller must
// keep them until the request has ended.
evhub_req *cli_trans_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, trans_request request) {
    return evhub_run(ctx, ev, trans_op, cli, std::move(request));
}

// The reply is moved out, so it can be fetched once. On other statuses the caller's reply is left
// as it was.
NTSTATUS cli_trans_recv(evhub_req *req, trans_reply &reply) {
    const NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (status == NT_STATUS_OK || status == NT_STATUS_BUFFER_TOO_SMALL)
        reply = std::move(evhub_req_data<trans_reply>(req));
    return status;
}

NTSTATUS cli_trans(cli_state *cli, const trans_request &request, trans_reply &reply) {
    return cli_sync_with(cli, cli_trans_send, cli_into(cli_trans_recv, reply), request);
}

// ---- by calls that block

bool cli_send_trans(cli_state *cli, const trans_request &request) {
    // Returns true once the whole request is out; cli_receive_trans must then follow, before
    // another request changes sent_mid.
    if (const NTSTATUS sound = check_request(request); sound != NT_STATUS_OK) {
        cli_set_error(cli, sound);
        return false;
    }
    trans_packets packets(cli, request, true);
    if (!cli_send_smb(cli, packets.next()))
        return false;
    const uint16_t mid = cli->sent_mid;
    // Several packets and replies share this mid, so its sequence number is kept until it is
    // removed, below on failure or at the end of cli_receive_trans.
    cli_state_seqnum_persistent(cli, mid);
    bool going_on = packets.done() || (cli_receive_smb(cli) && !cli_is_error(cli));
    while (going_on && !packets.done()) {
        smb_request next = packets.next();
        // The server matches secondary packets to the first by the mid, so they must not get a new
        // one.
        next.mid = mid;
        going_on = cli_send_smb(cli, std::move(next));
    }
    if (!going_on)
        cli_state_seqnum_remove(cli, mid);
    return going_on;
}

// This code has warning severity, which NT_STATUS_IS_ERR does not count as an error, so refused()
// has to name it.
constexpr NTSTATUS STOPPED_ON_SYMLINK{0x8000002D};

// Does the reply's status leave anything to be read?
static bool refused(const cli_state *cli, uint8_t command, bool first) {
    const NTSTATUS status = cli_nt_error(cli);
    if (command == SMBnttrans)
        return cli_is_error(cli) && status != NT_STATUS_BUFFER_TOO_SMALL &&
               cli->last_error != DOS_MORE_DATA;
    // NT_STATUS_MORE_PROCESSING_REQUIRED has error severity, but its reply carries a body that the
    // caller needs.
    if (NT_STATUS_IS_ERR(status))
        return status != NT_STATUS_MORE_PROCESSING_REQUIRED;
    return first && (status == STATUS_NO_MORE_FILES || status == STOPPED_ON_SYMLINK);
}

bool cli_receive_trans(cli_state *cli, trans_reply &reply) {
    const uint16_t mid = cli->sent_mid;
    uint8_t command = cli->sent_command;
    // After a long request the last command sent was the secondary one, 0x33 for SMBtrans2, while
    // replies bear the primary, 0x32.
    if (command != SMBtrans && command != SMBtrans2 && command != SMBnttrans)
        command--; // that of the last secondary request
    // Emptied first and filled only at the end, so after a failure the caller finds no partial
    // reply.
    reply = {};
    trans_collector collector(command, MAX_BLOCK, MAX_BLOCK, true);
    bool sound = true;
    for (bool first = true; sound && !collector.complete(); first = false) {
        sound = cli_receive_smb(cli);
        if (!sound)
            break;
        const smb_view view = cli_reply(cli);
        if (view.command != command) {
            DEBUG(0, "Expected %s response, got command 0x%02x\n",
                  command == SMBtrans    ? "SMBtrans"
                  : command == SMBtrans2 ? "SMBtrans2"
                                         : "SMBnttrans",
                  view.command);
            cli_set_error(cli, NT_STATUS_INVALID_NETWORK_RESPONSE);
            sound = false;
        } else if (refused(cli, command, first)) {
            sound = false;
        } else if (const NTSTATUS added = collector.add(view); added != NT_STATUS_OK) {
            cli_set_error(cli, added);
            sound = false;
        }
    }
    // Reached on success and on each failure, since the loop is left by break and not by return;
    // otherwise the number kept for this mid would stay behind.
    cli_state_seqnum_remove(cli, mid);
    if (sound)
        reply = collector.join();
    return sound;
}
