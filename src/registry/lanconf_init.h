#pragma once
// Opens a stored configuration by a text: "registry:", "registry:HKLM\SOFTWARE\x", "file:NAME" or
// simply the name of a file.
#include "config/lanconf.h"

WERROR lanconf_init(HMEM_CTX *mem, lanconf_ctx *&conf, const std::string &source);

// The two backends. A store over a text file that cannot be read is made all the same; the result
// tells.
WERROR lanconf_init_txt(HMEM_CTX *mem, lanconf_ctx *&conf, const std::optional<std::string> &path);
WERROR lanconf_init_reg(HMEM_CTX *mem, lanconf_ctx *&conf, const std::optional<std::string> &path);
