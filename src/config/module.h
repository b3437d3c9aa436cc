#pragma once
// Modules that the configuration names. base/module.h loads libraries by their path.
#include "base/module.h"

// An absolute path, or the name of a module of a subsystem, which lies in its directory below
// modules_path(). A missing one is no cause for alarm in the log.
NTSTATUS smb_probe_module(const std::string &subsystem, const std::string &module);

int init_modules(); // those of "preload modules": how many were loaded
