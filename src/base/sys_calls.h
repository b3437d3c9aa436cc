#pragma once
// What code shared with the suite's other programs asks of the operating system. This program needs
// only base/system.h.
#include <aio.h>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <dirent.h>
#include <fcntl.h>
#include <grp.h>
#include <netdb.h>
#include <netinet/in.h>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

// ---- files

struct stat_ex {
    uint64_t dev = 0, ino = 0;
    uint32_t mode = 0, nlink = 0;
    uid_t uid = 0;
    gid_t gid = 0;
    uint64_t rdev = 0;
    int64_t size = 0; // 0 for a directory
    timespec atime = {}, mtime = {}, ctime = {};
    timespec btime = {}; // creation; computed from the other times unless somebody set it
    bool calculated_btime = false;
    int32_t blksize = 0;
    int64_t blocks = 0;
    uint32_t flags = 0;
};

// 0, or -1 with the record untouched.
int sys_stat(const char *path, stat_ex &status, bool fake_directory_times = false);
int sys_lstat(const char *path, stat_ex &status, bool fake_directory_times = false);
int sys_fstat(int fd, stat_ex &status, bool fake_directory_times = false);
void update_stat_ex_mtime(stat_ex &status, timespec time);
void update_stat_ex_create_time(stat_ex &status, timespec time);

inline uint32_t unix_dev_major(dev_t device) { return uint32_t(device >> 8); }
inline uint32_t unix_dev_minor(dev_t device) { return device & 0xff; }

std::string sys_getwd(); // empty on failure
// Free and total space in units of 512 bytes; 0 or -1.
int sys_fsusage(const std::string &path, uint64_t &free, uint64_t &size);

// ---- sockets and the host

int sys_getnameinfo(const sockaddr *address, socklen_t length, char *host, size_t host_size,
                    char *service, size_t service_size, int flags);
int sys_getpeereid(int fd, uid_t &uid); // who is at the other end of a local socket
int groups_max();
int sys_usleep(long microseconds); // below a second
void *sys_memalign(size_t alignment, size_t size);
void sys_adminlog(int priority, const char *format, ...) __attribute__((format(printf, 2, 3)));
in_addr sys_inet_makeaddr(in_addr_t network, in_addr_t host);
bool name_to_fqdn(std::string &fqdn, const std::string &name); // false when only the name is known
bool this_is_smp();
int set_maxfiles(int wanted); // how many files the process may have open now

// ---- calls that are used as they are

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
