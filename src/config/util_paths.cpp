#include "config/util_paths.h"

#include "base/debug.h"
#include "base/state_file.h"
#include "base/sysfile.h"
#include "base/system.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"
#include "text/util_str.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

static std::string join(std::string_view directory, std::string_view name) {
    return std::string(directory) + "/" + std::string(name);
}

// In a place like /var/lock or /tmp anybody can be the first to make our directory. He could then
// put links and older files into the place of ours, so root makes it his own. It may also be the
// private one of an honest user, so it is not opened to others.
static void take_over(const std::string &directory) {
    const size_t slash = directory.rfind('/') + 1;
    const char *const own = directory.c_str() + slash;
    // One of the names above may be his, too, and lead somewhere else at every step.
    const unique_fd above(
        open((directory.substr(0, slash) + ".").c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    struct stat found;
    if (fstat(above.get(), &found) != 0 || !(found.st_mode & S_ISVTX))
        return;
    const auto make_directory = [&](const char *name) {
        return mkdirat(above.get(), name, 0755) == 0;
    };
    const auto is_roots = [&](const char *name) {
        return fstatat(above.get(), name, &found, AT_SYMLINK_NOFOLLOW) == 0 &&
               S_ISDIR(found.st_mode) && found.st_uid == 0;
    };
    for (int tries = 0; tries < 100; tries++) { // he may exchange it until it is root's
        const bool there = fstatat(above.get(), own, &found, AT_SYMLINK_NOFOLLOW) == 0;
        if (there && found.st_uid == 0)
            return;
        if (!there || !S_ISDIR(found.st_mode)) {
            // The first way never touches the directory of another command, and every file system
            // has it. It is enough where nobody watches.
            if (tries % 2 == 0) {
                unlinkat(above.get(), own, 0);
                make_directory(own);
            } else {
                put_in_place(above.get(), own, make_directory, is_roots);
            }
            continue;
        }
        const unique_fd fd(
            openat(above.get(), own, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (fstat(fd.get(), &found) == 0 && found.st_uid != 0 &&
            (fchown(fd.get(), 0, 0) != 0 || fchmod(fd.get(), found.st_mode & 0755) != 0))
            return;
    }
}

static std::string path_in(std::string directory, std::string_view name) {
    trim_char(directory, 0, '/');
    const auto made_meanwhile = [&] { return errno == EEXIST && directory_exist(directory); };
    if (!directory_exist(directory) && mkdir(directory.c_str(), 0755) != 0 && !made_meanwhile())
        DEBUG(1, "Unable to create directory %s for file %.*s. Error was %s\n", directory.c_str(),
              int(name.size()), name.data(), strerror(errno));
    if (geteuid() == 0 && !directory.empty())
        take_over(directory);
    return join(directory, name);
}

std::string lock_path(std::string_view name) { return path_in(lp_lockdir(), name); }
std::string pid_path(std::string_view name) { return path_in(lp_piddir(), name); }
std::string state_path(std::string_view name) { return path_in(lp_statedir(), name); }
std::string cache_path(std::string_view name) { return path_in(lp_cachedir(), name); }

std::string data_path(std::string_view name) { return join(get_dyn_CODEPAGEDIR(), name); }
std::string modules_path(std::string_view name) { return join(get_dyn_MODULESDIR(), name); }
std::string lib_path(std::string_view name) { return join(get_dyn_LIBDIR(), name); }
std::string shlib_ext() { return get_dyn_SHLIBEXT(); }
