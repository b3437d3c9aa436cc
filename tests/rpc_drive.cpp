// Drives the DCE/RPC client from standard input, for tests and for people:
//
//   rpc_drive [-c lan.conf] [-U USER%PASSWORD] BINDING INTERFACE
//
// opens the interface and prints "ready", or "fail STATUS" and ends with status 1. BINDING is a
// text as rpc/binding.h has them:
//
//   ncacn_np:HOST[,OPTION...]        over SMB, logged on as USER or anonymously. Options: sign or
//                                    seal, with spnego in SPNEGO; schannel: as this machine,
//                                    which proves itself on a pipe of USER when spnego is given
//   ncacn_ip_tcp:HOST[PORT,OPTION]   without a port as the endpoint mapper says
//   ncalrpc:[PATH]                   a local socket
//   local                            a server of its own, started for this; it speaks on our
//                                    standard error
//
// Then it takes a line for each operation: the function's name without `rpccli_` and interface, and
// its arguments. It answers "> FIELD ..." for each entry of a list, then "ok FIELD ..." or "fail
// STATUS"; a success other than NT_STATUS_OK stands behind "ok". Words are those of kvs_do, "-" is
// nothing. Logs go to standard error. ZERIRO_PROG='build/fake_server ...' needs no network, nor
// does SMB_PATH=build/fake_server with "local".
//
// Without arguments it answers about texts: "binding TEXT", "tower INTERFACE TEXT", "floors HEX".
#include "base/debug.h"
#include "base/format.h"
#include "base/frame.h"
#include "base/random.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "crypto/password_hash.h"
#include "crypto/responses.h"
#include "ndr/echo.h"
#include "passdb/secrets.h"
#include "rpc/binding.h"
#include "rpc/cli_lsarpc.h"
#include "rpc/cli_netlogon.h"
#include "rpc/cli_pipe_open.h"
#include "rpc/cli_samr.h"
#include "rpc/interfaces.h"
#include "rpc/transport_lansrvd.h"
#include "smb/full_connection.h"
#include "smb/operation_rows.h"

#include <fcntl.h>
#include <iostream>
#include <unistd.h>

using namespace rows;
using operation = std::function<std::string(rpc_pipe_client *client, const arguments &args)>;

// ---- echo

template <class Call, class Show>
static std::string echo(rpc_pipe_client *client, Call &call, Show show) {
    const NTSTATUS status = rpc_call(client, ndr_table_rpcecho, call);
    return status == NT_STATUS_OK ? show(call.out) : result(status);
}

static std::vector<uint8_t> bytes(const std::string &text) { return {text.begin(), text.end()}; }
static std::string_view text(const std::vector<uint8_t> &bytes) {
    return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}

static std::string show_info(const echo_Info &info, uint16_t level) {
    switch (level) {
    case 1:
        return line("ok", info.info1.v);
    case 2:
        return line("ok", info.info2.v);
    case 3:
        return line("ok", info.info3.v);
    case 4:
        return line("ok", info.info4.v);
    case 5:
        return line("ok", info.info5.v1, info.info5.v2);
    case 6:
        return line("ok", info.info6.v1, info.info6.info1.v);
    default:
        return line("ok", info.info7.v1, info.info7.info4.v);
    }
}

static const std::map<std::string, operation> echo_operations = {
    {"AddOne",
     [](auto *client, auto &args) {
         echo_AddOne call{.in = {uint32_t(args.number(0))}, .out = {}};
         return echo(client, call, [](auto &out) { return line("ok", out.out_data); });
     }},
    {"EchoData",
     [](auto *client, auto &args) {
         echo_EchoData call{.in = {0, bytes(args.text(0))}, .out = {}};
         return echo(client, call, [](auto &out) { return line("ok", text(out.out_data)); });
     }},
    {"SinkData",
     [](auto *client, auto &args) {
         echo_SinkData call{.in = {0, bytes(args.text(0))}, .out = {}};
         return echo(client, call, [](auto &) { return "ok"; });
     }},
    {"SourceData",
     [](auto *client, auto &args) {
         echo_SourceData call{.in = {uint32_t(args.number(0))}, .out = {}};
         return echo(client, call, [](auto &out) { return line("ok", text(out.data)); });
     }},
    {"TestCall",
     [](auto *client, auto &args) {
         echo_TestCall call{.in = {args.text(0)}, .out = {}};
         return echo(client, call, [](auto &out) { return line("ok", out.s2.value_or("")); });
     }},
    {"TestCall2",
     [](auto *client, auto &args) {
         echo_TestCall2 call;
         call.in.level = uint16_t(args.number(0));
         return echo(client, call, [&](auto &out) { return show_info(out.info, call.in.level); });
     }},
    {"TestSleep",
     [](auto *client, auto &args) {
         echo_TestSleep call{.in = {uint32_t(args.number(0))}, .out = {}};
         return echo(client, call, [](auto &out) { return line("ok", out.result); });
     }},
    {"TestEnum",
     [](auto *client, auto &args) { // FOO1 E1 E2: all members have these values
         echo_TestEnum call;
         const echo_Enum2 both{uint16_t(args.number(1)), uint32_t(args.number(2))};
         call.in = {uint16_t(args.number(0)), both, {both.e1, both}};
         return echo(client, call, [](auto &out) {
             const std::string first = line("ok", out.foo1, out.foo2.e1, out.foo2.e2);
             return out.foo1 == ECHO_ENUM1 ? line(first, out.foo3.e1)
                                           : line(first, out.foo3.e2.e1, out.foo3.e2.e2);
         });
     }},
    {"TestSurrounding",
     [](auto *client, auto &args) {
         echo_TestSurrounding call;
         for (size_t i = 0; i < args.all.size(); i++)
             call.in.data.surrounding.push_back(uint16_t(args.number(i)));
         return echo(client, call, [](auto &out) {
             std::string answer = "ok";
             for (const uint16_t number : out.data.surrounding)
                 answer = line(answer, number);
             return answer;
         });
     }},
    {"TestDoublePointer",
     [](auto *client, auto &args) {
         echo_TestDoublePointer call;
         if (!args.text(0).empty())
             call.in.data.emplace() = uint16_t(args.number(0));
         return echo(client, call, [](auto &out) { return line("ok", out.result); });
     }},
};

// ---- local security authority

static policy_handle policy; // of the last open_policy

template <NTSTATUS (*open)(rpc_pipe_client *, bool, uint32_t, policy_handle &)>
static std::string open_policy(rpc_pipe_client *client, const arguments &args) {
    return result(open(client, false, uint32_t(args.number(0)), policy));
}

// The entries, and how the look-up ended.
static std::string looked_up(NTSTATUS status, const std::string &entries) {
    return entries + (status == STATUS_SOME_UNMAPPED ? "ok " + nt_errstr(status) : result(status));
}

template <auto look_up>
static std::string lookup_names(rpc_pipe_client *client, const arguments &args) {
    std::vector<lsa_found_sid> found;
    const NTSTATUS status = look_up(client, policy, args.all, 1, found);
    std::string entries;
    for (const auto &[sid, domain, type] : found)
        entries += line(">", dom_sid_string(sid), int(type), domain) + "\n";
    return looked_up(status, entries);
}

template <auto look_up>
static std::string lookup_sids(rpc_pipe_client *client, const arguments &args) {
    std::vector<dom_sid> sids;
    for (const std::string &text : args.all)
        if (const auto sid = dom_sid_parse_hmem(text))
            sids.push_back(*sid);
        else
            return result(NT_STATUS_INVALID_SID);
    std::vector<lsa_found_name> found;
    const NTSTATUS status = look_up(client, policy, sids, found);
    std::string entries;
    for (const auto &[domain, name, type] : found)
        entries += line(">", domain, name, int(type)) + "\n";
    return looked_up(status, entries);
}

static const std::map<std::string, operation> lsa_operations = {
    {"open_policy", open_policy<rpccli_lsa_open_policy>},
    {"open_policy2", open_policy<rpccli_lsa_open_policy2>},
    {"lookup_names", lookup_names<rpccli_lsa_lookup_names>},
    {"lookup_names4", lookup_names<rpccli_lsa_lookup_names4>},
    {"lookup_sids", lookup_sids<rpccli_lsa_lookup_sids>},
    {"lookup_sids3", lookup_sids<rpccli_lsa_lookup_sids3>},
};

// ---- logon service

template <auto log_on>
static std::string network_logon(rpc_pipe_client *client, const arguments &args) {
    constexpr size_t response_size = 24;
    netlogon_network_logon logon;
    logon.server = client->desthost;
    logon.domain = args.text(0);
    logon.user = args.text(1);
    logon.workstation = global_myname();
    generate_random_buffer(logon.challenge);
    logon.nt_response = secret(response_size);
    SMBNTencrypt(args.text(2), logon.challenge,
                 bytes_out<response_size>(logon.nt_response.data(), response_size));
    netr_SamInfo3 info;
    const NTSTATUS status = log_on(client, logon, info);
    return result(status, info.base.effectivename.string.value_or(""),
                  info.base.logondomainname.string.value_or(""));
}

static const std::map<std::string, operation> netlogon_operations = {
    {"setup_creds",
     [](auto *client, auto &args) {
         uint32_t flags = uint32_t(args.number(2));
         const NTSTATUS status =
             rpccli_netlogon_setup_creds(client, global_myname(), args.text(0),
                                         nt_hash_of(args.text(1)), SEC_CHAN_WKSTA, flags);
         return result(status, format_string("0x%08x", flags));
     }},
    {"set_trust_password",
     [](auto *client, auto &args) { // ACCOUNT OLD NEW
         return result(rpccli_netlogon_set_trust_password(
             client, args.text(0), nt_hash_of(args.text(1)), secret(args.text(2)),
             nt_hash_of(args.text(2)), SEC_CHAN_WKSTA));
     }},
    {"sam_logon",
     [](auto *client, auto &args) { // TYPE DOMAIN USER PASSWORD
         return result(rpccli_netlogon_sam_logon(client, 0, args.text(1), args.text(2),
                                                 secret(args.text(3)), "",
                                                 uint16_t(args.number(0))));
     }},
    {"sam_network_logon", network_logon<rpccli_netlogon_sam_network_logon>},
    {"sam_network_logon_ex", network_logon<rpccli_netlogon_sam_network_logon_ex>},
};

// ---- account manager

static const std::map<std::string, operation> samr_operations = {
    {"try_samr_connects",
     [](auto *client, auto &args) {
         policy_handle handle;
         const NTSTATUS status = rpccli_try_samr_connects(client, uint32_t(args.number(0)), handle);
         return result(status, GUID_string(handle.uuid));
     }},
    {"chgpasswd_user2",
     [](auto *client, auto &args) { // USER NEW OLD
         return result(rpccli_samr_chgpasswd_user2(client, args.text(0), secret(args.text(1)),
                                                   secret(args.text(2))));
     }},
    {"chgpasswd_user3",
     [](auto *client, auto &args) {
         std::optional<samr_DomInfo1> policy;
         std::optional<uint32_t> reason;
         const NTSTATUS status = rpccli_samr_chgpasswd_user3(
             client, args.text(0), secret(args.text(1)), secret(args.text(2)), policy, reason);
         return result(status, reason ? std::to_string(*reason) : "");
     }},
};

// ---- texts

static std::string binding_bytes(const ndr_interface_table *table, const std::string &text) {
    dcerpc_binding binding;
    epm_tower tower;
    DATA_BLOB blob;
    NTSTATUS status = dcerpc_parse_binding(text, binding);
    if (table)
        binding.object = table->syntax_id;
    if (status == NT_STATUS_OK)
        status = dcerpc_binding_build_tower(binding, tower);
    if (status == NT_STATUS_OK)
        status = ndr_map_error2ntstatus(ndr_push_struct_blob(blob, tower));
    return result(status, std::span<const uint8_t>(blob));
}

static const std::map<std::string, operation> text_operations = {
    {"binding",
     [](auto *, auto &args) {
         dcerpc_binding binding;
         const NTSTATUS status = dcerpc_parse_binding(args.text(0), binding);
         return result(status, dcerpc_binding_string(binding).value_or(""));
     }},
    {"tower",
     [](auto *, auto &args) {
         return binding_bytes(get_iface_from_name(args.text(0)), args.text(1));
     }},
    {"floors",
     [](auto *, auto &args) {
         epm_tower tower;
         const ndr_error_code code = ndr_pull_struct_blob_all(unhex(args.text(0)), tower);
         std::string floors;
         for (const epm_floor &floor : tower.floors)
             floors += line(">", epm_floor_string(floor)) + "\n";
         return code == NDR_ERR_SUCCESS ? floors + "ok" : result(ndr_map_error2ntstatus(code));
     }},
};

// ---- opening

struct caller {
    std::string user;
    std::optional<secret> password;
    const secret *word() const { return password ? &*password : nullptr; }
};

struct connection { // below the client, and longer than it
    cli_state *cli = nullptr;
    ~connection() { cli_shutdown(cli); }
};

static dcerpc_AuthLevel level_of(const dcerpc_binding &binding) {
    return binding.flags & DCERPC_SEAL      ? DCERPC_AUTH_LEVEL_PRIVACY
           : binding.flags & DCERPC_SIGN    ? DCERPC_AUTH_LEVEL_INTEGRITY
           : binding.flags & DCERPC_CONNECT ? DCERPC_AUTH_LEVEL_CONNECT
                                            : DCERPC_AUTH_LEVEL_NONE;
}

static NTSTATUS open_named_pipe(const caller &who, const dcerpc_binding &binding,
                                const ndr_syntax_id &interface, HMEM_CTX *ctx,
                                rpc_pipe_client *&client) {
    auto *below = hmem_make<connection>(ctx);
    const secret none;
    const NTSTATUS status =
        cli_full_connection(below->cli, {.host = binding.host.value_or("")}, "IPC$", "IPC",
                            who.user, "", who.password ? &*who.password : &none);
    if (status != NT_STATUS_OK)
        return status;
    const dcerpc_AuthLevel level = level_of(binding);
    const bool spnego = binding.flags & DCERPC_AUTH_SPNEGO;
    if (std::ranges::count(binding.options, "schannel")) {
        const auto protection = std::max(level, DCERPC_AUTH_LEVEL_INTEGRITY);
        return spnego ? cli_rpc_pipe_open_ntlmssp_auth_schannel(below->cli, interface, NCACN_NP,
                                                                protection, lp_workgroup(),
                                                                who.user, who.word(), client)
                      : cli_rpc_pipe_open_schannel(below->cli, interface, NCACN_NP, protection,
                                                   lp_workgroup(), client);
    }
    if (level == DCERPC_AUTH_LEVEL_NONE)
        return cli_rpc_pipe_open_noauth(below->cli, interface, client);
    const auto open = spnego ? cli_rpc_pipe_open_spnego_ntlmssp : cli_rpc_pipe_open_ntlmssp;
    return open(below->cli, interface, NCACN_NP, level, "", who.user, who.word(), client);
}

static NTSTATUS open_socket(const caller &who, const dcerpc_binding &binding,
                            const ndr_syntax_id &interface, HMEM_CTX *ctx,
                            rpc_pipe_client *&client) {
    const std::string host = binding.host.value_or(""), endpoint = binding.endpoint.value_or("");
    const NTSTATUS status =
        binding.transport == NCALRPC ? rpc_pipe_open_ncalrpc(ctx, endpoint, interface, client)
        : endpoint.empty()           ? rpc_pipe_open_tcp(ctx, host, interface, client)
                           : rpc_pipe_open_tcp_port(ctx, host, uint16_t(atoi(endpoint.c_str())),
                                                    interface, client);
    if (status != NT_STATUS_OK)
        return status;
    const dcerpc_AuthLevel level = level_of(binding);
    const auto type =
        binding.flags & DCERPC_AUTH_SPNEGO ? PIPE_AUTH_TYPE_SPNEGO_NTLMSSP : PIPE_AUTH_TYPE_NTLMSSP;
    return rpc_pipe_bind(client,
                         level == DCERPC_AUTH_LEVEL_NONE
                             ? std::make_unique<cli_pipe_auth_data>()
                             : rpccli_ntlmssp_bind_data(type, level, "", who.user, who.word()));
}

static NTSTATUS open_local(const ndr_syntax_id &interface, HMEM_CTX *ctx,
                           rpc_pipe_client *&client) {
    rpc_cli_lansrvd_conn *server;
    const NTSTATUS status =
        rpc_cli_lansrvd_conn_init(ctx, server, [](std::string_view said) { std::cerr << said; });
    return status == NT_STATUS_OK ? rpc_pipe_open_local(ctx, server, interface, client) : status;
}

static NTSTATUS open(const caller &who, const std::string &text, const ndr_syntax_id &interface,
                     HMEM_CTX *ctx, rpc_pipe_client *&client) {
    if (text == "local")
        return open_local(interface, ctx, client);
    dcerpc_binding binding;
    const NTSTATUS status = dcerpc_parse_binding(text, binding);
    if (status != NT_STATUS_OK)
        return status;
    switch (binding.transport) {
    case NCACN_NP:
        return open_named_pipe(who, binding, interface, ctx, client);
    case NCACN_IP_TCP:
    case NCALRPC:
        return open_socket(who, binding, interface, ctx, client);
    default:
        return NT_STATUS_NOT_SUPPORTED;
    }
}

int main(int argc, char **argv) {
    static const std::map<std::string, const std::map<std::string, operation> *> interfaces = {
        {"rpcecho", &echo_operations},
        {"lsarpc", &lsa_operations},
        {"netlogon", &netlogon_operations},
        {"samr", &samr_operations},
        {"", &text_operations},
    };
    hmem_frame frame;
    const unique_fd answers(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3));
    dup2(STDERR_FILENO, STDOUT_FILENO); // for the log
    const auto say = [&](const std::string &line) {
        write_all(answers.get(), (line + "\n").data(), line.size() + 1);
    };
    const char *config = "/dev/null";
    caller who;
    for (int option; (option = getopt(argc, argv, "c:U:")) != -1;) {
        const std::string value = optarg ? optarg : "";
        if (option == 'c') {
            config = optarg;
        } else if (option == 'U') {
            const size_t cut = value.find('%');
            who.user = value.substr(0, cut);
            who.password.emplace(cut == value.npos ? "" : std::string_view(value).substr(cut + 1));
        } else {
            return 2;
        }
    }
    NTSTATUS status = NT_STATUS_INVALID_PARAMETER;
    std::string name;
    rpc_pipe_client *client = nullptr;
    if (lp_load(config, {.global_only = true, .initialize_globals = true})) {
        status = NT_STATUS_OK;
        setup_logging_stdout();
        if (argc - optind >= 2) {
            name = argv[optind + 1];
            const ndr_interface_table *table = get_iface_from_name(name);
            status = table ? open(who, argv[optind], table->syntax_id, frame, client)
                           : NT_STATUS_INVALID_PARAMETER;
        }
    }
    if (status != NT_STATUS_OK) {
        say(result(status));
        return 1;
    }
    say("ready");
    const auto operations = interfaces.find(name);
    for (std::string text; std::getline(std::cin, text);) {
        hmem_frame one;
        words args = split_words(text);
        if (args.empty() || operations == interfaces.end() ||
            !operations->second->contains(args[0])) {
            say("fail");
            continue;
        }
        const operation &run = operations->second->at(args[0]);
        args.erase(args.begin());
        say(run(client, {args}));
    }
    hmem_free(client);
}
