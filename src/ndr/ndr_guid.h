#pragma once
// GUIDs in their text forms and in the transfer syntax. The record and its 16 bytes are in
// base/guid.h.
#include "base/guid.h"
#include "base/ntstatus.h"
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

ndr_error_code ndr_push_GUID(ndr_push &ndr, int pass, const GUID &guid);
ndr_error_code ndr_pull_GUID(ndr_pull &ndr, int pass, GUID &guid);
struct ndr_print;
ndr_error_code ndr_push_policy_handle(ndr_push &ndr, int pass, const policy_handle &handle);
ndr_error_code ndr_pull_policy_handle(ndr_pull &ndr, int pass, policy_handle &handle);
void ndr_print_policy_handle(ndr_print &ndr, const char *name, const policy_handle &handle);
