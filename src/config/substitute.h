#pragma once
// %-macros in configuration values and account fields, and the few names of the session that they
// stand for. Inserted values hold no quotes, dollars, percent signs or line ends: these become "_".
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct user_info {
    std::string smb_name, unix_name, domain;
};
extern user_info current_user_info; // set by set_current_user_info only
extern std::string remote_proto;    // "%R", set by whoever negotiates

void sub_set_smb_name(std::string_view name);
void set_current_user_info(std::string_view smb_name, std::string_view unix_name,
                           std::string_view domain);
std::string get_current_username();

// A permanent name stays: later calls change nothing.
bool set_remote_machine_name(std::string_view name, bool permanent);
std::string get_remote_machine_name();
bool set_local_machine_name(std::string_view name, bool permanent);
std::string get_local_machine_name();
void free_local_machine_name();

// %U %G %D from the arguments; %I %i %L %N %M %R %T %a %d %h %m %v %w %V %$(ENV) %(DomainSID).
std::string alloc_sub_basic(std::string_view smb_name, std::string_view domain,
                            std::string_view text);
std::string hmem_sub_basic(std::string_view smb_name, std::string_view domain,
                           std::string_view text);
bool str_list_sub_basic(std::vector<std::string> &list, std::string_view smb_name,
                        std::string_view domain);
// In place, as in a buffer of length bytes with the terminator.
void standard_sub_basic(std::string_view smb_name, std::string_view domain, std::string &text,
                        size_t length);

// %N %H %P %S %g %u %p, then the basic ones.
std::string alloc_sub_advanced(std::string_view service, const std::string &user,
                               std::string_view connect_path, gid_t gid, std::string_view smb_name,
                               std::string_view domain, std::string_view text);
std::string hmem_sub_advanced(std::string_view service, const std::string &user,
                              std::string_view connect_path, gid_t gid, std::string_view smb_name,
                              std::string_view domain, std::string_view text);
void standard_sub_advanced(std::string_view service, const std::string &user,
                           std::string_view connect_path, gid_t gid, std::string_view smb_name,
                           std::string_view domain, std::string &text, size_t length);

struct connection_struct { // a client's use of a service, as a file server keeps it
    int service;
    std::string unix_name, connect_path;
    gid_t gid;
};
std::string standard_sub_conn(const connection_struct &connection, std::string_view text);

// %U %u %G %g %D %N from the arguments, then the basic ones. A gid of -1 is "NO_GROUP".
std::string hmem_sub_specified(std::string_view text, std::string_view user,
                               std::string_view domain, uid_t uid, gid_t gid);

std::string automount_server();
std::string automount_path(const std::string &user);

// Who knows the SID of our domain says so here, for %(DomainSID).
void set_longvar_domainsid(std::function<std::optional<std::string>()> domain_sid);
std::optional<std::string> longvar_domainsid();
