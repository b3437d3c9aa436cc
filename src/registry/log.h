#pragma once
// The messages of the registry stand in the log class "registry".
#include "base/debug.h"

#define REG_LOG(level, ...) DEBUG_CLASS(DEBUG_REGISTRY, level, __VA_ARGS__)
