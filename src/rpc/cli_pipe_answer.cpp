#include "rpc/cli_pipe_answer.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "evhub/evhub_task.h"

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

static constexpr size_t max_reply_size = 0x10000000; // of all fragments together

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
    if (schannel && hdr.auth_len < auth.signature_size()) {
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
        hdr.flags |= RPC_FLG_LAST; // whatever it says, nothing follows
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
        status = evhub_req_take(step, fragment);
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

evhub_req *rpc_api_pipe_send(HMEM_CTX *ctx, evhub_context *ev, rpc_pipe_client *client,
                             std::span<const uint8_t> packet, uint8_t expected) {
    return evhub_run(ctx, ev, rpc_api_pipe_op, client, packet, expected);
}

NTSTATUS rpc_api_pipe_recv(evhub_req *req, rpc_answer &answer) {
    return evhub_req_take(req, answer);
}
