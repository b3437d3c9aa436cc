#pragma once
// Accounts of the operating system. Look-ups by name are remembered until flush_pwnam_cache().
#include <optional>
#include <string>
#include <sys/types.h>

struct unix_user {
    std::string pw_name, pw_passwd;
    uid_t pw_uid;
    gid_t pw_gid;
    std::string pw_gecos, pw_dir, pw_shell;
};

struct passwd;
unix_user tcopy_passwd(const passwd &entry);
std::optional<unix_user> getpwnam_alloc(const std::string &name);
std::optional<unix_user> getpwuid_alloc(uid_t uid);
void flush_pwnam_cache();

// SMB names have no case: tries the name in lower case, as given, in upper case, and then with up
// to "username level" capitals in all places.
std::optional<unix_user> Get_Pwnam_alloc(const std::string &name);
std::optional<std::string> get_user_home_dir(const std::string &name);
