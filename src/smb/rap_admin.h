#pragma once
// Administration of old servers: users, groups, shares, open files, sessions, print queues.
//
// An operation that gives an int tells the server's status: 0, 234 when there was more than its
// answer holds, another number for a refusal, and -1 without an answer. A name that does not fit
// its place, or has no form in the DOS charset, is never sent: -1 or false.
#include "smb/rap.h"

using rap_names = std::function<void(const std::string &name)>;
using rap_comments = std::function<void(const std::string &name, const std::string &comment)>;

// ---- users and groups

struct rap_user {
    std::string name;
    secret password; // at most 16 bytes
    uint32_t password_age = 0;
    uint16_t privilege = 0;
    std::string home_directory = {}, comment = {};
    uint16_t flags = 0;
    std::string logon_script = {};
};
using rap_users = std::function<void(const std::string &name, const std::string &comment,
                                     const std::string &home_directory, const std::string &script)>;

int cli_NetUserAdd(cli_state *cli, const rap_user &user);
int cli_NetUserDelete(cli_state *cli, const std::string &user);
int cli_RNetUserEnum0(cli_state *cli, const rap_names &user);
int cli_RNetUserEnum(cli_state *cli, const rap_users &user);
int cli_NetUserGetGroups(cli_state *cli, const std::string &user, const rap_names &group);

int cli_NetGroupAdd(cli_state *cli, const std::string &group, const std::string &comment);
int cli_NetGroupDelete(cli_state *cli, const std::string &group);
int cli_NetGroupAddUser(cli_state *cli, const std::string &group, const std::string &user);
int cli_NetGroupDelUser(cli_state *cli, const std::string &group, const std::string &user);
int cli_RNetGroupEnum0(cli_state *cli, const rap_names &group);
int cli_RNetGroupEnum(cli_state *cli, const rap_comments &group);
int cli_NetGroupGetUsers(cli_state *cli, const std::string &group, const rap_names &user);

bool cli_NetWkstaUserLogoff(cli_state *cli, const std::string &user,
                            const std::string &workstation);

// ---- shares, and who uses them

struct rap_share {
    std::string name;
    uint16_t type = 0;
    std::string comment = {};
    uint16_t permissions = 0, max_users = 0, users = 0;
    std::string path = {};
    secret password = {}; // at most 9 bytes
};
int cli_NetShareAdd(cli_state *cli, const rap_share &share);
int cli_NetShareDelete(cli_state *cli, const std::string &share);

struct rap_connection {
    uint16_t id, type, opens, users;
    uint32_t seconds;
    std::string user, share;
};
using rap_connections = std::function<void(const rap_connection &)>;
int cli_NetConnectionEnum(cli_state *cli, const std::string &share_or_workstation,
                          const rap_connections &connection);

struct rap_session {
    std::string workstation, user;
    uint16_t opens, connections, users;
    uint32_t seconds, idle_seconds, flags;
    std::string client_type;
};
using rap_sessions = std::function<void(const rap_session &)>;
int cli_NetSessionDel(cli_state *cli, const std::string &workstation);
int cli_NetSessionGetInfo(cli_state *cli, const std::string &workstation,
                          const rap_sessions &session);
int cli_NetSessionEnum(cli_state *cli, const rap_sessions &session);

struct rap_open_file {
    uint32_t id;
    uint16_t permissions, locks;
    std::string path, user;
};
using rap_open_files = std::function<void(const rap_open_file &)>;
int cli_NetFileClose(cli_state *cli, uint32_t id);
int cli_NetFileGetInfo(cli_state *cli, uint32_t id, const rap_open_files &file);
int cli_NetFileEnum(cli_state *cli, const std::string &base_path, const std::string &user,
                    const rap_open_files &file);

// ---- services and print queues

int cli_RNetServiceEnum(cli_state *cli, const rap_comments &service);

struct rap_queue {
    std::string name;
    uint16_t priority, start_time, until_time;
    std::string separator_file, print_processor, destinations, parameters, comment;
    uint16_t status, jobs;
};
struct rap_job {
    uint16_t id;
    std::string user, notify_name, data_type, parameters;
    uint16_t position, status;
    std::string status_text;
    uint32_t submitted, size;
    std::string comment;
};
using rap_queues = std::function<void(const rap_queue &)>;
using rap_jobs = std::function<void(const rap_job &)>;
// Each queue, and after it its jobs.
int cli_NetPrintQGetInfo(cli_state *cli, const std::string &name, const rap_queues &queue,
                         const rap_jobs &job);
int cli_NetPrintQEnum(cli_state *cli, const rap_queues &queue, const rap_jobs &job);

// ---- the server itself

bool cli_get_server_type(cli_state *cli, uint32_t &types);
bool cli_get_server_name(cli_state *cli, std::string &name);
bool cli_get_server_domain(cli_state *cli); // into the connection's server_domain
// Does the server count itself among those of the workgroup with any of these types?
bool cli_ns_check_server_type(cli_state *cli, const std::string &workgroup, uint32_t types);
bool cli_get_pdc_name(cli_state *cli, const std::string &workgroup, std::string &name);
