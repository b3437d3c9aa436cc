#include "base/sysfile.h"

#include "base/debug.h"
#include "base/system.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <netdb.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

// ---- state files

// What is wrong with an open state file; null when it is sound.
static const char *fault_of(int fd) {
    struct stat status;
    if (fstat(fd, &status) != 0)
        return strerror(errno);
    if (!S_ISREG(status.st_mode))
        return "not a regular file";
    if (geteuid() != 0)
        return nullptr;
    if (status.st_uid != 0)
        return "it does not belong to root";
    if (status.st_mode & S_IWOTH || (status.st_mode & S_IWGRP && status.st_gid != 0))
        return "others can write it";
    return nullptr;
}

constexpr int always = O_NOFOLLOW | O_CLOEXEC;

// ENOENT: there is none, or none any more.
static int open_existing(const std::string &path, int flags, state_file kind) {
    // Without O_CREAT, which the kernel refuses for another user's file in a directory like
    // /var/lock, and without O_TRUNC before the file is known to be sound.
    unique_fd fd(open(path.c_str(), (flags & ~(O_CREAT | O_TRUNC)) | O_NONBLOCK | always));
    const char *fault = nullptr;
    if (fd) {
        fault = fault_of(fd.get());
        errno = EPERM;
    } else if (errno == ELOOP) {
        fault = "it is a symbolic link";
    } else if (errno == ENXIO || errno == EISDIR) {
        fault = "not a regular file";
    }
    if (fault && kind == state_file::transient && (unlink(path.c_str()) == 0 || errno == ENOENT)) {
        errno = ENOENT;
        return -1;
    }
    if (fault)
        DEBUG(0, "open_state_file: refusing to use %s: %s\n", path.c_str(), fault);
    if (fault || !fd || (flags & O_TRUNC && ftruncate(fd.get(), 0) != 0))
        return -1;
    fcntl(fd.get(), F_SETFL, flags & (O_APPEND | O_NONBLOCK));
    return fd.release();
}

int open_state_file(const std::string &path, int flags, mode_t mode, state_file kind) {
    // Somebody who keeps putting things in the way of a transient file does not hold us for ever.
    for (int tries = 0; tries < 100; tries++) {
        if (!(flags & O_EXCL)) {
            int fd = open_existing(path, flags, kind);
            if (fd != -1 || errno != ENOENT || !(flags & O_CREAT))
                return fd;
        }
        int fd = open(path.c_str(), flags | O_CREAT | O_EXCL | always, mode);
        if (fd != -1 || errno != EEXIST || flags & O_EXCL)
            return fd;
    }
    return -1;
}

// ---- tests

bool directory_exist(const std::string &path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0)
        return false;
    if (S_ISDIR(status.st_mode))
        return true;
    errno = ENOTDIR;
    return false;
}

bool file_exist_stat(const std::string &path, struct stat &status) {
    return stat(path.c_str(), &status) == 0 &&
           (S_ISREG(status.st_mode) || S_ISFIFO(status.st_mode));
}

bool file_exist(const std::string &path) {
    struct stat status;
    return file_exist_stat(path, status);
}

time_t file_modtime(const std::string &path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? status.st_mtime : 0;
}

std::string tmpdir() {
    const char *directory = getenv("TMPDIR");
    return directory ? directory : "/tmp";
}

static bool check_or_create_directory(const char *path, uid_t owner, mode_t mode) {
    struct stat status;
    if (lstat(path, &status) != 0) {
        if (errno != ENOENT) {
            DEBUG(0, "lstat failed on directory %s: %s\n", path, strerror(errno));
            return false;
        }
        if (mkdir(path, mode) == 0)
            return true;
        DEBUG(0, "error creating directory %s: %s\n", path, strerror(errno));
        return false;
    }
    if (!S_ISDIR(status.st_mode)) {
        DEBUG(0, "directory %s isn't a directory\n", path);
        return false;
    }
    if (status.st_uid != owner) {
        DEBUG(0, "invalid ownership on directory %s\n", path);
        return false;
    }
    if ((status.st_mode & 0777) != mode) {
        DEBUG(0, "invalid permissions on directory %s\n", path);
        return false;
    }
    return true;
}

bool directory_create_or_exist(const std::string &path, uid_t owner, mode_t mode) {
    mode_t mask = umask(0);
    bool good = check_or_create_directory(path.c_str(), owner, mode);
    umask(mask);
    return good;
}

int sys_fsusage(const std::string &path, uint64_t &free, uint64_t &size) {
    struct statvfs status;
    if (statvfs(path.c_str(), &status) != 0)
        return -1;
    const uint64_t unit = status.f_frsize ? status.f_frsize : status.f_bsize;
    auto in_512_bytes = [unit](uint64_t blocks) {
        return unit >= 512 ? blocks * (unit / 512) : (blocks + 1) / (512 / unit);
    };
    free = in_512_bytes(status.f_bavail);
    size = in_512_bytes(status.f_blocks);
    return 0;
}

// ---- locks

static struct flock lock_description(off_t offset, off_t count, int type) {
    struct flock lock = {};
    lock.l_type = short(type);
    lock.l_whence = SEEK_SET;
    lock.l_start = offset;
    lock.l_len = count;
    return lock;
}

bool fcntl_getlock(int fd, off_t &offset, off_t &count, int &type, pid_t &pid) {
    DEBUG_CLASS(DEBUG_LOCKING, 8, "fcntl_getlock fd=%d offset=%.0f count=%.0f type=%d\n", fd,
                double(offset), double(count), type);
    struct flock lock = lock_description(offset, count, type);
    if (sys_fcntl_ptr(fd, F_GETLK, &lock) == -1) {
        DEBUG_CLASS(DEBUG_LOCKING, 3,
                    "fcntl_getlock: lock request failed at offset %.0f count %.0f type %d (%s)\n",
                    double(offset), double(count), type, strerror(errno));
        return false;
    }
    type = lock.l_type;
    pid = lock.l_pid;
    offset = lock.l_start;
    count = lock.l_len;
    DEBUG_CLASS(DEBUG_LOCKING, 3, "fcntl_getlock: fd %d is returned info %d pid %u\n", fd, type,
                unsigned(pid));
    return true;
}

bool fcntl_lock(int fd, int op, off_t offset, off_t count, int type) {
    DEBUG(8, "fcntl_lock %d %d %.0f %.0f %d\n", fd, op, double(offset), double(count), type);
    struct flock lock = lock_description(offset, count, type);
    const bool done = fcntl(fd, op, &lock) != -1;
    if (!done)
        DEBUG(3, "fcntl_lock: fcntl lock gave errno %d (%s)\n", errno, strerror(errno));
    if (op == F_GETLK) {
        if (!done || lock.l_type == F_UNLCK || lock.l_pid == 0 || lock.l_pid == sys_getpid())
            return false;
        DEBUG(3, "fcntl_lock: fd %d is locked by pid %d\n", fd, int(lock.l_pid));
        return true;
    }
    if (done)
        DEBUG(8, "fcntl_lock: Lock call successful\n");
    else
        DEBUG(3, "fcntl_lock: lock failed at offset %.0f count %.0f op %d type %d (%s)\n",
              double(offset), double(count), op, type, strerror(errno));
    return done;
}

// ---- processes and the host

bool process_exists_by_pid(pid_t pid) {
    if (pid <= 0)
        DEBUG(0, "PANIC: assert failed at %s(%d): %s\n", __FILE__, __LINE__, "pid > 0");
    return kill(pid, 0) == 0 || errno != ESRCH;
}

void msleep(unsigned milliseconds) {
    timespec left = {milliseconds / 1000, milliseconds % 1000 * 1000000L};
    while (nanosleep(&left, &left) == -1 && errno == EINTR)
        ;
}

std::string get_myname() {
    char name[64] = "";
    if (gethostname(name, sizeof(name) - 1) != 0 && errno != ENAMETOOLONG) {
        DEBUG(0, "gethostname failed\n");
        return {};
    }
    return std::string(name, strcspn(name, "."));
}

bool name_to_fqdn(std::string &fqdn, const std::string &name) {
    const hostent *host = gethostbyname(name.c_str());
    if (!host || !host->h_name || !*host->h_name) {
        DEBUG(10, "name_to_fqdn: lookup for %s failed.\n", name.c_str());
        fqdn = name.substr(0, 255);
        return false;
    }
    const char *full = host->h_name;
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
    const rlim_t want = rlim_t(std::max(wanted, 0));
    if (limit.rlim_max != RLIM_INFINITY && limit.rlim_max < want) {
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
    limit.rlim_cur = std::min(want, limit.rlim_max);
    const int allowed = int(limit.rlim_cur);
    if (setrlimit(RLIMIT_NOFILE, &limit) != 0) {
        DEBUG(0, "set_maxfiles: setrlimit for RLIMIT_NOFILE for %d files failed with error %s\n",
              allowed, strerror(errno));
        return allowed;
    }
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) {
        DEBUG(0, "set_maxfiles: getrlimit (2) for RLIMIT_NOFILE failed with error %s\n",
              strerror(errno));
        return allowed;
    }
    return int(std::min<rlim_t>(limit.rlim_cur, allowed));
}

// ---- the rest

std::optional<std::string> readdirname(DIR *directory) {
    const dirent *entry = directory ? readdir(directory) : nullptr;
    if (!entry)
        return {};
    return entry->d_name;
}

ssize_t write_data_at_offset(int fd, std::span<const uint8_t> data, off_t offset) {
    size_t done = 0;
    while (offset != -1 && done < data.size()) {
        ssize_t written = sys_pwrite(fd, data.data() + done, data.size() - done, offset + done);
        if (written == -1 && errno == ESPIPE)
            break;
        if (written == -1) {
            DEBUG(0, "write_data_at_offset: write failure. Error = %s\n", strerror(errno));
            return -1;
        }
        if (written == 0)
            return done;
        done += written;
    }
    if (!write_all(fd, data.data() + done, data.size() - done))
        return -1;
    return data.size();
}
