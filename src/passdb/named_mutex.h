#pragma once
// A mutex between the processes of this machine. It is held until it is freed.
#include "base/hmem.h"

#include <string>

struct named_mutex;

// Null: not taken.
named_mutex *grab_named_mutex(HMEM_CTX *ctx, const std::string &name, int timeout_seconds);
