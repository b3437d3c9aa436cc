#pragma once
// GUIDs in their text forms, and the identifiers of base in the transfer syntax: GUIDs, handles of
// open objects, files, processes.
#include "base/file_id.h"
#include "base/guid.h"
#include "base/ntstatus.h"
#include "base/server_id.h"
#include "ndr/ndr.h"

struct ndr_syntax_id { // an interface or a transfer syntax
    GUID uuid;
    uint32_t if_version = 0;

    bool operator==(const ndr_syntax_id &) const = default;
};

std::string GUID_string(const GUID &guid);    // 12345678-9abc-def0-0123-456789abcdef
std::string GUID_string2(const GUID &guid);   // the same in braces
std::string NS_GUID_string(const GUID &guid); // 12345678-9abcdef0-01234567-89abcdef
std::string GUID_hexstring(const GUID &guid); // the digits of the 16 bytes

// Every form but that of the name service, told by its length: standard, braces, digits, 16 bytes.
NTSTATUS GUID_from_data_blob(std::span<const uint8_t> blob, GUID &guid);
NTSTATUS GUID_from_string(std::string_view text, GUID &guid);
NTSTATUS GUID_from_ndr_blob(std::span<const uint8_t> blob, GUID &guid);
NTSTATUS NS_GUID_from_string(std::string_view text, GUID &guid);

GUID GUID_random(); // version 4 of RFC 4122
inline GUID GUID_zero() { return {}; }
inline bool GUID_all_zero(const GUID &guid) { return guid == GUID{}; }
inline bool GUID_equal(const GUID &a, const GUID &b) { return a == b; }
int GUID_compare(const GUID &a, const GUID &b); // 0 when equal; no order for std::sort

inline bool policy_handle_empty(const policy_handle &handle) { return handle == policy_handle{}; }
inline bool ndr_syntax_id_equal(const ndr_syntax_id &a, const ndr_syntax_id &b) { return a == b; }

struct ndr_print;
#define X(type)                                                                                    \
    ndr_error_code ndr_push_##type(ndr_push &ndr, int pass, const type &id);                       \
    ndr_error_code ndr_pull_##type(ndr_pull &ndr, int pass, type &id);                             \
    void ndr_print_##type(ndr_print &ndr, const char *name, const type &id);
X(GUID)
X(policy_handle)
X(file_id)
X(server_id)
#undef X
