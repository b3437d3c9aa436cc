#pragma once
// Errors of the engine for callers outside it, and the codecs of two records of base.
#include "base/file_id.h"
#include "base/ntstatus.h"
#include "base/server_id.h"
#include "ndr/ndr.h"

std::string ndr_errstr(ndr_error_code code);           // "NDR_ERR_BUFSIZE"
const char *ndr_map_error2string(ndr_error_code code); // "Buffer Size Error"
NTSTATUS ndr_map_error2ntstatus(ndr_error_code code);

struct ndr_print;
ndr_error_code ndr_push_file_id(ndr_push &ndr, int pass, const file_id &id);
ndr_error_code ndr_pull_file_id(ndr_pull &ndr, int pass, file_id &id);
void ndr_print_file_id(ndr_print &ndr, const char *name, const file_id &id);
ndr_error_code ndr_push_server_id(ndr_push &ndr, int pass, const server_id &id);
ndr_error_code ndr_pull_server_id(ndr_pull &ndr, int pass, server_id &id);
void ndr_print_server_id(ndr_print &ndr, const char *name, const server_id &id);

// The charsets of the engine are those of the process; there are no settings to hand over.
inline void *lp_iconv_convenience(void * = nullptr) { return nullptr; }
