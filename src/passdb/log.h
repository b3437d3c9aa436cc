#pragma once
// The messages of this room stand in the log class "passdb".
#include "base/debug.h"

#define PASSDB_LOG(level, ...) DEBUG_CLASS(DEBUG_PASSDB, level, __VA_ARGS__)
