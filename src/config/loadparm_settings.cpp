#include "config/loadparm_settings.h"

#include "base/debug.h"
#include "base/version.h"
#include "config/dynconfig.h"
#include "config/util_names.h"
#include "text/util_str.h"

#include <algorithm>
#include <sys/resource.h>

const parm_option *parm_options::lookup(std::string_view name) const {
    auto found = std::find_if(begin(), end(), [&](const parm_option &option) {
        return strwicmp(option.name, name) == 0;
    });
    return found == end() ? nullptr : &*found;
}

void parm_options::set(std::string_view name, std::string_view value) {
    if (auto *option = const_cast<parm_option *>(lookup(name)))
        option->value = value;
    else
        insert(begin(), {std::string(name), std::string(value)});
}

namespace {

int max_open_files() {
    constexpr int least = 16384, most = 16404;
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY ||
        limit.rlim_cur >= rlim_t(most))
        return most;
    if (limit.rlim_cur >= rlim_t(least))
        return int(limit.rlim_cur);
    DEBUG(2, "rlimit_max: rlimit_max (%d) below minimum Windows limit (%d)\n", int(limit.rlim_cur),
          least);
    return least;
}

// "time offset" outlives every initialisation.
void clear(lp_settings &the) {
    const int time_offset = the.globals.get<int>("time offset");
    the.globals.clear();
    the.globals.get<int>("time offset") = time_offset;
    the.defaults.values.clear();
}

void set_start_values(lp_settings &the) {
    global_values &globals = the.globals;
    init_printer_values(the.defaults);

    DEBUG(3, "Initialising global parameters\n");
    globals.get<std::string>("cred table file") = get_dyn_CRED_TABLE_FILE();
    globals.get<std::string>("private dir") = get_dyn_PRIVATE_DIR();
    globals.get<std::string>("lock directory") = get_dyn_LOCKDIR();
    globals.get<std::string>("state directory") = get_dyn_STATEDIR();
    globals.get<std::string>("cache directory") = get_dyn_CACHEDIR();
    globals.get<std::string>("pid directory") = get_dyn_PIDDIR();
    globals.get<std::string>("usershare path") = get_dyn_STATEDIR() + "/usershares";
    globals.get<std::string>("server string") = std::string("Vexil ") + vexil_version_string();
    globals.get<int>("max open files") = max_open_files();
    globals.get<int>("config backend") = the.backend_override;

    set_global_myname(myhostname());
    globals.get<std::string>("netbios name") = global_myname();
    set_global_myworkgroup("WORKGROUP");
    globals.get<std::string>("workgroup") = lp_workgroup();
}

bool initialised = false;

} // namespace

void init_printer_values(service_record &service) {
    struct commands {
        const char *lpq, *lprm, *print;
        const char *lppause = nullptr, *lpresume = nullptr; // null: stays as it is
        const char *queuepause = nullptr, *queueresume = nullptr;
    };
    static constexpr commands sysv = {"lpstat -o%p",
                                      "cancel %p-%j",
                                      "lp -c -d%p %s; rm %s",
                                      "lp -i %p-%j -H hold",
                                      "lp -i %p-%j -H resume",
                                      "disable %p",
                                      "enable %p"},
                              qnx = {"lpq -P%p", "lprm -P%p %j", "lp -r -P%p %s"},
                              plp = {"lpq -P'%p'",       "lprm -P'%p' %j",      "lpr -r -P'%p' %s",
                                     "lpc hold '%p' %j", "lpc release '%p' %j", "lpc stop '%p'",
                                     "lpc start '%p'"},
                              cups = {"lpq -P'%p'",
                                      "lprm -P'%p' %j",
                                      "lpr -P'%p' %s; rm %s",
                                      "lp -i '%p-%j' -H hold",
                                      "lp -i '%p-%j' -H resume",
                                      "disable '%p'",
                                      "enable '%p'"},
                              bsd = {"lpq -P'%p'", "lprm -P'%p' %j", "lpr -r -P'%p' %s"};
    const commands *the = nullptr;
    switch (service.values.get<int>("printing")) {
    case PRINT_SYSV:
    case PRINT_HPUX:
        the = &sysv;
        break;
    case PRINT_QNX:
        the = &qnx;
        break;
    case PRINT_PLP:
    case PRINT_LPRNG:
        the = &plp;
        break;
    case PRINT_CUPS:
    case PRINT_IPRINT:
        the = &cups;
        break;
    default:
        the = &bsd;
    }
    auto set = [&](parm_slot<P_LOCAL, std::string> slot, const char *command) {
        if (command)
            service.values.get<std::string>(slot) = command;
    };
    set("lpq command", the->lpq);
    set("lprm command", the->lprm);
    set("print command", the->print);
    set("lppause command", the->lppause);
    set("lpresume command", the->lpresume);
    set("queuepause command", the->queuepause);
    set("queueresume command", the->queueresume);
}

lp_settings &lp() {
    static lp_settings the;
    if (!initialised) {
        initialised = true; // first: what follows asks for settings itself
        set_start_values(the);
    }
    return the;
}

void init_globals(bool first_time_only) {
    const bool again = initialised;
    lp_settings &the = lp(); // the first use sets them
    if (again && first_time_only)
        return;
    if (again) {
        clear(the);
        set_start_values(the);
    }
    lp_hand_down();
}

void init_locals() {}

parm_value &lp_local_ptr_by_snum(int service, const parm_struct &row) {
    return row.p_class == P_GLOBAL ? lp().globals.at(row)
                                   : lp().service_or_defaults(service).values.at(row);
}
