#pragma once
// The one operation by which root manages local accounts.
#include "base/ntstatus.h"
#include "base/secret.h"

#include <cstdint>
#include <string>

// What to do. The tool's options have the same values.
enum : uint32_t {
    PWFLAG_ADD_USER = 0x001,
    PWFLAG_DELETE_USER = 0x002,
    PWFLAG_DISABLE_USER = 0x004,
    PWFLAG_ENABLE_USER = 0x008,
    PWFLAG_MACHINE_ACCOUNT = 0x010,
    PWFLAG_NO_PASSWORD = 0x020,
    PWFLAG_SET_PASSWORD = 0x040,
    PWFLAG_INTERDOMAIN_ACCOUNT = 0x100,
};

// The new password may be null when none is set. At most one of the two texts is filled: a line for
// the user.
NTSTATUS local_password_change(const std::string &user_name, uint32_t flags,
                               const secret *new_passwd, std::string &err_str,
                               std::string &msg_str);
