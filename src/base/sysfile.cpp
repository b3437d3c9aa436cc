/*
 * Examines paths, prepares directories, writes at offsets and handles advisory record locks. The
 * simple path queries use stat and so follow symbolic links, while check_or_create_directory uses
 * lstat and refuses a link. Both lock functions build their request with lock_description and let
 * the system overwrite it with the answer. Positioned writes go through sys_pwrite and fall back
 * on write_all where the descriptor cannot seek.
 */
#include "base/sysfile.h"

#include "base/debug.h"
#include "base/system.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

bool directory_exist(const std::string &path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0)
        return false;
    if (S_ISDIR(status.st_mode))
        return true;
    // stat succeeded, so errno would not say why the answer is false.
    errno = ENOTDIR;
    return false;
}

bool file_exist_stat(const std::string &path, struct stat &status) {
    // The record is filled in for whatever exists, even when the answer is false, as for a
    // directory.
    return stat(path.c_str(), &status) == 0 &&
           (S_ISREG(status.st_mode) || S_ISFIFO(status.st_mode));
}

bool file_exist(const std::string &path) {
    struct stat status;
    return file_exist_stat(path, status);
}

off_t get_file_size(const std::string &path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? status.st_size : -1;
}

bool socket_exist(const std::string &path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISSOCK(status.st_mode);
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
    // lstat looks at a symbolic link itself, which then fails the directory test below even if it
    // points to a directory.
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
    // Only the nine permission bits are compared, and they must match exactly: 0755 on disk fails
    // when 0700 is wanted.
    if ((status.st_mode & 0777) != mode) {
        DEBUG(0, "invalid permissions on directory %s\n", path);
        return false;
    }
    return true;
}

bool directory_create_or_exist(const std::string &path, uid_t owner, mode_t mode) {
    // mkdir removes the bits of the umask from the mode; with 077 in force 0755 would become 0700.
    // The checks sit in a function of their own so that each of their returns passes the restoring
    // call below. The umask is shared by all threads of the process.
    mode_t mask = umask(0);
    bool good = check_or_create_directory(path.c_str(), owner, mode);
    umask(mask);
    return good;
}

bool flush_directory_of(const std::string &path) {
    // "/a/b" gives "/a/.". Without a slash rfind returns npos, which plus 1 wraps to 0, and the
    // name is just ".".
    const std::string name = path.substr(0, path.rfind('/') + 1) + ".";
    const unique_fd directory(open(name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // EINVAL is the answer of a file system that cannot flush a directory.
    return !directory || fsync(directory.get()) == 0 || errno == EINVAL;
}

std::optional<std::string> readdirname(DIR *directory) {
    // The end of the directory, a read error and a null directory all give no name.
    const dirent *entry = directory ? readdir(directory) : nullptr;
    if (!entry)
        return {};
    // Copied into a string, because a later readdir may overwrite the entry.
    return entry->d_name;
}

ssize_t write_data_at_offset(int fd, std::span<const uint8_t> data, off_t offset) {
    size_t done = 0;
    // Offset -1 skips the loop and leaves everything to write_all.
    while (offset != -1 && done < data.size()) {
        ssize_t written = sys_pwrite(fd, data.data() + done, data.size() - done, offset + done);
        // A pipe or socket refuses the first call, so nothing is done yet and write_all sends the
        // whole.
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
    // After a complete loop the rest is empty, and write_all succeeds at once.
    if (!write_all(fd, data.data() + done, data.size() - done))
        return -1;
    return data.size();
}

// ---- locks

static struct flock lock_description(off_t offset, off_t count, int type) {
    // A count of 0 reaches to the end of the file, however far it grows. The zeroed l_pid remains
    // 0 when a query finds no lock.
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
    // When nothing stands in the way the system changes only the type, to F_UNLCK, so offset and
    // count go back as they came.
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
    // Not repeated after EINTR, unlike sys_fcntl_ptr: a signal can end a wait under F_SETLKW, and
    // the result is then false.
    const bool done = fcntl(fd, op, &lock) != -1;
    if (!done)
        DEBUG(3, "fcntl_lock: fcntl lock gave errno %d (%s)\n", errno, strerror(errno));
    if (op == F_GETLK) {
        // A failed query counts as not locked, and so does a lock of this process.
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
