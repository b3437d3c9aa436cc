#include "base/state_file.h"

#include "base/debug.h"
#include "base/random.h"
#include "base/system.h"

#include <cerrno>
#include <climits>
#include <cstring>
#include <set>
#include <sys/file.h>

// What is wrong with an open state file; null when it is sound.
static const char *fault_of(int fd, int flags, state_file kind) {
    struct stat status;
    if (fstat(fd, &status) != 0)
        return strerror(errno);
    if (!S_ISREG(status.st_mode))
        return "not a regular file";
    // Any file of the same disk may be behind a planted name. Pid files, which are opened without
    // O_CREAT, have two names for a moment; stores may have them through backups.
    if (status.st_nlink > 1 && flags & O_CREAT && kind == state_file::transient)
        return "it has another name";
    if (const uid_t user = geteuid(); user != 0)
        return status.st_uid == 0 || status.st_uid == user ? nullptr : "it belongs to another user";
    if (status.st_uid != 0)
        return "it does not belong to root";
    if (status.st_mode & S_IWOTH || (status.st_mode & S_IWGRP && status.st_gid != 0))
        return "others can write it";
    return nullptr;
}

constexpr int always = O_NOFOLLOW | O_CLOEXEC;

static bool is_roots(const unique_fd &fd) {
    struct stat status;
    return fstat(fd.get(), &status) == 0 && status.st_uid == 0;
}

std::string resolve_store(const std::string &path) {
    std::string file = path;
    struct stat status;
    for (int links = 0; links < 40; links++) { // as many as the kernel follows
        if (lstat(file.c_str(), &status) != 0)
            break;
        if (!S_ISLNK(status.st_mode))
            return file;
        // What is checked is what is read, whatever these names lead to by now.
        const size_t name = file.rfind('/') + 1;
        const std::string directory = file.substr(0, name);
        const unique_fd above(open((directory + ".").c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        const unique_fd link(openat(above.get(), file.c_str() + name, O_PATH | always));
        char target[PATH_MAX];
        const ssize_t len = readlinkat(link.get(), "", target, sizeof(target));
        if (len <= 0 || len == sizeof(target) || !is_roots(link) || !is_roots(above))
            break;
        file = (target[0] == '/' ? "" : directory) + std::string(target, len);
    }
    return path;
}

// Of several processes that find a file unsound, the slower ones must not remove what the first has
// made in its place: they would work on different files, and exclude nobody. Anyone can hold this
// lock, so a process waits for a second in all, however often things are put in its way.
static unique_fd lock_removals(const std::string &path) {
    const std::string directory = path.substr(0, path.rfind('/') + 1) + ".";
    unique_fd fd(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    static int waits = 100;
    while (flock(fd.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK && waits-- > 0)
        msleep(10); // some file systems lock no directories: no wait there
    return fd;
}

bool put_in_place(int above, const std::string &path, const std::function<bool(const char *)> &make,
                  const std::function<bool(const char *)> &is_sound) {
    const std::string made = path + "." + generate_random_str_list(8, "0123456789abcdef");
    const char *const name = made.c_str();
    const auto exchange = [&] {
        return renameat2(above, name, above, path.c_str(), RENAME_EXCHANGE) == 0;
    };
    if (!make(name))
        return false;
    int error = 0;
    if (exchange()) {
        if (is_sound(name)) {
            exchange();
            error = ENOENT;
        }
    } else if (errno == ENOENT || renameat(above, name, above, path.c_str()) != 0) {
        error = errno; // only an exchange moves directories, and not every file system has it
    }
    if (unlinkat(above, name, 0) != 0) // a full directory stays under this name
        unlinkat(above, name, AT_REMOVEDIR);
    errno = error;
    return error == 0;
}

static int replace_file(const std::string &path, mode_t mode) {
    unique_fd fd;
    const auto make = [&](const char *name) {
        fd.reset(open(name, O_RDWR | O_CREAT | O_EXCL | always, mode));
        return bool(fd);
    };
    // When a stranger holds the lock, another process may have been faster.
    const auto is_sound = [](const char *name) {
        const unique_fd old(open(name, O_RDONLY | O_NONBLOCK | always));
        return old && !fault_of(old.get(), O_CREAT, state_file::transient);
    };
    return put_in_place(AT_FDCWD, path, make, is_sound) ? fd.release() : -1;
}

// ENOENT: there is none, or none any more.
static int open_existing(const std::string &path, int flags, mode_t mode, state_file kind,
                         bool locked = false) {
    // Without O_CREAT, which the kernel refuses for another user's file in a directory like
    // /var/lock, and without O_TRUNC before the file is known to be sound. O_NONBLOCK means nothing
    // to a regular file; anything else must not hold us up.
    unique_fd fd(open(path.c_str(), (flags & ~(O_CREAT | O_TRUNC)) | O_NONBLOCK | always));
    const char *fault = nullptr;
    if (fd) {
        fault = fault_of(fd.get(), flags, kind);
        errno = EPERM;
    } else if (errno == ELOOP) {
        fault = "it is a symbolic link";
    } else if (errno == ENXIO || errno == EISDIR) {
        fault = "not a regular file";
    } else if (errno == EWOULDBLOCK) {
        fault = "somebody holds a lease on it"; // so nobody works with it
    }
    if (fault && kind == state_file::transient && !locked) {
        const unique_fd lock = lock_removals(path);
        return open_existing(path, flags, mode, kind, true);
    }
    if (fault && locked) {
        const int made = flags & O_CREAT ? replace_file(path, mode) : -1;
        if (!(flags & O_CREAT) && (unlink(path.c_str()) == 0 || rmdir(path.c_str()) == 0))
            errno = ENOENT;
        if (made != -1 || errno == ENOENT)
            return made;
    }
    if (fault) {
        // Later attempts tell nothing new, and without a cache everything works as well.
        static std::set<std::string> told;
        const bool news = kind == state_file::store && told.insert(path + fault).second;
        DEBUG(news ? 0 : 3, "open_state_file: refusing to use %s: %s\n", path.c_str(), fault);
    }
    if (fault || !fd || (flags & O_TRUNC && ftruncate(fd.get(), 0) != 0))
        return -1;
    return fd.release();
}

int open_state_file(const std::string &path, int flags, mode_t mode, state_file kind) {
    // Somebody who keeps putting things in the way of a transient file does not hold us for ever.
    for (int tries = 0; tries < 100; tries++) {
        if (!(flags & O_EXCL)) {
            int fd = open_existing(path, flags, mode, kind);
            if (fd != -1 || errno != ENOENT || !(flags & O_CREAT))
                return fd;
        }
        int fd = open(path.c_str(), flags | O_CREAT | O_EXCL | always, mode);
        if (fd != -1 || errno != EEXIST || flags & O_EXCL)
            return fd;
    }
    return -1;
}
