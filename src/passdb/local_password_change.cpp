#include "passdb/local_password_change.h"

#include "base/format.h"
#include "base/frame.h"
#include "passdb/named_mutex.h"
#include "passdb/pdb.h"
#include "security/flag_mapping.h" // the ACB_ flags
#include "text/charcnv.h"

// The changes that the flags ask for, on the record alone. Gives the text for the user when one of
// them fails, with %s for the name, else null.
static const char *change_record(samu *sam, uint32_t flags, const secret *password) {
    const auto set_flag = [&](uint32_t flag, bool on) {
        const uint32_t now = pdb_get_acct_ctrl(sam);
        return pdb_set_acct_ctrl(sam, on ? now | flag : now & ~flag, SAMU_VALUE_CHANGED);
    };
    const auto has = [&](uint32_t flag) { return (pdb_get_acct_ctrl(sam) & flag) != 0; };

    if (flags & PWFLAG_NO_PASSWORD && !has(ACB_PWNOTREQ) && !set_flag(ACB_PWNOTREQ, true))
        return "Failed to set 'no password required' flag for user %s.\n";
    if (flags & PWFLAG_SET_PASSWORD) {
        // The first password of an account enables it.
        if (pdb_get_lanman_passwd(sam).empty() && has(ACB_DISABLED) &&
            !set_flag(ACB_DISABLED, false))
            return "Failed to unset 'disabled' flag for user %s.\n";
        if (!set_flag(ACB_PWNOTREQ, false))
            return "Failed to unset 'no password required' flag for user %s.\n";
        if (!password || !pdb_set_plaintext_passwd(sam, *password))
            return "Failed to set password for user %s.\n";
    }
    if (flags & PWFLAG_DISABLE_USER && !has(ACB_DISABLED) && !set_flag(ACB_DISABLED, true))
        return "Failed to set 'disabled' flag for user %s.\n";
    if (flags & PWFLAG_ENABLE_USER && has(ACB_DISABLED) && !set_flag(ACB_DISABLED, false))
        return "Failed to unset 'disabled' flag for user %s.\n";
    return nullptr;
}

// How it ended, and the line for the user, with %s for the name; null for none.
struct outcome {
    NTSTATUS status;
    const char *text;
};

static outcome no_account(uint32_t flags) {
    if (flags & PWFLAG_ADD_USER)
        return {NT_STATUS_UNSUCCESSFUL, "Failed to add entry for user %s.\n"};
    return {NT_STATUS_NO_SUCH_USER, "Failed to find entry for user %s.\n"};
}

static bool create_account(const std::string &user_name, uint32_t flags) {
    const uint32_t kind = flags & PWFLAG_MACHINE_ACCOUNT       ? ACB_WSTRUST
                          : flags & PWFLAG_INTERDOMAIN_ACCOUNT ? ACB_DOMTRUST
                                                               : ACB_NORMAL;
    uint32_t rid;
    return NT_STATUS_IS_OK(pdb_create_user(user_name, kind, rid));
}

static outcome delete_account(samu *sam) {
    if (!NT_STATUS_IS_OK(pdb_delete_user(sam)))
        return {NT_STATUS_UNSUCCESSFUL, "Failed to delete entry for user %s.\n"};
    return {NT_STATUS_OK, "Deleted user %s.\n"};
}

static outcome change_account(const std::string &user_name, uint32_t flags,
                              const secret *new_passwd) {
    // Commands that scripts start at once take turns. Nothing depends on it: the record is written
    // whole, and when another command was faster, the change is made again on what that one wrote.
    hmem_frame frame;
    grab_named_mutex(frame, "account_change/" + strlower_hmem(user_name), 600);
    NTSTATUS status = NT_STATUS_RETRY;
    for (int attempt = 0; status == NT_STATUS_RETRY && attempt < 100; attempt++) {
        hmem_frame frame;
        samu *sam = samu_new(frame);
        if (!pdb_getsampwnam(sam, user_name))
            return no_account(flags);
        if (const char *failure = change_record(sam, flags, new_passwd))
            return {NT_STATUS_UNSUCCESSFUL, failure};
        status = pdb_update_sam_account(sam);
    }
    if (!NT_STATUS_IS_OK(status))
        return {status, "Failed to modify entry for user %s.\n"};
    // Of both flags it is enabling that holds.
    return {NT_STATUS_OK, flags & PWFLAG_ADD_USER       ? "Added user %s.\n"
                          : flags & PWFLAG_ENABLE_USER  ? "Enabled user %s.\n"
                          : flags & PWFLAG_DISABLE_USER ? "Disabled user %s.\n"
                          : flags & PWFLAG_NO_PASSWORD  ? "User %s password set to none.\n"
                                                        : nullptr};
}

static outcome change(const std::string &user_name, uint32_t flags, const secret *new_passwd) {
    hmem_frame frame;
    samu *sam = samu_new(frame);
    if (pdb_getsampwnam(sam, user_name)) {
        if (flags & PWFLAG_DELETE_USER)
            return delete_account(sam);
        flags &= ~PWFLAG_ADD_USER;
    } else {
        if (!(flags & PWFLAG_ADD_USER))
            return no_account(flags);
        // Tried first: a password that no account can have must leave none behind, nor a Unix user.
        sam->acct_ctrl = 0; // of no kind: without the history, for which the policies are read
        if (const char *failure = change_record(sam, flags, new_passwd))
            return {NT_STATUS_UNSUCCESSFUL, failure};
        if (!create_account(user_name, flags))
            return no_account(flags);
    }
    return change_account(user_name, flags, new_passwd);
}

NTSTATUS local_password_change(const std::string &user_name, uint32_t flags,
                               const secret *new_passwd, std::string &err_str,
                               std::string &msg_str) {
    err_str.clear();
    msg_str.clear();
    const auto [status, text] = change(user_name, flags, new_passwd);
    if (text)
        (NT_STATUS_IS_OK(status) ? msg_str : err_str) = format_string(text, user_name.c_str());
    return status;
}
