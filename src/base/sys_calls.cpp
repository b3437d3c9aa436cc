/*
 * Wraps system calls so that callers get the suite's own records, units and error returns. The
 * three stat calls share one path: fill copies the system's record into a stat_ex and then has
 * calculate_btime derive a creation time from it. The two update functions keep that time in step
 * afterwards, steered by the flag in the record. The remaining functions stand alone and keep no
 * state here, though set_maxfiles changes the limits of the whole process.
 */
#include "base/sys_calls.h"

#include "base/debug.h"
#include "base/format.h"
#include "base/time.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <sys/resource.h>
#include <sys/statvfs.h>
#include <syslog.h>

// ---- files

static void calculate_btime(stat_ex &status) {
    // The time of the last change is kept apart as a fallback, because a zero access time means
    // there is none. With ctime 50, mtime 40 and atime 0 the earliest is null, so btime becomes
    // 40; with atime 30 it becomes 30.
    timespec changed = timespec_min(status.ctime, status.mtime);
    timespec earliest = timespec_min(changed, status.atime);
    status.btime = null_timespec(earliest) ? changed : earliest;
    status.calculated_btime = true;
}

// The callers make the system call inside the argument list. That works because the record is
// passed by reference and read only here, after the call has finished. When the call failed the
// record was never filled in, so it must not be read.
static int fill(int result, const struct stat &from, stat_ex &status) {
    if (result != 0)
        return result;
    // A record used before must not carry over its old flags or creation time.
    status = {};
    status.dev = from.st_dev;
    status.ino = from.st_ino;
    status.mode = from.st_mode;
    status.nlink = uint32_t(from.st_nlink);
    status.uid = from.st_uid;
    status.gid = from.st_gid;
    status.rdev = from.st_rdev;
    status.size = S_ISDIR(from.st_mode) ? 0 : from.st_size;
    status.atime = from.st_atim;
    status.mtime = from.st_mtim;
    status.ctime = from.st_ctim;
    status.blksize = int32_t(from.st_blksize);
    status.blocks = from.st_blocks;
    // Needs the three times copied above.
    calculate_btime(status);
    return 0;
}

int sys_stat(const char *path, stat_ex &status, bool) {
    struct stat from;
    return fill(stat(path, &from), from, status);
}

int sys_lstat(const char *path, stat_ex &status, bool) {
    struct stat from;
    return fill(lstat(path, &from), from, status);
}

int sys_fstat(int fd, stat_ex &status, bool) {
    struct stat from;
    return fill(fstat(fd, &from), from, status);
}

void update_stat_ex_mtime(stat_ex &status, timespec time) {
    status.mtime = time;
    // A creation time that somebody set is left alone.
    if (status.calculated_btime)
        calculate_btime(status);
}

void update_stat_ex_create_time(stat_ex &status, timespec time) {
    status.btime = time;
    // Without this the next change of mtime would overwrite the time just set.
    status.calculated_btime = false;
}

std::string sys_getwd() {
    char path[4096];
    // A path that does not fit, with its terminator, makes getcwd return null and so gives the
    // empty string.
    return getcwd(path, sizeof(path)) ? path : "";
}

int sys_fsusage(const std::string &path, uint64_t &free, uint64_t &size) {
    struct statvfs status;
    if (statvfs(path.c_str(), &status) != 0)
        return -1;
    // The block counts are in units of f_frsize; f_bsize stands in when that is zero.
    const uint64_t unit = status.f_frsize ? status.f_frsize : status.f_bsize;
    auto in_512_bytes = [unit](uint64_t blocks) {
        // With units of 4096 bytes each block counts as 8, so 10 blocks become 80.
        return unit >= 512 ? blocks * (unit / 512) : (blocks + 1) / (512 / unit);
    };
    // f_bavail leaves out the blocks reserved for the superuser, while the total below includes
    // them.
    free = in_512_bytes(status.f_bavail);
    size = in_512_bytes(status.f_blocks);
    return 0;
}

// ---- sockets and the host

int sys_getnameinfo(const sockaddr *address, socklen_t length, char *host, size_t host_size,
                    char *service, size_t service_size, int flags) {
    // A caller may pass the size of the general storage type; it is narrowed to the length that
    // belongs to the family.
    if (length == sizeof(sockaddr_storage))
        length = address->sa_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
    return getnameinfo(address, length, host, socklen_t(host_size), service,
                       socklen_t(service_size), flags);
}

int sys_getpeereid(int fd, uid_t &uid) {
    ucred peer;
    socklen_t length = sizeof(peer);
    if (getsockopt(fd, SOL_SOCKET, SO_PEERCRED, &peer, &length) != 0)
        return -1;
    // A shorter answer would leave part of the record unset, so uid is not touched.
    if (length != sizeof(peer)) {
        errno = EINVAL;
        return -1;
    }
    uid = peer.uid;
    return 0;
}

int groups_max() {
    long limit = sysconf(_SC_NGROUPS_MAX);
    // sysconf also returns -1 when there is no fixed limit.
    return limit == -1 ? 65536 : int(limit);
}

int sys_usleep(long microseconds) {
    if (microseconds >= 1000000) {
        errno = EINVAL;
        return -1;
    }
    usleep(useconds_t(microseconds));
    return 0;
}

void *sys_memalign(size_t alignment, size_t size) {
    void *memory;
    // posix_memalign reports failure through its result, and memory has a usable value only on
    // success. The alignment must be a power of two and a multiple of the size of a pointer; the
    // block is released with free.
    return posix_memalign(&memory, alignment, size) == 0 ? memory : nullptr;
}

void sys_adminlog(int priority, const char *format, ...) {
    va_list args;
    va_start(args, format);
    // The finished text goes in as an argument, so a percent sign in it is not read as a format
    // again.
    syslog(priority, "%s", vformat_string(format, args).c_str());
    va_end(args);
}

in_addr sys_inet_makeaddr(in_addr_t network, in_addr_t host) {
    return inet_makeaddr(network, host);
}

bool name_to_fqdn(std::string &fqdn, const std::string &name) {
    const hostent *host = gethostbyname(name.c_str());
    if (!host || !host->h_name || !*host->h_name) {
        DEBUG(10, "name_to_fqdn: lookup for %s failed.\n", name.c_str());
        // The caller still gets a name to work with, cut to 255 characters.
        fqdn = name.substr(0, 255);
        return false;
    }
    const char *full = host->h_name;
    // Only an official name without a dot needs the search: for "host" with the aliases "h" and
    // "host.example.com" the second alias is taken, being the first with a dot.
    if (!strchr(full, '.')) {
        for (char **alias = host->h_aliases; *alias; alias++) {
            if (strchr(*alias, '.')) {
                full = *alias;
                break;
            }
        }
        if (strcasecmp(full, "localhost.localdomain") == 0) {
            DEBUG(1, "WARNING: your /etc/hosts file may be broken!\n");
            DEBUG(1, "    Specifing the machine hostname for address 127.0.0.1 may lead\n");
            DEBUG(1, "    to Kerberos authentication problems as localhost.localdomain\n");
            DEBUG(1, "    may end up being used instead of the real machine FQDN.\n");
            // The short official name is preferred to an alias that every machine could have.
            full = host->h_name;
        }
    }
    DEBUG(10, "name_to_fqdn: lookup for %s -> %s.\n", name.c_str(), full);
    fqdn = std::string(full).substr(0, 255);
    return true;
}

bool this_is_smp() { return sysconf(_SC_NPROCESSORS_ONLN) > 1; }

int set_maxfiles(int wanted) {
    struct rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) {
        DEBUG(0, "set_maxfiles: getrlimit (1) for RLIMIT_NOFILE failed with error %s\n",
              strerror(errno));
        return wanted;
    }
    // A negative wish counts as 0, since rlim_t is unsigned.
    const rlim_t want = rlim_t(std::max(wanted, 0));
    if (limit.rlim_max != RLIM_INFINITY && limit.rlim_max < want) {
        // Works on a copy, so that a refused raise leaves the limit as the system reported it.
        // Raising the hard limit takes privilege; failure is not fatal.
        struct rlimit raised = limit;
        raised.rlim_max = want;
        if (setrlimit(RLIMIT_NOFILE, &raised) == 0)
            limit = raised;
        else
            DEBUG(3,
                  "set_maxfiles: setrlimit for RLIMIT_NOFILE for %d max files failed with error "
                  "%s\n",
                  int(want), strerror(errno));
    }
    // The soft limit may not exceed the hard one. If 20000 are wanted and the hard limit stays at
    // 4096, 4096 are asked for.
    limit.rlim_cur = std::min(want, limit.rlim_max);
    const int allowed = int(limit.rlim_cur);
    if (setrlimit(RLIMIT_NOFILE, &limit) != 0) {
        DEBUG(0, "set_maxfiles: setrlimit for RLIMIT_NOFILE for %d files failed with error %s\n",
              allowed, strerror(errno));
        return allowed;
    }
    // Reads back what is in force; the caller gets the smaller of that and what was asked for.
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) {
        DEBUG(0, "set_maxfiles: getrlimit (2) for RLIMIT_NOFILE failed with error %s\n",
              strerror(errno));
        return allowed;
    }
    return int(std::min<rlim_t>(limit.rlim_cur, allowed));
}
