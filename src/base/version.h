#pragma once

// The suite's version text, as peers, logs and "%v" show it.
const char *vexil_version_string();
