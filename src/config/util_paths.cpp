#include "config/util_paths.h"

#include "base/debug.h"
#include "base/sysfile.h"
#include "base/util_str.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"

#include <cerrno>
#include <cstring>
#include <sys/stat.h>

static std::string join(std::string_view directory, std::string_view name) {
    return std::string(directory) + "/" + std::string(name);
}

static std::string path_in(std::string directory, std::string_view name) {
    trim_char(directory, 0, '/');
    const auto made_meanwhile = [&] { return errno == EEXIST && directory_exist(directory); };
    if (!directory_exist(directory) && mkdir(directory.c_str(), 0755) != 0 && !made_meanwhile())
        DEBUG(1, "Unable to create directory %s for file %.*s. Error was %s\n", directory.c_str(),
              int(name.size()), name.data(), strerror(errno));
    return join(directory, name);
}

std::string lock_path(std::string_view name) { return path_in(lp_lockdir(), name); }
std::string pid_path(std::string_view name) { return path_in(lp_piddir(), name); }
std::string state_path(std::string_view name) { return path_in(lp_statedir(), name); }
std::string cache_path(std::string_view name) { return path_in(lp_cachedir(), name); }

std::string data_path(std::string_view name) { return join(get_dyn_CODEPAGEDIR(), name); }
std::string modules_path(std::string_view name) { return join(get_dyn_MODULESDIR(), name); }
std::string lib_path(std::string_view name) { return join(get_dyn_LIBDIR(), name); }
std::string shlib_ext() { return get_dyn_SHLIBEXT(); }
