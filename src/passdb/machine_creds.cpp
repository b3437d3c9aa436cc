#include "passdb/machine_creds.h"

#include "base/display.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "passdb/secrets.h"

bool set_cmdline_auth_info_machine_account_creds(user_auth_info &info) {
    if (!info.use_machine_account)
        return false;
    if (!secrets_init()) {
        d_printf("ERROR: Unable to open secrets database\n");
        return false;
    }
    const std::string account = global_myname() + "$@" + lp_realm(), domain = lp_workgroup();
    std::optional<secret> password = secrets_fetch_machine_password(domain, nullptr, nullptr);
    if (!password) {
        d_printf("ERROR: Unable to fetch machine password for %s in domain %s\n", account.c_str(),
                 domain.c_str());
        return false;
    }
    set_cmdline_auth_info_username(info, account);
    set_cmdline_auth_info_password(info, std::move(*password));
    return true;
}
