#pragma once
// A mutex between the processes of this machine. It is held until it is freed.
#include <string>

#include "base/hmem.h"

struct named_mutex;

// Null: not taken.
named_mutex *grab_named_mutex(HMEM_CTX *ctx, const std::string &name, int timeout_seconds);
