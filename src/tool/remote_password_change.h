#pragma once
// Changes the password of an account on an SMB server. The change travels encrypted over the
// server's account manager; an expired password is changed over an anonymous session, and servers
// without an account manager get the older protocol, if the configuration allows it.
#include "base/ntstatus.h"
#include "base/secret.h"

#include <string>

// Success is the server's word that it has the new password. After a failure `error` may hold a
// text for the user.
NTSTATUS remote_password_change(const std::string &machine, const std::string &user,
                                const secret &old_password, const secret &new_password,
                                std::string &error);
