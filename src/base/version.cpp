#include "base/version.h"

const char *vexil_version_string() { return "1.0.0"; }
