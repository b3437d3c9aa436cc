#pragma once
// Headers of connection-oriented DCE/RPC packets, on the buffer of ndr/prs.h.
//
// One routine per header reads and writes it; false is a damaged packet or a buffer that cannot
// grow. Reading the common header of a big-endian peer switches the buffer for all that follows.
#include "ndr/ndr_guid.h"
#include "ndr/prs.h"

enum dcerpc_pkt_type : uint8_t {
    DCERPC_PKT_REQUEST,
    DCERPC_PKT_PING,
    DCERPC_PKT_RESPONSE,
    DCERPC_PKT_FAULT,
    DCERPC_PKT_WORKING,
    DCERPC_PKT_NOCALL,
    DCERPC_PKT_REJECT,
    DCERPC_PKT_ACK,
    DCERPC_PKT_CL_CANCEL,
    DCERPC_PKT_FACK,
    DCERPC_PKT_CANCEL_ACK,
    DCERPC_PKT_BIND,
    DCERPC_PKT_BIND_ACK,
    DCERPC_PKT_BIND_NAK,
    DCERPC_PKT_ALTER,
    DCERPC_PKT_ALTER_RESP,
    DCERPC_PKT_AUTH3,
    DCERPC_PKT_SHUTDOWN,
    DCERPC_PKT_CO_CANCEL,
    DCERPC_PKT_ORPHANED,
};

inline constexpr uint32_t RPC_HEADER_LEN = 16, RPC_HDR_REQ_LEN = 8, RPC_HDR_RESP_LEN = 8,
                          RPC_HDR_AUTH_LEN = 8;

struct RPC_HDR { // begins every packet
    uint8_t major = 5, minor = 0, pkt_type = 0, flags = 0;
    std::array<uint8_t, 4> pack_type{0x10, 0, 0, 0}; // 0x10: little-endian, as we always write
    uint16_t frag_len = 0, auth_len = 0;
    uint32_t call_id = 0;
};
struct RPC_HDR_REQ {
    uint32_t alloc_hint = 0;
    uint16_t context_id = 0, opnum = 0;
};
struct RPC_HDR_RESP {
    uint32_t alloc_hint = 0;
    uint16_t context_id = 0;
    uint8_t cancel_count = 0, reserved = 0;
};
struct RPC_HDR_FAULT {
    uint32_t status = 0, reserved = 0;
};
struct RPC_HDR_AUTH { // before the authentication data at the end
    uint8_t auth_type = 0, auth_level = 0, auth_pad_len = 0, auth_reserved = 0;
    uint32_t auth_context_id = 0;
};

using RPC_IFACE = ndr_syntax_id;
struct RPC_CONTEXT { // an interface, and the transfer syntaxes offered for it
    uint16_t context_id = 0;
    uint8_t num_transfer_syntaxes = 0;
    RPC_IFACE abstract;
    std::vector<RPC_IFACE> transfer;
};
struct RPC_HDR_BBA { // begins bind and its answer
    uint16_t max_tsize = 0, max_rsize = 0;
    uint32_t assoc_gid = 0;
};
struct RPC_HDR_RB { // bind, alter context
    RPC_HDR_BBA bba;
    uint8_t num_contexts = 0;
    std::vector<RPC_CONTEXT> rpc_context;
};
struct RPC_ADDR_STR {
    uint16_t len = 0; // with the terminator
    std::array<uint8_t, 256> str{};
};
struct RPC_RESULTS {
    uint8_t num_results = 0; // one is coded, whatever this says
    uint16_t result = 0, reason = 0;
};
struct RPC_HDR_BA { // the answer
    RPC_HDR_BBA bba;
    RPC_ADDR_STR addr;
    RPC_RESULTS res;
    RPC_IFACE transfer;
};

void init_rpc_hdr(RPC_HDR &hdr, uint8_t pkt_type, uint8_t flags, uint32_t call_id,
                  uint16_t frag_len, uint16_t auth_len);
void init_rpc_hdr_req(RPC_HDR_REQ &hdr, uint32_t alloc_hint, uint16_t opnum);
void init_rpc_hdr_auth(RPC_HDR_AUTH &hdr, uint8_t type, uint8_t level, uint8_t pad_len,
                       uint32_t context_id);
void init_rpc_context(RPC_CONTEXT &context, uint16_t id, const RPC_IFACE &abstract,
                      const RPC_IFACE &transfer);
void init_rpc_hdr_rb(RPC_HDR_RB &rb, uint16_t max_tsize, uint16_t max_rsize, uint32_t assoc_gid,
                     const RPC_CONTEXT &context);
void init_rpc_hdr_ba(RPC_HDR_BA &ba, uint16_t max_tsize, uint16_t max_rsize, uint32_t assoc_gid,
                     std::string_view address, uint8_t num_results, uint16_t result,
                     uint16_t reason, const RPC_IFACE &transfer);

bool smb_io_rpc_hdr(const char *description, RPC_HDR &hdr, prs_buffer &ps, int depth);
bool smb_io_rpc_hdr_req(const char *description, RPC_HDR_REQ &hdr, prs_buffer &ps, int depth);
bool smb_io_rpc_hdr_resp(const char *description, RPC_HDR_RESP &hdr, prs_buffer &ps, int depth);
bool smb_io_rpc_hdr_fault(const char *description, RPC_HDR_FAULT &hdr, prs_buffer &ps, int depth);
bool smb_io_rpc_hdr_auth(const char *description, RPC_HDR_AUTH &hdr, prs_buffer &ps, int depth);
bool smb_io_rpc_context(const char *description, RPC_CONTEXT &context, prs_buffer &ps, int depth);
bool smb_io_rpc_hdr_rb(const char *description, RPC_HDR_RB &rb, prs_buffer &ps, int depth);
bool smb_io_rpc_hdr_ba(const char *description, RPC_HDR_BA &ba, prs_buffer &ps, int depth);
