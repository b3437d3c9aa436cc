#include "rpc/cli_pipe.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "base/time.h"
#include "evhub/evhub_task.h"
#include "ndr/ndr_error.h"
#include "ndr/rpc_hdr.h"

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

enum : uint8_t { RPC_FLG_FIRST = 1, RPC_FLG_LAST = 2 };

static constexpr uint32_t auth_context = 1;          // we have one per connection
static constexpr size_t max_reply_size = 0x10000000; // of all fragments together

std::string rpccli_peer_text(const rpc_pipe_client *client) { return "host " + client->desthost; }

static uint32_t next_call_id() {
    static uint32_t call_id = 0;
    return ++call_id;
}

// The transport limits the time of each piece only, and a server may send ever smaller ones.
static void limit_time(evhub_req *req, evhub_context *ev, const rpc_pipe_client *client) {
    const unsigned time = client->call_timeout;
    evhub_req_set_endtime(req, ev, timeval_current_ofs(time / 1000, time % 1000 * 1000));
}

static std::span<uint8_t> written(prs_buffer &ps) { return ps.buffer.first(ps.offset); }

struct packet_reader : prs_buffer { // of bytes that stay where they are
    explicit packet_reader(std::span<uint8_t> packet) {
        unmarshalling = UNMARSHALL;
        prs_give_memory(*this, packet);
    }
};

// The header stands at the front but tells the length of all: it is written last.
static bool write_header(prs_buffer &ps, uint8_t type, uint8_t flags, uint32_t call_id,
                         size_t auth_length, size_t to_come = 0) {
    const uint32_t end = ps.offset;
    const size_t length = end + to_come;
    if (length > UINT16_MAX)
        return false;
    RPC_HDR hdr;
    init_rpc_hdr(hdr, type, flags, call_id, uint16_t(length), uint16_t(auth_length));
    ps.offset = 0;
    return smb_io_rpc_hdr("hdr", hdr, ps, 0) && prs_set_offset(ps, end);
}

static bool write_verifier_header(prs_buffer &ps, const cli_pipe_auth_data &auth, size_t padding) {
    RPC_HDR_AUTH verifier;
    init_rpc_hdr_auth(verifier, auth.wire_type(), auth.auth_level, uint8_t(padding), auth_context);
    return smb_io_rpc_hdr_auth("hdr_auth", verifier, ps, 0);
}

// ---- the answer to one packet

struct rpc_answer {
    DATA_BLOB data; // of a call the results; of a bind the packets themselves
    bool big_endian = false;
};

static NTSTATUS parse_rpc_header(const rpc_pipe_client *client, std::span<uint8_t> packet,
                                 RPC_HDR &hdr) {
    packet_reader ps(packet);
    if (!smb_io_rpc_hdr("rpc_hdr   ", hdr, ps, 0)) {
        LOG(0, "get_current_pdu: Failed to unmarshall RPC_HDR.\n");
        return NT_STATUS_BUFFER_TOO_SMALL;
    }
    if (hdr.frag_len > client->max_recv_frag) {
        LOG(0, "cli_pipe_get_current_pdu: Server sent fraglen %d, we only allow %d\n", hdr.frag_len,
            client->max_recv_frag);
        return NT_STATUS_BUFFER_TOO_SMALL;
    }
    return hdr.frag_len < RPC_HEADER_LEN ? NT_STATUS_BUFFER_TOO_SMALL : NT_STATUS_OK;
}

// Checks the signature of a response and decrypts it in place. The padding stands behind the data.
static NTSTATUS verify_response(const rpc_pipe_client *client, const RPC_HDR &hdr,
                                std::span<uint8_t> packet, size_t &padding) {
    cli_pipe_auth_data &auth = *client->auth;
    const std::string peer = rpccli_peer_text(client);
    padding = 0;
    if (hdr.auth_len > hdr.frag_len)
        return NT_STATUS_INVALID_PARAMETER;
    if (auth.auth_type == PIPE_AUTH_TYPE_NONE) {
        if (hdr.auth_len == 0)
            return NT_STATUS_OK;
        LOG(3, "cli_pipe_validate_rpc_response: Connection to %s - got non-zero auth len %u.\n",
            peer.c_str(), hdr.auth_len);
        return NT_STATUS_INVALID_PARAMETER;
    }
    if (auth.signature_size() == 0)
        return NT_STATUS_OK;
    const bool schannel = auth.auth_type == PIPE_AUTH_TYPE_SCHANNEL;
    const char *who = schannel ? "cli_pipe_verify_schannel" : "cli_pipe_verify_ntlmssp";
    if (hdr.auth_len < auth.signature_size()) {
        LOG(0, "%s: auth_len %u.\n", who, hdr.auth_len);
        return NT_STATUS_INVALID_PARAMETER;
    }

    constexpr size_t before = RPC_HEADER_LEN + RPC_HDR_RESP_LEN, max_signature = 56;
    if (hdr.auth_len > max_signature || packet.size() < before + RPC_HDR_AUTH_LEN + hdr.auth_len) {
        LOG(0, "%s: auth_len %u is too large.\n", who, hdr.auth_len);
        return schannel ? NT_STATUS_INVALID_PARAMETER : NT_STATUS_BUFFER_TOO_SMALL;
    }
    const size_t size = packet.size() - hdr.auth_len; // what is signed
    const auto body = packet.subspan(before, size - before - RPC_HDR_AUTH_LEN);
    const uint8_t *verifier = packet.data() + size - RPC_HDR_AUTH_LEN;
    if (body.size() % 4 != 0)
        return NT_STATUS_BUFFER_TOO_SMALL;
    if (const uint8_t type = verifier[offsetof(RPC_HDR_AUTH, auth_type)];
        schannel && type != auth.wire_type()) { // nothing signs it there
        LOG(0, "%s: Invalid auth info %d on schannel\n", who, type);
        return NT_STATUS_BUFFER_TOO_SMALL;
    }
    const NTSTATUS status = auth.unprotect(body, packet.first(size), packet.subspan(size));
    if (status != NT_STATUS_OK && schannel) {
        LOG(3, "%s: failed to decode PDU Connection to %s (%s).\n", who, peer.c_str(),
            nt_errstr(status).c_str());
        return NT_STATUS_INVALID_PARAMETER;
    }
    if (status != NT_STATUS_OK) {
        LOG(0, "%s: %s packet from %s. Error was %s.\n", who,
            auth.auth_level == DCERPC_AUTH_LEVEL_PRIVACY ? "failed to unseal"
                                                         : "check signing failed on",
            peer.c_str(), nt_errstr(status).c_str());
        return NT_STATUS_INVALID_NETWORK_RESPONSE; // `status` would read as the server's refusal
    }
    padding = verifier[offsetof(RPC_HDR_AUTH, auth_pad_len)];
    return padding > body.size() ? NT_STATUS_BUFFER_TOO_SMALL : NT_STATUS_OK;
}

// The data of one whole fragment.
static NTSTATUS cli_pipe_validate_current_pdu(rpc_pipe_client *client, RPC_HDR &hdr,
                                              std::span<uint8_t> packet, uint8_t expected,
                                              std::span<const uint8_t> &data, uint32_t &hint) {
    const std::string peer = rpccli_peer_text(client);
    if (packet.size() != hdr.frag_len) {
        LOG(5, "cli_pipe_validate_current_pdu: incorrect pdu length %zu, expected %u\n",
            packet.size(), hdr.frag_len);
        return NT_STATUS_INVALID_PARAMETER;
    }
    packet_reader ps(packet);
    prs_set_endian_data(ps, hdr.pack_type[0] == 0);
    ps.offset = RPC_HEADER_LEN;
    RPC_HDR_RESP response;
    RPC_HDR_FAULT fault;

    switch (hdr.pkt_type) {
    case DCERPC_PKT_RESPONSE:
    case DCERPC_PKT_BIND_ACK:
    case DCERPC_PKT_ALTER_RESP:
        break;
    case DCERPC_PKT_BIND_NAK:
        LOG(1, "cli_pipe_validate_current_pdu: Bind NACK received from %s!\n", peer.c_str());
        return NT_STATUS_NETWORK_ACCESS_DENIED;
    case DCERPC_PKT_FAULT:
        if (!smb_io_rpc_hdr_resp("rpc_hdr_resp", response, ps, 0)) {
            LOG(5, "cli_pipe_validate_current_pdu: failed to unmarshal RPC_HDR_RESP.\n");
            return NT_STATUS_BUFFER_TOO_SMALL;
        }
        if (!smb_io_rpc_hdr_fault("fault", fault, ps, 0)) {
            LOG(5, "cli_pipe_validate_current_pdu: failed to unmarshal RPC_HDR_FAULT.\n");
            return NT_STATUS_BUFFER_TOO_SMALL;
        }
        LOG(1, "cli_pipe_validate_current_pdu: RPC fault code %s received from %s!\n",
            dcerpc_errstr(fault.status).c_str(), peer.c_str());
        client->answered = true;
        return fault.status ? NTSTATUS(fault.status) : NT_STATUS_UNSUCCESSFUL;
    default:
        LOG(0, "cli_pipe_validate_current_pdu: unknown packet type %u received from %s!\n",
            hdr.pkt_type, peer.c_str());
        return NT_STATUS_INVALID_INFO_CLASS;
    }
    if (hdr.pkt_type != expected) {
        LOG(3,
            "cli_pipe_validate_current_pdu: Connection to %s got an unexpected RPC packet type - "
            "%u, not %u\n",
            peer.c_str(), hdr.pkt_type, expected);
        return NT_STATUS_INVALID_INFO_CLASS;
    }
    data = packet;
    if (hdr.pkt_type == DCERPC_PKT_BIND_ACK && !(hdr.flags & RPC_FLG_LAST)) {
        LOG(5, "cli_pipe_validate_current_pdu: bug in server (AS/U?), setting fragment first/last "
               "ON.\n");
        hdr.flags |= RPC_FLG_FIRST | RPC_FLG_LAST;
    }
    if (hdr.pkt_type != DCERPC_PKT_RESPONSE)
        return NT_STATUS_OK;

    if (!smb_io_rpc_hdr_resp("rpc_hdr_resp", response, ps, 0)) {
        LOG(5, "cli_pipe_validate_current_pdu: failed to unmarshal RPC_HDR_RESP.\n");
        return NT_STATUS_BUFFER_TOO_SMALL;
    }
    size_t padding;
    const NTSTATUS status = verify_response(client, hdr, packet, padding);
    if (status != NT_STATUS_OK)
        return status;
    const size_t behind = padding + (hdr.auth_len ? RPC_HDR_AUTH_LEN + hdr.auth_len : 0);
    data = data.subspan(ps.offset);
    if (data.size() < behind)
        return NT_STATUS_BUFFER_TOO_SMALL;
    data = data.first(data.size() - behind);
    hint = response.alloc_hint;
    LOG(10, "cli_pipe_validate_current_pdu: got pdu len %zu, data_len %zu, ss_len %zu\n",
        packet.size(), data.size(), padding);
    return NT_STATUS_OK;
}

// Reads the rest of a fragment of that size.
static evhub_req *fill_send(HMEM_CTX *ctx, evhub_context *ev, rpc_cli_transport *transport,
                            DATA_BLOB &fragment, size_t size) {
    const size_t have = fragment.size();
    fragment.resize(size);
    return rpc_read_send(ctx, ev, transport, std::span(fragment).subspan(have));
}

// What is left of an answer would pass for that to the next call.
struct unread_answer {
    rpc_cli_transport *transport;
    ~unread_answer() {
        if (transport)
            transport->disconnect();
    }
};

// Sends one packet and joins the fragments of its answer.
static evhub_task rpc_api_pipe_op(evhub_req *req, evhub_context *ev, rpc_answer &answer,
                                  rpc_pipe_client *client, std::span<const uint8_t> packet,
                                  uint8_t expected) {
    rpc_cli_transport *transport = client->transport;
    if (packet.size() > client->max_xmit_frag || client->max_recv_frag < RPC_HEADER_LEN)
        co_return NT_STATUS_INVALID_PARAMETER;
    const std::string peer = rpccli_peer_text(client);
    LOG(5, "rpc_api_pipe: %s\n", peer.c_str());

    unread_answer unread{transport};
    DATA_BLOB fragment;
    NTSTATUS status;
    evhub_child step = transport->trans_send(req, ev, packet, client->max_recv_frag);
    if (step) {
        co_await step;
        status = rpc_trans_recv(step, fragment);
    } else {
        step.reset(rpc_write_send(req, ev, transport, packet));
        co_await step;
        status = rpc_write_recv(step);
    }
    if (status != NT_STATUS_OK) {
        LOG(5, "cli_api_pipe failed: %s\n", nt_errstr(status).c_str());
        co_return status;
    }

    for (size_t received = 0;; fragment.clear()) {
        RPC_HDR hdr;
        if (fragment.size() < RPC_HEADER_LEN) {
            step.reset(fill_send(req, ev, transport, fragment, RPC_HEADER_LEN));
            co_await step;
            status = rpc_read_recv(step);
        }
        if (status == NT_STATUS_OK)
            status = parse_rpc_header(client, fragment, hdr);
        if (status == NT_STATUS_OK && fragment.size() < hdr.frag_len) {
            step.reset(fill_send(req, ev, transport, fragment, hdr.frag_len));
            co_await step;
            status = rpc_read_recv(step);
        }
        if (status != NT_STATUS_OK) {
            LOG(5, "get_complete_frag failed: %s\n", nt_errstr(status).c_str());
            co_return status;
        }

        std::span<const uint8_t> data;
        uint32_t hint = 0;
        status = cli_pipe_validate_current_pdu(client, hdr, fragment, expected, data, hint);
        LOG(10, "rpc_api_pipe: got frag len of %zu at offset %zu: %s\n", fragment.size(),
            answer.data.size(), nt_errstr(status).c_str());
        const bool last = hdr.flags & RPC_FLG_LAST;
        if (last)
            unread.transport = nullptr;
        if (status != NT_STATUS_OK)
            co_return status;

        const bool big_endian = hdr.pack_type[0] == 0;
        if (received == 0 && big_endian) {
            LOG(10, "rpc_api_pipe: On %s PDU data format is big-endian.\n", peer.c_str());
            answer.big_endian = true;
        }
        if (big_endian != answer.big_endian) {
            LOG(0, "rpc_api_pipe: Error : Endianness changed from %s to %s\n",
                answer.big_endian ? "big" : "little", big_endian ? "big" : "little");
            co_return NT_STATUS_INVALID_PARAMETER;
        }
        received += fragment.size();
        if (received > max_reply_size)
            co_return NT_STATUS_INVALID_NETWORK_RESPONSE;
        constexpr uint32_t largest_hint = 0xF00000;
        if (answer.data.empty() && hint < largest_hint)
            answer.data.reserve(hint);
        data_blob_append(answer.data, data);
        if (last)
            break;
    }
    LOG(10, "rpc_api_pipe: %s returned %zu bytes.\n", peer.c_str(), answer.data.size());
    co_return 0;
}

static evhub_req *rpc_api_pipe_send(HMEM_CTX *ctx, evhub_context *ev, rpc_pipe_client *client,
                                    std::span<const uint8_t> packet, uint8_t expected) {
    return evhub_run(ctx, ev, rpc_api_pipe_op, client, packet, expected);
}

static NTSTATUS rpc_api_pipe_recv(evhub_req *req, rpc_answer &answer) {
    return evhub_req_take(req, answer);
}

// ---- bind

// A bind, or an alter context, which goes on with the same logon.
static bool write_bind(prs_buffer &ps, uint8_t type, uint32_t call_id,
                       const rpc_pipe_client &client, std::span<const uint8_t> token) {
    RPC_CONTEXT context;
    RPC_HDR_RB body;
    init_rpc_context(context, 0, client.abstract_syntax, client.transfer_syntax);
    init_rpc_hdr_rb(body, RPC_MAX_PDU_FRAG_LEN, RPC_MAX_PDU_FRAG_LEN, 0, context);
    if (!prs_init(ps, 0, nullptr, MARSHALL) || !prs_set_offset(ps, RPC_HEADER_LEN) ||
        !smb_io_rpc_hdr_rb("", body, ps, 0))
        return false;
    if (!token.empty()) {
        const uint32_t end = ps.offset;
        if (!prs_align_uint64(ps) || !write_verifier_header(ps, *client.auth, ps.offset - end) ||
            !prs_copy_data_in(ps, token))
            return false;
    }
    return write_header(ps, type, RPC_FLG_FIRST | RPC_FLG_LAST, call_id, token.size());
}

// The end of a logon for which the server has no answer.
static bool write_auth3(prs_buffer &ps, uint32_t call_id, const rpc_pipe_client &client,
                        std::span<const uint8_t> token) {
    uint32_t pad = 0;
    return prs_init(ps, 0, nullptr, MARSHALL) && prs_set_offset(ps, RPC_HEADER_LEN) &&
           prs_uint32("pad", ps, 0, pad) && write_verifier_header(ps, *client.auth, 0) &&
           prs_copy_data_in(ps, token) &&
           write_header(ps, DCERPC_PKT_AUTH3, RPC_FLG_FIRST | RPC_FLG_LAST, call_id, token.size());
}

// The server's part of the logon, at the end of its first packet.
static NTSTATUS server_token(std::span<uint8_t> answer, std::span<const uint8_t> &token) {
    RPC_HDR hdr;
    packet_reader ps(answer);
    if (!smb_io_rpc_hdr("hdr", hdr, ps, 0))
        return NT_STATUS_BUFFER_TOO_SMALL;
    if (hdr.auth_len == 0 || hdr.frag_len > answer.size() ||
        hdr.frag_len < RPC_HEADER_LEN + RPC_HDR_AUTH_LEN + hdr.auth_len)
        return NT_STATUS_INVALID_PARAMETER;
    token = answer.subspan(hdr.frag_len - hdr.auth_len, hdr.auth_len);
    return NT_STATUS_OK;
}

// What the server says to the interface, and how long its packets may be.
static NTSTATUS take_bind_ack(rpc_pipe_client *client, std::span<uint8_t> answer) {
    RPC_HDR hdr;
    RPC_HDR_BA ack;
    packet_reader ps(answer);
    if (!smb_io_rpc_hdr("hdr", hdr, ps, 0)) {
        LOG(0, "rpc_pipe_bind: failed to unmarshall RPC_HDR.\n");
        return NT_STATUS_BUFFER_TOO_SMALL;
    }
    if (!smb_io_rpc_hdr_ba("", ack, ps, 0)) {
        LOG(0, "rpc_pipe_bind: Failed to unmarshall RPC_HDR_BA.\n");
        return NT_STATUS_BUFFER_TOO_SMALL;
    }
    if (ack.addr.len == 0)
        LOG(4, "Ignoring length check -- ASU bug (server didn't fill in the pipe name "
               "correctly)\n");
    if (ack.transfer != client->transfer_syntax) {
        LOG(2, "bind_rpc_pipe: transfer syntax differs\n");
        LOG(2, "rpc_pipe_bind: check_bind_response failed.\n");
        return NT_STATUS_BUFFER_TOO_SMALL;
    }
    if (ack.res.num_results != 1 || ack.res.result != 0) // the first call will get a fault
        LOG(2, "bind_rpc_pipe: bind denied results: %d reason: %x\n", ack.res.num_results,
            ack.res.reason);
    LOG(5, "check_bind_response: accepted!\n");
    client->max_xmit_frag = ack.bba.max_tsize;
    client->max_recv_frag = ack.bba.max_rsize;
    return NT_STATUS_OK;
}

static evhub_task rpc_pipe_bind_op(evhub_req *req, evhub_context *ev, rpc_pipe_client *client) {
    const std::string peer = rpccli_peer_text(client);
    cli_pipe_auth_data &auth = *client->auth;
    limit_time(req, ev, client);
    LOG(5, "Bind RPC Pipe: %s auth_type %u, auth_level %u\n", peer.c_str(), auth.auth_type,
        auth.auth_level);
    const uint32_t call_id = next_call_id();
    DATA_BLOB token;
    NTSTATUS logon = auth.next_token({}, token);
    for (uint8_t type = DCERPC_PKT_BIND;; type = DCERPC_PKT_ALTER) {
        if (logon != NT_STATUS_OK && logon != NT_STATUS_MORE_PROCESSING_REQUIRED)
            co_return logon;
        prs_buffer packet;
        if (!write_bind(packet, type, call_id, *client, token))
            co_return NT_STATUS_NO_MEMORY;
        const uint8_t expected = type + 1; // a bind's acknowledgement, an alter context's response
        evhub_child trip = rpc_api_pipe_send(req, ev, client, written(packet), expected);
        co_await trip;
        rpc_answer answer;
        NTSTATUS status = rpc_api_pipe_recv(trip, answer);
        if (status != NT_STATUS_OK) {
            LOG(3, "rpc_pipe_bind: %s bind request returned %s\n", peer.c_str(),
                nt_errstr(status).c_str());
            co_return status;
        }
        if (type == DCERPC_PKT_BIND)
            status = take_bind_ack(client, answer.data);
        if (status != NT_STATUS_OK || logon == NT_STATUS_OK)
            co_return status;

        std::span<const uint8_t> challenge;
        status = server_token(answer.data, challenge);
        if (status != NT_STATUS_OK)
            co_return status;
        logon = auth.next_token(challenge, token);
        if (logon == NT_STATUS_OK)
            break;
    }
    if (token.empty()) {
        LOG(5, "rpc_finish_spnego_ntlmssp_bind: alter context request to %s.\n", peer.c_str());
        co_return 0;
    }
    prs_buffer packet;
    if (!write_auth3(packet, call_id, *client, token))
        co_return NT_STATUS_NO_MEMORY;
    evhub_child write = rpc_write_send(req, ev, client->transport, written(packet));
    co_await write;
    co_return rpc_write_recv(write);
}

evhub_req *rpc_pipe_bind_send(HMEM_CTX *ctx, evhub_context *ev, rpc_pipe_client *client,
                              std::unique_ptr<cli_pipe_auth_data> auth) {
    client->auth = std::move(auth);
    return evhub_run(ctx, ev, rpc_pipe_bind_op, client);
}

NTSTATUS rpc_pipe_bind_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }

NTSTATUS rpc_pipe_bind(rpc_pipe_client *client, std::unique_ptr<cli_pipe_auth_data> auth) {
    return rpc_sync(
        [&](HMEM_CTX *ctx, evhub_context *ev) {
            return rpc_pipe_bind_send(ctx, ev, client, std::move(auth));
        },
        rpc_pipe_bind_recv);
}

// ---- calls

// The next fragment of a request: as much of `left`, the arguments not yet sent, as fits. It is
// taken off.
static NTSTATUS write_request(prs_buffer &ps, rpc_pipe_client *client, uint32_t call_id,
                              uint16_t opnum, size_t total, std::span<const uint8_t> &left) {
    constexpr uint32_t before = RPC_HEADER_LEN + RPC_HDR_REQ_LEN;
    cli_pipe_auth_data &auth = *client->auth;
    const size_t signature_size = auth.signature_size();
    size_t space = client->max_xmit_frag - before;
    if (signature_size) // what is signed comes in units of 8 bytes
        space = (space - RPC_HDR_AUTH_LEN - signature_size) / 8 * 8;
    const auto data = left.first(std::min(space, left.size()));
    const uint8_t flags = (left.size() == total ? RPC_FLG_FIRST : 0) |
                          (left.size() == data.size() ? RPC_FLG_LAST : 0);
    left = left.subspan(data.size());

    RPC_HDR_REQ request;
    init_rpc_hdr_req(request, uint32_t(total), opnum);
    if (!prs_init(ps, client->max_xmit_frag, nullptr, MARSHALL) ||
        !prs_set_offset(ps, RPC_HEADER_LEN) || !smb_io_rpc_hdr_req("hdr_req", request, ps, 0) ||
        !prs_copy_data_in(ps, data))
        return NT_STATUS_NO_MEMORY;
    if (!signature_size)
        return write_header(ps, DCERPC_PKT_REQUEST, flags, call_id, 0) ? NT_STATUS_OK
                                                                       : NT_STATUS_NO_MEMORY;

    if (!prs_align_uint64(ps))
        return NT_STATUS_NO_MEMORY;
    const auto body_size = ps.offset - before;
    if (!write_verifier_header(ps, auth, body_size - data.size()) ||
        !write_header(ps, DCERPC_PKT_REQUEST, flags, call_id, signature_size, signature_size))
        return NT_STATUS_NO_MEMORY;
    DATA_BLOB signature;
    const NTSTATUS status =
        auth.protect(written(ps).subspan(before, body_size), written(ps), signature);
    if (status != NT_STATUS_OK)
        return status;
    if (signature.size() != signature_size)
        return NT_STATUS_INTERNAL_ERROR;
    return prs_copy_data_in(ps, signature) ? NT_STATUS_OK : NT_STATUS_NO_MEMORY;
}

static void log_call(const ndr_interface_call *operation, int halves, const void *call) {
    if (debug_enabled(DEBUG_RPC_CLI, 10))
        ndr_print_debug_with(
            [&](ndr_print &ndr) { operation->print(ndr, operation->name, halves, call); });
}

static evhub_task cli_do_rpc_ndr_op(evhub_req *req, evhub_context *ev, rpc_pipe_client *client,
                                    const ndr_interface_table *table, uint16_t opnum, void *call) {
    constexpr size_t smallest_fragment = RPC_HEADER_LEN + 8 + 56; // headers, the largest verifier
    if (table->syntax_id != client->abstract_syntax || opnum >= table->num_calls ||
        !table->calls[opnum].push || !client->auth || client->max_xmit_frag < smallest_fragment ||
        client->max_recv_frag < RPC_HEADER_LEN)
        co_return NT_STATUS_INVALID_PARAMETER;
    limit_time(req, ev, client);
    const ndr_interface_call *operation = &table->calls[opnum];
    log_call(operation, NDR_IN | NDR_SET_VALUES, call);
    ndr_push arguments;
    ndr_error_code error = operation->push(arguments, NDR_IN, call);
    if (error != NDR_ERR_SUCCESS)
        co_return ndr_map_error2ntstatus(error);

    const uint32_t call_id = next_call_id();
    std::span<const uint8_t> left = ndr_push_blob(arguments);
    const size_t total = left.size();
    prs_buffer packet;
    NTSTATUS status = write_request(packet, client, call_id, opnum, total, left);
    while (status == NT_STATUS_OK && !left.empty()) {
        evhub_child write = rpc_write_send(req, ev, client->transport, written(packet));
        co_await write;
        status = rpc_write_recv(write);
        if (status == NT_STATUS_OK)
            status = write_request(packet, client, call_id, opnum, total, left);
    }
    if (status != NT_STATUS_OK)
        co_return status;

    client->answered = !client->transport->is_connected();
    evhub_child trip = rpc_api_pipe_send(req, ev, client, written(packet), DCERPC_PKT_RESPONSE);
    co_await trip;
    rpc_answer answer;
    status = rpc_api_pipe_recv(trip, answer);
    if (status != NT_STATUS_OK)
        co_return status;
    ndr_pull results(answer.data);
    results.flags = answer.big_endian ? +NDR_BIG_ENDIAN : 0;
    error = operation->pull(results, NDR_OUT, call);
    data_blob_clear(answer.data);
    if (error != NDR_ERR_SUCCESS)
        co_return ndr_map_error2ntstatus(error);
    client->answered = true;
    log_call(operation, NDR_OUT, call);
    co_return 0;
}

evhub_req *cli_do_rpc_ndr_send(HMEM_CTX *ctx, evhub_context *ev, rpc_pipe_client *client,
                               const ndr_interface_table &table, uint16_t opnum, void *call) {
    return evhub_run(ctx, ev, cli_do_rpc_ndr_op, client, &table, opnum, call);
}

NTSTATUS cli_do_rpc_ndr_recv(evhub_req *req) { return evhub_req_simple_recv_ntstatus(req); }

NTSTATUS cli_do_rpc_ndr(rpc_pipe_client *client, const ndr_interface_table &table, uint16_t opnum,
                        void *call) {
    return rpc_sync(
        [&](HMEM_CTX *ctx, evhub_context *ev) {
            return cli_do_rpc_ndr_send(ctx, ev, client, table, opnum, call);
        },
        cli_do_rpc_ndr_recv);
}

rpc_request *dcerpc_ndr_request_send(HMEM_CTX *ctx, rpc_pipe_client *pipe,
                                     const ndr_interface_table &table, uint16_t opnum, void *call) {
    if (opnum >= table.num_calls || !table.calls[opnum].push) {
        log_assertion(DEBUG_RPC_CLI, "p->table->num_calls > opnum");
        return nullptr;
    }
    ndr_push arguments;
    if (table.calls[opnum].push(arguments, NDR_IN, call) != NDR_ERR_SUCCESS)
        return nullptr;
    return hmem_make<rpc_request>(
        ctx, rpc_request{&table.calls[opnum], secret(ndr_push_blob(arguments)), opnum, pipe, call});
}

// ---- small services

unsigned rpccli_set_timeout(rpc_pipe_client *client, unsigned milliseconds) {
    client->call_timeout = std::max(client->call_timeout, milliseconds);
    const unsigned before = client->transport ? client->transport->set_timeout(milliseconds) : 0;
    return before ? before : 10000;
}

bool rpccli_is_connected(const rpc_pipe_client *client) {
    return client && client->transport && client->transport->is_connected();
}

NTSTATUS cli_get_session_key(const rpc_pipe_client *client, secret &key) {
    if (!client || !client->auth)
        return NT_STATUS_INVALID_PARAMETER;
    key = client->auth->session_key();
    return NT_STATUS_OK;
}
