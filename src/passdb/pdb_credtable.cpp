// The text password file as a backend: accounts of Unix users, each with its hashes, flags and the
// time of its last password change. Everything else follows from the Unix user.
#include "base/frame.h"
#include "base/nterr.h"
#include "base/state_file.h"
#include "base/sysfile.h"
#include "config/loadparm.h"
#include "passdb/admin_script.h"
#include "passdb/local_domain.h"
#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/password_file.h"
#include "passdb/pdb_methods.h"
#include "security/util_sid.h"
#include "text/util_str.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>

namespace {

// ---- accounts and entries

bool build_smb_pass(cred_table &entry, const samu *user) {
    entry = {};
    const uint32_t rid = pdb_get_user_rid(user);
    if (rid == RID_GUEST) {
        const std::string name = lp_guestaccount();
        const auto guest = getpwnam_alloc(name);
        if (!guest) {
            PASSDB_LOG(0, "Could not find guest account via getpwnam()! (%s)\n", name.c_str());
            return false;
        }
        entry.uid = guest->pw_uid;
    } else if (pdb_get_init_flags(user, SAMU_USER_SID) != SAMU_VALUE_DEFAULT) {
        if (!algorithmic_pdb_rid_is_user(rid)) {
            PASSDB_LOG(0, "build_sam_pass: Failing attempt to store user with non-uid based user "
                          "RID. \n");
            return false;
        }
        entry.uid = algorithmic_pdb_user_rid_to_uid(rid);
    }
    entry.name = user->username;
    entry.lm_hash = user->lm_pw;
    entry.nt_hash = user->nt_pw;
    entry.acct_ctrl = uint16_t(user->acct_ctrl);
    entry.pass_last_set_time = user->pass_last_set_time;
    entry.line = user->stored;
    return true;
}

// The SID follows from the Unix user, not from the user id in the line.
bool build_sam_account(samu *user, const cred_table &entry) {
    const auto unix_user = Get_Pwnam_alloc(entry.name);
    if (!unix_user) {
        PASSDB_LOG(0,
                   "build_sam_account: credtable database is corrupt!  username %s with uid %u is "
                   "not in unix passwd database!\n",
                   entry.name.c_str(), entry.uid);
        return false;
    }
    const time_t time = entry.pass_last_set_time;
    user->stored = entry.line;
    return NT_STATUS_IS_OK(samu_set_unix(user, unix_user)) &&
           pdb_set_nt_passwd(user, entry.nt_hash.bytes(), SAMU_VALUE_SET) &&
           pdb_set_lanman_passwd(user, entry.lm_hash.bytes(), SAMU_VALUE_SET) &&
           pdb_set_acct_ctrl(user, entry.acct_ctrl, SAMU_VALUE_SET) &&
           pdb_set_pass_last_set_time(user, time, SAMU_VALUE_SET) &&
           pdb_set_pass_can_change_time(user, time, SAMU_VALUE_SET);
}

// ---- the backend

struct credtable_methods final : pdb_methods {
    std::string path;

    explicit credtable_methods(const std::string &path) : path(resolve_store(path)) {
        name = "credtable";
    }

    NTSTATUS getsampwnam(samu *user, const std::string &name) override;
    NTSTATUS getsampwsid(samu *user, const dom_sid &sid) override;
    NTSTATUS add_sam_account(samu *user) override { return add_smbfilepwd_entry(user); }
    NTSTATUS update_sam_account(samu *user) override;
    NTSTATUS delete_sam_account(samu *user) override { return del_smbfilepwd_entry(user); }
    NTSTATUS rename_sam_account(samu *user, const std::string &new_name) override;
    bool search_users(pdb_search *search, uint32_t acct_ctrl) override;

  private:
    template <class Match> NTSTATUS find(const char *operation, samu *user, Match match);
    NTSTATUS add_smbfilepwd_entry(samu *user);
    NTSTATUS mod_smbfilepwd_entry(cred_table &entry);
    bool write_change(const password_file &file, size_t offset, const secret &text);
    NTSTATUS del_smbfilepwd_entry(samu *user);
};

// The first entry that matches decides.
template <class Match>
NTSTATUS credtable_methods::find(const char *operation, samu *user, Match match) {
    auto file = startsmbfilepwent(path, password_file::read);
    if (!file) {
        PASSDB_LOG(0, "Unable to open passdb database.\n");
        return NT_STATUS_UNSUCCESSFUL;
    }
    while (const auto entry = getsmbfilepwent(*file))
        if (match(*entry)) {
            PASSDB_LOG(10, "%s (credtable): found by name: %s\n", operation, entry->name.c_str());
            return build_sam_account(user, *entry) ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
        }
    return NT_STATUS_UNSUCCESSFUL;
}

NTSTATUS credtable_methods::getsampwnam(samu *user, const std::string &name) {
    PASSDB_LOG(10, "getsampwnam (credtable): search by name: %s\n", name.c_str());
    return find("getsampwnam", user,
                [&](const cred_table &entry) { return strequal(entry.name, name); });
}

NTSTATUS credtable_methods::getsampwsid(samu *user, const dom_sid &sid) {
    PASSDB_LOG(10, "credtable_getsampwrid: search by sid: %s\n", dom_sid_string(sid).c_str());
    uint32_t rid;
    if (!sid_peek_check_rid(get_global_sam_sid(), sid, rid))
        return NT_STATUS_UNSUCCESSFUL;
    if (rid != RID_GUEST) {
        const auto has_rid = [&](const std::optional<unix_user> &unix_user) {
            return unix_user && algorithmic_pdb_uid_to_user_rid(unix_user->pw_uid) == rid;
        };
        const NTSTATUS status = find("getsampwrid", user, [&](const cred_table &entry) {
            return algorithmic_pdb_uid_to_user_rid(entry.uid) == rid &&
                   has_rid(Get_Pwnam_alloc(entry.name));
        });
        if (NT_STATUS_IS_OK(status))
            return status;
        // The Unix user may have had another id when the line was written.
        const auto unix_user = getpwuid_alloc(algorithmic_pdb_user_rid_to_uid(rid));
        return has_rid(unix_user) ? getsampwnam(user, unix_user->pw_name) : status;
    }
    const std::string guest = lp_guestaccount();
    if (!guest.empty())
        return getsampwnam(user, guest);
    PASSDB_LOG(1, "Guest account not specfied!\n");
    return NT_STATUS_UNSUCCESSFUL;
}

// ---- changing a line in its place

bool credtable_methods::write_change(const password_file &file, size_t offset, const secret &text) {
    // Someone with an editor does not ask for the lock: are the line and its fields still there?
    const size_t start = offset - 1;
    secret now(text.size() + 1);
    if (sys_pread(file.fd.get(), now.data(), now.size(), off_t(start)) != ssize_t(now.size())) {
        PASSDB_LOG(0, "mod_smbfilepwd_entry: read fail on file %s.\n", path.c_str());
        return false;
    }
    if (now.text() != file.text.text().substr(start, now.size())) {
        PASSDB_LOG(0, "mod_smbfilepwd_entry: check on passwd file %s failed.\n", path.c_str());
        return false;
    }
    const ssize_t written = sys_pwrite(file.fd.get(), text.c_str(), text.size(), off_t(offset));
    if (written == ssize_t(text.size()) && fsync(file.fd.get()) == 0)
        return true;
    PASSDB_LOG(0, "mod_smbfilepwd_entry: write failed in passwd file %s\n", path.c_str());
    // Half a new hash would be nobody's password, and one that is not on the disk may vanish.
    if (written > 0 &&
        sys_pwrite(file.fd.get(), now.c_str() + 1, size_t(written), off_t(offset)) != written)
        PASSDB_LOG(0, "mod_smbfilepwd_entry: ERROR the old entry could not be put back\n");
    return false;
}

// Where the line is not the one from which the entry was read, NT_STATUS_RETRY.
NTSTATUS credtable_methods::mod_smbfilepwd_entry(cred_table &entry) {
    PASSDB_LOG(10, "mod_smbfilepwd_entry: opening file %s\n", path.c_str());
    auto file = startsmbfilepwent(path, password_file::change);
    if (!file) {
        PASSDB_LOG(0, "mod_smbfilepwd_entry: unable to open file %s\n", path.c_str());
        return NT_STATUS_UNSUCCESSFUL;
    }
    for (;;) {
        const auto line = next_line(*file, "mod_smbfilepwd_entry");
        if (line.empty()) {
            PASSDB_LOG(2,
                       "Cannot update entry for user %s, as they don't exist in the credtable "
                       "file!\n",
                       entry.name.c_str());
            return NT_STATUS_UNSUCCESSFUL;
        }
        const auto name = credtable_line_name(line);
        if (!name)
            PASSDB_LOG(0, "mod_smbfilepwd_entry: malformed password entry (no :)\n");
        if (!name || !strequal(*name, entry.name))
            continue;

        PASSDB_LOG(6, "mod_smbfilepwd_entry: entry exists for user %s\n", entry.name.c_str());
        std::string problem;
        const bool is_read = parse_credtable_line(line, problem).has_value();
        // A damaged line in front of the account's own was there before, and refuses the change.
        if (is_read && !entry.line.empty() && entry.line.text() != line)
            return NT_STATUS_RETRY;
        const auto change = change_credtable_line(line, entry, problem);
        if (!change) {
            PASSDB_LOG(0, "mod_smbfilepwd_entry: %s", problem.c_str());
            return NT_STATUS_UNSUCCESSFUL;
        }
        const size_t start = size_t(line.data() - file->text.c_str());
        if (!write_change(*file, start + change->offset, change->text))
            return NT_STATUS_UNSUCCESSFUL;
        entry.line = join_secrets({line.substr(0, change->offset), change->text.text(),
                                   line.substr(change->offset + change->text.size())});
        return NT_STATUS_OK;
    }
}

NTSTATUS credtable_methods::update_sam_account(samu *user) {
    cred_table entry;
    if (!build_smb_pass(entry, user)) {
        PASSDB_LOG(0, "credtable_update_sam_account: build_smb_pass failed!\n");
        return NT_STATUS_UNSUCCESSFUL;
    }
    const NTSTATUS status = mod_smbfilepwd_entry(entry);
    if (NT_STATUS_IS_OK(status))
        user->stored = entry.line;
    else if (status != NT_STATUS_RETRY)
        PASSDB_LOG(0, "credtable_update_sam_account: mod_smbfilepwd_entry failed!\n");
    return status;
}

// ---- adding and deleting lines

// Would the name read back from a line as it is?
bool fits_a_line(const std::string &name, const secret &line) {
    return !name.empty() && !name.starts_with('#') && line.size() <= CRED_TABLE_LINE_MAX &&
           std::none_of(name.begin(), name.end(),
                        [](unsigned char c) { return c == ':' || c < ' ' || c == 0x7f; });
}

NTSTATUS credtable_methods::add_smbfilepwd_entry(samu *user) {
    cred_table entry;
    if (!build_smb_pass(entry, user))
        return NT_STATUS_UNSUCCESSFUL;
    secret line = format_new_credtable_entry(entry);
    if (!fits_a_line(entry.name, line))
        return NT_STATUS_INVALID_PARAMETER;

    auto file = startsmbfilepwent(path, password_file::update);
    if (!file) {
        PASSDB_LOG(0, "add_smbfilepwd_entry: unable to open file.\n");
        return map_nt_error_from_unix(errno);
    }
    while (const auto other = getsmbfilepwent(*file))
        if (strequal(other->name, entry.name)) {
            PASSDB_LOG(0, "add_smbfilepwd_entry: entry with name %s already exists\n",
                       entry.name.c_str());
            return NT_STATUS_USER_EXISTS;
        }

    if (!file->text.empty() && !file->text.text().ends_with('\n'))
        line = join_secrets({"\n", line.text()});
    const auto end = off_t(file->text.size());
    errno = ENOSPC; // what a write that ends early doesn't say
    const ssize_t written = sys_pwrite(file->fd.get(), line.c_str(), line.size(), end);
    if (written == ssize_t(line.size()) && fsync(file->fd.get()) == 0 &&
        (end != 0 || flush_directory_of(path))) { // the file may be new
        // What a reader gets: not the newline that may stand in front.
        user->stored = format_new_credtable_entry(entry);
        return NT_STATUS_OK;
    }
    const int error = errno;
    PASSDB_LOG(0,
               "add_smbfilepwd_entry(write): %d Failed to add entry for user %s to file %s. Error "
               "was %s\n",
               int(written), entry.name.c_str(), path.c_str(), strerror(error));
    if (ftruncate(file->fd.get(), end) != 0)
        PASSDB_LOG(
            0,
            "add_smbfilepwd_entry: ERROR failed to ftruncate file %s. Error was %s. Password "
            "file may be corrupt ! Please examine by hand !\n",
            path.c_str(), strerror(errno));
    return map_nt_error_from_unix(error);
}

// The other entries go into a new file, which takes the place of this one. Lines that are no
// entries are gone afterwards.
NTSTATUS credtable_methods::del_smbfilepwd_entry(samu *user) {
    auto file = startsmbfilepwent(path, password_file::update);
    if (!file) {
        PASSDB_LOG(0, "del_smbfilepwd_entry: unable to open file %s.\n", path.c_str());
        return NT_STATUS_UNSUCCESSFUL;
    }
    const std::string copy_path = path + "." + std::to_string(sys_getpid());
    unlink(copy_path.c_str()); // left by a process that was killed; the lock keeps others away
    const unique_fd copy(
        open_state_file(copy_path, O_WRONLY | O_CREAT | O_EXCL, 0600, state_file::store));
    if (!copy) {
        PASSDB_LOG(0, "del_smbfilepwd_entry: unable to open file %s.\n", path.c_str());
        return NT_STATUS_UNSUCCESSFUL;
    }
    const auto failed = [&] {
        unlink(copy_path.c_str());
        return NT_STATUS_UNSUCCESSFUL;
    };

    bool found = false;
    while (const auto entry = getsmbfilepwent(*file)) {
        if (strequal(entry->name, user->username)) {
            found = true;
            PASSDB_LOG(10, "del_smbfilepwd_entry: found entry with name %s - deleting it.\n",
                       entry->name.c_str());
            continue;
        }
        const secret line = format_new_credtable_entry(*entry);
        if (!write_all(copy.get(), line.c_str(), line.size())) {
            PASSDB_LOG(0,
                       "del_smbfilepwd_entry(write): Failed to copy entry for user %s to file %s. "
                       "Error was %s\n",
                       entry->name.c_str(), copy_path.c_str(), strerror(errno));
            return failed();
        }
    }
    if (!found) // another process was faster
        return failed();
    if (fsync(copy.get()) != 0) {
        PASSDB_LOG(0, "del_smbfilepwd_entry: Failed to flush file %s. Error was %s\n",
                   copy_path.c_str(), strerror(errno));
        return failed();
    }
    if (rename(copy_path.c_str(), path.c_str()) != 0) {
        PASSDB_LOG(0, "del_smbfilepwd_entry: Failed to rename file %s. Error was %s\n",
                   copy_path.c_str(), strerror(errno));
        return failed();
    }
    if (!flush_directory_of(path)) {
        PASSDB_LOG(0, "del_smbfilepwd_entry: Failed to flush the directory of %s. Error was %s\n",
                   path.c_str(), strerror(errno));
        return NT_STATUS_UNSUCCESSFUL;
    }
    return NT_STATUS_OK;
}

// The script renames the Unix user, in between both entries are there.
NTSTATUS credtable_methods::rename_sam_account(samu *user, const std::string &new_name) {
    const std::string script = lp_renameuser_script();
    if (script.empty())
        return NT_STATUS_UNSUCCESSFUL;
    hmem_frame frame;
    samu *renamed = samu_new(frame), *now = samu_new(frame);
    if (!user->stored.empty() &&
        (!NT_STATUS_IS_OK(getsampwnam(now, user->username)) || now->stored != user->stored))
        return NT_STATUS_RETRY;
    if (!pdb_copy_sam_account(renamed, user) ||
        !pdb_set_username(renamed, new_name, SAMU_VALUE_CHANGED))
        return NT_STATUS_UNSUCCESSFUL;
    const NTSTATUS status = add_smbfilepwd_entry(renamed);
    if (!NT_STATUS_IS_OK(status))
        return status;
    if (run_admin_script("", script, {{"%unew", new_name}, {"%uold", user->username}}) != 0) {
        (void)del_smbfilepwd_entry(renamed);
        return NT_STATUS_UNSUCCESSFUL;
    }
    return del_smbfilepwd_entry(user);
}

// ---- searching

bool credtable_methods::search_users(pdb_search *search, uint32_t acct_ctrl) {
    auto file = startsmbfilepwent(path, password_file::read);
    if (!file) {
        PASSDB_LOG(10, "Unable to open credtable file.\n");
        return false;
    }
    while (const auto entry = getsmbfilepwent(*file)) {
        if (acct_ctrl != 0 && !(entry->acct_ctrl & acct_ctrl))
            continue;
        hmem_frame frame;
        samu *user = samu_new(frame);
        if (build_sam_account(user, *entry))
            search->cache.push_back({.rid = pdb_get_user_rid(user),
                                     .acct_ctrl = user->acct_ctrl,
                                     .account_name = user->username,
                                     .fullname = user->full_name,
                                     .description = user->acct_desc});
    }
    search->search_ended = true;
    return true;
}

NTSTATUS pdb_init_credtable(pdb_methods *&methods, const char *location) {
    methods = hmem_make<credtable_methods>(hmem_autofree_context(),
                                           location ? location : lp_cred_table_file());
    return NT_STATUS_OK;
}

} // namespace

NTSTATUS pdb_credtable_init() {
    return smb_register_passdb(PASSDB_INTERFACE_VERSION, "credtable", pdb_init_credtable);
}
