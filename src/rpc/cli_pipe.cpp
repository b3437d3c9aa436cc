#include "rpc/cli_pipe.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "evhub/evhub_task.h"
#include "ndr/ndr_error.h"
#include "rpc/cli_pipe_answer.h"

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

static constexpr uint32_t auth_context = 1; // we have one per connection

std::string rpccli_peer_text(const rpc_pipe_client *client) { return "host " + client->desthost; }

static uint32_t next_call_id() {
    static uint32_t call_id = 0;
    return ++call_id;
}

static std::span<uint8_t> written(prs_buffer &ps) { return ps.buffer.first(ps.offset); }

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
               "correctly)");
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
    evhub_req_set_timeout(req, ev, client->call_timeout);
    LOG(5, "Bind RPC Pipe: %s auth_type %u, auth_level %u\n", peer.c_str(), auth.auth_type,
        auth.auth_level);
    if (auth.auth_level > DCERPC_AUTH_LEVEL_CONNECT &&
        auth.auth_level < DCERPC_AUTH_LEVEL_INTEGRITY)
        co_return NT_STATUS_INVALID_PARAMETER; // nothing here protects calls at these levels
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
    client->answered = true;
    constexpr size_t smallest_fragment = RPC_HEADER_LEN + 8 + 56; // headers, the largest verifier
    if (table->syntax_id != client->abstract_syntax || opnum >= table->num_calls ||
        !table->calls[opnum].push || !client->auth || client->max_xmit_frag < smallest_fragment ||
        client->max_recv_frag < RPC_HEADER_LEN)
        co_return NT_STATUS_INVALID_PARAMETER;
    evhub_req_set_timeout(req, ev, client->call_timeout);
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
