#pragma once
// Option tables that the suite's command-line programs include in their own, so that common options
// are the same everywhere. Each table begins with a callback entry that carries its options out.
#include "config/auth_info.h"

#include <popt.h>

extern poptOption popt_common_connection[]; // socket options, NetBIOS name, workgroup, scope
extern poptOption popt_common_vexil[];      // debug level, configuration file, log base, version
extern poptOption popt_common_configfile[];
extern poptOption popt_common_version[];
extern poptOption popt_common_debuglevel[];
extern poptOption popt_common_credentials[]; // fills the record below
extern poptOption popt_common_dynconfig[];   // paths of the build

// The record that the credentials options fill; it must outlive the parsing.
void popt_common_set_auth_info(user_auth_info *info);
