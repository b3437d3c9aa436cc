// ndr_drive reads, prints and writes marshalled records; run without arguments it shows how.
//
// NAME is a record, a union with its level ("winreg_Data:7") or half of a call ("samr:55:in"). IN
// and OUT are words joined by commas, or "-" for none: be, ndr64, noalign, hex, values, and all:
// bytes behind the record are an error.
#include "base/data_blob.h"
#include "base/debug.h"
#include "base/encode.h"
#include "ndr/drsblobs.h"
#include "ndr/drsuapi.h"
#include "ndr/eventlog.h"
#include "ndr/named_pipe_auth.h"
#include "ndr/notify.h"
#include "ndr/rpc_hdr.h"
#include "ndr/samr.h"
#include "ndr/svcctl.h"
#include "ndr/winreg.h"
#include "ndr/xattr.h"
#include <cstdio>
#include <iostream>
#include <iterator>
#include <sstream>

namespace {

struct options {
    uint32_t flags = 0;
    bool all = false;
};

struct usage {};

options parse(const std::string &words) {
    static const std::map<std::string, uint32_t> flags = {{"be", NDR_BIG_ENDIAN},
                                                          {"ndr64", NDR_USE_NDR64},
                                                          {"noalign", NDR_NO_ALIGN},
                                                          {"hex", NDR_PRINT_HEX},
                                                          {"values", NDR_PRINT_SET_VALUES}};
    options result;
    std::istringstream list(words == "-" ? "" : words);
    for (std::string word; std::getline(list, word, ',');) {
        auto found = flags.find(word);
        if (word == "all")
            result.all = true;
        else if (found == flags.end())
            throw usage();
        else
            result.flags |= found->second;
    }
    return result;
}

// What a command does with a record: read it, then print it or write it again.
struct job {
    DATA_BLOB input;
    options in, out;
    bool print = false;
    std::string result;

    template <class T, class Pull, class Push, class Print>
    ndr_error_code run(const char *name, T &r, Pull pull, Push push, Print show) {
        ndr_pull from(input);
        from.flags = in.flags;
        NDR_CHECK(pull(from, r));
        if (in.all)
            NDR_CHECK(ndr_pull_all_read(from));
        if (print) {
            result = ndr_print_string_with([&](ndr_print &ndr) {
                ndr.flags = out.flags;
                show(ndr, name, r);
            });
            return NDR_ERR_SUCCESS;
        }
        ndr_push to;
        to.flags = out.flags;
        NDR_CHECK(push(to, r));
        result = data_blob_hex_string(ndr_push_blob(to)) + "\n";
        return NDR_ERR_SUCCESS;
    }
};

constexpr int whole = NDR_DO_SCALARS | NDR_DO_BUFFERS;
using runner = ndr_error_code (*)(job &, const char *name, uint32_t level);

template <class T> ndr_error_code run_record(job &job, const char *name, uint32_t level) {
    T r{};
    return job.run(
        name, r,
        [&](ndr_pull &ndr, T &x) {
            ndr.switch_tokens.store(&x, level);
            return ndr_get_described(ndr, whole, x);
        },
        [&](ndr_push &ndr, T &x) {
            ndr.switch_tokens.store(&x, level);
            return ndr_put_described(ndr, whole, x);
        },
        [&](ndr_print &ndr, const char *label, T &x) {
            ndr.switch_tokens.store(&x, level);
            ndr_show_described(ndr, label, x);
        });
}

template <class T> ndr_error_code run_call(job &job, const char *name, uint32_t halves) {
    T r{};
    return job.run(
        name, r, [&](ndr_pull &ndr, T &x) { return ndr_pull_call(ndr, int(halves), x); },
        [&](ndr_push &ndr, T &x) { return ndr_push_call(ndr, int(halves), x); },
        [&](ndr_print &ndr, const char *label, T &x) {
            ndr_print_call(ndr, label, int(halves), x);
        });
}

const std::map<std::string, runner> records = {
#define X(type) {#type, run_record<type>},
    // clang-format off
    X(GUID)
    X(dom_sid)
    X(file_id)
    X(server_id)
    X(policy_handle)
    X(security_ace)
    X(security_acl)
    X(security_descriptor)
    X(sec_desc_buf)
    X(winreg_Data)
    X(lsa_String)
    X(lsa_StringLarge)
    X(lsa_AsciiString)
    X(lsa_AsciiStringLarge)
    X(lsa_PrivilegeSet)
    X(netr_SamInfo3)
    X(named_pipe_auth_req)
    X(named_pipe_auth_rep)
    X(notify_entry)
    X(notify_depth)
    X(notify_array)
    X(notify_entry_array)
    X(notify_event)
    X(eventlog_Record_kvs)
    X(ENUM_SERVICE_STATUSW)
    X(AuthenticationInformation)
    X(trustAuthInOutBlob)
    X(trustCurrentPasswords)
    X(trustDomainPasswords)
    X(xattr_DosInfo)
    X(xattr_NTACL_Info)
    X(drsuapi_DsReplicaObjectListItem)
    X(drsuapi_DsReplicaObjectListItemEx)
    X(drsuapi_DsGetNCChangesCompressedCtr)
    NDR_XATTR_RECORDS(X)
    NDR_DRSUAPI_RECORDS(X)
// clang-format on
#undef X
};

ndr_error_code run_named(job &job, const std::string &name) {
    size_t colon = name.find(':');
    std::string type = name.substr(0, colon),
                rest = colon == name.npos ? "" : name.substr(colon + 1);
    if (name == "samr:55:in" || name == "samr:55:out")
        return run_call<samr_ChangePasswordUser2>(job, samr_ChangePasswordUser2::ndr_name,
                                                  rest == "55:in" ? NDR_IN : NDR_OUT);
    auto found = records.find(type);
    if (found == records.end())
        throw usage();
    return found->second(job, type.c_str(), uint32_t(strtoul(rest.c_str(), nullptr, 0)));
}

std::string standard_input() {
    return {std::istreambuf_iterator<char>(std::cin), std::istreambuf_iterator<char>()};
}

DATA_BLOB hex_input() {
    std::string text = standard_input();
    std::erase_if(text, [](unsigned char c) { return isspace(c); });
    return strhex_to_data_blob(text);
}

int fail(const std::string &message) {
    std::cerr << message << "\n";
    return 1;
}

// The headers of a packet, by its type: read, or written from what was read.
bool headers(prs_buffer &ps) {
    static RPC_HDR hdr;
    static RPC_HDR_REQ req;
    static RPC_HDR_RESP resp;
    static RPC_HDR_FAULT fault;
    static RPC_HDR_RB rb;
    static RPC_HDR_BA ba;
    static RPC_HDR_AUTH auth;
    if (!smb_io_rpc_hdr("hdr", hdr, ps, 0))
        return false;
    bool done = true;
    switch (hdr.pkt_type) {
    case DCERPC_PKT_REQUEST:
        done = smb_io_rpc_hdr_req("req", req, ps, 0);
        break;
    case DCERPC_PKT_FAULT:
        done =
            smb_io_rpc_hdr_resp("resp", resp, ps, 0) && smb_io_rpc_hdr_fault("fault", fault, ps, 0);
        break;
    case DCERPC_PKT_RESPONSE:
        done = smb_io_rpc_hdr_resp("resp", resp, ps, 0);
        break;
    case DCERPC_PKT_BIND:
    case DCERPC_PKT_ALTER:
        done = smb_io_rpc_hdr_rb("rb", rb, ps, 0);
        break;
    case DCERPC_PKT_BIND_ACK:
    case DCERPC_PKT_ALTER_RESP:
        done = smb_io_rpc_hdr_ba("ba", ba, ps, 0);
        break;
    }
    if (!done || !hdr.auth_len)
        return done;
    uint32_t trailer = RPC_HDR_AUTH_LEN + hdr.auth_len;
    if (ps.unmarshalling && // the verifier stands at the end
        (hdr.frag_len < trailer || !prs_set_offset(ps, hdr.frag_len - trailer)))
        return false;
    return smb_io_rpc_hdr_auth("auth", auth, ps, 0);
}

int pdu() {
    prs_buffer in, out;
    DATA_BLOB bytes = hex_input();
    prs_give_memory(in, std::span(bytes));
    prs_switch_type(in, UNMARSHALL);
    if (!headers(in) || !prs_init(out, 0, nullptr, MARSHALL) || !headers(out))
        return fail("bad PDU");
    std::cout << data_blob_hex_string(out.buffer.first(prs_offset(out))) << "\n";
    return 0;
}

int algorithm(const std::string &name) {
    if (name != "mszip" && name != "xpress")
        throw usage();
    return name == "mszip" ? DRSUAPI_COMPRESSION_TYPE_MSZIP : DRSUAPI_COMPRESSION_TYPE_XPRESS;
}

int write_bytes(ndr_error_code code, std::span<const uint8_t> bytes) {
    if (code != NDR_ERR_SUCCESS)
        return fail(ndr_errstr(code));
    std::cout.write(reinterpret_cast<const char *>(bytes.data()), std::streamsize(bytes.size()));
    return 0;
}

int pack(const std::string &name) {
    ndr_push sub, plain;
    std::string input = standard_input();
    ndr_error_code code = ndr_guarded([&] {
        ndr_must(ndr_push_compression_start(sub, plain, algorithm(name), NDR_NO_SIZE));
        ndr_must(ndr_push_bytes(plain, input.data(), input.size()));
        ndr_must(ndr_push_compression_end(sub, plain, algorithm(name), NDR_NO_SIZE));
    });
    return write_bytes(code, ndr_push_blob(sub));
}

int unpack(const std::string &name, const std::string &length) {
    std::string input = standard_input();
    ndr_pull sub(data_blob_string_const(input)), plain;
    ndr_error_code code = ndr_pull_compression_start(sub, plain, algorithm(name),
                                                     uint32_t(strtoul(length.c_str(), nullptr, 0)));
    return write_bytes(code, plain.data);
}

int run(const std::vector<std::string> &args) {
    if (args.size() == 1 && args[0] == "pdu")
        return pdu();
    if (args.size() == 2 && args[0] == "pack")
        return pack(args[1]);
    if (args.size() == 3 && args[0] == "unpack")
        return unpack(args[1], args[2]);
    auto arg = [&](size_t i) { return args.size() > i ? args[i] : "-"; };
    if (args.size() < 2 || (args[0] != "print" && args[0] != "recode"))
        throw usage();
    job job{hex_input(),
            parse(arg(2)),
            parse(args.size() > 3 ? args[3] : arg(2)),
            args[0] == "print",
            {}};
    ndr_error_code code = run_named(job, args[1]);
    if (code != NDR_ERR_SUCCESS)
        return fail(ndr_errstr(code));
    std::cout << job.result;
    return 0;
}

} // namespace

int main(int argc, char **argv) {
    try {
        return run({argv + 1, argv + argc});
    } catch (usage) {
        std::cerr << "usage: ndr_drive print NAME [IN]\n"
                     "       ndr_drive recode NAME [IN [OUT]]\n"
                     "       ndr_drive pdu\n"
                     "       ndr_drive pack mszip|xpress\n"
                     "       ndr_drive unpack mszip|xpress LENGTH\n";
        return 2;
    }
}
