#include "passdb/local_password_change.h"

#include "base/charcnv.h"
#include "base/frame.h"
#include "base/util_str.h"
#include "passdb/acct_flags.h"
#include "passdb/named_mutex.h"
#include "passdb/pdb.h"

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

NTSTATUS local_password_change(const std::string &user_name, uint32_t flags,
                               const secret *new_passwd, std::string &err_str,
                               std::string &msg_str) {
    err_str.clear();
    msg_str.clear();
    const auto text = [&](const char *format) { return format_string(format, user_name.c_str()); };
    const auto not_there = [&] {
        const bool adding = flags & PWFLAG_ADD_USER;
        err_str = text(adding ? "Failed to add entry for user %s.\n"
                              : "Failed to find entry for user %s.\n");
        return adding ? NT_STATUS_UNSUCCESSFUL : NT_STATUS_NO_SUCH_USER;
    };

    hmem_frame frame;
    samu *sam = samu_new(frame);
    if (pdb_getsampwnam(sam, user_name)) {
        if (flags & PWFLAG_DELETE_USER) {
            if (!NT_STATUS_IS_OK(pdb_delete_user(sam))) {
                err_str = text("Failed to delete entry for user %s.\n");
                return NT_STATUS_UNSUCCESSFUL;
            }
            msg_str = text("Deleted user %s.\n");
            return NT_STATUS_OK;
        }
        flags &= ~PWFLAG_ADD_USER;
    } else if (flags & PWFLAG_ADD_USER) {
        const uint32_t kind = flags & PWFLAG_MACHINE_ACCOUNT       ? ACB_WSTRUST
                              : flags & PWFLAG_INTERDOMAIN_ACCOUNT ? ACB_DOMTRUST
                                                                   : ACB_NORMAL;
        uint32_t rid;
        if (!NT_STATUS_IS_OK(pdb_create_user(user_name, kind, rid)))
            return not_there();
    } else {
        return not_there();
    }

    // The record is written whole: two commands on one account must not undo each other's change.
    // Without a mutex the change goes on; it is no worse then than a single command.
    grab_named_mutex(frame, "account_change/" + strlower_hmem(user_name), 600);
    sam = samu_new(frame);
    if (!pdb_getsampwnam(sam, user_name))
        return not_there();
    if (const char *failure = change_record(sam, flags, new_passwd)) {
        err_str = text(failure);
        return NT_STATUS_UNSUCCESSFUL;
    }
    if (const NTSTATUS status = pdb_update_sam_account(sam); !NT_STATUS_IS_OK(status)) {
        err_str = text("Failed to modify entry for user %s.\n");
        return status;
    }

    for (const auto &[flag, message] :
         {std::pair{PWFLAG_ADD_USER, "Added user %s.\n"},
          std::pair{PWFLAG_DISABLE_USER, "Disabled user %s.\n"},
          std::pair{PWFLAG_ENABLE_USER, "Enabled user %s.\n"},
          std::pair{PWFLAG_NO_PASSWORD, "User %s password set to none.\n"}})
        if (flags & flag) {
            msg_str = text(message);
            break;
        }
    return NT_STATUS_OK;
}
