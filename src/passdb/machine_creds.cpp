#include "passdb/machine_creds.h"

#include "config/loadparm.h"
#include "config/util_names.h"
#include "crypto/password_hash.h"
#include "passdb/log.h"
#include "passdb/pdb.h"
#include "passdb/secrets.h"
#include "text/display.h"
#include "text/util_str.h"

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

// ---- the password that this machine shares with a domain

bool is_dc_trusted_domain_situation(const std::string &domain) {
    return is_domain_controller() && !strequal(domain, lp_workgroup());
}

bool get_trust_pw_clear(const std::string &domain, secret &password, std::string *account,
                        uint32_t *channel) {
    if (is_dc_trusted_domain_situation(domain)) {
        if (!lp_allow_trusted_domains())
            return false;
        if (!pdb_get_trusteddom_pw(domain, &password, nullptr, nullptr)) {
            PASSDB_LOG(0,
                       "get_trust_pw: could not fetch trust account password for trusted domain "
                       "%s\n",
                       domain.c_str());
            return false;
        }
        if (channel)
            *channel = SEC_CHAN_DOMAIN;
        if (account)
            *account = lp_workgroup();
        return true;
    }
    auto own = secrets_fetch_machine_password(lp_workgroup(), nullptr, channel);
    if (!own) {
        PASSDB_LOG(5,
                   "get_trust_pw_clear: could not fetch clear text trust account password for "
                   "domain %s\n",
                   domain.c_str());
        return false;
    }
    password = std::move(*own);
    if (account)
        *account = global_myname();
    return true;
}

bool get_trust_pw_hash(const std::string &domain, secret &hash, std::string *account,
                       uint32_t *channel) {
    secret password;
    if (get_trust_pw_clear(domain, password, account, channel)) {
        hash = nt_hash_of(password.text());
        return true;
    }
    if (is_dc_trusted_domain_situation(domain))
        return false;
    if (!secrets_fetch_trust_account_password_legacy(domain, hash, nullptr, channel)) {
        PASSDB_LOG(5, "get_trust_pw_hash: could not fetch trust account password for domain %s\n",
                   domain.c_str());
        return false;
    }
    if (account)
        *account = global_myname();
    return true;
}
