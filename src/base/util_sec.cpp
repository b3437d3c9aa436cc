#include "base/util_sec.h"

#include "base/debug.h"
#include "base/fault.h"

#include <cerrno>
#include <grp.h>
#include <unistd.h>

namespace {

constexpr uid_t any = -1; // also "leave as it is" for the system calls

bool recorded = false;
uid_t initial_uid = 0;
gid_t initial_gid = 0;
uid_t saved_ruid, saved_euid;
gid_t saved_rgid, saved_egid;

void assert_uid(uid_t ruid, uid_t euid) {
    if ((euid == any || geteuid() == euid) && (ruid == any || getuid() == ruid))
        return;
    if (non_root_mode())
        return;
    DEBUG(0, "Failed to set uid privileges to (%d,%d) now set to (%d,%d)\n", int(ruid), int(euid),
          int(getuid()), int(geteuid()));
    smb_panic("failed to set uid\n");
}

void assert_gid(gid_t rgid, gid_t egid) {
    if ((egid == any || getegid() == egid) && (rgid == any || getgid() == rgid))
        return;
    if (non_root_mode())
        return;
    DEBUG(0, "Failed to set gid privileges to (%d,%d) now set to (%d,%d) uid=(%d,%d)\n", int(rgid),
          int(egid), int(getgid()), int(getegid()), int(getuid()), int(geteuid()));
    smb_panic("failed to set gid\n");
}

// The outcome is judged by the checks above, not by the results of the calls.
bool set_uids(uid_t ruid, uid_t euid, uid_t suid) { return setresuid(ruid, euid, suid) == 0; }
bool set_gids(gid_t rgid, gid_t egid, gid_t sgid) { return setresgid(rgid, egid, sgid) == 0; }

} // namespace

void sec_init() {
    if (recorded)
        return;
    initial_uid = geteuid();
    initial_gid = getegid();
    recorded = true;
}

uid_t sec_initial_uid() { return initial_uid; }
gid_t sec_initial_gid() { return initial_gid; }
bool non_root_mode() { return initial_uid != 0; }
bool is_setuid_root() { return geteuid() == 0 && getuid() != 0; }

void gain_root_privilege() {
    set_uids(0, 0, 0);
    assert_uid(0, 0);
}

void gain_root_group_privilege() {
    set_gids(0, 0, 0);
    assert_gid(0, 0);
}

void set_effective_uid(uid_t uid) {
    if (!set_uids(uid, uid, any) && errno == EAGAIN)
        DEBUG(0, "setresuid failed with EAGAIN. uid(%d) might be over its NPROC limit\n", int(uid));
    assert_uid(any, uid);
}

void set_effective_gid(gid_t gid) {
    set_gids(any, gid, any);
    assert_gid(any, gid);
}

void set_re_uid() {
    uid_t uid = geteuid();
    set_uids(uid, any, any);
    assert_uid(uid, uid);
}

void save_re_uid() {
    saved_ruid = getuid();
    saved_euid = geteuid();
}

void restore_re_uid_fromroot() {
    set_uids(saved_ruid, saved_euid, any);
    assert_uid(saved_ruid, saved_euid);
}

void restore_re_uid() {
    set_effective_uid(0);
    restore_re_uid_fromroot();
}

void save_re_gid() {
    saved_rgid = getgid();
    saved_egid = getegid();
}

void restore_re_gid() {
    set_gids(saved_rgid, saved_egid, any);
    assert_gid(saved_rgid, saved_egid);
}

void become_user_permanently(uid_t uid, gid_t gid) {
    gain_root_privilege();
    gain_root_group_privilege();
    if (uid != 0 && setgroups(1, &gid) != 0 && !non_root_mode())
        smb_panic("failed to set gid\n");
    set_gids(gid, gid, gid);
    set_uids(uid, uid, uid);
    assert_uid(uid, uid);
    assert_gid(gid, gid);
}
