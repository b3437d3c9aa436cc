#pragma once
// Search filters as LDAP carries them (RFC 4511), and binary values for filters in text form.
#include "base/dom_sid.h"
#include "base/guid.h"
#include "ndr/asn1.h"
#include "xdir/xdir_parse.h"

bool ldap_encode_filter(asn1_data &asn1, const struct xdir_parse_tree &tree);
std::optional<struct xdir_parse_tree> ldap_decode_filter(asn1_data &asn1);

// Marshalled and escaped.
std::string ldap_encode_ndr_uint32(uint32_t value);
std::string ldap_encode_ndr_dom_sid(const dom_sid &sid);
std::string ldap_encode_ndr_GUID(const GUID &guid);
NTSTATUS ldap_decode_ndr_GUID(const xdir_val &value, GUID &guid);
