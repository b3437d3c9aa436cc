#include "tool/popt/popt_common.h"

#include "base/debug.h"
#include "base/fault.h"
#include "base/hmem.h"
#include "base/system.h"
#include "base/version.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "text/display.h"
#include "text/util_str.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <unistd.h>

// Every table has one callback, whose entry says when it runs besides.
static poptOption callback(poptCallbackType function, unsigned when) {
    return {nullptr, 0,      POPT_ARG_CALLBACK | when, reinterpret_cast<void *>(function), 0,
            nullptr, nullptr};
}
static poptOption text_option(const char *name, char letter, int code, const char *help,
                              const char *argument) {
    return {name, letter, POPT_ARG_STRING, nullptr, code, help, argument};
}
static poptOption flag_option(const char *name, char letter, const char *help) {
    return {name, letter, POPT_ARG_NONE, nullptr, letter, help, nullptr};
}

// ---- general options

static std::string log_file_of(poptContext context, const std::string &base) {
    const std::string program = poptGetInvocationName(context);
    return base + "/log." + program.substr(program.rfind('/') + 1);
}

static void common_callback(poptContext context, poptCallbackReason reason,
                            const poptOption *option, const char *argument, const void *) {
    static bool version_wanted = false;

    if (reason == POPT_CALLBACK_REASON_PRE) {
        debug_set_logfile(log_file_of(context, get_dyn_LOGFILEBASE()));
        hmem_set_log_fn([](const char *text) { DEBUG(0, "%s", text); });
        hmem_set_abort_fn([](const char *why) { smb_panic(why); });
        return;
    }
    if (reason == POPT_CALLBACK_REASON_POST) {
        if (version_wanted) {
            printf("Version %s\n", vexil_version_string());
            exit(0);
        }
        const char *path = getenv("LAN_CONF_PATH");
        if (path && is_default_dyn_CONFIGFILE())
            set_dyn_CONFIGFILE(path);
        return;
    }
    if (option->val == 'V')
        version_wanted = true;
    if (!argument)
        return;
    switch (option->val) {
    case 'O':
        lp_do_parameter(-1, "socket options", argument);
        break;
    case 'd':
        debug_parse_levels(argument);
        AllowDebugChange = false;
        break;
    case 's':
        set_dyn_CONFIGFILE(argument);
        break;
    case 'l':
        debug_set_logfile(log_file_of(context, argument));
        lp_set_logfile(log_file_of(context, argument));
        set_dyn_LOGFILEBASE(argument);
        break;
    case 'n':
        set_global_myname(argument);
        break;
    case 'W':
        set_global_myworkgroup(argument);
        break;
    case 'i':
        set_global_scope(argument);
        break;
    }
}

static const poptOption configfile =
    text_option("configfile", 's', 's', "Use alternate configuration file", "CONFIGFILE");
static const poptOption debuglevel =
    text_option("debuglevel", 'd', 'd', "Set debug level", "DEBUGLEVEL");
static const poptOption version = flag_option("version", 'V', "Print version");

poptOption popt_common_connection[] = {
    callback(common_callback, 0),
    text_option("socket-options", 'O', 'O', "socket options to use", "SOCKETOPTIONS"),
    text_option("netbiosname", 'n', 'n', "Primary netbios name", "NETBIOSNAME"),
    text_option("workgroup", 'W', 'W', "Set the workgroup name", "WORKGROUP"),
    text_option("scope", 'i', 'i', "Use this Netbios scope", "SCOPE"),
    POPT_TABLEEND,
};
poptOption popt_common_vexil[] = {
    callback(common_callback, POPT_CBFLAG_PRE | POPT_CBFLAG_POST),
    debuglevel,
    configfile,
    text_option("log-basename", 'l', 'l', "Base name for log files", "LOGFILEBASE"),
    version,
    POPT_TABLEEND,
};
poptOption popt_common_configfile[] = {
    callback(common_callback, POPT_CBFLAG_PRE | POPT_CBFLAG_POST),
    text_option("configfile", 0, 's', "Use alternate configuration file", "CONFIGFILE"),
    POPT_TABLEEND,
};
poptOption popt_common_version[] = {callback(common_callback, POPT_CBFLAG_POST), version,
                                    POPT_TABLEEND};
poptOption popt_common_debuglevel[] = {callback(common_callback, 0), debuglevel, POPT_TABLEEND};

// ---- paths of the build

static const struct {
    const char *name, *help, *argument;
    const std::string &(*set)(std::string_view);
} paths[] = {
    {"sbindir", "Path to sbin directory", "SBINDIR", set_dyn_SBINDIR},
    {"bindir", "Path to bin directory", "BINDIR", set_dyn_BINDIR},
    {"wadmdir", "Path to WADM installation directory", "WADMDIR", set_dyn_WADMDIR},
    {"lmhostsfile", "Path to lmhosts file", "LMHOSTSFILE", set_dyn_LMHOSTSFILE},
    {"libdir", "Path to shared library directory", "LIBDIR", set_dyn_LIBDIR},
    {"modulesdir", "Path to shared modules directory", "MODULESDIR", set_dyn_MODULESDIR},
    {"shlibext", "Shared library extension", "SHLIBEXT", set_dyn_SHLIBEXT},
    {"lockdir", "Path to lock file directory", "LOCKDIR", set_dyn_LOCKDIR},
    {"statedir", "Path to persistent state file directory", "STATEDIR", set_dyn_STATEDIR},
    {"cachedir", "Path to temporary cache file directory", "CACHEDIR", set_dyn_CACHEDIR},
    {"piddir", "Path to PID file directory", "PIDDIR", set_dyn_PIDDIR},
    {"cred-table-file", "Path to credtable file", "CRED_TABLE_FILE", set_dyn_CRED_TABLE_FILE},
    {"private-dir", "Path to private data directory", "PRIVATE_DIR", set_dyn_PRIVATE_DIR},
};

static void path_callback(poptContext, poptCallbackReason, const poptOption *option,
                          const char *argument, const void *) {
    if (argument)
        paths[option->val - 1].set(argument);
}

poptOption popt_common_dynconfig[std::size(paths) + 2];
[[maybe_unused]] static const bool paths_ready = [] {
    popt_common_dynconfig[0] = callback(path_callback, 0);
    for (size_t i = 0; i < std::size(paths); ++i)
        popt_common_dynconfig[i + 1] =
            text_option(paths[i].name, 0, int(i + 1), paths[i].help, paths[i].argument);
    return true;
}();

// ---- credentials

static user_auth_info *auth_info;

void popt_common_set_auth_info(user_auth_info *info) { auth_info = info; }

// The words of the process list. popt hands out copies of them.
static char **command_line;
[[gnu::constructor]] static void keep_command_line(int, char **argv) { command_line = argv; }

// USER or USER%PASSWORD. The password is overwritten where it came from: others can read it there.
static void set_user_and_password(char *text) {
    char *percent = strchr(text, '%');
    if (!percent)
        return set_cmdline_auth_info_username(*auth_info, text);
    set_cmdline_auth_info_username(*auth_info, std::string_view(text, percent - text));
    char *password = percent + 1;
    set_cmdline_auth_info_password(*auth_info, secret(std::string_view(password)));
    memset(password, 'X', strlen(password));
}

// In the first word that ends so: the next one is still to be read.
static void hide_in_process_list(std::string_view given) {
    const size_t length = given.size() - given.find('%') - 1;
    for (char **word = command_line; *word; word++)
        if (std::string_view(*word).ends_with(given)) {
            memset(*word + strlen(*word) - length, 'X', length);
            return;
        }
}

// Up to the first newline or zero byte, at most 128 bytes.
static void read_password(int fd, const std::string &name) {
    secret password(128);
    size_t length = 0;
    ssize_t got = 1;
    while (length < password.size() && (got = read(fd, password.data() + length, 1)) == 1) {
        const char c = char(password.data()[length]);
        if (c == '\n' || c == '\0')
            break;
        ++length;
    }
    if (got < 0 || length == 0) {
        fprintf(stderr, "Error reading password from file %s: %s\n", name.c_str(),
                got < 0 ? strerror(errno) : "empty password\n");
        return;
    }
    password.resize(length);
    set_cmdline_auth_info_password(*auth_info, std::move(password));
}

static void credentials_from_environment() {
    set_cmdline_auth_info_username(*auth_info, "GUEST");
    if (const char *name = getenv("LOGNAME"))
        set_cmdline_auth_info_username(*auth_info, name);
    if (char *user = getenv("USER"))
        set_user_and_password(user);
    if (const char *password = getenv("PASSWD"))
        set_cmdline_auth_info_password(*auth_info, secret(std::string_view(password)));
    if (const char *number = getenv("PASSWD_FD")) {
        const int fd = atoi(number);
        if (fd < 0)
            fprintf(stderr, "fd = %d, < 0\n", fd);
        else
            read_password(fd, "descriptor " + std::string(number));
    } else if (const char *path = getenv("PASSWD_FILE")) {
        const unique_fd fd(open(path, O_RDONLY | O_CLOEXEC));
        if (fd.get() == -1) {
            fprintf(stderr, "Error opening PASSWD_FILE %s: %s\n", path, strerror(errno));
            exit(1);
        }
        read_password(fd.get(), path);
    }
}

// Lines KEY = VALUE; those without "=" are ignored.
static void credentials_from_file(const char *path) {
    FILE *file = fopen(path, "re");
    if (!file) {
        d_printf("ERROR: Unable to open credentials file!\n");
        exit(-1);
    }
    setvbuf(file, nullptr, _IONBF, 0); // no copy of the password in a buffer of the library
    secret buffer(255);
    char *line = reinterpret_cast<char *>(buffer.data());
    while (fgets(line, int(buffer.size() + 1), file)) {
        line[strcspn(line, "\n")] = '\0';
        char *value = strchr(line, '=');
        if (!value)
            continue;
        std::string key(line, value - line);
        trim_char(key, ' ', ' ');
        ++value;
        value += strspn(value, " \t");
        if (strequal(key, "password"))
            set_cmdline_auth_info_password(*auth_info, secret(std::string_view(value)));
        else if (strequal(key, "username"))
            set_cmdline_auth_info_username(*auth_info, value);
        else if (strequal(key, "domain"))
            set_global_myworkgroup(value);
    }
    fclose(file);
}

static void credentials_callback(poptContext, poptCallbackReason reason, const poptOption *option,
                                 const char *argument, const void *) {
    if (reason == POPT_CALLBACK_REASON_PRE)
        return credentials_from_environment();
    switch (option->val) {
    case 'U': {
        const secret given{std::string_view(argument)};
        set_user_and_password(const_cast<char *>(argument));
        if (given.text().find('%') != std::string_view::npos)
            hide_in_process_list(given.text());
        break;
    }
    case 'A':
        credentials_from_file(argument);
        break;
    case 'N':
        set_cmdline_auth_info_password(*auth_info, secret());
        break;
    case 'k':
        d_printf("No kerberos support compiled in\n");
        break;
    case 'S':
        if (!set_cmdline_auth_info_signing_state(*auth_info, argument))
            fprintf(stderr, "Unknown signing option %s\n", argument);
        break;
    case 'P':
        set_cmdline_auth_info_use_machine_account(*auth_info, true);
        break;
    case 'e':
        set_cmdline_auth_info_smb_encrypt(*auth_info, true);
        break;
    case 'C':
        set_cmdline_auth_info_use_ccache(*auth_info, true);
        break;
    }
}

poptOption popt_common_credentials[] = {
    callback(credentials_callback, POPT_CBFLAG_PRE),
    text_option("user", 'U', 'U', "Set the network username", "USERNAME"),
    flag_option("no-pass", 'N', "Don't ask for a password"),
    flag_option("kerberos", 'k', "Use kerberos (active directory) authentication"),
    text_option("authentication-file", 'A', 'A', "Get the credentials from a file", "FILE"),
    text_option("signing", 'S', 'S', "Set the client signing state", "on|off|required"),
    flag_option("machine-pass", 'P', "Use stored machine account password"),
    flag_option("encrypt", 'e', "Encrypt SMB transport (UNIX extended servers only)"),
    flag_option("use-ccache", 'C', "Use the nsbridge ccache for authentication"),
    POPT_TABLEEND,
};
