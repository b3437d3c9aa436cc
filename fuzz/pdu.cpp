// Headers of DCE/RPC packets.
#include "fuzz.h"
#include "ndr/testing.h"

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    for (uint8_t type :
         {DCERPC_PKT_REQUEST, DCERPC_PKT_FAULT, DCERPC_PKT_BIND, DCERPC_PKT_BIND_ACK}) {
        rpc_headers headers;
        RPC_CONTEXT context;
        init_rpc_hdr(headers.hdr, type, 3, 1, 100, 8);
        init_rpc_context(context, 0, {}, {});
        init_rpc_hdr_rb(headers.bind, 4280, 4280, 0, context);
        init_rpc_hdr_ba(headers.answer, 4280, 4280, 1, "\\PIPE\\samr", 1, 0, 0, {});
        prs_buffer ps;
        prs_init(ps, 0, nullptr, MARSHALL);
        assert(headers.code(ps));
        all.emplace_back(text_of(ps.buffer.first(ps.offset)));
    }
    return all;
}

void try_input(std::string_view input) {
    std::vector<uint8_t> bytes(input.begin(), input.end());
    rpc_headers headers;
    prs_buffer ps;
    prs_init(ps, 0, nullptr, UNMARSHALL);
    prs_give_memory(ps, std::span(bytes));
    headers.code(ps);
}
