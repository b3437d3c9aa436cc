#pragma once
// The credentials by which a domain knows this machine.
#include "base/secret.h"
#include "config/auth_info.h"

#include <cstdint>
#include <string>

// With use_machine_account set, puts the name and the stored password of this machine's account
// into the credentials. On failure says why on standard output.
bool set_cmdline_auth_info_machine_account_creds(user_auth_info &info);

// On a domain controller: is this another domain than its own?
bool is_dc_trusted_domain_situation(const std::string &domain);
// The password that this machine shares with a domain, and its NT hash. Account and channel may be
// null.
bool get_trust_pw_clear(const std::string &domain, secret &password, std::string *account,
                        uint32_t *channel);
bool get_trust_pw_hash(const std::string &domain, secret &hash, std::string *account,
                       uint32_t *channel);
