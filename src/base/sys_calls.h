#pragma once
// The calls of the operating system that the suite uses as they are, under its own names.
#include <aio.h>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <dirent.h>
#include <fcntl.h>
#include <grp.h>
#include <netdb.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

inline constexpr auto &sys_open = ::open;
inline constexpr auto &sys_fopen = ::fopen;
inline constexpr auto &sys_creat = ::creat;
inline constexpr auto &sys_lseek = ::lseek;
inline constexpr auto &sys_ftell = ::ftell;
inline constexpr auto &sys_fseek = ::fseek;
inline constexpr auto &sys_ftruncate = ::ftruncate;
inline constexpr auto &sys_posix_fallocate = ::posix_fallocate;
inline constexpr auto &sys_opendir = ::opendir;
inline constexpr auto &sys_readdir = ::readdir;
inline constexpr auto &sys_closedir = ::closedir;
inline constexpr auto &sys_rewinddir = ::rewinddir;
inline constexpr auto &sys_telldir = ::telldir;
inline constexpr auto &sys_seekdir = ::seekdir;
inline constexpr auto &sys_mknod = ::mknod;
inline constexpr auto &sys_waitpid = ::waitpid;
inline constexpr auto &sys_srandom = ::srandom;
inline constexpr auto &sys_random = ::random;
inline constexpr auto &sys_getgroups = ::getgroups;
inline constexpr auto &sys_gethostbyname = ::gethostbyname;
inline constexpr auto &sys_getxattr = ::getxattr;
inline constexpr auto &sys_lgetxattr = ::lgetxattr;
inline constexpr auto &sys_fgetxattr = ::fgetxattr;
inline constexpr auto &sys_listxattr = ::listxattr;
inline constexpr auto &sys_llistxattr = ::llistxattr;
inline constexpr auto &sys_flistxattr = ::flistxattr;
inline constexpr auto &sys_removexattr = ::removexattr;
inline constexpr auto &sys_lremovexattr = ::lremovexattr;
inline constexpr auto &sys_fremovexattr = ::fremovexattr;
inline constexpr auto &sys_setxattr = ::setxattr;
inline constexpr auto &sys_lsetxattr = ::lsetxattr;
inline constexpr auto &sys_fsetxattr = ::fsetxattr;
inline constexpr auto &sys_aio_read = ::aio_read;
inline constexpr auto &sys_aio_write = ::aio_write;
inline constexpr auto &sys_aio_return = ::aio_return;
inline constexpr auto &sys_aio_error = ::aio_error;
inline constexpr auto &sys_aio_cancel = ::aio_cancel;
inline constexpr auto &sys_aio_fsync = ::aio_fsync;
inline constexpr auto &sys_aio_suspend = ::aio_suspend;

inline int sys_setgroups(gid_t, size_t count, const gid_t *groups) {
    return setgroups(count, groups);
}

// Without effect on this system.
inline void kernel_flock(int, uint32_t, uint32_t) {}
inline void set_effective_capability(int) {}
inline void drop_effective_capability(int) {}
