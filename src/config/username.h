#pragma once
// Accounts of the operating system. Look-ups by name are remembered until flush_pwnam_cache().
#include "base/sys_accounts.h"

#include <optional>
#include <string>

unix_user tcopy_passwd(const passwd &entry);
std::optional<unix_user> getpwnam_alloc(const std::string &name);
std::optional<unix_user> getpwuid_alloc(uid_t uid);
void flush_pwnam_cache();

// SMB names have no case: tries the name in lower case, as given, in upper case, and then with up
// to "username level" capitals in all places.
std::optional<unix_user> Get_Pwnam_alloc(const std::string &name);
std::optional<std::string> get_user_home_dir(const std::string &name);
