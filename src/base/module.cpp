#include "base/module.h"

#include "base/debug.h"
#include "base/nterr.h"

#include <algorithm>
#include <dlfcn.h>
#include <unwind.h>

// The program and its modules may have an unwinder each, which knows the registers of the processor
// only after its first use. An exception that comes from the other one before would abort the
// program.
void *open_library(const std::string &path, int flags) {
    const auto use = [](decltype(&_Unwind_Backtrace) unwinder) {
        unwinder([](_Unwind_Context *, void *) { return _URC_END_OF_STACK; }, nullptr);
    };
    use(_Unwind_Backtrace);
    void *library = dlopen(path.c_str(), flags);
    if (void *its_own = library ? dlsym(library, "_Unwind_Backtrace") : nullptr)
        use(reinterpret_cast<decltype(&_Unwind_Backtrace)>(its_own));
    return library;
}

static const char *loader_error() {
    const char *text = dlerror();
    return text ? text : "";
}

NTSTATUS smb_load_module(const std::string &path, bool probing) {
    void *library = open_library(path, RTLD_LAZY);
    if (!library) {
        DEBUG(probing ? 3 : 0, "Error loading module '%s': %s\n", path.c_str(), loader_error());
        return NT_STATUS_UNSUCCESSFUL;
    }
    auto init = reinterpret_cast<NTSTATUS (*)()>(dlsym(library, "init_vexil_module"));
    if (!init) {
        DEBUG(0, "Error trying to resolve symbol 'init_vexil_module' in %s: %s\n", path.c_str(),
              loader_error());
        dlclose(library);
        return NT_STATUS_UNSUCCESSFUL;
    }
    DEBUG(2, "Module '%s' loaded\n", path.c_str());
    const unsigned before = module_registrations;
    NTSTATUS status = init();
    if (!NT_STATUS_IS_OK(status)) {
        DEBUG(0, "Module '%s' initialization failed: %s\n", path.c_str(),
              get_friendly_nt_error_msg(status).c_str());
        if (module_registrations == before)
            dlclose(library);
    }
    return status;
}

int smb_load_modules(const std::vector<std::string> &paths) {
    auto loaded = int(std::count_if(paths.begin(), paths.end(), [](const std::string &path) {
        return NT_STATUS_IS_OK(smb_load_module(path));
    }));
    DEBUG(2, "%d modules successfully loaded\n", loaded);
    return loaded;
}
