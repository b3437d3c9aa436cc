#include "base/fault.h"

#include "base/child.h"
#include "base/debug.h"
#include "base/system.h"
#include "base/util_sec.h"
#include "base/version.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <execinfo.h>
#include <sys/auxv.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

fault_settings &settings() { // never destroyed: a panic may come late
    static fault_settings &only = *new fault_settings{.log_directory = CREDTABLE_LOGFILEBASE};
    return only;
}

std::string &core_directory() {
    static std::string &only = *new std::string;
    return only;
}

// Without the handlers of exit(): they would run on the broken state.
[[noreturn]] void end_process() {
    dbgflush();
    _exit(1);
}

bool make_private_directory(const std::string &path) {
    return (mkdir(path.c_str(), 0700) == 0 || errno == EEXIST) && chmod(path.c_str(), 0700) == 0;
}

void raise_core_limit() {
    constexpr rlim_t wanted = 16 * 1024 * 1024;
    struct rlimit limit;
    getrlimit(RLIMIT_CORE, &limit);
    limit.rlim_cur = std::max(limit.rlim_cur, std::min(wanted, limit.rlim_max));
    setrlimit(RLIMIT_CORE, &limit);
    getrlimit(RLIMIT_CORE, &limit);
    DEBUG(3, "Maximum core file size limits now %d(soft) %d(hard)\n", int(limit.rlim_cur),
          int(limit.rlim_max));
}

void run_panic_action(const std::string &action) {
    DEBUG(0, "smb_panic(): calling panic action [%s]\n", action.c_str());
    dbgflush();
    signal(SIGCHLD, SIG_DFL); // or somebody else takes the exit status
    pid_t child = start_shell(action);
    if (child == -1) {
        DEBUG(0, "smb_panic(): fork failed in panic action: %s\n", strerror(errno));
        return;
    }
    DEBUG(0, "smb_panic(): action returned status %d\n", WEXITSTATUS(wait_child(child)));
}

void report_panic(const char *reason) {
    DEBUG(0, "PANIC (pid %llu): %s\n", static_cast<unsigned long long>(sys_getpid()), reason);
    log_stack_trace();
    static bool acting = false; // the action's text may itself end in a panic
    if (settings().panic_action && !std::exchange(acting, true)) {
        std::string action = settings().panic_action();
        if (!action.empty())
            run_panic_action(action);
    }
}

void report_fatal_signal(int number) {
    static volatile sig_atomic_t reporting = 0;
    if (reporting)
        _exit(1);
    reporting = 1;
    const std::string rule(63, '=');
    DEBUG(0, "%s\n", rule.c_str());
    DEBUG(0, "INTERNAL ERROR: Signal %d in pid %d (%s)\n", number, int(sys_getpid()),
          vexil_version_string());
    DEBUG(0, "What to do now is described in the chapter on troubleshooting\n");
    DEBUG(0, "of the suite's documentation.\n");
    DEBUG(0, "%s\n", rule.c_str());
    smb_panic("internal error");
}

} // namespace

void fault_configure(fault_settings s) { settings() = std::move(s); }

void smb_panic(const char *reason) {
    try {
        report_panic(reason);
        dump_core();
    } catch (const std::bad_alloc &) { // often the reason itself
        _exit(1);
    }
}

void log_stack_trace() {
    void *frames[64];
    int count = backtrace(frames, std::size(frames));
    DEBUG(0, "BACKTRACE: %lu stack frames:\n", static_cast<unsigned long>(count));
    char **names = backtrace_symbols(frames, count);
    if (!names)
        return;
    for (int i = 0; i < count; i++)
        DEBUG_MORE(0, " #%u %s\n", unsigned(i), names[i]);
    free(static_cast<void *>(names));
}

void dump_core() {
    static bool called = false;
    if (called) {
        DEBUG(0, "dump_core() called recursive\n");
        end_process();
    }
    called = true;
    if (!settings().enable_core_files) {
        DEBUG(0, "Exiting on internal error (core file administratively disabled)\n");
        end_process();
    }
    if (geteuid() != 0) {
        sec_init(); // somebody who never was root is no reason for another panic
        gain_root_privilege();
    }
    const std::string &directory = core_directory();
    if (directory.empty()) {
        DEBUG(0, "Can not dump core: corepath not set up\n");
        end_process();
    }
    if (chdir(directory.c_str()) != 0) {
        DEBUG(0, "unable to change to %s\n", directory.c_str());
        DEBUG(0, "refusing to dump core\n");
        end_process();
    }
    DEBUG(0, "dumping core in %s\n", directory.c_str());
    umask(077);
    dbgflush();
    signal(SIGABRT, SIG_DFL);
    if (!getauxval(AT_SECURE))
        prctl(PR_SET_DUMPABLE, 1); // a change of the effective user ends that
    abort();
}

void dump_core_setup(const char *program) {
    const std::string &log_file = debug_current_settings().log_file;
    std::string base = log_file.empty() ? settings().log_directory
                                        : log_file.substr(0, log_file.find_last_of('/'));
    std::string all = base + "/cores";
    std::string own = all + "/" + (program ? program : "");
    core_directory().clear();
    if (!program)
        log_assertion(DEBUG_ALL, "progname != NULL");
    if (!program || !make_private_directory(all) || !make_private_directory(own) ||
        chown(own.c_str(), getuid(), getgid()) != 0) {
        DEBUG(0, "Unable to setup corepath for %s: %s\n", program ? program : "(NULL)",
              strerror(errno));
        return;
    }
    core_directory() = own;
    raise_core_limit();
    prctl(PR_SET_DUMPABLE, 1);
}

void fault_setup(void (*)(void *)) {
    struct sigaction action = {};
    action.sa_handler = report_fatal_signal;
    action.sa_flags = SA_NODEFER; // so that a second one gets there, too
    for (int number : {SIGSEGV, SIGBUS, SIGABRT})
        sigaction(number, &action, nullptr);
}
