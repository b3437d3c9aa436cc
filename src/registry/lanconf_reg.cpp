// The configuration in the registry: below one key, a subkey for each section, and in it a text
// value for each parameter, under its canonical name. "includes" is a list of texts. Parameters of
// the section without a name are values of the key itself.
#include "base/debug.h"
#include "base/frame.h"
#include "base/nterr.h"
#include "config/loadparm_table.h"
#include "registry/lanconf_init.h"
#include "registry/reg_api.h"
#include "registry/reg_init.h"
#include "registry/reg_path.h"
#include "text/util_str.h"

#include <algorithm>

namespace {

constexpr char INCLUDES_VALNAME[] = "includes";

// Parameters that make no sense where the registry is read already.
constexpr const char *forbidden_names[] = {"lock directory", "lock dir", "config backend",
                                           "include", INCLUDES_VALNAME};

bool lanconf_value_allowed(const std::string &name) {
    return std::none_of(std::begin(forbidden_names), std::end(forbidden_names),
                        [&](const char *forbidden) { return strwicmp(forbidden, name) == 0; });
}
// The filter for stored names: get_share skips what fails it, and get_parameter and
// delete_parameter refuse it.
bool lanconf_reg_valname_valid(const std::string &name) {
    return lanconf_value_allowed(name) && lp_parameter_is_valid(name);
}

// Text for a reader of the configuration, not a form to be stored again: of binary data only the
// size is left, and a list comes out as "a" "b" with a space after each entry.
std::string format_registry_value(const registry_value &value) {
    std::string text;
    switch (value.type) {
    case REG_SZ:
    case REG_EXPAND_SZ:
        return value.sz;
    case REG_DWORD:
        // The number is signed for the reader, so a stored 0xFFFFFFF9 reads as -7.
        return std::to_string(int32_t(value.dword));
    case REG_BINARY:
        return "binary (" + std::to_string(value.binary.size()) + " bytes)";
    case REG_MULTI_SZ:
        for (const std::string &one : value.multi_sz)
            text += "\"" + one + "\" ";
        return text;
    default:
        return "<unprintable>";
    }
}

WERROR set_value(registry_key &key, const std::string &name, const registry_value &value) {
    const WERROR status = reg_setvalue(key, name, value);
    if (!W_ERROR_IS_OK(status))
        DEBUG(5, "Error adding value '%s' to key '%s': %s\n", name.c_str(), key.key.name.c_str(),
              win_errstr(status).c_str());
    return status;
}

// One store over the key base_key. init has to succeed before the methods that work below that key
// are called; they open a section with open_service_key, in a frame that frees it on return.
class lanconf_ops_reg : public lanconf_ops {
  public:
    ~lanconf_ops_reg() override {
        // The key was opened without a parent context, so it has to be freed here, and that while
        // this store still holds the database.
        hmem_free(base_key);
        close_conf();
    }

    WERROR init(const std::optional<std::string> &path) override;
    bool is_writeable() override { return true; }
    WERROR open_conf() override {
        // However often this is called, the store takes one hold on the database, which close_conf
        // gives back once.
        if (open)
            return WERR_OK;
        const WERROR status = regdb_open();
        open = W_ERROR_IS_OK(status);
        return status;
    }
    int close_conf() override {
        if (open)
            regdb_close();
        open = false;
        return 0;
    }
    // Any change of the registry counts.
    void get_csn(uint64_t &csn, const lanconf_name &, const char *) override {
        // Opens the database again if close_conf was called before; if that fails, csn keeps its
        // old value.
        if (W_ERROR_IS_OK(open_conf()))
            csn = uint64_t(regdb_get_seqnum());
    }

    WERROR drop() override;
    WERROR get_share_names(std::vector<lanconf_name> &names) override;
    bool share_exists(const lanconf_name &service) override {
        hmem_frame frame;
        registry_key *key;
        // Any failure counts as no section, a damaged one included. The nameless section always
        // exists.
        return W_ERROR_IS_OK(open_service_key(frame, service, REG_KEY_READ, key));
    }
    WERROR create_share(const lanconf_name &service) override;
    WERROR get_share(const lanconf_name &service, std::optional<lanconf_service> &record) override;
    WERROR delete_share(const lanconf_name &service) override {
        // The nameless section loses its values only; the key itself and the sections below it
        // stay.
        return service ? reg_deletekey_recursive(*base_key, *service)
                       : reg_deleteallvalues(*base_key);
    }

    WERROR set_parameter(const lanconf_name &service, const std::string &param,
                         const std::string &value) override;
    WERROR get_parameter(const lanconf_name &service, const std::string &param,
                         std::string &value) override;
    WERROR delete_parameter(const lanconf_name &service, const std::string &param) override;
    WERROR get_includes(const lanconf_name &service, std::vector<std::string> &includes) override;
    WERROR set_includes(const lanconf_name &service,
                        const std::vector<std::string> &includes) override;
    WERROR delete_includes(const lanconf_name &service) override {
        return set_includes(service, {});
    }

    WERROR transaction_start() override { return regdb_transaction_start(); }
    WERROR transaction_commit() override { return regdb_transaction_commit(); }
    WERROR transaction_cancel() override { return regdb_transaction_cancel(); }

  private:
    // Without a name the result is base_key itself: access is not looked at, and the caller must
    // not free the key.
    WERROR open_service_key(HMEM_CTX *mem, const lanconf_name &service, uint32_t access,
                            registry_key *&key) {
        if (!service) {
            key = base_key;
            return WERR_OK;
        }
        const WERROR status = reg_openkey(mem, *base_key, *service, access, key);
        // WERR_BADFILE can mean a missing section or one that cannot be read. A name still in the
        // list of subkeys points to damage, so the caller gets WERR_REG_CORRUPT and does not go on
        // as if the section had never been there.
        if (status != WERR_BADFILE)
            return status;
        regsubkey_ctr sections; // unless they can be read, nobody knows that it is missing
        return fetch_reg_keys(base_key->key, sections) == -1 ||
                       regsubkey_ctr_key_exists(sections, *service)
                   ? WERR_REG_CORRUPT
                   : WERR_NO_SUCH_SERVICE;
    }

    std::string path;
    registry_key *base_key = nullptr;
    bool open = false; // does this store hold the database?
};

WERROR lanconf_ops_reg::init(const std::optional<std::string> &keyname) {
    path = keyname.value_or(KEY_LANCONF);
    if (WERROR status = registry_init_lanconf(path); !W_ERROR_IS_OK(status))
        return status;
    if (WERROR status = open_conf(); !W_ERROR_IS_OK(status)) {
        DEBUG(1, "Error opening the registry.\n");
        return status;
    }
    return reg_open_path(nullptr, path, REG_KEY_WRITE | KEY_ENUMERATE_SUB_KEYS,
                         registry_create_admin_token(), base_key);
}

// Empties the store by deleting the base key and creating it anew. base_key stays in use
// afterwards and serves the new key of the same name.
WERROR lanconf_ops_reg::drop() {
    std::string_view above, name;
    reg_split_key(path, above, name);
    // A hive alone, such as HKLM, has no parent to delete it from.
    if (above.empty() || name.empty())
        return WERR_INVALID_PARAM;
    hmem_frame frame;
    registry_key *parent, *key;
    if (WERROR status =
            reg_open_path(frame, above, REG_KEY_WRITE, registry_create_admin_token(), parent);
        !W_ERROR_IS_OK(status))
        return status;
    // Both steps form one transaction, so a failed creation does not leave the store without its
    // key.
    return regdb_trans_do([&] {
        const WERROR status = reg_deletekey_recursive(*parent, name);
        return W_ERROR_IS_OK(status) ? reg_createkey(frame, *parent, name, REG_KEY_WRITE, key)
                                     : status;
    });
}

// The order is fixed: the nameless section if the key has any values, then global, then the others
// as the registry lists them. Sections b, Global and a with a nameless comment give the nameless
// one, global, b, a.
WERROR lanconf_ops_reg::get_share_names(std::vector<lanconf_name> &names) {
    regsubkey_ctr sections;
    regval_ctr values;
    if (fetch_reg_keys(base_key->key, sections) == -1)
        return WERR_BADFILE;
    names.clear();
    if (fetch_reg_values(base_key->key, values) > 0)
        names.push_back(std::nullopt);
    if (regsubkey_ctr_key_exists(sections, "global"))
        names.push_back("global");
    for (const std::string &name : sections.subkeys)
        if (!strequal(name, "global"))
            names.push_back(name);
    return WERR_OK;
}

WERROR lanconf_ops_reg::create_share(const lanconf_name &service) {
    if (!service)
        return WERR_OK;
    hmem_frame frame;
    registry_key *key;
    winreg_CreateAction action;
    // Creating and testing are one call: of two processes that make the same section, one alone
    // sees REG_CREATED_NEW_KEY. A separate look beforehand would let both believe they had made
    // it.
    WERROR status = reg_createkey(frame, *base_key, *service, REG_KEY_WRITE, key, &action);
    if (W_ERROR_IS_OK(status) && action != REG_CREATED_NEW_KEY) {
        DEBUG(10, "Key '%s' already exists.\n", service->c_str());
        status = WERR_FILE_EXISTS;
    }
    if (!W_ERROR_IS_OK(status))
        DEBUG(5, "Error creating key %s: %s\n", service->c_str(), win_errstr(status).c_str());
    return status;
}

WERROR lanconf_ops_reg::get_share(const lanconf_name &service,
                                  std::optional<lanconf_service> &record) {
    hmem_frame frame;
    registry_key *key;
    if (WERROR status = open_service_key(frame, service, REG_KEY_READ, key); !W_ERROR_IS_OK(status))
        return status;
    // All values at one moment: whoever sets one changes the places of others.
    regval_ctr values;
    if (fetch_reg_values(key->key, values) == -1)
        return WERR_BADFILE;

    // Collected apart, so that record stays as it was if a value turns out to be unreadable.
    lanconf_service found{service, {}, {}};
    auto add = [&](const std::string &name, const std::string &value) {
        found.param_names.push_back(name);
        found.param_values.push_back(value);
    };
    std::vector<std::string> includes;
    for (const regval_blob &stored : values.values) {
        registry_value value;
        // One value that does not convert fails the whole section, even if its name would be
        // skipped below.
        if (WERROR status = registry_pull_value(value, stored.type, stored.data_p);
            !W_ERROR_IS_OK(status))
            return status;
        if (lanconf_reg_valname_valid(stored.valuename))
            add(stored.valuename, format_registry_value(value));
        else if (strequal(stored.valuename, INCLUDES_VALNAME))
            includes = std::move(value.multi_sz);
    }
    // Includes come after all parameters wherever they were stored, one entry each: path, include,
    // include for a path and two files.
    for (const std::string &include : includes)
        add("include", include);
    record = std::move(found);
    return WERR_OK;
}

WERROR lanconf_ops_reg::set_parameter(const lanconf_name &service, const std::string &param,
                                      const std::string &value) {
    hmem_frame frame;
    registry_key *key;
    if (WERROR status = open_service_key(frame, service, REG_KEY_WRITE, key);
        !W_ERROR_IS_OK(status))
        return status;

    std::string name;
    registry_value stored;
    stored.type = REG_SZ;
    // The canonical form can turn the value round: Writable = yes is stored as read only = no. An
    // empty name afterwards means an unknown parameter, otherwise the value was at fault.
    if (!lp_canonicalize_parameter_with_value(param, value, name, stored.sz)) {
        if (name.empty())
            DEBUG(5, "invalid parameter '%s' given\n", param.c_str());
        else
            DEBUG(5, "invalid value '%s' given for parameter '%s'\n", value.c_str(), param.c_str());
        return WERR_INVALID_PARAM;
    }
    // Tested on the canonical name, so a synonym is caught as well.
    if (!lanconf_value_allowed(name)) {
        DEBUG(5, "Parameter '%s' not allowed in registry.\n", name.c_str());
        return WERR_INVALID_PARAM;
    }
    // The section's name comes from the key. For the nameless section that is the last part of the
    // base path, such as other in HKLM\SOFTWARE\Vexil\other, so it takes comment but refuses
    // workgroup.
    std::string_view above, section;
    reg_split_key(key->key.name, above, section);
    if (above.empty() || section.empty()) {
        DEBUG(5, "Invalid registry key '%s' given as lanconf section.\n", key->key.name.c_str());
        return WERR_INVALID_PARAM;
    }
    if (!strequal(section, "global") && lp_parameter_is_global(param)) {
        DEBUG(5, "Global parameter '%s' not allowed in service definition ('%.*s').\n",
              name.c_str(), int(section.size()), section.data());
        return WERR_INVALID_PARAM;
    }
    return set_value(*key, name, stored);
}

// The name is looked up as given, without turning it into its canonical form: after writable was
// set, read only is found and writable is not.
WERROR lanconf_ops_reg::get_parameter(const lanconf_name &service, const std::string &param,
                                      std::string &value) {
    hmem_frame frame;
    registry_key *key;
    if (WERROR status = open_service_key(frame, service, REG_KEY_READ, key); !W_ERROR_IS_OK(status))
        return status;
    if (!lanconf_reg_valname_valid(param))
        return WERR_INVALID_PARAM;
    registry_value stored;
    const WERROR status = reg_queryvalue(*key, param, stored);
    if (W_ERROR_IS_OK(status))
        value = format_registry_value(stored);
    return status == WERR_BADFILE ? WERR_INVALID_PARAM : status;
}

WERROR lanconf_ops_reg::delete_parameter(const lanconf_name &service, const std::string &param) {
    hmem_frame frame;
    registry_key *key;
    if (WERROR status = open_service_key(frame, service, REG_KEY_ALL, key); !W_ERROR_IS_OK(status))
        return status;
    if (!lanconf_reg_valname_valid(param))
        return WERR_INVALID_PARAM;
    const WERROR status = reg_deletevalue(*key, param);
    // As in get_parameter, a value that was not there gives WERR_INVALID_PARAM, so a second
    // deletion fails.
    return status == WERR_BADFILE ? WERR_INVALID_PARAM : status;
}

WERROR lanconf_ops_reg::get_includes(const lanconf_name &service,
                                     std::vector<std::string> &includes) {
    hmem_frame frame;
    registry_key *key;
    if (WERROR status = open_service_key(frame, service, REG_KEY_READ, key); !W_ERROR_IS_OK(status))
        return status;
    registry_value list; // anything else than a list of texts counts as no includes
    const WERROR status = reg_queryvalue(*key, INCLUDES_VALNAME, list);
    // A missing value is no error: the list is still empty, and it replaces whatever includes
    // held.
    if (!W_ERROR_IS_OK(status) && status != WERR_BADFILE)
        return status;
    includes = std::move(list.multi_sz);
    return WERR_OK;
}

WERROR lanconf_ops_reg::set_includes(const lanconf_name &service,
                                     const std::vector<std::string> &includes) {
    hmem_frame frame;
    registry_key *key;
    if (WERROR status = open_service_key(frame, service, REG_KEY_ALL, key); !W_ERROR_IS_OK(status))
        return status;
    // No includes are stored as no value. Deleting one that is not there succeeds, so the list can
    // be cleared twice.
    if (includes.empty()) {
        const WERROR status = reg_deletevalue(*key, INCLUDES_VALNAME);
        return status == WERR_BADFILE ? WERR_OK : status;
    }
    registry_value list;
    list.type = REG_MULTI_SZ;
    list.multi_sz = includes;
    return set_value(*key, INCLUDES_VALNAME, list);
}

} // namespace

WERROR lanconf_init_reg(HMEM_CTX *mem, lanconf_ctx *&conf, const std::optional<std::string> &path) {
    return lanconf_init_internal(mem, conf, path, std::make_unique<lanconf_ops_reg>());
}
