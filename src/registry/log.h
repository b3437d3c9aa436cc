#pragma once
// The messages of the registry stand in the log class "registry". Numbers inside their texts
// ("reg_api:1137") belong to the texts, which people search for: they name no line of today.
#include "base/debug.h"

#define REG_LOG(level, ...) DEBUG_CLASS(DEBUG_REGISTRY, level, __VA_ARGS__)
