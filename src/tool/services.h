#pragma once
// What the tool asks of the rooms below it. Tests give their own.
#include "base/ntstatus.h"
#include "base/secret.h"

#include <string>

enum class stored_password { no_account, no_hash, hash };

class tool_services {
  public:
    virtual ~tool_services() = default;

    virtual bool secrets_init();
    virtual bool secrets_store_ldap_pw(const std::string &dn, const secret &password);
    virtual bool initialize_password_db();
    // Accounts can only be made where the machine has a SID. Null, or what failed.
    virtual const char *make_sure_of_machine_sid();
    virtual stored_password find_stored_password(const std::string &user);

    // Texts come back in `error` and `message`; an empty one is none.
    virtual NTSTATUS local_password_change(const std::string &user, uint32_t flags,
                                           const secret *new_password, std::string &error,
                                           std::string &message);
    virtual NTSTATUS remote_password_change(const std::string &machine, const std::string &user,
                                            const secret &old_password, const secret &new_password,
                                            std::string &error);
    virtual void load_interfaces();
};
