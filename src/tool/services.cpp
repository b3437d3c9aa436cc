#include "tool/services.h"

bool tool_services::secrets_init() { return true; }

bool tool_services::secrets_store_ldap_pw(const std::string &, const secret &) { return false; }

bool tool_services::initialize_password_db() { return true; }

void tool_services::get_global_sam_sid() {}

stored_password tool_services::pdb_get_nt_passwd(const std::string &) {
    return stored_password::no_account;
}

NTSTATUS tool_services::local_password_change(const std::string &, uint32_t, const secret *,
                                              std::string &error, std::string &) {
    error = "This build of credtable has no account database yet.\n";
    return NT_STATUS_NOT_IMPLEMENTED;
}

NTSTATUS tool_services::remote_password_change(const std::string &, const std::string &,
                                               const secret &, const secret &, std::string &error) {
    error = "This build of credtable cannot change passwords on other machines yet.\n";
    return NT_STATUS_NOT_IMPLEMENTED;
}

void tool_services::load_interfaces() {}
