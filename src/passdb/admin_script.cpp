#include "passdb/admin_script.h"

#include "config/username.h"
#include "passdb/log.h"
#include "passdb/nsbridge.h"
#include "text/charcnv.h"
#include "text/smbrun.h"
#include "text/string_sub.h"
#include "text/util_str.h"

#include <algorithm>

static bool safe_in_command(const std::string &name) {
    return !name.starts_with('-') && std::none_of(name.begin(), name.end(), [](unsigned char c) {
        return c <= ' ' || c == 0x7f || c == '"' || c == '\'' || c == '`';
    });
}

std::string script_user_name(const std::string &name) {
    const std::string lower = strlower_hmem(name);
    return strequal(lower, name) ? lower : name;
}

std::optional<int> run_admin_script(const char *caller, std::string command,
                                    std::initializer_list<script_name> names, int *outfd) {
    if (command.empty())
        return {};
    for (const auto &[macro, name, unchanged] : names) {
        if (!safe_in_command(name)) {
            PASSDB_LOG(0, "Script not run: the name is not safe in a command\n");
            return {};
        }
        // The shell takes a backslash away, and what is left may be another user's name. Not so in
        // single quotes, which scripts put around the name alone.
        const std::string escaped = hmem_all_string_sub(name, "\\", "\\\\");
        command = hmem_string_sub2(command, macro, escaped,
                                   {.remove_unsafe = !unchanged, .allow_trailing_dollar = true});
        command = hmem_all_string_sub(command, "'" + escaped + "'", "'" + name + "'");
    }
    const int result = smbrun(command, outfd);
    PASSDB_LOG(result == 0 ? 3 : 0, "%sRunning the command `%s' gave %d\n", caller, command.c_str(),
               result);
    flush_pwnam_cache(); // the script may have made or removed a user
    if (result == 0) {
        smb_nscd_flush_user_cache();
        smb_nscd_flush_group_cache();
    }
    return result;
}
