#pragma once
// GUIDs beyond their record and flat form, which are in base/guid.h.
#include "base/guid.h"

GUID GUID_random(); // version 4 of RFC 4122
