#pragma once
// Messages of LDAP version 3 (RFC 4511): all operations but the intermediate response.
#include "base/secret.h"
#include "ndr/asn1.h"
#include "xdir/xdir.h"
#include "xdir/xdir_parse.h"

#include <any>
#include <variant>

constexpr NTSTATUS NT_STATUS_LDAP(uint32_t result_code) {
    return NTSTATUS(0xF2000000 + result_code);
}
inline constexpr NTSTATUS LDAP_OPERATIONS_ERROR = NT_STATUS_LDAP(1);
inline constexpr NTSTATUS LDAP_PROTOCOL_ERROR = NT_STATUS_LDAP(2);

enum ldap_request_tag : uint8_t { // the operations
    LDAP_TAG_BindRequest = 0,
    LDAP_TAG_BindResponse = 1,
    LDAP_TAG_UnbindRequest = 2,
    LDAP_TAG_SearchRequest = 3,
    LDAP_TAG_SearchResultEntry = 4,
    LDAP_TAG_SearchResultDone = 5,
    LDAP_TAG_ModifyRequest = 6,
    LDAP_TAG_ModifyResponse = 7,
    LDAP_TAG_AddRequest = 8,
    LDAP_TAG_AddResponse = 9,
    LDAP_TAG_DelRequest = 10,
    LDAP_TAG_DelResponse = 11,
    LDAP_TAG_ModifyDNRequest = 12,
    LDAP_TAG_ModifyDNResponse = 13,
    LDAP_TAG_CompareRequest = 14,
    LDAP_TAG_CompareResponse = 15,
    LDAP_TAG_AbandonRequest = 16,
    LDAP_TAG_SearchResultReference = 19,
    LDAP_TAG_ExtendedRequest = 23,
    LDAP_TAG_ExtendedResponse = 24,
};

// ---- what they hold

struct ldap_Result { // all responses without a record of their own
    int32_t resultcode = 0;
    std::string dn, errormessage;
    std::optional<std::string> referral;
};
struct ldap_BindRequest {
    int32_t version = 0;
    std::string dn;
    enum : int { SIMPLE = 0, SASL = 3 } mechanism = SIMPLE;
    secret password; // simple
    std::string sasl_mechanism;
    std::optional<secret> sasl_secblob;
};
struct ldap_BindResponse {
    ldap_Result response;
    std::optional<DATA_BLOB> SASL_secblob;
};
struct ldap_UnbindRequest {};
struct ldap_SearchRequest {
    std::string basedn;
    int32_t scope = 0; // the entry itself, those below it, all below it
    int32_t deref = 0; // never, in searching, finding the base, always
    uint32_t timelimit = 0, sizelimit = 0;
    bool attributesonly = false;
    struct xdir_parse_tree tree;
    std::vector<std::string> attributes;
};
struct ldap_SearchResEntry { // also what a request adds
    std::string dn;
    std::vector<xdir_message_element> attributes;
};
struct ldap_SearchResRef {
    std::string referral;
};
struct ldap_mod {
    enum : int32_t { ADD = 0, DELETE = 1, REPLACE = 2 }; // not the flags of the element
    int32_t type = ADD;
    xdir_message_element attrib;
};
struct ldap_ModifyRequest {
    std::string dn;
    std::vector<ldap_mod> mods;
};
struct ldap_DelRequest {
    std::string dn;
};
struct ldap_ModifyDNRequest {
    std::string dn, newrdn;
    bool deleteolddn = false;
    std::optional<std::string> newsuperior;
};
struct ldap_CompareRequest {
    std::string dn, attribute;
    DATA_BLOB value;
};
struct ldap_AbandonRequest {
    int32_t messageid = 0;
};
struct ldap_ExtendedRequest {
    std::string oid;
    std::optional<DATA_BLOB> value;
};
struct ldap_ExtendedResponse {
    ldap_Result response;
    std::optional<std::string> oid;
    std::optional<DATA_BLOB> value;
};

struct ldap_message {
    int32_t messageid = 0;
    ldap_request_tag type = LDAP_TAG_BindRequest;
    std::variant<ldap_BindRequest, ldap_Result, ldap_BindResponse, ldap_UnbindRequest,
                 ldap_SearchRequest, ldap_SearchResEntry, ldap_SearchResRef, ldap_ModifyRequest,
                 ldap_DelRequest, ldap_ModifyDNRequest, ldap_CompareRequest, ldap_AbandonRequest,
                 ldap_ExtendedRequest, ldap_ExtendedResponse>
        r; // that of the type
    std::vector<xdir_control> controls;
    std::vector<bool> controls_decoded; // by the decoder, one for each
};
inline ldap_message new_ldap_message() { return {}; }

// How the values of controls are read and written. Without handlers a message with controls cannot
// be written, and those that come keep no value.
struct ldap_control_handler {
    std::string oid;
    bool (*decode)(std::span<const uint8_t> value, std::any &data) = nullptr;
    bool (*encode)(const std::any &data, DATA_BLOB &value) = nullptr;
};
using ldap_control_handlers = std::vector<ldap_control_handler>;

bool ldap_encode(const ldap_message &message, DATA_BLOB &blob,
                 const ldap_control_handlers *handlers = nullptr);
// Reads the message that comes next. After a failure it is good for nothing.
NTSTATUS ldap_decode(asn1_data &asn1, ldap_message &message,
                     const ldap_control_handlers *handlers = nullptr);
// Does the blob begin with one whole message?
inline NTSTATUS ldap_full_packet(std::span<const uint8_t> blob, size_t &size) {
    return asn1_full_tag(blob, BER_SEQUENCE, size);
}

bool asn1_read_OctetString_hmem(asn1_data &asn1, std::string &text);
// Appends the attributes that come next.
void ldap_decode_attribs_bare(asn1_data &asn1, std::vector<xdir_message_element> &attributes);
