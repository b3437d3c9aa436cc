#include "tool/credtable.h"

#include "base/debug.h"
#include "base/fault.h"
#include "base/frame.h"
#include "base/system.h"
#include "base/util_sec.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"
#include "config/loadparm_load.h"
#include "config/username.h"
#include "config/util_names.h"
#include "dbwrap/dbwrap.h"
#include "registry/lanconf_init.h"
#include "text/display.h"
#include "text/util_str.h"
#include "tool/lang.h"
#include "tool/options.h"
#include "tool/prompts.h"
#include "tool/services.h"

#include <csignal>
#include <cstdio>
#include <unistd.h>

static int fail(const std::string &message) {
    say(stderr, message);
    return 1;
}

static int usage() {
    say(stdout, usage_text);
    return 1;
}

static std::string user_name(uid_t uid) {
    const auto record = getpwuid_alloc(uid);
    return record ? record->pw_name.substr(0, name_limit) : "";
}

// -w and -W: the password with which the directory server's administrator logs on.
static int store_directory_password(tool_services &services, options &o) {
    const std::string dn = lp_ldap_admin_dn();
    if (dn.empty()) {
        DEBUG(0, "ERROR: 'ldap admin dn' not defined! Please check your lan.conf\n");
        return 1;
    }
    say(stdout, "Setting stored password for \"" + dn + "\" in secrets.kvs\n");
    if (o.directory_secret.empty()) {
        auto given = prompt_new_password(o.from_stdin);
        if (!given)
            return 1;
        o.directory_secret = std::move(*given);
    }
    if (!services.secrets_init() || !services.secrets_store_ldap_pw(dn, o.directory_secret)) {
        DEBUG(0, "ERROR: Failed to store the ldap admin password!\n");
        return 1;
    }
    return 0;
}

// A machine account is named after its machine, with a "$"; so is an interdomain account after its
// domain.
static std::string trust_account_name(const std::string &name) {
    return (name + "$").substr(0, name_limit);
}

// The new password was given, or is asked for now. On a server, a script that is cut short must not
// set an empty one.
static bool have_new_password(options &o) {
    if (!o.new_password)
        o.new_password = prompt_new_password(o.from_stdin, !o.remote);
    return o.new_password.has_value();
}

// The stores are open and the options agree with one another.
static int change_as_root(tool_services &services, options &o) {
    const bool add = o.flags & PWFLAG_ADD_USER;
    std::optional<secret> old_password;
    if (o.flags & PWFLAG_MACHINE_ACCOUNT) {
        if (o.user.ends_with('$'))
            o.user.pop_back();
        if (add) {
            std::string lower = o.user;
            strlower_m(lower);
            o.new_password = secret(lower);
        }
        o.user = trust_account_name(o.user);
    } else if (o.flags & PWFLAG_INTERDOMAIN_ACCOUNT) {
        if (add && !have_new_password(o))
            return fail("Unable to get newpassword.\n");
        o.user = trust_account_name(o.user);
    } else {
        if (o.remote && !(old_password = get_pass("Old SMB password:", o.from_stdin)))
            return fail("Unable to get old password.\n");
        if (o.flags & PWFLAG_ENABLE_USER) {
            const stored_password stored = services.find_stored_password(o.user);
            if (stored == stored_password::no_account)
                return fail("Failed to find user " + o.user + " in passdb backend.\n");
            // An account that never had a password gets one now, unless it is to have none.
            if (stored == stored_password::no_hash && !(o.flags & PWFLAG_NO_PASSWORD))
                o.flags |= PWFLAG_SET_PASSWORD;
        }
        if (o.flags & PWFLAG_SET_PASSWORD && !have_new_password(o))
            return fail("Unable to get new password.\n");
    }

    const NTSTATUS status =
        dispatch_password_change(services, o.remote, o.user, old_password, o.new_password, o.flags);
    if (status != NT_STATUS_OK)
        return 1;
    if (o.remote)
        say(stdout, "Password changed for user " + o.user + " on " + *o.remote + ".\n");
    return 0;
}

static int process_root(tool_services &services, options &o) {
    const bool secrets_open = services.secrets_init();
    if (o.flags & PWFLAG_DIRECTORY_ADMIN_PW)
        return store_directory_password(services, o);
    if (!secrets_open)
        return fail("Can't open " + lp_private_dir() + "/secrets.kvs: " + db_open_error() + "\n");
    if (!services.initialize_password_db()) {
        DEBUG(0, "Failed to open passdb!\n");
        return 1;
    }
    if (const char *failure = services.make_sure_of_machine_sid())
        return fail("No machine SID: " + std::string(failure) + "\n");

    const bool add = o.flags & PWFLAG_ADD_USER, remove = o.flags & PWFLAG_DELETE_USER;
    if ((add && remove) || ((add || remove) && o.remote))
        return usage();
    if (o.remote)
        services.load_interfaces();
    if (o.user.empty())
        o.user = user_name(geteuid());
    if (o.user.empty())
        return fail("You must specify a username\n");
    return change_as_root(services, o);
}

static int process_nonroot(tool_services &services, options &o) {
    if (o.flags & ~uint32_t{PWFLAG_ROOT_MODE | PWFLAG_SET_PASSWORD})
        return usage();
    if (o.user.empty())
        o.user = user_name(getuid());
    if (o.user.empty())
        return fail("credtable: cannot lookup user name for uid " + std::to_string(getuid()) +
                    "\n");
    services.load_interfaces();
    if (!o.remote)
        o.remote = "127.0.0.1";

    const auto old_password = get_pass("Old SMB password:", o.from_stdin);
    if (!old_password)
        return fail("Unable to get old password.\n");
    if (!have_new_password(o))
        return fail("Unable to get new password.\n");

    const NTSTATUS status =
        dispatch_password_change(services, o.remote, o.user, old_password, o.new_password, 0);
    if (status != NT_STATUS_OK)
        return 1;
    say(stdout, "Password changed for user " + o.user + "\n");
    return 0;
}

int change_passwords(tool_services &services, options &o) {
    return o.flags & PWFLAG_ROOT_MODE ? process_root(services, o) : process_nonroot(services, o);
}

static int end_early(const early_end &end) {
    if (end.where == early_end::display)
        d_printf("%s", lang_msg(end.text.c_str()).c_str());
    else
        say(end.where == early_end::errors ? stderr : stdout, end.text);
    return 1;
}

static bool load_configuration(const options &o) {
    lp_set_lanconf_opener(lanconf_init); // for files that ask for the registry
    const std::string file = o.config_file.value_or(get_dyn_CONFIGFILE());
    dbwrap_configure(); // the registry may be read while the configuration is
    if (!lp_load(file, {.global_only = true, .initialize_globals = true})) {
        setup_logging("credtable", true); // again, to show why
        lp_load(file, {.global_only = true, .initialize_globals = true});
        say(stderr, "Can't load " + file + " - run cfgcheck to debug it\n");
        return false;
    }
    if (o.resolve_order)
        lp_set_name_resolve_order(*o.resolve_order);
    setup_logging("credtable", true);
    return init_names();
}

int credtable_main(int argc, char **argv) {
    // Before anything that the caller could influence is read: a file of their choice must not be
    // loaded as root.
    if (is_setuid_root())
        return fail("credtable must *NOT* be setuid root.\n");
    if (!fill_low_fds())
        return 1;
    for (int number : {SIGPIPE, SIGXFSZ}) // the write that fails tells
        signal(number, SIG_IGN);
    hmem_set_log_fn([](const char *text) { DEBUG(0, "%s", text); });
    hmem_set_abort_fn([](const char *reason) { smb_panic(reason); });
    hmem_frame frame;
    display_set_translation(lang_msg);

    auto parsed = parse_options(argc, argv, getuid());
    if (const auto *end = std::get_if<early_end>(&parsed))
        return end_early(*end);
    options &o = std::get<options>(parsed);
    AllowDebugChange = false; // the level is that of -D, whatever the configuration says
    if (o.debug_level)
        debug_level[0] = *o.debug_level;
    if (!load_configuration(o))
        return 1;

    tool_services services;
    const int status = change_passwords(services, o);
    dbgflush();
    return status;
}
