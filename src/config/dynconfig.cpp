#include "config/dynconfig.h"

#include <optional>

namespace {
struct setting {
    std::string built_in;
    std::optional<std::string> current;
};
} // namespace

// The build defines CREDTABLE_CONFIGFILE and its like. Each setting lives in a function, so that it
// can be read while other globals are still being made.
#define DYN_DEFINE(name)                                                                           \
    static setting &dyn_##name() {                                                                 \
        static setting the{CREDTABLE_##name, {}};                                                  \
        return the;                                                                                \
    }                                                                                              \
    const std::string &get_dyn_##name() {                                                          \
        const setting &the = dyn_##name();                                                         \
        return the.current ? *the.current : the.built_in;                                          \
    }                                                                                              \
    const std::string &set_dyn_##name(std::string_view value) {                                    \
        return dyn_##name().current.emplace(std::string(value)); /* it may lie in the old one */   \
    }                                                                                              \
    bool is_default_dyn_##name() { return !dyn_##name().current; }
DYN_SETTINGS(DYN_DEFINE)
