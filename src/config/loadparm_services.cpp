#include "config/loadparm_services.h"

#include "base/debug.h"
#include "base/server_stubs.h"
#include "base/sysfile.h"
#include "config/substitute.h"
#include "text/util_str.h"

#include <map>

namespace {

std::map<std::string, int, str_case_less> service_index;
std::vector<int> free_slots; // the last one freed comes first
std::function<int(int)> usershare_check;

// A service that "-valid = no" has switched off still has its name.
bool is_removed(const service_record &record) { return !record.valid() && record.name.empty(); }

} // namespace

int find_a_service(std::string_view name) {
    const auto found = service_index.find(name);
    return found == service_index.end() ? -1 : found->second;
}

int add_a_service(const service_record &model, std::string_view name) {
    lp_settings &the = lp();
    if (const int known = find_a_service(name); known >= 0) {
        the.services[known].options.clear();
        return known;
    }

    service_record fresh = the.defaults;
    copy_service(fresh, model, nullptr);
    fresh.name = name;

    int service = int(the.services.size());
    if (free_slots.empty()) {
        the.services.push_back(std::move(fresh));
    } else {
        service = free_slots.back();
        free_slots.pop_back();
        the.services[service] = std::move(fresh);
    }
    DEBUG(8, "add_a_service: Creating snum = %d for %.*s\n", service, int(name.size()),
          name.data());
    DEBUG(10, "hash_a_service: hashing index %d for service name %.*s\n", service, int(name.size()),
          name.data());
    service_index[std::string(name)] = service;
    return service;
}

void copy_service(service_record &dest, const service_record &source,
                  const std::bitset<parm_local_slots> *copymap) {
    for (const parm_struct &row : parm_table)
        if (row.p_class == P_LOCAL && (!copymap || copymap->test(row.slot)))
            dest.values.at(row) = source.values.at(row);
    if (!copymap)
        dest.copymap = source.copymap;
    for (auto option = source.options.rbegin(); option != source.options.rend(); ++option)
        dest.options.set(option->name, option->value);
}

bool handle_copy(int service, std::string_view value, parm_value &target) {
    const std::string name(value);
    if (service < 0) {
        DEBUG(0, "Unable to copy service %s: \"copy\" works in a service only\n", name.c_str());
        return false;
    }
    target = name;
    DEBUG(3, "Copying service from service %s\n", name.c_str());
    const int source = lp_servicenumber(name);
    if (source < 0) {
        DEBUG(0, "Unable to copy service - source not found: %s\n", name.c_str());
        return false;
    }
    if (source == service) {
        DEBUG(0, "Can't copy service %s - unable to copy self!\n", name.c_str());
        return false;
    }
    service_record &current = lp().services[service];
    copy_service(current, lp().services[source], &current.copymap);
    return true;
}

void lp_remove_service(int service) {
    if (service < 0 || service >= lp_numservices() || is_removed(lp().services[service]))
        return;
    service_record &record = lp().services[service];
    DEBUG(5, "free_service: Freeing service %s\n", record.name.c_str());
    DEBUG(5, "Freeing parametrics:\n");
    std::erase_if(service_index, [&](const auto &entry) { return entry.second == service; });
    free_slots.push_back(service);
    record = {};
    record.values.get<bool>("-valid") = false;
}

void lp_killunused(const std::function<bool(int)> &in_use) {
    for (int service = 0; service < lp_numservices(); service++) {
        const service_record &record = lp().services[service];
        if (!is_removed(record) && !record.autoloaded &&
            record.usershare != usershare_state::valid && !(in_use && in_use(service)))
            lp_remove_service(service);
    }
}

void lp_kill_all_services() { lp_killunused(nullptr); }

void lp_set_usershare_check(std::function<int(int)> check) { usershare_check = std::move(check); }

int lp_servicenumber(std::string_view name) {
    for (int service = lp_numservices(); service-- > 0;) {
        const service_record &record = lp().services[service];
        if (!record.valid() || record.name.empty())
            continue;
        std::string own = record.name.substr(0, 255);
        if (own.find('%') != own.npos)
            standard_sub_basic(get_current_username(), current_user_info.domain, own, 255);
        if (!strequal(own, name))
            continue;
        const bool from_user = record.usershare == usershare_state::valid;
        return from_user && usershare_check ? usershare_check(service) : service;
    }
    DEBUG(7, "lp_servicenumber: couldn't find %.*s\n", int(name.size()), name.data());
    return -1;
}

bool share_defined(std::string_view name) { return lp_servicenumber(name) != -1; }

int lp_add_service(std::string_view name, int model) {
    return add_a_service(lp().service_or_defaults(model), name);
}

bool lp_add_home(std::string_view name, int model, std::string_view user, std::string_view home) {
    if (name.empty() || user.empty() || home.empty())
        return false;
    const local_values &defaults = lp().defaults.values;
    service_record &service = lp().services[add_a_service(lp().service_or_defaults(model), name)];

    std::string &path = service.values.get<std::string>("path");
    const std::string &model_path = lp().service_or_defaults(model).values.get<std::string>("path");
    if (model_path.empty() || model_path == defaults.get<std::string>("path"))
        path = home;
    if (std::string &comment = service.values.get<std::string>("comment"); comment.empty())
        comment = "Home directory of " + std::string(user);
    service.values.get<bool>("browseable") = defaults.get<bool>("browseable");
    service.values.get<bool>("access based share enum") =
        defaults.get<bool>("access based share enum");
    service.autoloaded = true;
    DEBUG(3, "adding home's share [%s] for user '%s' at '%s'\n", service.name.c_str(),
          std::string(user).c_str(), path.c_str());
    return true;
}

bool lp_add_printer(std::string_view name, int model) {
    service_record &service = lp().services[lp_add_service(name, model)];
    local_values &values = service.values;
    values.get<std::string>("printer name") = name;
    values.get<std::string>("comment") = "From Printcap";
    values.get<bool>("printable") = true;
    values.get<bool>("browseable") = lp().defaults.values.get<bool>("browseable");
    values.get<bool>("read only") = false;
    values.get<bool>("share modes") = false;
    values.get<bool>("oplocks") = false;
    DEBUG(3, "adding printer service %s\n", service.name.c_str());
    return true;
}

void lp_add_one_printer(std::string_view name, std::string_view comment) {
    if (share_defined(name))
        return;
    lp_add_printer(name, lp_servicenumber("printers"));
    if (const int service = lp_servicenumber(name); service >= 0) {
        lp().services[service].values.get<std::string>("comment") = comment;
        lp().services[service].autoloaded = true;
    }
}

bool lp_add_ipc(std::string_view name, bool guest_ok) {
    service_record &service = lp().services[lp_add_service(name, -1)];
    local_values &values = service.values;
    values.get<std::string>("comment") = "IPC Service (" + lp_serverstring() + ")";
    values.get<std::string>("path") = tmpdir();
    values.get<std::string>("username") = "";
    values.get<std::string>("fstype") = "IPC";
    values.get<int>("max connections") = 0;
    values.get<bool>("browseable") = lp().defaults.values.get<bool>("browseable");
    values.get<bool>("administrative share") = true;
    values.get<bool>("guest ok") = guest_ok;
    values.get<bool>("available") = true;
    values.get<bool>("read only") = true;
    values.get<bool>("guest only") = false;
    values.get<bool>("printable") = false;
    DEBUG(3, "adding IPC service\n");
    return true;
}

share_iterator share_list_all() { return {}; }

std::optional<share_params> next_share(share_iterator &it) {
    while (it.next < lp_numservices())
        if (const int service = it.next++; lp().usable(service))
            return share_params{service};
    return {};
}

std::optional<share_params> next_printer(share_iterator &it) {
    while (auto share = next_share(it))
        if (lp_print_ok(share->service))
            return share;
    return {};
}

std::optional<share_params> get_share_params(const std::string &name) {
    const int service = find_service(name.c_str());
    return service < 0 ? std::nullopt : std::optional(share_params{service});
}
