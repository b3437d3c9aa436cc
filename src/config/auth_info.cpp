#include "config/auth_info.h"

#include "base/getpass.h"
#include "text/util_str.h"

void set_cmdline_auth_info_password(user_auth_info &info, secret password) {
    info.password = std::move(password);
    info.got_pass = true;
}

bool set_cmdline_auth_info_signing_state(user_auth_info &info, std::string_view word) {
    static constexpr struct {
        const char *word;
        int state;
    } states[] = {
        {"off", SIGNING_OFF},        {"no", SIGNING_OFF},         {"false", SIGNING_OFF},
        {"on", SIGNING_ON},          {"yes", SIGNING_ON},         {"true", SIGNING_ON},
        {"auto", SIGNING_ON},        {"force", SIGNING_REQUIRED}, {"required", SIGNING_REQUIRED},
        {"forced", SIGNING_REQUIRED}};
    info.signing_state = SIGNING_UNSET;
    for (const auto &one : states)
        if (strequal(one.word, word))
            info.signing_state = one.state;
    return info.signing_state != SIGNING_UNSET;
}

void set_cmdline_auth_info_getpass(user_auth_info &info) {
    if (info.got_pass || info.use_kerberos)
        return;
    const std::string prompt = "Enter " + info.username + "'s password: ";
    if (auto password = rep_getpass(prompt.c_str()))
        set_cmdline_auth_info_password(info, std::move(*password));
}
