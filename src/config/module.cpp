/*
 * Turns module names from the configuration into library paths and passes them to the loader,
 * singly or as the preload list.
 */
#include "config/module.h"

#include "base/debug.h"
#include "config/loadparm.h"
#include "config/util_paths.h"

NTSTATUS smb_probe_module(const std::string &subsystem, const std::string &module) {
    DEBUG(5, "Probing module '%s'\n", module.c_str());
    std::string path = module;
    if (!module.starts_with('/')) {
        if (module.find('/') != module.npos) // a name never leads out of the directory
            return NT_STATUS_UNSUCCESSFUL;
        // With the extension "so", the name audit becomes audit.so in the directory of its
        // subsystem.
        path = modules_path(subsystem) + "/" + module + "." + shlib_ext();
    }
    DEBUG(5, "Probing module '%s': Trying to load from %s\n", module.c_str(), path.c_str());
    return smb_load_module(path, true);
}

int init_modules() {
    const std::vector<std::string> paths = lp_preload_modules();
    return paths.empty() ? 0 : smb_load_modules(paths);
}
