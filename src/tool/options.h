#pragma once
// The command line, read into one record. Nothing is opened, stored or asked for here.
#include "base/secret.h"
#include "passdb/local_password_change.h"

#include <cstdint>
#include <optional>
#include <string>
#include <sys/types.h>
#include <variant>

// Beside the flags of the local password change.
constexpr uint32_t PWFLAG_DIRECTORY_ADMIN_PW = 0x080, PWFLAG_ROOT_MODE = 0x200;

// Names longer than this are cut.
constexpr size_t name_limit = 255;

struct options {
    uint32_t flags = PWFLAG_SET_PASSWORD;
    std::string user;                         // empty: the caller's own name
    std::optional<std::string> remote;        // -r
    std::optional<secret> new_password;       // -n
    bool from_stdin = false;                  // -s
    secret directory_secret;                  // -w
    std::optional<std::string> config_file;   // -c
    std::optional<int> debug_level;           // -D
    std::optional<std::string> resolve_order; // -R
};

// The command line ends the program at once, with a text and status 1.
struct early_end {
    std::string text;
    enum { output, errors, display } where = output; // display: standard output, translated
};

extern const char usage_text[];
extern const char too_long_text[]; // of a password: it is never cut

// The value of -w is overwritten in argv, so that the process list doesn't show it.
std::variant<options, early_end> parse_options(int argc, char **argv, uid_t real_uid);
