// The pieces write into and read from a record with a sticky error, so most of them do not look at
// each result; whoever closes the message does.
#include "names/ldap_message.h"

#include "names/ldap_filter.h"

#include <algorithm>

// ---- pieces

static void write_text(asn1_data &asn1, std::string_view text) {
    asn1_write_OctetString(asn1, bytes_of(text));
}

bool asn1_read_OctetString_hmem(asn1_data &asn1, std::string &text) {
    return asn1_start_tag(asn1, BER_OCTET_STRING) && asn1_read_LDAPString(asn1, text) &&
           asn1_end_tag(asn1);
}

// An element that may be missing.
static void write_optional(asn1_data &asn1, int context, const auto &value) {
    if (!value)
        return;
    if constexpr (requires { bytes_of(*value); })
        asn1_write_ContextSimple(asn1, context, bytes_of(*value));
    else
        asn1_write_ContextSimple(asn1, context, *value);
}
static void read_optional(asn1_data &asn1, int context, auto &value) {
    value.reset();
    if (!asn1_peek_tag(asn1, ber_context_simple(context)))
        return;
    DATA_BLOB octets;
    asn1_read_ContextSimple(asn1, context, octets);
    value.emplace(octets.begin(), octets.end());
}

static secret take_secret(DATA_BLOB &octets) {
    secret taken{std::span<const uint8_t>(octets)};
    data_blob_clear_free(octets);
    return taken;
}

static void write_attribute(asn1_data &asn1, const xdir_message_element &attribute) {
    const asn1_pushed sequence(asn1, BER_SEQUENCE);
    write_text(asn1, attribute.name);
    const asn1_pushed set(asn1, BER_SET);
    for (const xdir_val &value : attribute.values)
        write_text(asn1, value);
}

static void read_attribute(asn1_data &asn1, xdir_message_element &attribute) {
    const asn1_started sequence(asn1, BER_SEQUENCE);
    asn1_read_OctetString_hmem(asn1, attribute.name);
    const asn1_started set(asn1, BER_SET);
    while (asn1_peek_tag(asn1, BER_OCTET_STRING))
        asn1_read_OctetString_hmem(asn1, attribute.values.emplace_back());
}

void ldap_decode_attribs_bare(asn1_data &asn1, std::vector<xdir_message_element> &attributes) {
    while (asn1_peek_tag(asn1, BER_SEQUENCE))
        read_attribute(asn1, attributes.emplace_back());
}

// ---- the operations: what stands inside their tags. False: it cannot be written, or it is wrong
// beyond what the error of the record tells.

static bool write(asn1_data &asn1, const ldap_Result &r) {
    asn1_write_enumerated(asn1, r.resultcode);
    write_text(asn1, r.dn);
    write_text(asn1, r.errormessage);
    if (r.referral) {
        const asn1_pushed referral(asn1, ber_context(3));
        write_text(asn1, *r.referral);
    }
    return true;
}
static bool read(asn1_data &asn1, ldap_Result &r) {
    asn1_read_enumerated(asn1, r.resultcode);
    asn1_read_OctetString_hmem(asn1, r.dn);
    asn1_read_OctetString_hmem(asn1, r.errormessage);
    if (asn1_peek_tag(asn1, ber_context(3))) {
        const asn1_started referral(asn1, ber_context(3));
        asn1_read_OctetString_hmem(asn1, r.referral.emplace());
    }
    return true;
}

static bool write(asn1_data &asn1, const ldap_BindRequest &r) {
    asn1_write_Integer(asn1, r.version);
    write_text(asn1, r.dn);
    if (r.mechanism == r.SIMPLE)
        return asn1_write_ContextSimple(asn1, 0, r.password.bytes());
    if (r.mechanism != r.SASL)
        return false;
    const asn1_pushed sasl(asn1, ber_context(3));
    write_text(asn1, r.sasl_mechanism);
    if (r.sasl_secblob)
        asn1_write_OctetString(asn1, r.sasl_secblob->bytes());
    return true;
}
static bool read(asn1_data &asn1, ldap_BindRequest &r) {
    asn1_read_Integer(asn1, r.version);
    asn1_read_OctetString_hmem(asn1, r.dn);
    DATA_BLOB octets;
    if (asn1_peek_tag(asn1, ber_context_simple(0))) {
        r.mechanism = r.SIMPLE;
        asn1_read_ContextSimple(asn1, 0, octets);
        r.password = take_secret(octets);
        return true;
    }
    if (!asn1_peek_tag(asn1, ber_context(3)))
        return false;
    r.mechanism = r.SASL;
    const asn1_started sasl(asn1, ber_context(3));
    asn1_read_OctetString_hmem(asn1, r.sasl_mechanism);
    if (asn1_peek_tag(asn1, BER_OCTET_STRING)) {
        asn1_read_OctetString(asn1, octets);
        r.sasl_secblob = take_secret(octets);
    }
    return true;
}

static bool write(asn1_data &asn1, const ldap_BindResponse &r) {
    write(asn1, r.response);
    write_optional(asn1, 7, r.SASL_secblob);
    return true;
}
static bool read(asn1_data &asn1, ldap_BindResponse &r) {
    read(asn1, r.response);
    read_optional(asn1, 7, r.SASL_secblob);
    return true;
}

static bool write(asn1_data &, const ldap_UnbindRequest &) { return true; }
static bool read(asn1_data &, ldap_UnbindRequest &) { return true; }

static bool write(asn1_data &asn1, const ldap_SearchRequest &r) {
    write_text(asn1, r.basedn);
    asn1_write_enumerated(asn1, r.scope);
    asn1_write_enumerated(asn1, r.deref);
    asn1_write_Integer(asn1, int32_t(r.sizelimit));
    asn1_write_Integer(asn1, int32_t(r.timelimit));
    asn1_write_BOOLEAN(asn1, r.attributesonly);
    if (!ldap_encode_filter(asn1, r.tree))
        return false;
    const asn1_pushed attributes(asn1, BER_SEQUENCE);
    for (const std::string &attribute : r.attributes)
        write_text(asn1, attribute);
    return true;
}
static bool read(asn1_data &asn1, ldap_SearchRequest &r) {
    asn1_read_OctetString_hmem(asn1, r.basedn);
    asn1_read_enumerated(asn1, r.scope);
    asn1_read_enumerated(asn1, r.deref);
    int32_t sizelimit, timelimit;
    asn1_read_Integer(asn1, sizelimit);
    asn1_read_Integer(asn1, timelimit);
    r.sizelimit = uint32_t(sizelimit);
    r.timelimit = uint32_t(timelimit);
    asn1_read_BOOLEAN(asn1, r.attributesonly);
    auto tree = ldap_decode_filter(asn1);
    if (!tree)
        return false;
    r.tree = std::move(*tree);
    const asn1_started attributes(asn1, BER_SEQUENCE);
    while (asn1_tag_remaining(asn1) > 0)
        asn1_read_OctetString_hmem(asn1, r.attributes.emplace_back());
    return true;
}

static bool write(asn1_data &asn1, const ldap_SearchResEntry &r) {
    write_text(asn1, r.dn);
    const asn1_pushed attributes(asn1, BER_SEQUENCE);
    for (const xdir_message_element &attribute : r.attributes)
        write_attribute(asn1, attribute);
    return true;
}
static bool read(asn1_data &asn1, ldap_SearchResEntry &r) {
    asn1_read_OctetString_hmem(asn1, r.dn);
    const asn1_started attributes(asn1, BER_SEQUENCE);
    ldap_decode_attribs_bare(asn1, r.attributes);
    return true;
}

static bool write(asn1_data &asn1, const ldap_ModifyRequest &r) {
    write_text(asn1, r.dn);
    const asn1_pushed mods(asn1, BER_SEQUENCE);
    for (const ldap_mod &mod : r.mods) {
        const asn1_pushed sequence(asn1, BER_SEQUENCE);
        asn1_write_enumerated(asn1, mod.type);
        write_attribute(asn1, mod.attrib);
    }
    return true;
}
static bool read(asn1_data &asn1, ldap_ModifyRequest &r) {
    asn1_read_OctetString_hmem(asn1, r.dn);
    const asn1_started mods(asn1, BER_SEQUENCE);
    while (asn1_tag_remaining(asn1) > 0) {
        ldap_mod &mod = r.mods.emplace_back();
        const asn1_started sequence(asn1, BER_SEQUENCE);
        asn1_read_enumerated(asn1, mod.type);
        read_attribute(asn1, mod.attrib);
    }
    return true;
}

static bool write(asn1_data &asn1, const ldap_DelRequest &r) {
    return asn1_write_LDAPString(asn1, r.dn);
}
static bool read(asn1_data &asn1, ldap_DelRequest &r) { return asn1_read_LDAPString(asn1, r.dn); }

static bool write(asn1_data &asn1, const ldap_ModifyDNRequest &r) {
    write_text(asn1, r.dn);
    write_text(asn1, r.newrdn);
    asn1_write_BOOLEAN(asn1, r.deleteolddn);
    write_optional(asn1, 0, r.newsuperior);
    return true;
}
static bool read(asn1_data &asn1, ldap_ModifyDNRequest &r) {
    asn1_read_OctetString_hmem(asn1, r.dn);
    asn1_read_OctetString_hmem(asn1, r.newrdn);
    asn1_read_BOOLEAN(asn1, r.deleteolddn);
    read_optional(asn1, 0, r.newsuperior);
    return true;
}

static bool write(asn1_data &asn1, const ldap_CompareRequest &r) {
    write_text(asn1, r.dn);
    const asn1_pushed assertion(asn1, BER_SEQUENCE);
    write_text(asn1, r.attribute);
    asn1_write_OctetString(asn1, r.value);
    return true;
}
static bool read(asn1_data &asn1, ldap_CompareRequest &r) {
    asn1_read_OctetString_hmem(asn1, r.dn);
    const asn1_started assertion(asn1, BER_SEQUENCE);
    asn1_read_OctetString_hmem(asn1, r.attribute);
    asn1_read_OctetString(asn1, r.value);
    return true;
}

static bool write(asn1_data &asn1, const ldap_AbandonRequest &r) {
    return asn1_write_implicit_Integer(asn1, r.messageid);
}
static bool read(asn1_data &asn1, ldap_AbandonRequest &r) {
    return asn1_read_implicit_Integer(asn1, r.messageid);
}

static bool write(asn1_data &asn1, const ldap_SearchResRef &r) {
    write_text(asn1, r.referral);
    return true;
}
static bool read(asn1_data &asn1, ldap_SearchResRef &r) {
    return asn1_read_OctetString_hmem(asn1, r.referral);
}

static bool write(asn1_data &asn1, const ldap_ExtendedRequest &r) {
    asn1_write_ContextSimple(asn1, 0, bytes_of(r.oid));
    write_optional(asn1, 1, r.value);
    return true;
}
static bool read(asn1_data &asn1, ldap_ExtendedRequest &r) {
    std::optional<std::string> oid;
    read_optional(asn1, 0, oid);
    read_optional(asn1, 1, r.value);
    r.oid = oid.value_or("");
    return oid.has_value();
}

static bool write(asn1_data &asn1, const ldap_ExtendedResponse &r) {
    write(asn1, r.response);
    write_optional(asn1, 10, r.oid);
    write_optional(asn1, 11, r.value);
    return true;
}
static bool read(asn1_data &asn1, ldap_ExtendedResponse &r) {
    read(asn1, r.response);
    read_optional(asn1, 10, r.oid);
    read_optional(asn1, 11, r.value);
    return true;
}

namespace {

struct operation {
    ldap_request_tag type;
    uint8_t tag;
    bool (*write)(asn1_data &asn1, const ldap_message &message);
    bool (*read)(asn1_data &asn1, ldap_message &message);
};

template <class Body> constexpr operation with(ldap_request_tag type, uint8_t tag) {
    return {type, tag,
            [](asn1_data &asn1, const ldap_message &message) {
                const Body *body = std::get_if<Body>(&message.r);
                return body && write(asn1, *body);
            },
            [](asn1_data &asn1, ldap_message &message) {
                return read(asn1, message.r.emplace<Body>());
            }};
}

} // namespace

static constexpr operation operations[] = {
    with<ldap_BindRequest>(LDAP_TAG_BindRequest, ber_application(0)),
    with<ldap_BindResponse>(LDAP_TAG_BindResponse, ber_application(1)),
    with<ldap_UnbindRequest>(LDAP_TAG_UnbindRequest, ber_application_simple(2)),
    with<ldap_SearchRequest>(LDAP_TAG_SearchRequest, ber_application(3)),
    with<ldap_SearchResEntry>(LDAP_TAG_SearchResultEntry, ber_application(4)),
    with<ldap_Result>(LDAP_TAG_SearchResultDone, ber_application(5)),
    with<ldap_ModifyRequest>(LDAP_TAG_ModifyRequest, ber_application(6)),
    with<ldap_Result>(LDAP_TAG_ModifyResponse, ber_application(7)),
    with<ldap_SearchResEntry>(LDAP_TAG_AddRequest, ber_application(8)),
    with<ldap_Result>(LDAP_TAG_AddResponse, ber_application(9)),
    with<ldap_DelRequest>(LDAP_TAG_DelRequest, ber_application_simple(10)),
    with<ldap_Result>(LDAP_TAG_DelResponse, ber_application(11)),
    with<ldap_ModifyDNRequest>(LDAP_TAG_ModifyDNRequest, ber_application(12)),
    with<ldap_Result>(LDAP_TAG_ModifyDNResponse, ber_application(13)),
    with<ldap_CompareRequest>(LDAP_TAG_CompareRequest, ber_application(14)),
    with<ldap_Result>(LDAP_TAG_CompareResponse, ber_application(15)),
    with<ldap_AbandonRequest>(LDAP_TAG_AbandonRequest, ber_application_simple(16)),
    with<ldap_SearchResRef>(LDAP_TAG_SearchResultReference, ber_application(19)),
    with<ldap_ExtendedRequest>(LDAP_TAG_ExtendedRequest, ber_application(23)),
    with<ldap_ExtendedResponse>(LDAP_TAG_ExtendedResponse, ber_application(24)),
};

// ---- controls

static const ldap_control_handler *handler_of(const ldap_control_handlers *handlers,
                                              const std::string &oid) {
    if (!handlers)
        return nullptr;
    const auto found = std::ranges::find(*handlers, oid, &ldap_control_handler::oid);
    return found == handlers->end() ? nullptr : &*found;
}

static bool write_control(asn1_data &asn1, const xdir_control &control,
                          const ldap_control_handlers *handlers) {
    const ldap_control_handler *handler = handler_of(handlers, control.oid);
    if (!handler)
        return false;
    if (!handler->encode)
        return !control.critical;
    DATA_BLOB value;
    if (!handler->encode(control.data, value))
        return false;
    const asn1_pushed sequence(asn1, BER_SEQUENCE);
    write_text(asn1, control.oid);
    if (control.critical)
        asn1_write_BOOLEAN(asn1, true);
    if (control.data.has_value())
        asn1_write_OctetString(asn1, value);
    return true;
}

static void read_control(asn1_data &asn1, xdir_control &control, DATA_BLOB &value) {
    const asn1_started sequence(asn1, BER_SEQUENCE);
    asn1_read_OctetString_hmem(asn1, control.oid);
    if (asn1_peek_tag(asn1, BER_BOOLEAN))
        asn1_read_BOOLEAN(asn1, control.critical);
    if (asn1_peek_tag(asn1, BER_OCTET_STRING))
        asn1_read_OctetString(asn1, value);
}

// Of those that nobody understands only the critical ones are kept.
static void read_controls(asn1_data &asn1, ldap_message &message,
                          const ldap_control_handlers *handlers) {
    const asn1_started controls(asn1, ber_context(0));
    while (asn1_peek_tag(asn1, BER_SEQUENCE)) {
        xdir_control control;
        DATA_BLOB value;
        read_control(asn1, control, value);
        const ldap_control_handler *handler = handler_of(handlers, control.oid);
        const bool decoded =
            !handlers || (handler && handler->decode && handler->decode(value, control.data));
        if (!decoded)
            control.data.reset();
        if (decoded || control.critical) {
            message.controls.push_back(std::move(control));
            message.controls_decoded.push_back(decoded);
        }
    }
}

// ---- whole messages

bool ldap_encode(const ldap_message &message, DATA_BLOB &blob,
                 const ldap_control_handlers *handlers) {
    const auto found = std::ranges::find(operations, message.type, &operation::type);
    if (found == std::end(operations))
        return false;
    asn1_data asn1;
    asn1_push_tag(asn1, BER_SEQUENCE);
    asn1_write_Integer(asn1, message.messageid);
    asn1_push_tag(asn1, found->tag);
    if (!found->write(asn1, message))
        return false;
    asn1_pop_tag(asn1);
    if (!message.controls.empty()) {
        asn1_push_tag(asn1, ber_context(0));
        for (const xdir_control &control : message.controls)
            if (!write_control(asn1, control, handlers))
                return false;
        asn1_pop_tag(asn1);
    }
    asn1_pop_tag(asn1);
    return asn1_blob(asn1, blob);
}

NTSTATUS ldap_decode(asn1_data &asn1, ldap_message &message,
                     const ldap_control_handlers *handlers) {
    message = {};
    uint8_t tag;
    asn1_start_tag(asn1, BER_SEQUENCE);
    asn1_read_Integer(asn1, message.messageid);
    if (!asn1_peek_uint8(asn1, tag))
        return LDAP_PROTOCOL_ERROR;
    const auto found = std::ranges::find(operations, tag, &operation::tag);
    if (found == std::end(operations))
        return LDAP_PROTOCOL_ERROR;
    message.type = found->type;
    asn1_start_tag(asn1, tag);
    if (!found->read(asn1, message))
        return LDAP_PROTOCOL_ERROR;
    asn1_end_tag(asn1);
    if (asn1_peek_tag(asn1, ber_context(0)))
        read_controls(asn1, message, handlers);
    asn1_end_tag(asn1);
    return asn1.has_error || !asn1.tags.empty() ? LDAP_PROTOCOL_ERROR : NT_STATUS_OK;
}
