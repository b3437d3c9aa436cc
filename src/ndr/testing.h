#pragma once
// For tests, the fuzzers and tests/ndr_drive: a sample of every described record, and the headers
// of any packet.
#include "ndr/ndr_interface.h"
#include "ndr/rpc_hdr.h"
#include "text/testing.h"

#include <memory>

struct any_record { // whatever its type
    std::string name;
    uint32_t level = 0; // of a union
    size_t size = 0;    // of the sample when it is marshalled; 0 where nobody has fixed it

    virtual ~any_record() = default;
    virtual ndr_error_code push(ndr_push &ndr) const = 0;
    virtual ndr_error_code pull(ndr_pull &ndr) = 0; // replaces the sample
    virtual void print(ndr_print &ndr) const = 0;
};

template <class T> struct record_of : any_record {
    T r{};

    ndr_error_code push(ndr_push &ndr) const override {
        return ndr_with_level(level, ndr_put_described)(ndr, NDR_DO_SCALARS | NDR_DO_BUFFERS, r);
    }
    ndr_error_code pull(ndr_pull &ndr) override {
        r = T{};
        return ndr_with_level(level, ndr_get_described)(ndr, NDR_DO_SCALARS | NDR_DO_BUFFERS, r);
    }
    void print(ndr_print &ndr) const override {
        ndr.switch_tokens.store(&r, level);
        ndr_show_described(ndr, name.c_str(), r);
    }
};

template <class T> struct call_of : any_record { // the level says which half
    T r{};

    ndr_error_code push(ndr_push &ndr) const override { return ndr_push_call(ndr, int(level), r); }
    ndr_error_code pull(ndr_pull &ndr) override {
        if (level == NDR_IN)
            r = T{};
        else // what came back may depend on what was asked
            r.out = {};
        return ndr_pull_call(ndr, int(level), r);
    }
    void print(ndr_print &ndr) const override { ndr_print_call(ndr, T::ndr_name, int(level), r); }
};

std::vector<std::unique_ptr<any_record>> every_record(); // a sample of each, made anew

struct rpc_headers { // as many as the type of the packet says
    RPC_HDR hdr;
    RPC_HDR_REQ request;
    RPC_HDR_RESP response;
    RPC_HDR_FAULT fault;
    RPC_HDR_RB bind;
    RPC_HDR_BA answer;
    RPC_HDR_AUTH auth;

    bool code(prs_buffer &ps) {
        return smb_io_rpc_hdr("hdr", hdr, ps, 0) && code_body(ps) &&
               (!hdr.auth_len || code_verifier(ps));
    }

  private:
    bool code_body(prs_buffer &ps) {
        switch (hdr.pkt_type) {
        case DCERPC_PKT_REQUEST:
            return smb_io_rpc_hdr_req("request", request, ps, 0);
        case DCERPC_PKT_RESPONSE:
            return smb_io_rpc_hdr_resp("response", response, ps, 0);
        case DCERPC_PKT_FAULT:
            return smb_io_rpc_hdr_resp("response", response, ps, 0) &&
                   smb_io_rpc_hdr_fault("fault", fault, ps, 0);
        case DCERPC_PKT_BIND:
        case DCERPC_PKT_ALTER:
            return smb_io_rpc_hdr_rb("bind", bind, ps, 0);
        case DCERPC_PKT_BIND_ACK:
        case DCERPC_PKT_ALTER_RESP:
            return smb_io_rpc_hdr_ba("answer", answer, ps, 0);
        }
        return true;
    }
    bool code_verifier(prs_buffer &ps) { // before the authentication data, which end the packet
        uint32_t length = RPC_HDR_AUTH_LEN + hdr.auth_len;
        if (ps.unmarshalling &&
            (hdr.frag_len < length || !prs_set_offset(ps, hdr.frag_len - length)))
            return false;
        return smb_io_rpc_hdr_auth("auth", auth, ps, 0);
    }
};
