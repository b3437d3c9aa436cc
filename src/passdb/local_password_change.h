#pragma once
// The one operation by which root manages local accounts.
#include <string>

#include "base/ntstatus.h"
#include "base/secret.h"

enum : int {
    LOCAL_ADD_USER = 0x1,
    LOCAL_DELETE_USER = 0x2,
    LOCAL_DISABLE_USER = 0x4,
    LOCAL_ENABLE_USER = 0x8,
    LOCAL_TRUST_ACCOUNT = 0x10,
    LOCAL_SET_NO_PASSWORD = 0x20,
    LOCAL_SET_PASSWORD = 0x40,
    LOCAL_INTERDOM_ACCOUNT = 0x100,
};

// At most one of the two texts is set: a line for the user.
NTSTATUS local_password_change(const std::string &user_name, int local_flags,
                               const secret &new_passwd, std::string &err_str,
                               std::string &msg_str);
