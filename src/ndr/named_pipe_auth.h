#pragma once
// The handshake before traffic on a named pipe: who the client is, and what the pipe is like.
#include "ndr/netlogon.h"

struct named_pipe_auth_req_info2 {
    std::optional<std::string> client_name, client_addr;
    uint16_t client_port = 0;
    std::optional<std::string> server_name, server_addr;
    uint16_t server_port = 0;
    std::optional<netr_SamInfo3> sam_info3;
    uint32_t session_key_length = 0;
    std::optional<secret> session_key;

    static constexpr auto ndr_name = "named_pipe_auth_req_info2";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("client_name", r.client_name, wire::text{CHARSET_UTF8});
        v("client_addr", r.client_addr, wire::text{CHARSET_DOS});
        v("client_port", r.client_port);
        v("server_name", r.server_name, wire::text{CHARSET_UTF8});
        v("server_addr", r.server_addr, wire::text{CHARSET_DOS});
        v("server_port", r.server_port);
        v("sam_info3", r.sam_info3);
        v("session_key_length", r.session_key_length);
        v("session_key", r.session_key, wire::sized_secret{r.session_key_length});
    }
};

struct named_pipe_auth_req_info3 : named_pipe_auth_req_info2 {
    uint32_t gssapi_delegated_creds_length = 0;
    std::optional<secret> gssapi_delegated_creds;

    static constexpr auto ndr_name = "named_pipe_auth_req_info3";
    static void ndr(auto &v, auto &r) {
        named_pipe_auth_req_info2::ndr(v, r);
        v("gssapi_delegated_creds_length", r.gssapi_delegated_creds_length);
        v("gssapi_delegated_creds", r.gssapi_delegated_creds,
          wire::sized_secret{r.gssapi_delegated_creds_length});
    }
};

struct named_pipe_auth_req_info {
    netr_SamInfo3 info1;
    named_pipe_auth_req_info2 info2;
    named_pipe_auth_req_info3 info3;

    static constexpr auto ndr_name = "named_pipe_auth_req_info";
    static constexpr uint32_t ndr_align = 5;
    static constexpr auto ndr_level = wire::level32;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case 0:
            return;
        case 1:
            return v("info1", r.info1);
        case 2:
            return v("info2", r.info2);
        case 3:
            return v("info3", r.info3);
        default:
            return v.bad_level(level);
        }
    }
};

// The bytes of the whole record, by a complete second push.
struct named_pipe_auth_req;
struct named_pipe_auth_rep;
uint32_t ndr_size_named_pipe_auth_req(const named_pipe_auth_req &r, uint32_t flags);
uint32_t ndr_size_named_pipe_auth_rep(const named_pipe_auth_rep &r, uint32_t flags);

struct named_pipe_auth_req {
    uint32_t length = 0; // big-endian, like nothing else here
    std::string magic = "NPAM";
    uint32_t level = 0;
    named_pipe_auth_req_info info;

    static constexpr auto ndr_name = "named_pipe_auth_req";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v.with_flags(NDR_BIG_ENDIAN, [&] {
            v.computed("length", r.length,
                       [&] { return uint32_t(ndr_size_named_pipe_auth_req(r, v.flags()) - 4); });
        });
        v.computed("magic", r.magic, [] { return "NPAM"; }, wire::field{4, CHARSET_DOS});
        v("level", r.level);
        v("info", r.info, wire::choice{r.level});
    }
};

struct named_pipe_auth_rep_info2 {
    uint16_t file_type = 0, device_state = 0;
    uint64_t allocation_size = 0;

    static constexpr auto ndr_name = "named_pipe_auth_rep_info2";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("file_type", r.file_type);
        v("device_state", r.device_state);
        v("allocation_size", r.allocation_size, wire::hyper);
    }
};
struct named_pipe_auth_rep_info3 : named_pipe_auth_rep_info2 {
    static constexpr auto ndr_name = "named_pipe_auth_rep_info3";
};

struct named_pipe_auth_rep_info {
    named_pipe_auth_rep_info2 info2;
    named_pipe_auth_rep_info3 info3;

    static constexpr auto ndr_name = "named_pipe_auth_rep_info";
    static constexpr uint32_t ndr_align = 8;
    static constexpr auto ndr_level = wire::level32;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case 0:
        case 1:
            return;
        case 2:
            return v("info2", r.info2);
        case 3:
            return v("info3", r.info3);
        default:
            return v.bad_level(level);
        }
    }
};

struct named_pipe_auth_rep {
    uint32_t length = 0; // big-endian
    std::string magic = "NPAM";
    uint32_t level = 0;
    named_pipe_auth_rep_info info;
    NTSTATUS status{};

    static constexpr auto ndr_name = "named_pipe_auth_rep";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v.with_flags(NDR_BIG_ENDIAN, [&] {
            v.computed("length", r.length,
                       [&] { return uint32_t(ndr_size_named_pipe_auth_rep(r, v.flags()) - 4); });
        });
        v.computed("magic", r.magic, [] { return "NPAM"; }, wire::field{4, CHARSET_DOS});
        v("level", r.level);
        v("info", r.info, wire::choice{r.level});
        v("status", r.status);
    }
};

NDR_PUBLIC(named_pipe_auth_req_info2)
NDR_PUBLIC(named_pipe_auth_req_info3)
NDR_PUBLIC_UNION(named_pipe_auth_req_info)
NDR_PUBLIC(named_pipe_auth_req)
NDR_PUBLIC(named_pipe_auth_rep_info2)
NDR_PUBLIC(named_pipe_auth_rep_info3)
NDR_PUBLIC_UNION(named_pipe_auth_rep_info)
NDR_PUBLIC(named_pipe_auth_rep)
