#pragma once
// Shared libraries that add something to the suite. Each has an entry point "init_vexil_module"
// that takes nothing and gives an NTSTATUS.
#include "base/ntstatus.h"

#include <string>
#include <vector>

// As dlopen, for libraries in C++: exceptions may leave them, and pass through them.
void *open_library(const std::string &path, int flags);

// Counts registrations. What a module registers lies in its library, so that must stay loaded.
inline unsigned module_registrations = 0;

// Loads a library and runs its entry point; one that fails is unloaded again, unless it has
// registered something. When only probing, a library that cannot be loaded is no cause for alarm in
// the log.
NTSTATUS smb_load_module(const std::string &path, bool probing = false);

int smb_load_modules(const std::vector<std::string> &paths); // how many succeeded
