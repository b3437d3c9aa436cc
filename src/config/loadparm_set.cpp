#include "base/debug.h"
#include "config/loadparm_load.h"
#include "config/loadparm_services.h"
#include "config/substitute.h"
#include "config/util_names.h"
#include "text/str_list.h"
#include "text/util_str.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <climits>
#include <cstdlib>

namespace {

bool lp_bool(const std::string &text) {
    bool value = false;
    if (text.empty())
        DEBUG(0, "%s(): value is NULL or empty!\n", "lp_bool");
    else if (!set_boolean(text, value))
        DEBUG(0, "lp_bool(%s): value is not boolean!\n", text.c_str());
    return value;
}

int lp_int(const std::string &text) {
    if (text.empty()) {
        DEBUG(0, "%s(): value is NULL or empty!\n", "lp_int");
        return -1;
    }
    return int(std::clamp(strtol(text.c_str(), nullptr, 0), long(INT_MIN), long(INT_MAX)));
}

const enum_list *find_name(std::span<const enum_list> names, std::string_view text) {
    auto found = std::find_if(names.begin(), names.end(),
                              [&](const enum_list &one) { return strequal(one.name, text); });
    return found == names.end() ? nullptr : &*found;
}

void lp_set_enum_parm(const parm_struct &row, const std::string &value, parm_value &target) {
    if (const enum_list *found = find_name(row.enums, value))
        target = found->value;
    else
        DEBUG(0, "WARNING: Ignoring invalid value '%s' for parameter '%s'\n", value.c_str(),
              row.label);
}

void set_by_type(const parm_struct &row, const std::string &value, parm_value &target) {
    switch (row.type) {
    case P_BOOL:
        target = lp_bool(value);
        break;
    case P_BOOLREV:
        target = !lp_bool(value);
        break;
    case P_CHAR:
        target = value.empty() ? '\0' : value[0];
        break;
    case P_INTEGER:
        target = lp_int(value);
        break;
    case P_OCTAL: {
        char *end = nullptr;
        const unsigned long number = strtoul(value.c_str(), &end, 8);
        if (end == value.c_str())
            DEBUG(0, "Invalid octal number %s\n", row.label);
        else
            target = int(std::min(number, (unsigned long)INT_MAX));
        break;
    }
    case P_LIST:
        target = str_list_make_v3(value);
        break;
    case P_STRING:
        target = value;
        break;
    case P_USTRING:
        strupper_m(target.emplace<std::string>(value));
        break;
    case P_ENUM:
        lp_set_enum_parm(row, value, target);
        break;
    case P_SEP:
        break;
    }
}

// Parameters that do more than store their value. Synonyms share the slot, so they share this too.
using handler = bool (*)(int service, std::string_view value, parm_value &target);

bool handle_workgroup(int, std::string_view value, parm_value &target) {
    const bool set = set_global_myworkgroup(value);
    target = lp_workgroup();
    return set;
}

bool handle_netbios_name(int, std::string_view value, parm_value &target) {
    const bool set =
        set_global_myname(alloc_sub_basic(get_current_username(), current_user_info.domain, value));
    target = global_myname();
    DEBUG(4, "handle_netbios_name: set global_myname to: %s\n", global_myname().c_str());
    return set;
}

bool handle_netbios_aliases(int, std::string_view value, parm_value &target) {
    return set_netbios_aliases(target.emplace<str_list>(str_list_make_v3(value)));
}

bool handle_netbios_scope(int, std::string_view value, parm_value &target) {
    const bool set = set_global_scope(value);
    target = global_scope();
    return set;
}

bool handle_debug_list(int, std::string_view value, parm_value &target) {
    return debug_parse_levels(target.emplace<std::string>(value));
}

bool handle_printing(int service, std::string_view value, parm_value &target) {
    static const parm_struct &row = *lp_get_parameter("printing");
    lp_set_enum_parm(row, std::string(value), target);
    init_printer_values(service < 0 ? lp().defaults : lp().services[service]);
    return true;
}

// "LOW - HIGH"
bool handle_idmap(std::string_view value, parm_value &target, lp_settings::id_range &range) {
    const std::string text(value);
    const char *at = text.c_str();
    auto number = [&](uint32_t &out) {
        while (isspace((unsigned char)*at))
            at++;
        if (!isdigit((unsigned char)*at))
            return false;
        char *end;
        out = uint32_t(std::min(strtoul(at, &end, 10), (unsigned long)UINT32_MAX));
        for (at = end; isspace((unsigned char)*at);)
            at++;
        return true;
    };
    lp_settings::id_range read;
    if (!number(read.low) || *at++ != '-' || !number(read.high) || read.high < read.low)
        return false;
    target = text;
    range = read;
    return true;
}
bool handle_idmap_uid(int, std::string_view value, parm_value &target) {
    return handle_idmap(value, target, lp().idmap_uid);
}
bool handle_idmap_gid(int, std::string_view value, parm_value &target) {
    return handle_idmap(value, target, lp().idmap_gid);
}

template <class T> consteval std::pair<parm_class, int> global(const char *label) {
    return {P_GLOBAL, parm_slot<P_GLOBAL, T>(label).index};
}
template <class T> consteval std::pair<parm_class, int> local(const char *label) {
    return {P_LOCAL, parm_slot<P_LOCAL, T>(label).index};
}
constexpr std::pair<std::pair<parm_class, int>, handler> special[] = {
    {global<std::string>("workgroup"), handle_workgroup},
    {global<std::string>("netbios name"), handle_netbios_name},
    {global<str_list>("netbios aliases"), handle_netbios_aliases},
    {global<std::string>("netbios scope"), handle_netbios_scope},
    {global<std::string>("log level"), handle_debug_list},
    {global<std::string>("idmap uid"), handle_idmap_uid},
    {global<std::string>("idmap gid"), handle_idmap_gid},
    {local<int>("printing"), handle_printing},
    {local<std::string>("copy"), handle_copy},
    {local<std::string>("include"), handle_include},
};

handler handler_of(const parm_struct &row) {
    for (const auto &[place, fn] : special)
        if (place == std::pair(row.p_class, row.slot))
            return fn;
    return nullptr;
}

} // namespace

bool lp_do_parameter(int service, std::string_view name, std::string_view value) {
    lp_settings &the = lp();
    if (service >= lp_numservices())
        return false;

    const parm_struct *row = lp_get_parameter(name);
    if (!row) {
        if (name.find(':') != name.npos)
            (service < 0 ? the.options : the.services[service].options).set(name, value);
        else
            DEBUG(0, "Ignoring unknown parameter \"%.*s\"\n", int(name.size()), name.data());
        return true;
    }
    if (row->p_class == P_SEPARATOR) // named like a heading of the listings
        return true;
    if (row->flags & FLAG_DEPRECATED)
        DEBUG(1, "WARNING: The \"%.*s\" option is deprecated\n", int(name.size()), name.data());

    if (service >= 0) {
        if (row->p_class == P_GLOBAL) {
            DEBUG(0, "Global parameter %.*s found in service section!\n", int(name.size()),
                  name.data());
            return true;
        }
        the.services[service].copymap.reset(row->slot);
    }
    parm_value &target = row->p_class == P_GLOBAL ? the.globals.at(*row)
                         : service < 0            ? the.defaults.values.at(*row)
                                                  : the.services[service].values.at(*row);
    bool accepted = true;
    if (handler special_case = handler_of(*row))
        accepted = special_case(service, value, target);
    else
        set_by_type(*row, std::string(value), target);
    if (row->p_class == P_GLOBAL)
        lp_hand_down();
    return accepted;
}

static const std::string *find_option(int service, std::string_view type, std::string_view option) {
    const lp_settings &the = lp();
    if (service >= lp_numservices())
        return nullptr;
    const std::string name = std::string(type) + ":" + std::string(option);
    const parm_option *found = service < 0 ? nullptr : the.services[service].options.lookup(name);
    if (!found)
        found = the.options.lookup(name);
    return found ? &found->value : nullptr;
}

// For the typed readers an empty value is no value.
static const std::string *find_value(int service, std::string_view type, std::string_view option) {
    const std::string *value = find_option(service, type, option);
    return value && !value->empty() ? value : nullptr;
}

std::string lp_parm_const_string(int service, std::string_view type, std::string_view option,
                                 std::string_view fallback) {
    const std::string *value = find_option(service, type, option);
    return value ? *value : std::string(fallback);
}

std::string lp_parm_hmem_string(int service, std::string_view type, std::string_view option,
                                std::string_view fallback) {
    return lp_string(lp_parm_const_string(service, type, option, fallback));
}

std::string lp_parm_string(std::string_view service, std::string_view type,
                           std::string_view option) {
    return lp_parm_hmem_string(lp_servicenumber(service), type, option);
}

str_list lp_parm_string_list(int service, std::string_view type, std::string_view option,
                             const str_list &fallback) {
    const std::string *value = find_option(service, type, option);
    return value ? str_list_make_v3(*value) : fallback;
}

int lp_parm_int(int service, std::string_view type, std::string_view option, int fallback) {
    const std::string *value = find_value(service, type, option);
    return value ? lp_int(*value) : fallback;
}

unsigned long lp_parm_ulong(int service, std::string_view type, std::string_view option,
                            unsigned long fallback) {
    const std::string *value = find_value(service, type, option);
    return value ? strtoul(value->c_str(), nullptr, 0) : fallback;
}

bool lp_parm_bool(int service, std::string_view type, std::string_view option, bool fallback) {
    const std::string *value = find_value(service, type, option);
    return value ? lp_bool(*value) : fallback;
}

int lp_parm_enum(int service, std::string_view type, std::string_view option,
                 std::span<const enum_list> names, int fallback) {
    const std::string *value = find_value(service, type, option);
    if (!value || names.empty())
        return fallback;
    if (const enum_list *found = find_name(names, *value))
        return found->value;
    DEBUG(0, "lp_enum(%s,enum): value is not in enum_list!\n", value->c_str());
    return -1;
}

static bool get_range(const lp_settings::id_range &range, uint32_t &low, uint32_t &high) {
    if (range.low == 0 || range.high == 0)
        return false;
    low = range.low;
    high = range.high;
    return true;
}
bool lp_idmap_uid(uint32_t &low, uint32_t &high) { return get_range(lp().idmap_uid, low, high); }
bool lp_idmap_gid(uint32_t &low, uint32_t &high) { return get_range(lp().idmap_gid, low, high); }

std::optional<std::string> get_string_param(std::string_view text) {
    const size_t equals = text.find('=');
    return equals == text.npos ? std::nullopt : std::optional(std::string(text.substr(equals + 1)));
}
int get_int_param(std::string_view text) {
    return atoi(get_string_param(text).value_or("").c_str());
}
