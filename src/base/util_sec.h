#pragma once
// The identity of the process. A change that did not happen ends a process that began as root, and
// is ignored in any other.
#include <sys/types.h>

void sec_init(); // the first call records who started the process
uid_t sec_initial_uid();
gid_t sec_initial_gid();
bool non_root_mode();
bool is_setuid_root(); // effective user root, real user somebody else

void gain_root_privilege();
void gain_root_group_privilege();
void set_effective_uid(uid_t uid); // the real uid changes too
void set_effective_gid(gid_t gid);
void set_re_uid(); // the real uid becomes the effective one

void save_re_uid();
void restore_re_uid();
void restore_re_uid_fromroot();
void save_re_gid();
void restore_re_gid();

// No way back; the supplementary groups of root go too.
void become_user_permanently(uid_t uid, gid_t gid);
