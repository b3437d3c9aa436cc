// Headers of DCE/RPC packets.
#include "fuzz.h"
#include "ndr/rpc_hdr.h"

static bool headers(prs_buffer &ps, RPC_HDR &hdr, RPC_HDR_RB &bind, RPC_HDR_BA &answer) {
    RPC_HDR_REQ request;
    RPC_HDR_RESP response;
    RPC_HDR_FAULT fault;
    RPC_HDR_AUTH auth;
    if (!smb_io_rpc_hdr("hdr", hdr, ps, 0))
        return false;
    switch (hdr.pkt_type) {
    case DCERPC_PKT_REQUEST:
        return smb_io_rpc_hdr_req("request", request, ps, 0);
    case DCERPC_PKT_BIND:
    case DCERPC_PKT_ALTER:
        return smb_io_rpc_hdr_rb("bind", bind, ps, 0) && smb_io_rpc_hdr_auth("auth", auth, ps, 0);
    case DCERPC_PKT_BIND_ACK:
    case DCERPC_PKT_ALTER_RESP:
        return smb_io_rpc_hdr_ba("answer", answer, ps, 0);
    case DCERPC_PKT_FAULT:
        return smb_io_rpc_hdr_resp("response", response, ps, 0) &&
               smb_io_rpc_hdr_fault("fault", fault, ps, 0);
    }
    return smb_io_rpc_hdr_resp("response", response, ps, 0);
}

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    for (uint8_t type :
         {DCERPC_PKT_REQUEST, DCERPC_PKT_FAULT, DCERPC_PKT_BIND, DCERPC_PKT_BIND_ACK}) {
        RPC_HDR hdr;
        RPC_CONTEXT context;
        RPC_HDR_RB bind;
        RPC_HDR_BA answer;
        init_rpc_hdr(hdr, type, 3, 1, 100, 0);
        init_rpc_context(context, 0, {}, {});
        init_rpc_hdr_rb(bind, 4280, 4280, 0, context);
        init_rpc_hdr_ba(answer, 4280, 4280, 1, "\\PIPE\\samr", 1, 0, 0, {});
        prs_buffer ps;
        prs_init(ps, 0, nullptr, MARSHALL);
        assert(headers(ps, hdr, bind, answer));
        all.emplace_back(text_of(ps.buffer.first(ps.offset)));
    }
    return all;
}

void try_input(std::string_view input) {
    std::vector<uint8_t> bytes(input.begin(), input.end());
    RPC_HDR hdr;
    RPC_HDR_RB bind;
    RPC_HDR_BA answer;
    prs_buffer ps;
    prs_init(ps, 0, nullptr, UNMARSHALL);
    prs_give_memory(ps, std::span(bytes));
    headers(ps, hdr, bind, answer);
}
