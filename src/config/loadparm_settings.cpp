#include "config/loadparm_settings.h"

#include "base/debug.h"
#include "base/version.h"
#include "config/dynconfig.h"
#include "config/util_names.h"
#include "text/util_str.h"

#include <algorithm>
#include <sys/resource.h>

bool equal_parameter(const parm_value &a, const parm_value &b) {
    const auto *text = std::get_if<std::string>(&a), *other = std::get_if<std::string>(&b);
    return text && other ? strequal(*text, *other) : a == b;
}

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

template <parm_class C, class T> struct start_value {
    parm_slot<C, T> slot;
    std::conditional_t<std::is_same_v<T, std::string>, const char *, T> value;
};

constexpr parm_slot<P_LOCAL, bool> local_true[] = {
    "-valid",         "read only",           "acl check permissions", "acl map full control",
    "nt acl support", "change notify",       "kernel change notify",  "default devmode",
    "preserve case",  "short preserve case", "hide dot files",        "map archive",
    "mangled names",  "browseable",          "blocking locks",        "locking",
    "oplocks",        "level2 oplocks",      "posix locking",         "share modes",
    "available",      "set directory",       "follow symlinks",       "dos filetimes"};

constexpr start_value<P_LOCAL, int> local_numbers[] = {{"create mask", 0744},
                                                       {"security mask", 0777},
                                                       {"directory mask", 0755},
                                                       {"directory security mask", 0777},
                                                       {"allocation roundup size", 1048576},
                                                       {"smb encrypt", 2},
                                                       {"block size", 1024},
                                                       {"directory name cache size", 100},
                                                       {"max print jobs", 1000},
                                                       {"case sensitive", 2},
                                                       {"map readonly", 1},
                                                       {"oplock contention limit", 2},
                                                       {"strict locking", 2}};

constexpr parm_slot<P_GLOBAL, bool> global_true[] = {"nbnamed bind explicit broadcast",
                                                     "large readwrite",
                                                     "load printers",
                                                     "getwd cache",
                                                     "paranoid server security",
                                                     "encrypt passwords",
                                                     "read raw",
                                                     "write raw",
                                                     "debug timestamp",
                                                     "debug hires timestamp",
                                                     "enable core files",
                                                     "nt pipe support",
                                                     "nt status support",
                                                     "stat cache",
                                                     "ntlm auth",
                                                     "enhanced browsing",
                                                     "use mmap",
                                                     "unix extensions",
                                                     "create krb5 conf",
                                                     "show add printer wizard",
                                                     "local master",
                                                     "browse list",
                                                     "dns proxy",
                                                     "kernel oplocks",
                                                     "allow trusted domains",
                                                     "nsbridge nested groups",
                                                     "use spnego",
                                                     "client use spnego",
                                                     "defer sharing violations",
                                                     "host msdfs",
                                                     "enable privileges",
                                                     "usershare owner only"};

constexpr start_value<P_GLOBAL, int> global_numbers[] = {{"mangle prefix", 1},
                                                         {"lpq cache time", 30},
                                                         {"max log size", 5000},
                                                         {"algorithmic rid base", 1000},
                                                         {"printcap cache time", 750},
                                                         {"max xmit", 16644},
                                                         {"max mux", 50},
                                                         {"max protocol", 5},
                                                         {"min protocol", 1},
                                                         {"client schannel", 2},
                                                         {"server schannel", 2},
                                                         {"security", SEC_USER},
                                                         {"syslog", 1},
                                                         {"max stat cache size", 256},
                                                         {"max ttl", 259200},
                                                         {"max wins ttl", 518400},
                                                         {"min wins ttl", 21600},
                                                         {"lm interval", 60},
                                                         {"lock spin time", 200},
                                                         {"machine password timeout", 604800},
                                                         {"lm announce", 2},
                                                         {"passwd chat timeout", 2},
                                                         {"announce as", 1},
                                                         {"os level", 20},
                                                         {"ldap debug threshold", 10},
                                                         {"ldap timeout", 15},
                                                         {"ldap deref", -1},
                                                         {"ldap replication sleep", 1000},
                                                         {"ldap follow referral", 2},
                                                         {"ldap connection timeout", 2},
                                                         {"afs token lifetime", 604800},
                                                         {"domain master", 2},
                                                         {"ldap page size", 1024},
                                                         {"ldap ssl", 1},
                                                         {"ldap passwd sync", 1},
                                                         {"cups connection timeout", 30},
                                                         {"init logon delay", 100},
                                                         {"nsbridge cache time", 300},
                                                         {"nsbridge reconnect delay", 30},
                                                         {"nsbridge expand groups", 1},
                                                         {"client signing", 2},
                                                         {"idmap cache time", 604800},
                                                         {"name cache timeout", 660},
                                                         {"idmap negative cache time", 120},
                                                         {"keepalive", 300}};

constexpr start_value<P_GLOBAL, std::string> global_texts[] = {
    {"mangling method", "hash2"},
    {"guest account", "nobody"},
    {"unix charset", "UTF-8"},
    {"display charset", "LOCALE"},
    {"dos charset", "CP850"},
    {"passwd chat", "*new*password* %n\\n *new*password* %n\\n *changed*"},
    {"socket address", "0.0.0.0"},
    {"announce version", "4.9"},
    {"socket options", "TCP_NODELAY"},
    {"logon home", "\\\\%N\\%U"},
    {"logon path", "\\\\%N\\%U\\profile"},
    {"name resolve order", "lmhosts wins host bcast"},
    {"password server", "*"},
    {"log level", "0"},
    {"passdb backend", "kvssam"},
    {"idmap backend", "kvs"},
    {"template shell", "/bin/false"},
    {"template homedir", "/home/%D/%U"},
    {"nsbridge separator", "\\"},
    {"smb ports", "445 139"}};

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

void set_service_defaults(local_values &locals) {
    locals.clear();
    for (auto slot : local_true)
        locals.get<bool>(slot) = true;
    for (auto [slot, value] : local_numbers)
        locals.get<int>(slot) = value;
    locals.get<char>("mangling char") = '~';
}

// "time offset" outlives every initialisation.
void clear(lp_settings &the) {
    const int time_offset = the.globals.get<int>("time offset");
    the.globals.clear();
    the.globals.get<int>("time offset") = time_offset;
    set_service_defaults(the.defaults.values);
}

void set_start_values(lp_settings &the) {
    global_values &globals = the.globals;
    the.defaults.values.get<std::string>("fstype") = "NTFS";
    the.defaults.values.get<std::string>("printjob username") = "%U";
    init_printer_values(the.defaults);

    DEBUG(3, "Initialising global parameters\n");
    for (auto slot : global_true)
        globals.get<bool>(slot) = true;
    for (auto [slot, value] : global_numbers)
        globals.get<int>(slot) = value;
    for (auto [slot, value] : global_texts)
        globals.get<std::string>(slot) = value;

    globals.get<std::string>("cred table file") = get_dyn_CRED_TABLE_FILE();
    globals.get<std::string>("private dir") = get_dyn_PRIVATE_DIR();
    globals.get<std::string>("lock directory") = get_dyn_LOCKDIR();
    globals.get<std::string>("state directory") = get_dyn_STATEDIR();
    globals.get<std::string>("cache directory") = get_dyn_CACHEDIR();
    globals.get<std::string>("pid directory") = get_dyn_PIDDIR();
    globals.get<std::string>("usershare path") = get_dyn_STATEDIR() + "/usershares";
    globals.get<std::string>("server string") = std::string("Vexil ") + vexil_version_string();
    globals.get<str_list>("nsbridge nss info") = {"template"};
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
    static lp_settings the = [] {
        lp_settings fresh;
        set_service_defaults(fresh.defaults.values);
        return fresh;
    }();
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
