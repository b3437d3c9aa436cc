#include "smb/rap_admin.h"

#include "base/debug.h"
#include "text/charcnv.h"
#include "text/util_str.h"

// ---- what a status means

constexpr int ACCESS_DENIED = 5, NOT_SUPPORTED = 50, NETWORK_ACCESS_DENIED = 65,
              GROUP_NOT_FOUND = 2220, USER_NOT_FOUND = 2221, GROUP_EXISTS = 2223,
              USER_EXISTS = 2224, USER_NOT_IN_GROUP = 2237, FILE_ID_NOT_FOUND = 2314;

enum : uint16_t { // opcodes whose refusals have texts
    SERVICE_ENUM = 39,
    GROUP_ENUM = 47,
    GROUP_ADD = 48,
    GROUP_DEL = 49,
    GROUP_ADD_USER = 50,
    GROUP_DEL_USER = 51,
    USER_DEL = 55,
    USER_ADD = 113,
    FILE_CLOSE = 125,
};

constexpr struct {
    uint16_t opcode;
    int status;
    const char *text;
} refusals[] = {
    {SERVICE_ENUM, RAP_MORE_DATA,
     "Not all service names were returned (such as those longer than 15 characters)\n"},
    {GROUP_ENUM, RAP_MORE_DATA,
     "Not all group names were returned (such as those longer than 21 characters)\n"},
    {GROUP_ADD, ACCESS_DENIED, "Access Denied\n"},
    {GROUP_ADD, GROUP_EXISTS, "Group already exists\n"},
    {GROUP_DEL, ACCESS_DENIED, "Access Denied\n"},
    {GROUP_DEL, GROUP_NOT_FOUND, "Group does not exist\n"},
    {GROUP_ADD_USER, ACCESS_DENIED, "Access Denied\n"},
    {GROUP_ADD_USER, NOT_SUPPORTED, "Not supported by server\n"},
    {GROUP_ADD_USER, GROUP_NOT_FOUND, "Group does not exist\n"},
    {GROUP_ADD_USER, USER_NOT_FOUND, "User does not exist\n"},
    {GROUP_DEL_USER, ACCESS_DENIED, "Access Denied\n"},
    {GROUP_DEL_USER, NOT_SUPPORTED, "Not supported by server\n"},
    {GROUP_DEL_USER, GROUP_NOT_FOUND, "Group does not exist\n"},
    {GROUP_DEL_USER, USER_NOT_FOUND, "User does not exist\n"},
    {GROUP_DEL_USER, USER_NOT_IN_GROUP, "User is not in group\n"},
    {USER_DEL, ACCESS_DENIED, "Access Denied\n"},
    {USER_DEL, USER_NOT_FOUND, "User does not exist\n"},
    {USER_ADD, ACCESS_DENIED, "Access Denied\n"},
    {USER_ADD, USER_EXISTS, "User already exists\n"},
    {FILE_CLOSE, FILE_ID_NOT_FOUND,
     "NetFileClose2 - attempt to close non-existant file open instance\n"},
};

// A reply of nothing but a status is none. `name`: of a call whose every refusal is logged.
static int told(const rap_reply &reply, const char *name = nullptr) {
    const int status = reply.params.size() > 2 ? reply.status : int{RAP_NO_STATUS};
    const int reason = status == NETWORK_ACCESS_DENIED ? ACCESS_DENIED : status;
    const auto *row = std::ranges::find_if(refusals, [&](const auto &refusal) {
        return refusal.opcode == reply.opcode && refusal.status == reason;
    });
    if (row != std::end(refusals))
        DEBUG(1, "%s", row->text);
    else if (name && !reply.received)
        DEBUG(4, "%s failed\n", name);
    else if (name && status != RAP_SUCCESS)
        DEBUG(4, "%s res=%d\n", name, status);
    return status;
}

// For calls whose refusal cli_errstr tells.
static int remember(cli_state *cli, const rap_reply &reply) {
    const int status = told(reply);
    if (reply.received)
        cli->rap_error_code = status;
    return status;
}

// ---- orders, answered by a status alone

static int order(cli_state *cli, const char *name, uint16_t opcode, std::string_view params,
                 const rap_values &values) {
    return told(rap_call(cli, opcode, params, "", values, {.max_data = 200}), name);
}

static int add(cli_state *cli, const char *name, uint16_t opcode, std::string_view params,
               std::string_view letters, const rap_values &values, const rap_values &record) {
    return told(
        rap_call(cli, opcode, params, letters, values, {.max_data = 1024, .record = record}), name);
}

int cli_NetSessionDel(cli_state *cli, const std::string &workstation) {
    const rap_reply reply = rap_call(cli, 8, "zW", "", {workstation, 0}, {.max_data = 200});
    return remember(cli, reply);
}
int cli_NetShareDelete(cli_state *cli, const std::string &share) {
    return order(cli, "NetShareDelete", 4, "zW", {share, 0});
}
int cli_NetFileClose(cli_state *cli, uint32_t id) {
    return order(cli, "NetFileClose2", FILE_CLOSE, "D", {id});
}
int cli_NetUserDelete(cli_state *cli, const std::string &user) {
    return order(cli, "NetUserDelete", USER_DEL, "z", {user});
}
int cli_NetGroupDelete(cli_state *cli, const std::string &group) {
    return order(cli, "NetGroupDelete", GROUP_DEL, "z", {group});
}
int cli_NetGroupAddUser(cli_state *cli, const std::string &group, const std::string &user) {
    return order(cli, "NetGroupAddUser", GROUP_ADD_USER, "zz", {group, user});
}
int cli_NetGroupDelUser(cli_state *cli, const std::string &group, const std::string &user) {
    return order(cli, "NetGroupDelUser", GROUP_DEL_USER, "zz", {group, user});
}

int cli_NetGroupAdd(cli_state *cli, const std::string &group, const std::string &comment) {
    return add(cli, "NetGroupAdd", GROUP_ADD, "WsT", "B21Bz", {1}, {group, 0, comment});
}
int cli_NetShareAdd(cli_state *cli, const rap_share &share) {
    return add(cli, "NetShareAdd", 3, "WsT", "B13BWzWWWzB9B", {2},
               {share.name, 0, share.type, share.comment, share.permissions, share.max_users,
                share.users, share.path, share.password.text(), 0});
}
int cli_NetUserAdd(cli_state *cli, const rap_user &user) {
    const auto password =
        convert_secret(CHARSET_UNIX, CHARSET_DOS, user.password.bytes(), false); // its length
    return add(cli, "NetUserAdd", USER_ADD, "WsTWW", "B21BB16DWzzWz",
               {1, 0, password ? password->size() : 0},
               {user.name, 0, user.password.text(), user.password_age, user.privilege,
                user.home_directory, user.comment, user.flags, user.logon_script});
}

// ---- listings

static int list(const rap_reply &reply, const rap_reader &read,
                const rap_reader &read_second = {}) {
    rap_walk(reply, read, read_second);
    return told(reply);
}

static rap_reader names_to(const rap_names &names) {
    return [&names](const rap_record &r) { names(r[0].text); };
}

int cli_RNetUserEnum0(cli_state *cli, const rap_names &user) {
    return list(rap_call(cli, 53, "WrLeh", "B21", {0, 0xFF00}), names_to(user));
}

int cli_RNetUserEnum(cli_state *cli, const rap_users &user) {
    const rap_reply reply =
        rap_call(cli, 53, "WrLeh", "B21BB16DWzzWz", {1, 0xFF00}, {.max_params = 8});
    const int status = remember(cli, reply);
    if (!reply.received)
        return status;
    if (status != RAP_SUCCESS)
        DEBUG(1, "NetUserEnum gave error %d\n", status);
    if (reply.data.empty())
        DEBUG(4, "NetUserEnum no data returned\n");
    else if (status != RAP_SUCCESS && status != RAP_MORE_DATA)
        DEBUG(4, "NetUserEnum res=%d\n", status);
    rap_walk(reply, [&](const rap_record &r) {
        if (!r[0].text.empty())
            user(r[0].text, r[6].text, r[5].text, r[8].text);
    });
    return status;
}

int cli_NetUserGetGroups(cli_state *cli, const std::string &user, const rap_names &group) {
    return list(rap_call(cli, 59, "zWrLeh", "B21", {user, 0, 0xFFE0}), names_to(group));
}
int cli_NetGroupGetUsers(cli_state *cli, const std::string &group, const rap_names &user) {
    return list(rap_call(cli, 52, "zWrLeh", "B21", {group, 0, 0xFFE0}), names_to(user));
}

int cli_RNetGroupEnum0(cli_state *cli, const rap_names &group) {
    return list(rap_call(cli, GROUP_ENUM, "WrLeh", "B21", {0, 0xFFE0}, {.max_data = 0xFFE0}),
                names_to(group));
}
int cli_RNetGroupEnum(cli_state *cli, const rap_comments &group) {
    return list(rap_call(cli, GROUP_ENUM, "WrLeh", "B21Bz", {1, 0xFFE0}, {.max_data = 0xFFE0}),
                [&](const rap_record &r) { group(r[0].text, r[2].text); });
}

int cli_RNetServiceEnum(cli_state *cli, const rap_comments &service) {
    return list(
        rap_call(cli, SERVICE_ENUM, "WrLeh", "B16WDWB64", {2, 0xFFE0}, {.max_data = 0xFFE0}),
        [&](const rap_record &r) { service(r[0].text, r[4].text); });
}

int cli_NetConnectionEnum(cli_state *cli, const std::string &share_or_workstation,
                          const rap_connections &connection) {
    return list(
        rap_call(cli, 9, "zWrLeh", "WWWWDzz", {share_or_workstation, 1, 0xFFE0}),
        [&](const rap_record &r) { connection({r[0], r[1], r[2], r[3], r[4], r[5], r[6]}); });
}

static rap_reader sessions_to(const rap_sessions &session) {
    return [&session](const rap_record &r) {
        session({r[0], r[1], r[2], r[3], r[4], r[5], r[6], r[7], r[8]});
    };
}
int cli_NetSessionGetInfo(cli_state *cli, const std::string &workstation,
                          const rap_sessions &session) {
    return list(rap_call(cli, 7, "zWrLh", "zzWWWDDDz", {workstation, 2, 0xFFE0}),
                sessions_to(session));
}
int cli_NetSessionEnum(cli_state *cli, const rap_sessions &session) {
    return list(rap_call(cli, 6, "WrLeh", "zzWWWDDDz", {2, 0xFFE0}), sessions_to(session));
}

static rap_reader files_to(const rap_open_files &file) {
    return [&file](const rap_record &r) { file({r[0], r[1], r[2], r[3], r[4]}); };
}
int cli_NetFileGetInfo(cli_state *cli, uint32_t id, const rap_open_files &file) {
    return list(rap_call(cli, 124, "DWrLh", "DWWzz", {id, 3, 0x1000}, {.max_data = 0x1000}),
                files_to(file));
}
int cli_NetFileEnum(cli_state *cli, const std::string &base_path, const std::string &user,
                    const rap_open_files &file) {
    return list(rap_call(cli, 112, "zzWrLehb8g8", "DWWzz",
                         {base_path, user, 3, 0xFF00, ""}, // the last: from the beginning
                         {.max_data = 0xFF00}),
                files_to(file));
}

constexpr char QUEUE[] = "B13BWWWzzzzzWN", JOB[] = "WB21BB16B10zWWzDDz";

static int list_queues(const rap_reply &reply, const rap_queues &queue, const rap_jobs &job) {
    return list(
        reply,
        [&](const rap_record &r) {
            queue({r[0], r[2], r[3], r[4], r[5], r[6], r[7], r[8], r[9], r[10], r[11]});
        },
        [&](const rap_record &r) {
            job({r[0], r[1], r[3], r[4], r[5], r[6], r[7], r[8], r[9], r[10], r[11]});
        });
}
int cli_NetPrintQGetInfo(cli_state *cli, const std::string &name, const rap_queues &queue,
                         const rap_jobs &job) {
    return list_queues(rap_call(cli, 70, "zWrLh", QUEUE, {name, 2, 0xFFE0}, {.second = JOB}), queue,
                       job);
}
int cli_NetPrintQEnum(cli_state *cli, const rap_queues &queue, const rap_jobs &job) {
    return list_queues(rap_call(cli, 69, "WrLeh", QUEUE, {2, 0xFFE0}, {.second = JOB}), queue, job);
}

// ---- the server itself

bool cli_get_server_type(cli_state *cli, uint32_t &types) {
    const rap_reply reply = rap_call(cli, 13, "WrLh", "B16BBDz", {1, 0xFFFF});
    const int status = remember(cli, reply);
    if (status != RAP_SUCCESS && status != RAP_MORE_DATA)
        return false;
    if (reply.data.size() >= 22)
        types = le_view{reply.data}.u32(18) & ~0x40000000u;
    return true;
}

bool cli_get_server_name(cli_state *cli, std::string &name) {
    const rap_reply reply = rap_call(cli, 13, "WrLh", "B16BBDz", {1, 0xFFFF});
    if (remember(cli, reply) != RAP_SUCCESS)
        return false;
    const le_view field{le_view{reply.data}.part(0, 16)};
    if (field.size() == 0) {
        DEBUG(1, "invalid data count %d, expected >= 16\n", int(reply.data.size()));
        return cli_bad_reply(cli);
    }
    name = rap_text(field);
    return true;
}

bool cli_get_server_domain(cli_state *cli) {
    const rap_reply reply = rap_call(cli, 63, "WrLh", "zzzBBzz", {10, 0xFFFF});
    if (remember(cli, reply) != RAP_SUCCESS)
        return false;
    rap_walk(reply, [&](const rap_record &r) { cli->server_domain = r[2].text.substr(0, 255); });
    return true;
}

bool cli_NetWkstaUserLogoff(cli_state *cli, const std::string &user,
                            const std::string &workstation) {
    const rap_reply reply =
        rap_call(cli, 133, "zzWb38WrLh", "WDW",
                 {"", "", 0, upper_name(user), 0, strupper_hmem(workstation), 0xFFFF, 0xFFFF},
                 {.layout = "zzWB21BB16WrLh"});
    const int status = remember(cli, reply);
    if (reply.received && status != RAP_SUCCESS)
        DEBUG(1, "NetwkstaUserLogoff gave error %d\n", status);
    return status == RAP_SUCCESS;
}

// The names of servers, for a caller whose failure is logged.
static bool list_servers(cli_state *cli, const char *caller, std::string_view letters,
                         uint16_t level, const std::string &workgroup, uint32_t types,
                         const rap_names &server) {
    const rap_reply reply =
        rap_call(cli, 104, "WrLehDz", letters, {level, 0xFFFF, types, workgroup});
    const int status = remember(cli, reply);
    if (status != RAP_SUCCESS && status != RAP_MORE_DATA) {
        DEBUG(1, "%s: machine %s failed the NetServerEnum call. Error was : %s.\n", caller,
              cli->dest_host.c_str(), cli_errstr(cli).c_str());
        return false;
    }
    rap_walk(reply, names_to(server));
    return true;
}

bool cli_ns_check_server_type(cli_state *cli, const std::string &workgroup, uint32_t types) {
    bool found = false;
    return list_servers(
               cli, "cli_ns_check_server_type", "B16", 0, workgroup, types,
               [&](const std::string &name) { found = found || strequal(name, cli->dest_host); }) &&
           found;
}

bool cli_get_pdc_name(cli_state *cli, const std::string &workgroup, std::string &name) {
    constexpr uint32_t DOMAIN_CONTROLLER = 8;
    name.clear();
    return list_servers(cli, "cli_get_pdc_name", "B16BBDz", 1, workgroup, DOMAIN_CONTROLLER,
                        [&](const std::string &server) { name = name.empty() ? server : name; }) &&
           !name.empty();
}
