#pragma once
// Paths that are fixed when the program is built and may be changed while it runs, by an option
// for example. Each has a getter, a setter and a test whether the built-in default is in force:
// get_dyn_CONFIGFILE(), set_dyn_CONFIGFILE(path), is_default_dyn_CONFIGFILE().
// The defaults are settings of the build (-DCREDTABLE_CONFIGFILE=...).
#include <string>
#include <string_view>

// clang-format off
#define DYN_SETTINGS(X)                                                     \
    X(SBINDIR) X(BINDIR) X(WADMDIR) X(CONFIGFILE) X(LOGFILEBASE)            \
    X(LMHOSTSFILE) X(CODEPAGEDIR) X(LIBDIR) X(MODULESDIR) X(SHLIBEXT)       \
    X(LOCKDIR) X(STATEDIR) X(CACHEDIR) X(PIDDIR) X(NCALRPCDIR)              \
    X(CRED_TABLE_FILE) X(PRIVATE_DIR)
// clang-format on

#define DYN_DECLARE(name)                                                                          \
    const std::string &get_dyn_##name();                                                           \
    const std::string &set_dyn_##name(std::string_view value);                                     \
    bool is_default_dyn_##name();
DYN_SETTINGS(DYN_DECLARE)
#undef DYN_DECLARE
