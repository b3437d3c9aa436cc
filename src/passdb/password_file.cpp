#include "passdb/password_file.h"

#include "base/format.h"
#include "base/keep_errno.h"
#include "base/signals.h"
#include "base/state_file.h"
#include "base/sysfile.h"
#include "kvs/format.h"
#include "passdb/log.h"

#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>

using std::chrono::steady_clock;

// ---- the lock: the first byte of the file, shared by readers

static constexpr int LOCK_SECONDS = 5;

static bool do_file_lock(int fd, int type) {
    const bool locked = [&] {
        const time_limit limit(LOCK_SECONDS);
        return fcntl_lock(fd, F_SETLKW, 0, 1, type);
    }();
    if (!locked && alarm_flag)
        PASSDB_LOG(0, "do_file_lock: failed to %s file.\n", type == F_UNLCK ? "unlock" : "lock");
    return locked;
}

static bool pw_file_lock(int fd, int type) {
    const bool locked = do_file_lock(fd, type);
    if (!locked)
        PASSDB_LOG(10, "pw_file_lock: locking file failed, error = %s.\n", strerror(errno));
    return locked;
}

static bool pw_file_unlock(int fd) {
    const bool unlocked = do_file_lock(fd, F_UNLCK);
    if (!unlocked)
        PASSDB_LOG(10, "pw_file_unlock: unlocking file failed, error = %s.\n", strerror(errno));
    return unlocked;
}

// ---- the open file

static void endsmbfilepwent(password_file &file) {
    if (!file.fd)
        return;
    pw_file_unlock(file.fd.get());
    file.fd.reset();
    PASSDB_LOG(7, "endsmbfilepwent_internal: closed password file.\n");
}

password_file::~password_file() {
    const keep_errno keep;
    endsmbfilepwent(*this);
}

// -1 and EEXIST when another process made the file meanwhile.
static int open_or_create(const std::string &path, password_file::mode mode) {
    PASSDB_LOG(10, "startsmbfilepwent_internal: opening file %s\n", path.c_str());
    int fd = open_state_file(path, mode == password_file::read ? O_RDONLY : O_RDWR, 0,
                             state_file::store);
    if (fd != -1)
        return fd;
    if (errno != ENOENT || mode == password_file::change) {
        PASSDB_LOG(0, "startsmbfilepwent_internal: unable to open file %s. Error was: %s\n",
                   path.c_str(), strerror(errno));
        return -1;
    }
    fd = open_state_file(path, O_RDWR | O_CREAT | O_EXCL, 0600, state_file::store);
    if (fd != -1)
        PASSDB_LOG(0,
                   "startsmbfilepwent_internal: file %s did not exist. File successfully "
                   "created.\n",
                   path.c_str());
    else if (errno != EEXIST)
        PASSDB_LOG(0,
                   "startsmbfilepwent_internal: file %s did not exist. Couldn't create new one. "
                   "Error was: %s\n",
                   path.c_str(), strerror(errno));
    return fd;
}

static bool load(password_file &file) {
    struct stat status;
    if (fstat(file.fd.get(), &status) != 0)
        return false;
    file.text = secret(size_t(status.st_size));
    errno = EIO;
    return sys_pread(file.fd.get(), file.text.data(), file.text.size(), 0) == status.st_size;
}

std::optional<password_file> startsmbfilepwent(const std::string &path, password_file::mode mode) {
    const auto failed = [&](const char *format) {
        const std::string message = format_string(format, path.c_str(), strerror(errno));
        PASSDB_LOG(0, "startsmbfilepwent_internal: %s", message.c_str());
        return std::nullopt;
    };
    if (path.empty()) {
        PASSDB_LOG(0, "startsmbfilepwent: No SMB password file set\n");
        errno = ENOENT;
        return {};
    }
    // A lost race means that others get on, so it is no reason to give up before the time is over.
    const auto end = steady_clock::now() + std::chrono::seconds(LOCK_SECONDS);
    do {
        password_file file;
        file.fd.reset(open_or_create(path, mode));
        if (!file.fd && errno == EEXIST)
            continue;
        if (!file.fd)
            return {};
        if (!pw_file_lock(file.fd.get(), mode == password_file::read ? F_RDLCK : F_WRLCK))
            return failed("unable to lock file %s. Error was %s\n");
        if (mode != password_file::read) {
            // Whoever deletes an account puts a new file in the place of this one.
            struct stat there, here;
            if (stat(path.c_str(), &there) != 0)
                return failed("unable to stat file %s. Error was %s\n");
            if (fstat(file.fd.get(), &here) != 0)
                return failed("unable to fstat file %s. Error was %s\n");
            if (there.st_ino != here.st_ino || there.st_dev != here.st_dev)
                continue;
        }
        if (!load(file))
            return failed("unable to read file %s. Error was %s\n");
        // A database of the other backend, after a wrong word in the configuration: to it lines
        // would be added, and a deletion would leave nothing else of it.
        if (file.text.text().starts_with(kvs_format::magic_text)) {
            errno = EINVAL;
            return failed("file %s holds no lines of text, it stays as it is. Error was %s\n");
        }
        if (fchmod(file.fd.get(), 0600) != 0)
            return failed("failed to set 0600 permissions on password file %s. Error was %s\n.");
        if (mode == password_file::read)
            endsmbfilepwent(file);
        return file;
    } while (steady_clock::now() < end);
    PASSDB_LOG(0, "startsmbfilepwent_internal: too many race conditions opening file %s\n",
               path.c_str());
    errno = EAGAIN;
    return {};
}

std::string_view next_line(password_file &file, const char *operation) {
    for (;;) {
        const auto rest = file.text.text().substr(file.next);
        const size_t newline = rest.find('\n');
        const auto line = rest.substr(0, newline == rest.npos ? newline : newline + 1);
        file.next += line.size();
        if (line.empty())
            PASSDB_LOG(4, "%s: end of file reached\n", operation);
        if (!line.starts_with('#') && !line.starts_with('\n'))
            return line.substr(0, CRED_TABLE_LINE_MAX);
        PASSDB_LOG(6, "%s: skipping comment or blank line\n", operation);
    }
}

std::optional<cred_table> getsmbfilepwent(password_file &file) {
    for (;;) {
        const auto line = next_line(file, "getsmbfilepwent");
        if (line.empty()) {
            PASSDB_LOG(5, "getsmbfilepwent: end of file reached.\n");
            return {};
        }
        std::string problem;
        auto entry = parse_credtable_line(line, problem);
        if (!problem.empty())
            PASSDB_LOG(0, "getsmbfilepwent: %s", problem.c_str());
        if (!entry)
            continue;
        PASSDB_LOG(5, "getsmbfilepwent: returning passwd entry for user %s, uid %ld\n",
                   entry->name.c_str(), long(entry->uid));
        return entry;
    }
}
