#include "base/debug.h"
#include "base/smb_header.h"
#include "config/dynconfig.h"
#include "config/loadparm_settings.h"
#include "config/substitute.h"
#include "text/util_str.h"

#include <algorithm>
#include <cstdlib>

std::string lp_string(std::string_view text) {
    std::string expanded = hmem_sub_basic(get_current_username(), current_user_info.domain, text);
    // Quotes around the whole value go; with more of them inside, they belong to the text.
    std::string trimmed = expanded;
    if (trim_char(trimmed, '"', '"') && trimmed.find('"') != std::string::npos)
        return expanded;
    return trimmed;
}

namespace {
std::string text(parm_slot<P_GLOBAL, std::string> slot) {
    return lp_string(lp().globals.get<std::string>(slot));
}
template <class T> T &value(int service, parm_slot<P_LOCAL, std::type_identity_t<T>> slot) {
    return lp().service_or_defaults(service).values.get<T>(slot);
}
} // namespace

#define GLOBAL(type, name, label)                                                                  \
    type name() { return lp().globals.get<type>(label); }
#define GLOBAL_RAW(name, label) GLOBAL(std::string, name, label)
#define GLOBAL_TEXT(name, label)                                                                   \
    std::string name() { return text(label); }
#define SERVICE(type, name, label)                                                                 \
    type name(int service) { return value<type>(service, label); }
#define SHARE(type, name, label)                                                                   \
    type name(const share_params &share) { return value<type>(share.service, label); }
#define SERVICE_RAW(name, label) SERVICE(std::string, name, label)
#define SERVICE_TEXT(name, label)                                                                  \
    std::string name(int service) { return lp_string(value<std::string>(service, label)); }
#include "config/accessors.def"

std::string lp_realm() { return {}; } // no parameter sets it

std::string lp_passdb_backend() {
    std::string &backend = lp().globals.get<std::string>("passdb backend");
    size_t end = backend.find(' ');
    if (end == std::string::npos)
        return backend;
    if (size_t quote = backend.find('"'); quote < end) {
        quote = backend.find('"', quote + 1);
        if (quote == std::string::npos) {
            DEBUG(0, "WARNING: Your 'passdb backend' configuration is invalid due to a missing "
                     "second \" char.\n");
            return backend;
        }
        end = quote + 1;
        if (end == backend.size())
            return backend;
    }
    backend.resize(end); // so that the warning comes once
    DEBUG(0,
          "WARNING: Your 'passdb backend' configuration includes multiple backends.\nOnly the "
          "first\nbackend (%s) is used.  The rest is ignored.\n",
          backend.c_str());
    return backend;
}

std::string lp_socket_address() {
    std::string &address = lp().globals.get<std::string>("socket address");
    if (address.empty())
        address = "0.0.0.0";
    return address;
}

// Both numbers are computed on first use and stay.
static std::pair<int, int> announce_version() {
    static const std::pair<int, int> version = [] {
        const std::string whole = text("announce version");
        const size_t dot = whole.find('.');
        if (dot == std::string::npos)
            return std::pair(0, 0);
        return std::pair(atoi(whole.c_str()), atoi(whole.c_str() + dot + 1));
    }();
    return version;
}
int lp_major_announce_version() { return announce_version().first; }
int lp_minor_announce_version() { return announce_version().second; }

// The state and cache directories follow "lock directory" as long as nobody has told them apart.
static std::string directory(parm_slot<P_GLOBAL, std::string> slot, const std::string &built_in) {
    if (built_in == get_dyn_LOCKDIR() && lp().globals.get<std::string>(slot) == built_in)
        return lp_lockdir();
    return text(slot);
}
std::string lp_statedir() { return directory("state directory", get_dyn_STATEDIR()); }
std::string lp_cachedir() { return directory("cache directory", get_dyn_CACHEDIR()); }

int lp_min_receive_file_size() {
    return std::clamp(lp().globals.get<int>("min receivefile size"), 0, 131072);
}
int lp_open_files_db_hash_size() { return 10007; }
int lp_cups_encrypt() { return 0; }

std::string lp_printcapname() {
    if (std::string name = text("printcap name"); !name.empty())
        return name;
    return lp_printing(-1) == PRINT_CUPS ? "lpstat" : "/etc/printcap";
}

static constexpr int AUTO = 2;
bool lp_domain_master() {
    const int value = lp().globals.get<int>("domain master");
    return value == AUTO ? lp_server_role() == ROLE_DOMAIN_PDC : value != 0;
}
bool lp_preferred_master() {
    const int value = lp().globals.get<int>("preferred master");
    return value == AUTO ? lp_local_master() && lp_domain_master() : value != 0;
}

bool lp_config_backend_is_file() { return lp_config_backend() == 0; }
bool lp_config_backend_is_registry() { return lp_config_backend() == 1; }

static std::string with_ldap_suffix(const std::string &own) {
    return own.empty() ? lp_ldap_suffix() : own + "," + lp_ldap_suffix();
}
std::string lp_ldap_machine_suffix() { return with_ldap_suffix(text("ldap machine suffix")); }
std::string lp_ldap_user_suffix() { return with_ldap_suffix(text("ldap user suffix")); }
std::string lp_ldap_group_suffix() { return with_ldap_suffix(text("ldap group suffix")); }
std::string lp_ldap_idmap_suffix() { return with_ldap_suffix(text("ldap idmap suffix")); }

std::string lp_const_servicename(int service) { return lp().service_or_defaults(service).name; }
std::string lp_servicename(int service) { return lp_string(lp_const_servicename(service)); }

std::string lp_printername(int service) {
    std::string name = lp_string(value<std::string>(service, "printer name"));
    return name.empty() ? lp_const_servicename(service) : name;
}

std::string volume_label(int service) {
    std::string label = lp_string(value<std::string>(service, "volume"));
    return (label.empty() ? lp_servicename(service) : label).substr(0, 32);
}

bool lp_autoloaded(int service) { return lp().service_or_defaults(service).autoloaded; }

int lp_maxprintjobs(int service) {
    constexpr int most = 9999;
    const int jobs = value<int>(service, "max print jobs");
    return jobs >= 1 && jobs <= most ? jobs : most;
}

static bool wants_wide_links(int service) { return value<bool>(service, "wide links"); }
bool lp_widelinks(int service) { return !lp_unix_extensions() && wants_wide_links(service); }
void widelinks_warning(int service) {
    if (lp_unix_extensions() && wants_wide_links(service))
        DEBUG(0,
              "Share '%s' has wide links and unix extensions enabled. These parameters are "
              "incompatible. Wide links will be disabled for this share.\n",
              lp_servicename(service).c_str());
}

bool lp_use_sendfile(int service, bool signing_active) {
    return get_Protocol() >= PROTOCOL_NT1 && _lp_use_sendfile(service) && !signing_active &&
           get_remote_arch() != RA_WIN95;
}

int lp_numservices() { return int(lp().services.size()); }
bool lp_snum_ok(int service) {
    return lp().usable(service) && lp().services[service].values.get<bool>("available");
}
share_params *snum2params_static(int service) {
    static share_params the;
    the.service = service;
    return &the;
}

void lp_set_passdb_backend(std::string_view backend) {
    lp().globals.get<std::string>("passdb backend") = backend;
}
void lp_set_mangling_method(std::string_view method) {
    lp().globals.get<std::string>("mangling method") = method;
}
void lp_set_name_resolve_order(std::string_view order) {
    lp().globals.get<std::string>("name resolve order") = order;
}
void lp_set_logfile(std::string_view name) {
    lp().globals.get<std::string>("log file") = name;
    lp().log_file = name;
    debug_set_logfile(std::string(name));
}
void set_use_sendfile(int service, bool on) { value<bool>(service, "use sendfile") = on; }
void set_store_dos_attributes(int service, bool on) {
    if (lp().usable(service))
        value<bool>(service, "store dos attributes") = on;
}

void lp_set_in_client(bool in_client) { lp().in_client = in_client; }
bool lp_is_in_client() { return lp().in_client; }

static bool posix_pathnames = false;
bool lp_posix_pathnames() { return posix_pathnames; }
void lp_set_posix_pathnames() { posix_pathnames = true; }

static std::optional<brl_flavour> default_flavour;
void lp_set_posix_default_cifsx_readwrite_locktype(brl_flavour flavour) {
    default_flavour = flavour;
}
brl_flavour lp_posix_cifsu_locktype(bool posix_open) {
    return default_flavour.value_or(posix_open ? POSIX_LOCK : WINDOWS_LOCK);
}

static int spoolss_state = 0; // not asked yet
int lp_get_spoolss_state() {
    if (!spoolss_state)
        spoolss_state = _lp_disable_spoolss() ? SPOOLSS_STOPPED : SPOOLSS_RUNNING;
    return spoolss_state;
}
bool lp_disable_spoolss() { return lp_get_spoolss_state() == SPOOLSS_STOPPED; }
void lp_set_spoolss_state(int state) {
    if (state != SPOOLSS_STOPPED && state != SPOOLSS_RUNNING)
        log_assertion(DEBUG_ALL, "state is stopped or running");
    spoolss_state = state;
}
