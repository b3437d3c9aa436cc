#include "passdb/pdb_methods.h"

#include "base/nterr.h"
#include "config/module.h"
#include "passdb/account_pol.h"
#include "passdb/log.h"
#include "passdb/secrets.h"
#include "text/util_str.h"

#include <map>
#include <utility>

// ---- what a backend need not know

NTSTATUS pdb_methods::getsampwnam(samu *, const std::string &) { return NT_STATUS_NO_SUCH_USER; }
NTSTATUS pdb_methods::getsampwsid(samu *, const dom_sid &) { return NT_STATUS_NO_SUCH_USER; }
NTSTATUS pdb_methods::add_sam_account(samu *) { return NT_STATUS_NOT_IMPLEMENTED; }
NTSTATUS pdb_methods::update_sam_account(samu *) { return NT_STATUS_NOT_IMPLEMENTED; }
NTSTATUS pdb_methods::delete_sam_account(samu *) { return NT_STATUS_NOT_IMPLEMENTED; }
NTSTATUS pdb_methods::rename_sam_account(samu *, const std::string &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS pdb_methods::update_login_attempts(samu *, bool) { return NT_STATUS_OK; }
bool pdb_methods::search_users(pdb_search *, uint32_t) { return false; }
uint32_t pdb_methods::capabilities() { return 0; }
bool pdb_methods::new_rid(uint32_t &) { return false; }

NTSTATUS pdb_methods::get_account_policy(int policy, uint32_t &value) {
    return account_policy_get(policy, value) ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
}
NTSTATUS pdb_methods::set_account_policy(int policy, uint32_t value) {
    return account_policy_set(policy, value) ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
}
NTSTATUS pdb_methods::get_seq_num(time_t &seq_num) {
    seq_num = time(nullptr);
    return NT_STATUS_OK;
}

bool pdb_methods::get_trusteddom_pw(const std::string &domain, secret *password, dom_sid *sid,
                                    time_t *last_set) {
    return secrets_fetch_trusted_domain_password(domain, password, sid, last_set);
}
bool pdb_methods::set_trusteddom_pw(const std::string &domain, const secret &password,
                                    const dom_sid &sid) {
    return secrets_store_trusted_domain_password(domain, password, sid);
}
bool pdb_methods::del_trusteddom_pw(const std::string &domain) {
    return trusted_domain_password_delete(domain);
}
NTSTATUS pdb_methods::enum_trusteddoms(std::vector<trustdom_info> &domains) {
    return secrets_trusted_domains(domains);
}

// ---- backends by name

static std::map<std::string, pdb_init_function, std::less<>> backends;

pdb_init_function pdb_find_backend_entry(std::string_view name) {
    const auto found = backends.find(name);
    return found == backends.end() ? nullptr : found->second;
}

NTSTATUS smb_register_passdb(int version, const char *name, pdb_init_function init) {
    if (version != PASSDB_INTERFACE_VERSION) {
        PASSDB_LOG(0,
                   "Can't register passdb backend!\nYou tried to register a passdb module with "
                   "PASSDB_INTERFACE_VERSION %d, while this version of vexil uses version %d\n",
                   version, PASSDB_INTERFACE_VERSION);
        return NT_STATUS_OBJECT_TYPE_MISMATCH;
    }
    if (!name || !init)
        return NT_STATUS_INVALID_PARAMETER;
    PASSDB_LOG(5, "Attempting to register passdb backend %s\n", name);
    if (!backends.emplace(name, init).second) {
        PASSDB_LOG(0, "There already is a passdb backend registered with the name %s!\n", name);
        return NT_STATUS_OBJECT_NAME_COLLISION;
    }
    ++module_registrations;
    PASSDB_LOG(5, "Successfully added passdb backend '%s'\n", name);
    return NT_STATUS_OK;
}

static void register_own_backends() {
    static bool done = false;
    if (std::exchange(done, true))
        return;
    for (auto init : {pdb_credtable_init, pdb_kvssam_init, pdb_nsbc_sam_init})
        (void)init(); // a name that is taken already stays with its first owner
}

static pdb_init_function find_or_load(const std::string &name, NTSTATUS &status) {
    if (const auto init = pdb_find_backend_entry(name))
        return init;
    PASSDB_LOG(2, "No builtin backend found, trying to load plugin\n");
    if (!NT_STATUS_IS_OK(smb_probe_module("pdb", name))) {
        PASSDB_LOG(0, "No builtin nor plugin backend for %s found\n", name.c_str());
        status = NT_STATUS_INVALID_PARAMETER;
        return nullptr;
    }
    const auto init = pdb_find_backend_entry(name);
    if (!init) {
        PASSDB_LOG(0, "Plugin is available, but doesn't register passdb backend %s\n",
                   name.c_str());
        status = NT_STATUS_UNSUCCESSFUL;
    }
    return init;
}

NTSTATUS make_pdb_method_name(pdb_methods *&methods, const std::string &selected) {
    register_own_backends();

    std::string name = selected, location;
    const size_t colon = selected.find(':');
    if (colon != std::string::npos) {
        name = selected.substr(0, colon);
        location = selected.substr(colon + 1);
        trim_char(location, ' ', ' ');
    }
    trim_char(name, ' ', ' ');
    PASSDB_LOG(5, "Attempting to find a passdb backend to match %s (%s)\n", selected.c_str(),
               name.c_str());

    NTSTATUS status = NT_STATUS_OK;
    const auto init = find_or_load(name, status);
    if (!init)
        return status;
    PASSDB_LOG(5, "Found pdb backend %s\n", name.c_str());
    status = init(methods, colon == std::string::npos ? nullptr : location.c_str());
    if (!NT_STATUS_IS_OK(status)) {
        PASSDB_LOG(0, "pdb backend %s did not correctly init (error was %s)\n", selected.c_str(),
                   nt_errstr(status).c_str());
        return status;
    }
    PASSDB_LOG(5, "pdb backend %s has a valid init\n", selected.c_str());
    return NT_STATUS_OK;
}
