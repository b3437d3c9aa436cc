#include "tool/services.h"

#include "base/frame.h"
#include "evhub/interface.h"
#include "passdb/local_password_change.h"
#include "passdb/machine_sid.h"
#include "passdb/pdb.h"
#include "passdb/secrets.h"
#include "tool/remote_password_change.h"

bool tool_services::secrets_init() { return ::secrets_init(); }

bool tool_services::secrets_store_ldap_pw(const std::string &dn, const secret &password) {
    return ::secrets_store_ldap_pw(dn, password);
}

bool tool_services::initialize_password_db() { return ::initialize_password_db(false, nullptr); }

const char *tool_services::make_sure_of_machine_sid() {
    const char *failure = nullptr;
    (void)find_global_sam_sid(failure);
    return failure;
}

stored_password tool_services::find_stored_password(const std::string &user) {
    hmem_frame frame;
    samu *sam = samu_new(frame);
    if (!pdb_getsampwnam(sam, user))
        return stored_password::no_account;
    return pdb_get_nt_passwd(sam).empty() ? stored_password::no_hash : stored_password::hash;
}

NTSTATUS tool_services::local_password_change(const std::string &user, uint32_t flags,
                                              const secret *new_password, std::string &error,
                                              std::string &message) {
    return ::local_password_change(user, flags, new_password, error, message);
}

NTSTATUS tool_services::remote_password_change(const std::string &machine, const std::string &user,
                                               const secret &old_password,
                                               const secret &new_password, std::string &error) {
    return ::remote_password_change(machine, user, old_password, new_password, error);
}

void tool_services::load_interfaces() { ::load_interfaces(); }
