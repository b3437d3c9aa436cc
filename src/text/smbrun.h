#pragma once
// Shell commands of the administrator, run as the current user.
//
// smbrun escapes a complete command, but cannot tell a hostile name inside it: whoever puts names
// into a command checks them first.
#include "base/secret.h"

#include <string>
#include <sys/types.h>

// Whose identity commands take.
struct current_user_record {
    uid_t uid = 0;
    gid_t gid = 0;
};
extern current_user_record current_user;

// The command's exit status; the raw wait status when a signal ended it; -1 or an errno value when
// it did not run. With outfd its output is in a file without a name, open at the start.
int smbrun(const std::string &command, int *outfd = nullptr);
int smbrun_no_sanitize(const std::string &command, int *outfd = nullptr);
// The command finds the secret on its standard input.
int smbrunsecret(const std::string &command, const secret &input);
