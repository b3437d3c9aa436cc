#pragma once
// The table of services: one record for each section that is not global, and for the services that
// are made by themselves (homes, printers, IPC$). An index may name another service once the first
// one is removed.
#include "config/loadparm_settings.h"

#include <functional>

// Finds the service of that name and drops its parametric options, or makes one like the model.
int add_a_service(const service_record &model, std::string_view name);
// The index of the service with exactly that name, macros included, or -1. lp_servicenumber also
// expands the macros and looks again whether a user still shares it.
int find_a_service(std::string_view name);

// Copies the values that the map allows, all without a map, and the parametric options.
void copy_service(service_record &dest, const service_record &source,
                  const std::bitset<parm_local_slots> *copymap);
// The parameter "copy".
bool handle_copy(int service, std::string_view value, parm_value &target);

void lp_remove_service(int service);
// Removes the services that come from a file and are not in use.
void lp_killunused(const std::function<bool(int)> &in_use);
void lp_kill_all_services();

bool share_defined(std::string_view name);

bool lp_add_home(std::string_view name, int model, std::string_view user, std::string_view home);
int lp_add_service(std::string_view name, int model); // below 0: like the defaults
bool lp_add_printer(std::string_view name, int model);
void lp_add_one_printer(std::string_view name, std::string_view comment);
bool lp_add_ipc(std::string_view name, bool guest_ok);

// for (share_iterator it = share_list_all(); auto share = next_share(it);) ...
struct share_iterator {
    int next = 0;
};
share_iterator share_list_all();
std::optional<share_params> next_share(share_iterator &it);
std::optional<share_params> next_printer(share_iterator &it);
std::optional<share_params> get_share_params(const std::string &name);

// A service that a user has shared may have changed or gone. Whoever loads user shares sets this:
// it looks again and gives the index under which the service is now found, or -1.
void lp_set_usershare_check(std::function<int(int service)> check);
