#pragma once
// Reading the configuration, beyond lp_load in config/loadparm.h.
#include "config/lanconf.h"
#include "config/loadparm_settings.h"

// The loader reads the stored configuration of the registry through a store that a room above
// opens: without an opener, files that ask for the registry fail to load.
using lanconf_opener = WERROR (*)(HMEM_CTX *mem, lanconf_ctx *&conf, const std::string &source);
void lp_set_lanconf_opener(lanconf_opener opener);
lanconf_ctx *lp_lanconf_ctx(); // null when it cannot be opened

bool process_registry_service(const std::string &name);
bool process_registry_shares();

// Begins a section, as a header in the file does.
bool do_section(std::string_view name);
// Checks and mends a service whose section has ended.
bool service_ok(int service);
// Makes a service like another one.
bool lp_copy_service(int service, std::string_view new_name);
// The parameter "include".
bool handle_include(int service, std::string_view value, parm_value &target);

void gfree_loadparm();
