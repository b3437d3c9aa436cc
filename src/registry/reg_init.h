#pragma once
// Start-up of the registry, and the key that holds the configuration.
#include "registry/reg_backend_db.h"

inline constexpr char KEY_LANCONF[] = R"(HKLM\SOFTWARE\Vexil\lanconf)";

WERROR registry_init_common(); // leaves the database open
WERROR registry_init_basic();
// Makes the key (none: the usual one) and guards it: everything at and below it is open to those
// who may manage disk shares, and to nobody else, whatever the descriptors say.
WERROR registry_init_lanconf(const std::optional<std::string> &keyname = std::nullopt);

extern registry_ops lanconf_reg_ops; // the guard

// An administrator's token that opens that key. Every process can make one: what guards the
// configuration is the mode of the file.
NT_USER_TOKEN registry_create_admin_token();
