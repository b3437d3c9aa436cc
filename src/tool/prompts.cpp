#include "tool/prompts.h"

#include "base/getpass.h"
#include "tool/options.h"
#include "tool/services.h"

#include <cerrno>
#include <unistd.h>

void say(FILE *out, const std::string &text) {
    fputs(text.c_str(), out);
    fflush(out);
}

std::optional<secret> stdin_new_passwd(bool end_is_empty) {
    return read_line(STDIN_FILENO, end_is_empty);
}

std::optional<secret> get_pass(const char *prompt, bool from_stdin, bool end_is_empty) {
    errno = 0;
    auto password = from_stdin ? stdin_new_passwd(end_is_empty) : rep_getpass(prompt);
    if (!password && errno == EMSGSIZE)
        say(stderr, too_long_text);
    return password;
}

std::optional<secret> prompt_new_password(bool from_stdin, bool end_is_empty) {
    const auto first = get_pass("New SMB password:", from_stdin, end_is_empty);
    if (!first)
        return {};
    if (first->text().find('\0') != std::string_view::npos) {
        say(stderr, "A password has no zero bytes.\n"); // nobody could type it
        return {};
    }
    auto second = get_pass("Retype new SMB password:", from_stdin);
    if (!second || first == second)
        return second;
    say(stderr, "Mismatch - password unchanged.\n");
    return {};
}

NTSTATUS dispatch_password_change(tool_services &services,
                                  const std::optional<std::string> &machine,
                                  const std::string &user,
                                  const std::optional<secret> &old_password,
                                  const std::optional<secret> &new_password, uint32_t flags) {
    constexpr uint32_t local_only = PWFLAG_ADD_USER | PWFLAG_DELETE_USER | PWFLAG_DISABLE_USER |
                                    PWFLAG_ENABLE_USER | PWFLAG_MACHINE_ACCOUNT |
                                    PWFLAG_NO_PASSWORD | PWFLAG_INTERDOMAIN_ACCOUNT;
    std::string error, message;
    NTSTATUS status;
    if (!machine) {
        status = services.local_password_change(
            user, flags, new_password ? &*new_password : nullptr, error, message);
    } else if (flags & local_only || !old_password || !new_password) {
        say(stderr, "Invalid remote operation!\n");
        return NT_STATUS_UNSUCCESSFUL;
    } else {
        status =
            services.remote_password_change(*machine, user, *old_password, *new_password, error);
    }
    say(stdout, message);
    say(stderr, error);
    if (status != NT_STATUS_OK && error.empty())
        say(stderr, "Failed to change password!\n");
    return status;
}
