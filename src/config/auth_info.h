#pragma once
// The credentials given on a command line.
#include "base/secret.h"

#include <string>
#include <string_view>

enum { SIGNING_UNSET = -1, SIGNING_OFF = 0, SIGNING_ON = 1, SIGNING_REQUIRED = 3 };

struct user_auth_info {
    std::string username, domain;
    secret password;
    bool got_pass = false;
    bool use_kerberos = false, fallback_after_kerberos = false, use_ccache = false;
    int signing_state = SIGNING_UNSET;
    bool smb_encrypt = false, use_machine_account = false;
};

inline user_auth_info user_auth_info_init() { return {}; }
inline user_auth_info get_cmdline_auth_info_copy(const user_auth_info &info) { return info; }

// get_cmdline_auth_info_username(info), set_cmdline_auth_info_username(info, name) and so on.
#define AUTH_INFO_GET(type, field)                                                                 \
    inline type get_cmdline_auth_info_##field(const user_auth_info &info) { return info.field; }
#define AUTH_INFO_FIELD(type, argument, field)                                                     \
    AUTH_INFO_GET(type, field)                                                                     \
    inline void set_cmdline_auth_info_##field(user_auth_info &info, argument value) {              \
        info.field = value;                                                                        \
    }
AUTH_INFO_FIELD(const std::string &, std::string_view, username)
AUTH_INFO_FIELD(const std::string &, std::string_view, domain)
AUTH_INFO_FIELD(bool, bool, use_kerberos)
AUTH_INFO_FIELD(bool, bool, fallback_after_kerberos)
AUTH_INFO_FIELD(bool, bool, use_ccache)
AUTH_INFO_FIELD(bool, bool, smb_encrypt)
AUTH_INFO_FIELD(bool, bool, use_machine_account)
AUTH_INFO_GET(const secret &, password)
AUTH_INFO_GET(bool, got_pass)
AUTH_INFO_GET(int, signing_state)
#undef AUTH_INFO_GET
#undef AUTH_INFO_FIELD

void set_cmdline_auth_info_password(user_auth_info &info, secret password);
// "off", "on", "required" and their like; any other word gives false and leaves the state unset.
bool set_cmdline_auth_info_signing_state(user_auth_info &info, std::string_view word);
// Asks for the password unless there is one already or Kerberos does without.
void set_cmdline_auth_info_getpass(user_auth_info &info);
