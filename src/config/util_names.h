#pragma once
// The machine's own names on the network, always in upper case: its NetBIOS name, its aliases, its
// workgroup and its scope. lp_workgroup() is declared in config/loadparm.h.
#include <string>
#include <string_view>
#include <vector>

const std::string &global_myname();
const std::string &global_scope();
bool set_global_myname(std::string_view name);
bool set_global_myworkgroup(std::string_view name);
bool set_global_scope(std::string_view scope);

// The names the machine answers to: the NetBIOS name first, then each alias once.
bool set_netbios_aliases(const std::vector<std::string> &aliases);
const std::vector<std::string> &my_netbios_names();
bool is_myname(std::string_view name);
bool is_myworkgroup(std::string_view name);
// Does a server's name or address, also behind a "\\\\", mean this machine? May ask the resolver.
bool is_myname_or_ipaddr(const std::string &server);

std::string myhostname(); // looked up once

// The name of our own account database: the workgroup's on a domain controller, else the machine's.
std::string get_global_sam_name();

bool init_names(); // after the configuration is loaded
void gfree_names();
