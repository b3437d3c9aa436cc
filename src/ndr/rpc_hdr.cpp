#include "ndr/rpc_hdr.h"

#include "base/debug.h"

#include <algorithm>

void init_rpc_hdr(RPC_HDR &hdr, uint8_t pkt_type, uint8_t flags, uint32_t call_id,
                  uint16_t frag_len, uint16_t auth_len) {
    hdr = {};
    hdr.pkt_type = pkt_type;
    hdr.flags = flags;
    hdr.frag_len = frag_len;
    hdr.auth_len = auth_len;
    hdr.call_id = call_id;
}
void init_rpc_hdr_req(RPC_HDR_REQ &hdr, uint32_t alloc_hint, uint16_t opnum) {
    hdr = {alloc_hint, 0, opnum};
}
void init_rpc_hdr_auth(RPC_HDR_AUTH &hdr, uint8_t type, uint8_t level, uint8_t pad_len,
                       uint32_t context_id) {
    hdr = {type, level, pad_len, 0, context_id};
}
void init_rpc_context(RPC_CONTEXT &context, uint16_t id, const RPC_IFACE &abstract,
                      const RPC_IFACE &transfer) {
    context = {id, 1, abstract, {transfer}};
}
void init_rpc_hdr_rb(RPC_HDR_RB &rb, uint16_t max_tsize, uint16_t max_rsize, uint32_t assoc_gid,
                     const RPC_CONTEXT &context) {
    rb = {{max_tsize, max_rsize, assoc_gid}, 1, {context}};
}
void init_rpc_hdr_ba(RPC_HDR_BA &ba, uint16_t max_tsize, uint16_t max_rsize, uint32_t assoc_gid,
                     std::string_view address, uint8_t num_results, uint16_t result,
                     uint16_t reason, const RPC_IFACE &transfer) {
    ba = {{max_tsize, max_rsize, assoc_gid}, {}, {num_results, result, reason}, transfer};
    ba.addr.len = uint16_t(address.size() + 1);
    std::ranges::copy(address.substr(0, ba.addr.str.size() - 1), ba.addr.str.begin());
}

// ---- codecs

bool smb_io_rpc_hdr(const char *description, RPC_HDR &hdr, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_hdr");
    depth++;
    if (!ps.unmarshalling)
        hdr.pack_type[0] = 0x10;
    bool first = prs_uint8("major     ", ps, depth, hdr.major) &&
                 prs_uint8("minor     ", ps, depth, hdr.minor) &&
                 prs_uint8("pkt_type  ", ps, depth, hdr.pkt_type) &&
                 prs_uint8("flags     ", ps, depth, hdr.flags) &&
                 prs_uint8("pack_type0", ps, depth, hdr.pack_type[0]) &&
                 prs_uint8("pack_type1", ps, depth, hdr.pack_type[1]) &&
                 prs_uint8("pack_type2", ps, depth, hdr.pack_type[2]) &&
                 prs_uint8("pack_type3", ps, depth, hdr.pack_type[3]);
    if (!first)
        return false;
    if (ps.unmarshalling && hdr.pack_type[0] == 0) {
        DEBUG(10, "smb_io_rpc_hdr: PDU data format is big-endian. Setting flag.\n");
        prs_set_endian_data(ps, true);
    }
    return prs_uint16("frag_len  ", ps, depth, hdr.frag_len) &&
           prs_uint16("auth_len  ", ps, depth, hdr.auth_len) &&
           prs_uint32("call_id   ", ps, depth, hdr.call_id);
}

bool smb_io_rpc_hdr_req(const char *description, RPC_HDR_REQ &hdr, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_hdr_req");
    depth++;
    return prs_uint32("alloc_hint", ps, depth, hdr.alloc_hint) &&
           prs_uint16("context_id", ps, depth, hdr.context_id) &&
           prs_uint16("opnum     ", ps, depth, hdr.opnum);
}

bool smb_io_rpc_hdr_resp(const char *description, RPC_HDR_RESP &hdr, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_hdr_resp");
    depth++;
    return prs_uint32("alloc_hint", ps, depth, hdr.alloc_hint) &&
           prs_uint16("context_id", ps, depth, hdr.context_id) &&
           prs_uint8("cancel_ct ", ps, depth, hdr.cancel_count) &&
           prs_uint8("reserved  ", ps, depth, hdr.reserved);
}

bool smb_io_rpc_hdr_fault(const char *description, RPC_HDR_FAULT &hdr, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_hdr_fault");
    depth++;
    return prs_dcerpc_status("status  ", ps, depth, hdr.status) &&
           prs_uint32("reserved", ps, depth, hdr.reserved);
}

bool smb_io_rpc_hdr_auth(const char *description, RPC_HDR_AUTH &hdr, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_hdr_auth");
    depth++;
    return prs_align(ps) && prs_uint8("auth_type    ", ps, depth, hdr.auth_type) &&
           prs_uint8("auth_level   ", ps, depth, hdr.auth_level) &&
           prs_uint8("auth_pad_len ", ps, depth, hdr.auth_pad_len) &&
           prs_uint8("auth_reserved", ps, depth, hdr.auth_reserved) &&
           prs_uint32("auth_context_id", ps, depth, hdr.auth_context_id);
}

static bool smb_io_rpc_iface(const char *description, RPC_IFACE &iface, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_iface");
    depth++;
    return prs_align(ps) && smb_io_uuid("uuid", iface.uuid, ps, depth) &&
           prs_uint32("version", ps, depth, iface.if_version);
}

static bool smb_io_rpc_hdr_bba(const char *description, RPC_HDR_BBA &bba, prs_buffer &ps,
                               int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_hdr_bba");
    depth++;
    return prs_uint16("max_tsize", ps, depth, bba.max_tsize) &&
           prs_uint16("max_rsize", ps, depth, bba.max_rsize) &&
           prs_uint32("assoc_gid", ps, depth, bba.assoc_gid);
}

// Elements behind their count: made when reading; writing wants as many as the count says.
template <class T> static bool elements(const prs_buffer &ps, std::vector<T> &all, size_t count) {
    if (ps.unmarshalling)
        all.assign(count, {});
    return count > 0 && all.size() == count;
}

bool smb_io_rpc_context(const char *, RPC_CONTEXT &context, prs_buffer &ps, int depth) {
    return prs_align(ps) && prs_uint16("context_id  ", ps, depth, context.context_id) &&
           prs_uint8("num_transfer_syntaxes", ps, depth, context.num_transfer_syntaxes) &&
           elements(ps, context.transfer, context.num_transfer_syntaxes) &&
           smb_io_rpc_iface("", context.abstract, ps, depth) &&
           std::ranges::all_of(context.transfer, [&](RPC_IFACE &transfer) {
               return smb_io_rpc_iface("", transfer, ps, depth);
           });
}

bool smb_io_rpc_hdr_rb(const char *description, RPC_HDR_RB &rb, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_hdr_rb");
    depth++;
    return smb_io_rpc_hdr_bba("", rb.bba, ps, depth) &&
           prs_uint8("num_contexts", ps, depth, rb.num_contexts) &&
           elements(ps, rb.rpc_context, rb.num_contexts) &&
           std::ranges::all_of(rb.rpc_context, [&](RPC_CONTEXT &context) {
               return smb_io_rpc_context("", context, ps, depth);
           });
}

static bool smb_io_rpc_addr_str(const char *description, RPC_ADDR_STR &addr, prs_buffer &ps,
                                int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_addr_str");
    depth++;
    return prs_align(ps) && prs_uint16("len", ps, depth, addr.len) &&
           prs_uint8s(true, "str", ps, depth,
                      std::span(addr.str).first(std::min<size_t>(addr.len, addr.str.size())));
}

static bool smb_io_rpc_results(const char *description, RPC_RESULTS &res, prs_buffer &ps,
                               int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_results");
    depth++;
    return prs_align(ps) && prs_uint8("num_results", ps, depth, res.num_results) && prs_align(ps) &&
           prs_uint16("result     ", ps, depth, res.result) &&
           prs_uint16("reason     ", ps, depth, res.reason);
}

bool smb_io_rpc_hdr_ba(const char *description, RPC_HDR_BA &ba, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_rpc_hdr_ba");
    depth++;
    return smb_io_rpc_hdr_bba("", ba.bba, ps, depth) &&
           smb_io_rpc_addr_str("", ba.addr, ps, depth) &&
           smb_io_rpc_results("", ba.res, ps, depth) &&
           smb_io_rpc_iface("", ba.transfer, ps, depth);
}
