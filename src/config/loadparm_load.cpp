#include "config/loadparm_load.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "base/params.h"
#include "base/sysfile.h"
#include "base/werror.h"
#include "config/loadparm_services.h"
#include "config/substitute.h"
#include "config/username.h"
#include "text/charcnv.h"
#include "text/str_list.h"
#include "text/util_str.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <list>
#include <unistd.h>

namespace {

constexpr int GLOBAL_SECTION = -2;
constexpr unsigned MAX_INCLUDE_DEPTH = 100;

// A file that was read, by the name in the configuration and by the one with its macros expanded.
struct read_file {
    std::string name, substituted;
    time_t modified;
};

struct {
    bool in_global_section = true;
    bool global_only = false;
    bool allow_include_registry = true;
    int service = -1; // being parsed; belongs to the process, so an included file may change it
    unsigned include_depth = 0;
    std::list<read_file> files; // the newest first
    lanconf_opener opener = nullptr;
    lanconf_ctx *store = nullptr; // kept for the life of the process
    uint64_t store_csn = 0;       // of what was read of it first; 0: nothing yet
    bool loaded = false;
} loader;

// Names of users and domains come from outside: they must not add a part to the path.
std::string expand_file_name(std::string_view name) {
    auto one_part = [](std::string text) {
        std::replace(text.begin(), text.end(), '/', '_');
        return text;
    };
    return alloc_sub_basic(one_part(get_current_username()), one_part(current_user_info.domain),
                           name);
}

// A file that cannot be looked at is not missing, except one that is kept from ordinary users.
bool is_missing(const std::string &name) {
    errno = 0; // stays so for a directory
    return !file_exist(name) && (errno == 0 || errno == ENOENT || errno == ENOTDIR ||
                                 errno == ENAMETOOLONG || (errno == EACCES && geteuid() != 0));
}

void add_to_file_list(std::string_view name, const std::string &substituted) {
    const time_t modified = file_modtime(substituted);
    auto known = std::find_if(loader.files.begin(), loader.files.end(),
                              [&](const read_file &file) { return file.name == name; });
    if (known == loader.files.end())
        loader.files.push_front({std::string(name), substituted, modified});
    else if (modified != 0)
        known->modified = modified;
}

bool do_parameter(std::string_view name, std::string_view value) {
    if (!loader.in_global_section && loader.global_only)
        return true;
    // Options of modules have no row that could tell a secret from other texts.
    const std::string lower = strlower_hmem(name);
    const bool secret = lower.find(':') != lower.npos && (lower.find("password") != lower.npos ||
                                                          lower.find("secret") != lower.npos);
    const std::string_view shown = secret ? "***" : value;
    DEBUG_MORE(4, "doing parameter %.*s = %.*s\n", int(name.size()), name.data(), int(shown.size()),
               shown.data());
    return lp_do_parameter(loader.in_global_section ? GLOBAL_SECTION : loader.service, name, value);
}

// The service may have been removed since it was loaded.
bool end_service() { return !lp().usable(loader.service) || service_ok(loader.service); }

bool parse_file(const std::string &name) { return pm_process(name, do_section, do_parameter); }

// Applies one section of the stored configuration.
bool process_lanconf_service(const lanconf_service &service) {
    if (!do_section(service.name.value_or("")))
        return false;
    for (size_t i = 0; i < service.param_names.size(); i++)
        if (!do_parameter(service.param_names[i], service.param_values[i]))
            return false;
    return end_service();
}

// Reads until nothing has changed meanwhile, but not for ever. The number is the one before the
// last reading, so that every later change is noticed.
template <class READ> WERROR read_store(lanconf_ctx &store, uint64_t &csn, READ read) {
    WERROR status;
    uint64_t now = 0;
    lanconf_changed(store, &now, std::nullopt, nullptr);
    int tries = 10;
    do {
        csn = now;
        status = read();
    } while (lanconf_changed(store, &now, std::nullopt, nullptr) && --tries > 0);
    if (!W_ERROR_IS_OK(status) && status != WERR_NO_SUCH_SERVICE)
        DEBUG(0, "error reading registry configuration: %s\n", win_errstr(status).c_str());
    return status;
}

// Whatever changes after the first part was read is to be noticed.
void remember_csn(uint64_t csn) {
    if (loader.store_csn == 0)
        loader.store_csn = csn;
}

bool load_global_from_registry() {
    add_to_file_list("registry", "registry");
    return do_parameter("registry shares", "yes") && process_registry_service("global");
}

// A home service for each user that "preload" names.
void lp_add_auto_services() {
    const int homes = lp_servicenumber("homes");
    for (const std::string &name : str_list_make(lp_auto_services(), " \t,;\n\r")) {
        if (lp_servicenumber(name) >= 0)
            continue;
        const std::string home = get_user_home_dir(name).value_or("");
        if (!home.empty() && homes >= 0)
            lp_add_home(name, homes, name, home);
    }
}

} // namespace

bool do_section(std::string_view name) {
    const std::string section(name);
    const bool global = strwicmp(name, "global") == 0 || strwicmp(name, "globals") == 0;
    if (loader.in_global_section && !global)
        init_locals();
    loader.in_global_section = global;
    if (global) {
        DEBUG(3, "Processing section \"[%s]\"\n", section.c_str());
        return true;
    }
    if (loader.global_only)
        return true;
    if (!end_service())
        return false;
    DEBUG(2, "Processing section \"[%s]\"\n", section.c_str());
    // The share of a user gives way: as his, it would go on following his file.
    if (const int known = find_a_service(name);
        known >= 0 && lp().services[known].usershare != usershare_state::none)
        lp_remove_service(known);
    loader.service = add_a_service(lp().defaults, name);
    return true;
}

bool service_ok(int service) {
    service_record &record = lp().services[service];
    local_values &values = record.values;
    bool ok = true;
    if (record.name.empty()) {
        DEBUG(0, "The following message indicates an internal error:\n");
        DEBUG(0, "No service name in service entry.\n");
        ok = false;
    }
    if (strwicmp(record.name, "printers") == 0) {
        if (!values.get<bool>("printable")) {
            DEBUG(0, "WARNING: [%s] service MUST be printable!\n", record.name.c_str());
            values.get<bool>("printable") = true;
        }
        values.get<bool>("browseable") = false;
    }
    if (values.get<std::string>("path").empty() && strwicmp(record.name, "homes") != 0 &&
        values.get<std::string>("msdfs proxy").empty()) {
        DEBUG(0, "WARNING: No path in service %s - making it unavailable!\n", record.name.c_str());
        values.get<bool>("available") = false;
    }
    if (!values.get<bool>("available"))
        DEBUG(1, "NOTE: Service %s is flagged unavailable.\n", record.name.c_str());
    return ok;
}

bool lp_copy_service(int service, std::string_view new_name) {
    if (!do_section(new_name))
        return false;
    return service < 0 || lp_do_parameter(loader.service, "copy", lp_servicename(service));
}

bool handle_include(int service, std::string_view written, parm_value &target) {
    std::string value(written);
    trim_char(value, '"', '"'); // no file is found with them, and a missing one is no error
    if (loader.include_depth >= MAX_INCLUDE_DEPTH) {
        DEBUG(0, "Error: Maximum include depth (%u) exceeded!\n", loader.include_depth);
        return false;
    }
    struct depth {
        depth() { loader.include_depth++; }
        ~depth() { loader.include_depth--; }
    };

    if (strequal(value, "registry")) {
        if (!loader.allow_include_registry)
            return true;
        if (service >= 0) {
            DEBUG(1, "\"include = registry\" only effective in %s section\n", "global");
            return false;
        }
        depth deeper;
        return load_global_from_registry();
    }

    const std::string name = expand_file_name(value);
    add_to_file_list(value, name);
    target = name;
    if (is_missing(name)) {
        DEBUG(2, "Can't find include file %s\n", name.c_str());
        return true;
    }
    depth deeper;
    return parse_file(name);
}

void lp_set_lanconf_opener(lanconf_opener opener) { loader.opener = opener; }

lanconf_ctx *lp_lanconf_ctx() {
    if (!loader.store) {
        const WERROR status =
            loader.opener ? loader.opener(nullptr, loader.store, "registry:") : WERR_NOT_SUPPORTED;
        if (!W_ERROR_IS_OK(status)) {
            DEBUG(1, "error initializing registry configuration: %s\n", win_errstr(status).c_str());
            loader.store = nullptr;
        }
    }
    return loader.store;
}

bool process_registry_service(const std::string &name) {
    lanconf_ctx *store = lp_lanconf_ctx();
    if (!store)
        return false;
    DEBUG(5, "process_registry_service: service name %s\n", name.c_str());
    std::optional<lanconf_service> service;
    uint64_t csn = 0;
    const WERROR status =
        read_store(*store, csn, [&] { return lanconf_get_share(*store, name, service); });
    if (status != WERR_NO_SUCH_SERVICE &&
        (!W_ERROR_IS_OK(status) || (service && !process_lanconf_service(*service))))
        return false;
    remember_csn(csn);
    return true;
}

bool process_registry_shares() {
    lanconf_ctx *store = lp_lanconf_ctx();
    if (!store)
        return false;
    std::vector<std::optional<lanconf_service>> services;
    uint64_t csn = 0;
    const WERROR status =
        read_store(*store, csn, [&] { return lanconf_get_config(*store, services); });
    if (!W_ERROR_IS_OK(status))
        return false;
    for (const auto &service : services) // values outside of a section belong to no service
        if (service && service->name && !strequal(*service->name, "global") &&
            !process_lanconf_service(*service))
            return false;
    remember_csn(csn);
    return true;
}

bool lp_load(std::string_view path, const lp_load_options &options) {
    DEBUG(3, "lp_load_ex: refreshing parameters\n");
    loader.in_global_section = true;
    loader.global_only = options.global_only;
    loader.allow_include_registry = options.include_registry;
    init_globals(!options.initialize_globals);
    debug_init();
    loader.files.clear();
    loader.store_csn = 0;

    lp_settings &the = lp();
    if (options.save_defaults) {
        init_locals();
        the.defaults_saved = {the.globals, the.defaults.values};
    }
    the.options.clear();
    loader.service = -1;

    bool result = false;
    if (lp_config_backend_is_file()) {
        const std::string name = expand_file_name(path);
        add_to_file_list(path, name);
        result = parse_file(name);
        DEBUG(4, "pm_process() returned %s\n", result ? "Yes" : "No");
        if (result)
            result = end_service();
        if (lp_config_backend_is_registry()) {
            // Everything else that the file has set is void: the registry holds it all.
            the.backend_override = 1;
            DEBUG(1, "lp_load_ex: changing to config backend registry\n");
            init_globals(false);
            lp_kill_all_services();
            return lp_load(path, options);
        }
    } else if (lp_config_backend_is_registry()) {
        result = load_global_from_registry();
    } else {
        DEBUG(0, "Illegal config  backend given: %d\n", lp_config_backend());
    }

    if (result && lp_registry_shares() && options.registry_shares)
        result = process_registry_shares();

    lp_add_auto_services();
    if (options.add_ipc) {
        lp_add_ipc("IPC$", lp_restrict_anonymous() < 2);
        if (lp_enable_asu_support())
            lp_add_ipc("ADMIN$", false);
    }
    set_server_role();

    if (lp_client_ntlmv2_auth())
        the.globals.get<bool>("client lanman auth") = false;
    if (!lp_client_lanman_auth())
        the.globals.get<bool>("client plaintext auth") = false;

    loader.loaded = true;
    if (lp_is_in_client() && lp_wins_support())
        lp_do_parameter(GLOBAL_SECTION, "wins server", "127.0.0.1");
    if (the.log_file)
        the.globals.get<std::string>("log file") = *the.log_file;
    lp_hand_down();
    loader.allow_include_registry = true;
    return result;
}

bool lp_load_with_registry_shares(std::string_view path, lp_load_options options) {
    options.registry_shares = true;
    return lp_load(path, options);
}
bool lp_load_initial_only(std::string_view path) {
    return lp_load(path,
                   {.global_only = true, .initialize_globals = true, .include_registry = false});
}

bool lp_loaded() { return loader.loaded; }

bool lp_file_list_changed() {
    DEBUG(6, "lp_file_list_changed()\n");
    for (read_file &file : loader.files) {
        if (strequal(file.name, "registry")) {
            lanconf_ctx *store = lp_lanconf_ctx();
            if (!store)
                return false;
            if (lanconf_changed(*store, &loader.store_csn, std::nullopt, nullptr)) {
                DEBUG_MORE(6, "registry config changed\n");
                return true;
            }
            continue;
        }
        const std::string name = expand_file_name(file.name);
        DEBUG_MORE(6, "file %s -> %s  last mod_time: %s\n", file.name.c_str(), name.c_str(),
                   ctime(&file.modified));
        const time_t modified = file_modtime(name);
        if ((modified != 0 && modified != file.modified) || name != file.substituted) {
            DEBUG_MORE(6, "file %s modified: %s\n", name.c_str(), ctime(&modified));
            file.modified = modified;
            file.substituted = name;
            return true;
        }
    }
    return false;
}

void gfree_loadparm() {
    loader.files.clear();
    loader.service = -1;
    for (int service = 0; service < lp_numservices(); service++)
        lp_remove_service(service);
    lp().globals = {};
}
