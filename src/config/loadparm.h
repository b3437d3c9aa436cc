#pragma once
// The settings of lan.conf. Each is read through a small function lp_NAME; before the first load it
// gives its start value. A service index that is not in use stands for the service defaults.
//
// Behind it: config/parameters.def has all parameters, loadparm_settings.h their values,
// loadparm_set.cpp gives a text its meaning, loadparm_load.cpp reads the files.
#include "text/str_list.h"

#include <cstdint>
#include <optional>
#include <span>

struct share_params {
    int service = -1;
};

#define GLOBAL(type, name, label) type name();
#define GLOBAL_RAW(name, label) std::string name();
#define GLOBAL_TEXT(name, label) std::string name();
#define SERVICE(type, name, label) type name(int service);
#define SHARE(type, name, label) type name(const share_params &share);
#define SERVICE_RAW(name, label) std::string name(int service);
#define SERVICE_TEXT(name, label) std::string name(int service);
#include "config/accessors.def"
#undef GLOBAL
#undef GLOBAL_RAW
#undef GLOBAL_TEXT
#undef SERVICE
#undef SHARE
#undef SERVICE_RAW
#undef SERVICE_TEXT

// Expands the macros of a configuration text and removes the quotes around it.
std::string lp_string(std::string_view text);

struct lp_load_options {
    bool global_only = false;        // leaves out the services
    bool save_defaults = false;      // remembers the values before, for config/loadparm_dump.h
    bool add_ipc = false;            // makes IPC$, and ADMIN$ if the configuration wants it
    bool initialize_globals = false; // begins with the start values: undoes what was set by hand
    bool include_registry = true;    // the file may include the stored configuration
    bool registry_shares = false;    // takes the services that are stored there
};
// False when the configuration cannot be read or parsed; what was set before the failure stays.
bool lp_load(std::string_view path, const lp_load_options &options = {});
bool lp_load_with_registry_shares(std::string_view path, lp_load_options options);
bool lp_load_initial_only(std::string_view path);
bool lp_loaded();            // a load has ended, well or not
bool lp_file_list_changed(); // a file of the last load, or the stored configuration, has changed

// Sets one parameter; a service below 0 means the global section. False when a special parameter
// refuses its value; other bad input is logged and ignored.
bool lp_do_parameter(int service, std::string_view name, std::string_view value);

// Parametric options, "type:option" in the file. An option that a service lacks is looked for in
// the global section.
struct enum_list {
    int value;
    const char *name;
};
std::string lp_parm_const_string(int service, std::string_view type, std::string_view option,
                                 std::string_view fallback = {});
std::string lp_parm_hmem_string(int service, std::string_view type, std::string_view option,
                                std::string_view fallback = {}); // with its macros expanded
std::string lp_parm_string(std::string_view service, std::string_view type,
                           std::string_view option);
str_list lp_parm_string_list(int service, std::string_view type, std::string_view option,
                             const str_list &fallback = {});
int lp_parm_int(int service, std::string_view type, std::string_view option, int fallback);
unsigned long lp_parm_ulong(int service, std::string_view type, std::string_view option,
                            unsigned long fallback);
bool lp_parm_bool(int service, std::string_view type, std::string_view option, bool fallback);
int lp_parm_enum(int service, std::string_view type, std::string_view option,
                 std::span<const enum_list> names, int fallback);

// What follows the first "=" of "name=value".
std::optional<std::string> get_string_param(std::string_view text);
int get_int_param(std::string_view text);

// The id ranges for mapped users and groups; false when none is set.
bool lp_idmap_uid(uint32_t &low, uint32_t &high);
bool lp_idmap_gid(uint32_t &low, uint32_t &high);

enum { SEC_SHARE, SEC_USER, SEC_SERVER, SEC_DOMAIN, SEC_ADS }; // lp_security
enum { ROLE_STANDALONE, ROLE_DOMAIN_MEMBER, ROLE_DOMAIN_BDC, ROLE_DOMAIN_PDC };
int lp_server_role();
bool is_domain_controller(); // the primary one or another
const char *server_role_str(int role);
uint32_t lp_default_server_announce();

// Accessors with a rule of their own.
std::string lp_workgroup();
std::string lp_realm();
std::string lp_passdb_backend(); // the first one, when several are named
std::string lp_socket_address();
int lp_major_announce_version();
int lp_minor_announce_version();
std::string lp_statedir();
std::string lp_cachedir();
int lp_min_receive_file_size();
int lp_open_files_db_hash_size();
int lp_cups_encrypt();
std::string lp_printcapname();
bool lp_domain_master();
bool lp_preferred_master();
bool lp_config_backend_is_file();
bool lp_config_backend_is_registry();
std::string lp_ldap_machine_suffix();
std::string lp_ldap_user_suffix();
std::string lp_ldap_group_suffix();
std::string lp_ldap_idmap_suffix();

std::string lp_servicename(int service);
std::string lp_const_servicename(int service);
std::string lp_printername(int service);
std::string volume_label(int service);
bool lp_autoloaded(int service);
int lp_maxprintjobs(int service);
bool lp_widelinks(int service);
void widelinks_warning(int service);
bool lp_use_sendfile(int service, bool signing_active);

int lp_numservices(); // all indices are below it; some may be out of use
bool lp_snum_ok(int service);
int lp_servicenumber(std::string_view name); // -1 when there is none
share_params *snum2params_static(int service);

// Setters and process state.
void lp_set_passdb_backend(std::string_view backend);
void lp_set_mangling_method(std::string_view method);
void lp_set_name_resolve_order(std::string_view order); // call it after lp_load
void lp_set_logfile(std::string_view name);
void set_use_sendfile(int service, bool on);
void set_store_dos_attributes(int service, bool on);
void lp_set_in_client(bool in_client);
bool lp_is_in_client();
bool lp_posix_pathnames();
void lp_set_posix_pathnames();
enum brl_flavour { WINDOWS_LOCK, POSIX_LOCK };
void lp_set_posix_default_cifsx_readwrite_locktype(brl_flavour flavour);
brl_flavour lp_posix_cifsu_locktype(bool posix_open);

enum { SPOOLSS_STOPPED = 1, SPOOLSS_RUNNING = 4 };
bool lp_disable_spoolss();
int lp_get_spoolss_state();
void lp_set_spoolss_state(int state);
