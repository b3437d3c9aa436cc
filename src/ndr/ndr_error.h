#pragma once
// Errors of the engine for callers outside it.
#include "base/ntstatus.h"
#include "ndr/ndr.h"

std::string ndr_errstr(ndr_error_code code);           // "NDR_ERR_BUFSIZE"
const char *ndr_map_error2string(ndr_error_code code); // "Buffer Size Error"
NTSTATUS ndr_map_error2ntstatus(ndr_error_code code);

// The charsets of the engine are those of the process; there are no settings to hand over.
inline void *lp_iconv_convenience(void * = nullptr) { return nullptr; }
