// Administration: users, groups, shares, print queues; messages, DFS, domain controllers.
#include "evhub/util_addr.h"
#include "security/util_sid.h"
#include "smb/cli_dfs.h"
#include "smb/cli_message.h"
#include "smb/cli_print.h"
#include "smb/getdc.h"
#include "smb/operation_rows.h"
#include "smb/rap_admin.h"

#include <netdb.h>

using namespace rows;

// ---- records, in the order in which the functions tell them

static std::string field(const rap_connection &one) {
    return fields(one.id, one.type, one.opens, one.users, one.seconds, one.user, one.share);
}
static std::string field(const rap_session &one) {
    return fields(one.workstation, one.user, one.opens, one.connections, one.users, one.seconds,
                  one.idle_seconds, one.flags, one.client_type);
}
static std::string field(const rap_open_file &one) {
    return fields(one.id, one.permissions, one.locks, one.path, one.user);
}
static std::string field(const rap_queue &one) {
    return fields(one.name, one.priority, one.start_time, one.until_time, one.separator_file,
                  one.print_processor, one.destinations, one.parameters, one.comment, one.status,
                  one.jobs);
}
static std::string field(const rap_job &one) {
    return fields(one.id, one.user, one.notify_name, one.data_type, one.parameters, one.position,
                  one.status, one.status_text, one.submitted, one.size, one.comment);
}
static std::string field(const print_job_info &one) {
    return fields(one.id, one.priority, one.user, one.submitted, one.size, one.name);
}
static std::string field(const CLIENT_DFS_REFERRAL &one) {
    return fields(one.proximity, one.ttl, one.dfspath);
}

static void take(const arguments &args, size_t &next, rap_user &user) {
    take_all(args, next, user.name, user.password, user.password_age, user.privilege,
             user.home_directory, user.comment, user.flags, user.logon_script);
}
static void take(const arguments &args, size_t &next, rap_share &share) {
    take_all(args, next, share.name, share.type, share.comment, share.permissions, share.max_users,
             share.users, share.path, share.password);
}

// The server's status is the answer, also when there is none.
static smb_operation told(const smb_operation &operation) {
    return [operation](cli_state *cli, const words &args) {
        std::string answer = operation(cli, args);
        if (answer.ends_with("fail"))
            answer.replace(answer.size() - 4, 4, "ok -1");
        return answer;
    };
}

// ---- what differs from the functions

static bool get_server_domain(cli_state *cli, std::string &domain) {
    const bool done = cli_get_server_domain(cli);
    domain = cli->server_domain;
    return done;
}

static user_auth_info same_user(const cli_state *cli) {
    user_auth_info user;
    user.username = cli->user_name;
    user.password = cli->password.value_or(secret());
    return user;
}

static std::string place_of(const cli_state *cli) { return fields(cli->dest_host, cli->share); }

// SERVER SHARE DETAILS ENCRYPTION PROTOCOL PORT TYPE
static cli_cm_options options_from(const arguments &a) {
    return {.show_details = a.number(2) != 0,
            .force_encryption = a.number(3) != 0,
            .max_protocol = int(a.number(4)),
            .port = int(a.number(5)),
            .name_type = a.text(6).empty() ? int{NBT_NAME_SERVER} : int(a.number(6))};
}
static std::string cm_open(cli_state *cli, const arguments &a) {
    const user_auth_info user = same_user(cli);
    const cli_state *found = cli_cm_open(cli, a.text(0), a.text(1), &user, options_from(a));
    return found ? "ok " + place_of(found) : "fail";
}
static std::string connect_anew(cli_state *cli, const arguments &a) {
    cli_state *made = do_connect(a.text(0), a.text(1), same_user(cli), options_from(a));
    const std::string answer = made ? "ok " + place_of(made) : "fail";
    cli_shutdown(made);
    return answer;
}
static std::string resolve_path(cli_state *cli, const arguments &a) {
    const user_auth_info user = same_user(cli);
    cli_state *target = nullptr;
    std::string path;
    const bool found = cli_resolve_path("", &user, cli, a.text(0), target, path);
    return found ? "ok " + place_of(target) + " " + rows::field(path) : "fail";
}
static bool check_msdfs_proxy(cli_state *cli, const std::string &share, std::string &new_server,
                              std::string &new_share, bool force_encryption,
                              const std::string &user, const secret &password) {
    return cli_check_msdfs_proxy(cli, share, new_server, new_share, force_encryption, user,
                                 &password);
}
static bool cm_display(cli_state *cli) {
    cli_cm_display(cli);
    return true;
}
static bool split_path(cli_state *, const std::string &path, std::string &server,
                       std::string &share, std::string &extra_path) {
    dfs_path_split(path, server, share, extra_path);
    return true;
}

static bool ask_controller(cli_state *, const std::string &controller, const std::string &domain,
                           const std::string &sid_text, uint32_t nt_version) {
    sockaddr_storage address;
    dom_sid sid;
    if (!interpret_string_addr(address, controller, AI_NUMERICHOST) ||
        (!sid_text.empty() && !string_to_sid(sid, sid_text)))
        return false;
    const hmem_frame frame;
    messaging_context *msg_ctx = messaging_init(frame, procid_self(), v3_evhub_context_init(frame));
    return msg_ctx && send_getdc_request(msg_ctx, address, domain,
                                         sid_text.empty() ? nullptr : &sid, nt_version);
}
static bool hear_controller(cli_state *, const std::string &controller, const std::string &domain,
                            uint32_t &nt_version, std::string &name) {
    sockaddr_storage address;
    return interpret_string_addr(address, controller, AI_NUMERICHOST) &&
           receive_getdc_response(address, domain, nt_version, name);
}

operation_table admin_operations() {
    return {
        {"NetUserAdd", told(call(cli_NetUserAdd))},
        {"NetUserDelete", told(call(cli_NetUserDelete))},
        {"RNetUserEnum0", told(call(cli_RNetUserEnum0))},
        {"RNetUserEnum", told(call(cli_RNetUserEnum))},
        {"NetUserGetGroups", told(call(cli_NetUserGetGroups))},
        {"NetGroupAdd", told(call(cli_NetGroupAdd))},
        {"NetGroupDelete", told(call(cli_NetGroupDelete))},
        {"NetGroupAddUser", told(call(cli_NetGroupAddUser))},
        {"NetGroupDelUser", told(call(cli_NetGroupDelUser))},
        {"RNetGroupEnum0", told(call(cli_RNetGroupEnum0))},
        {"RNetGroupEnum", told(call(cli_RNetGroupEnum))},
        {"NetGroupGetUsers", told(call(cli_NetGroupGetUsers))},
        {"NetWkstaUserLogoff", call(cli_NetWkstaUserLogoff)},
        {"NetShareAdd", told(call(cli_NetShareAdd))},
        {"NetShareDelete", told(call(cli_NetShareDelete))},
        {"NetConnectionEnum", told(call(cli_NetConnectionEnum))},
        {"NetSessionDel", told(call(cli_NetSessionDel))},
        {"NetSessionGetInfo", told(call(cli_NetSessionGetInfo))},
        {"NetSessionEnum", told(call(cli_NetSessionEnum))},
        {"NetFileClose", told(call(cli_NetFileClose))},
        {"NetFileGetInfo", told(call(cli_NetFileGetInfo))},
        {"NetFileEnum", told(call(cli_NetFileEnum))},
        {"RNetServiceEnum", told(call(cli_RNetServiceEnum))},
        {"NetPrintQGetInfo", told(call(cli_NetPrintQGetInfo))},
        {"NetPrintQEnum", told(call(cli_NetPrintQEnum))},
        {"get_server_type", call(cli_get_server_type)},
        {"get_server_name", call(cli_get_server_name)},
        {"get_server_domain", call(get_server_domain)},
        {"ns_check_server_type", call(cli_ns_check_server_type)},
        {"get_pdc_name", call(cli_get_pdc_name)},

        {"print_queue", call(cli_print_queue)},
        {"printjob_del", call(cli_printjob_del)},
        {"spl_open", call(cli_spl_open)},
        {"spl_close", call(cli_spl_close)},

        {"message", call(cli_message)},

        {"dfs_get_referral", call(cli_dfs_get_referral)},
        {"resolve_path", row(resolve_path)},
        {"cm_open", row(cm_open)},
        {"cm_display", call(cm_display)},
        {"do_connect", row(connect_anew)},
        {"check_msdfs_proxy", call(check_msdfs_proxy)},
        {"dfs_path_split", call(split_path)},

        {"send_getdc_request", call(ask_controller)},
        {"receive_getdc_response", call(hear_controller)},
    };
}
