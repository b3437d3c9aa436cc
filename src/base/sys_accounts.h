#pragma once
// The users and groups of the operating system. A result is good until the next call.
#include <grp.h>
#include <pwd.h>
#include <string>
#include <vector>

// The same as values.
struct unix_user {
    std::string pw_name, pw_passwd;
    uid_t pw_uid = 0;
    gid_t pw_gid = 0;
    std::string pw_gecos, pw_dir, pw_shell;
};
struct unix_group {
    std::string gr_name, gr_passwd;
    gid_t gr_gid = 0;
    std::vector<std::string> gr_mem;
};

// Where they come from. Tests put functions of their own in the place of the C library's.
struct account_functions {
    passwd *(*getpwnam)(const char *name) = ::getpwnam;
    passwd *(*getpwuid)(uid_t uid) = ::getpwuid;
    group *(*getgrnam)(const char *name) = ::getgrnam;
    group *(*getgrgid)(gid_t gid) = ::getgrgid;
    void (*setpwent)() = ::setpwent;
    passwd *(*getpwent)() = ::getpwent;
    void (*endpwent)() = ::endpwent;
    int (*getgrouplist)(const char *user, gid_t gid, gid_t *groups, int *count) = ::getgrouplist;
};
inline account_functions sys_accounts;

inline passwd *sys_getpwnam(const char *name) { return sys_accounts.getpwnam(name); }
inline passwd *sys_getpwuid(uid_t uid) { return sys_accounts.getpwuid(uid); }
inline group *sys_getgrnam(const char *name) { return sys_accounts.getgrnam(name); }
inline group *sys_getgrgid(gid_t gid) { return sys_accounts.getgrgid(gid); }
inline void sys_setpwent() { sys_accounts.setpwent(); }
inline passwd *sys_getpwent() { return sys_accounts.getpwent(); }
inline void sys_endpwent() { sys_accounts.endpwent(); }
