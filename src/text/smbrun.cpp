#include "text/smbrun.h"

#include "base/child.h"
#include "base/debug.h"
#include "base/replace.h"
#include "base/signals.h"
#include "base/sysfile.h"
#include "base/system.h"
#include "base/util_sec.h"
#include "text/escape.h"

#include <cerrno>
#include <cstring>

current_user_record current_user;

namespace {

// While it lives, children that end stay for whoever waits for them.
class leave_status {
  public:
    leave_status() {
        sigaction(SIGCHLD, nullptr, &before_);
        CatchChildLeaveStatus();
    }
    ~leave_status() { sigaction(SIGCHLD, &before_, nullptr); }

  private:
    struct sigaction before_; // with its flags, which the event loop needs
};

// In the child: 0, or the exit status that says that the identity is wrong.
int become_current_user() {
    const auto [uid, gid] = current_user;
    become_user_permanently(uid, gid);
    if (non_root_mode() ||
        (getuid() == uid && geteuid() == uid && getgid() == gid && getegid() == gid))
        return 0;
    return 81;
}

int result_of(int status) {
    return status != -1 && WIFEXITED(status) ? WEXITSTATUS(status) : status;
}

unique_fd setup_out_fd() {
    std::string path = tmpdir() + "/smb.XXXXXX";
    unique_fd fd(rep_mkstemp(path.data()));
    if (!fd) {
        DEBUG(0, "setup_out_fd: Failed to create file %s. (%s)\n", path.c_str(), strerror(errno));
        return fd;
    }
    DEBUG(10, "setup_out_fd: Created tmp file %s\n", path.c_str());
    unlink(path.c_str());
    return fd;
}

} // namespace

int smbrun(const std::string &command, int *outfd) {
    std::optional<std::string> escaped = escape_shell_string(command);
    if (escaped)
        return smbrun_no_sanitize(*escaped, outfd);
    if (outfd)
        *outfd = -1;
    return 82;
}

int smbrun_no_sanitize(const std::string &command, int *outfd) {
    sec_init();
    unique_fd out;
    if (outfd) {
        *outfd = -1;
        out = setup_out_fd();
        if (!out)
            return -1;
    }
    leave_status leave;
    pid_t child =
        start_shell(command, {.out = out.get(), .prepare = become_current_user, .exec_failed = 83});
    if (child == -1) {
        DEBUG(0, "smbrun: fork failed with error %s\n", strerror(errno));
        return errno;
    }
    int status = wait_child(child);
    if (status != -1 && outfd) {
        lseek(out.get(), 0, SEEK_SET);
        *outfd = out.release();
    }
    return result_of(status);
}

int smbrunsecret(const std::string &command, const secret &input) {
    sec_init();
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return -1;
    unique_fd reader(ends[0]), writer(ends[1]);
    leave_status leave;
    pid_t child = start_shell(
        command, {.in = reader.get(), .prepare = become_current_user, .exec_failed = 82});
    if (child == -1) {
        DEBUG(0, "smbrunsecret: fork failed with error %s\n", strerror(errno));
        return errno;
    }
    reader.reset();
    ssize_t written = sys_write(writer.get(), input.c_str(), input.size());
    if (written != ssize_t(input.size()))
        DEBUG(0, "smbrunsecret: wrote %ld of %lu bytes\n", long(written),
              static_cast<unsigned long>(input.size()));
    writer.reset();
    return result_of(wait_child(child));
}
