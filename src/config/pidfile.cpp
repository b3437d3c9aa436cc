#include "config/pidfile.h"

#include "base/debug.h"
#include "base/state_file.h"
#include "base/sysfile.h"
#include "base/system.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

// The file that was made, and by whom: this process, or one whose child it is.
static std::string made_path;
static pid_t maker = 0;

static bool made_here() { return maker == sys_getpid(); }

// Programs that run with a configuration of their own have a pid file of their own.
static std::string path_of(const std::string &program) {
    std::string name = program;
    const std::string &config = get_dyn_CONFIGFILE();
    if (config != "/etc/vexil/lan.conf")
        name += "-" + config.substr(config.rfind('/') + 1);
    return lp_piddir() + "/" + name + ".pid";
}

// Leaves the file of an instance that has begun meanwhile: that one is locked.
static void remove_stale(const std::string &path) {
    const unique_fd fd(open_state_file(path, O_RDWR, 0, state_file::transient));
    struct stat locked, named;
    if (fd && fcntl_lock(fd.get(), F_SETLK, 0, 1, F_WRLCK) && fstat(fd.get(), &locked) == 0 &&
        stat(path.c_str(), &named) == 0 && locked.st_ino == named.st_ino)
        unlink(path.c_str());
}

pid_t pidfile_pid(const std::string &program) {
    const std::string path = path_of(program);
    if (made_here() && path == made_path) // closing the file would drop our lock on it
        return sys_getpid();
    unique_fd fd(open_state_file(path, O_RDONLY, 0, state_file::transient));
    if (!fd)
        return 0;
    char text[20] = "";
    pid_t pid = 0;
    if (sys_read(fd.get(), text, sizeof(text) - 1) > 0)
        pid = atoi(text);
    if (pid == 0)
        DEBUG(1, "Could not parse contents of pidfile %s\n", path.c_str());
    else if (process_exists_by_pid(pid) && fcntl_lock(fd.get(), F_GETLK, 0, 1, F_RDLCK))
        return pid;
    remove_stale(path);
    return 0;
}

void pidfile_create(const std::string &program) {
    const std::string path = path_of(program);
    if (pid_t pid = pidfile_pid(program)) {
        DEBUG(0, "ERROR: %s is already running. File %s exists and process id %d is running.\n",
              program.c_str(), path.c_str(), int(pid));
        exit(1);
    }
    // The file gets its name when it is locked and complete: before, it would pass for a stale one.
    const std::string text = std::to_string(sys_getpid()) + "\n";
    const std::string unnamed = path + "." + std::to_string(sys_getpid());
    unlink(unnamed.c_str());
    const int fd =
        open(unnamed.c_str(), O_NONBLOCK | O_CREAT | O_WRONLY | O_EXCL | O_CLOEXEC, 0644);
    const bool locked = fd != -1 && fcntl_lock(fd, F_SETLK, 0, 1, F_WRLCK);
    const bool written = locked && write_all(fd, text.data(), text.size());
    const bool named = written && link(unnamed.c_str(), path.c_str()) == 0;
    const int why = errno;
    unlink(unnamed.c_str());
    if (named) {
        made_path = path; // and the descriptor stays open, for the lock
        maker = sys_getpid();
        return;
    }
    if (fd == -1 || written)
        DEBUG(0, "ERROR: can't open %s: Error was %s\n", path.c_str(), strerror(why));
    else if (locked)
        DEBUG(0, "ERROR: can't write to file %s: %s\n", path.c_str(), strerror(why));
    else
        DEBUG(0, "ERROR: %s : fcntl lock of file %s failed. Error was %s\n", program.c_str(),
              path.c_str(), strerror(why));
    exit(1);
}

void pidfile_unlink() {
    if (!made_here())
        return;
    unlink(made_path.c_str());
    maker = 0;
}
