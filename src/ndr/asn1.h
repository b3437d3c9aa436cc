#pragma once
// BER, as far as SPNEGO and LDAP need it: tags of one octet, lengths of 32 bits. An error sticks:
// from then on nothing is read or written. So a whole shape may be gone through without a look at
// each result, and has_error be asked at its end.
#include "base/data_blob.h"
#include "base/ntstatus.h"

#include <string>

struct asn1_data {
    DATA_BLOB own;                 // what was written, or a copy of what is read
    std::span<const uint8_t> data; // what is read
    size_t offset = 0;             // of the next octet to read
    bool has_error = false;
    struct nesting {
        size_t start;
        uint32_t length;
    };
    std::vector<nesting> tags; // the open ones

    asn1_data() = default;
    asn1_data(asn1_data &&) = default; // no copies: data may point into own
    asn1_data &operator=(asn1_data &&) = default;
};

enum : uint8_t {
    BER_BOOLEAN = 0x01,
    BER_INTEGER,
    BER_BIT_STRING,
    BER_OCTET_STRING,
    BER_OID = 0x06,
    BER_ENUMERATED = 0x0A,
    BER_GENERAL_STRING = 0x1B,
    BER_SEQUENCE = 0x30,
    BER_SET,
};
constexpr uint8_t ber_application(int n) { return uint8_t(0x60 + n); }
constexpr uint8_t ber_application_simple(int n) { return uint8_t(0x40 + n); }
constexpr uint8_t ber_context(int n) { return uint8_t(0xA0 + n); }
constexpr uint8_t ber_context_simple(int n) { return uint8_t(0x80 + n); }

// ---- writing

bool asn1_write(asn1_data &asn1, std::span<const uint8_t> octets);
bool asn1_write_uint8(asn1_data &asn1, uint8_t octet);
bool asn1_write_LDAPString(asn1_data &asn1, std::string_view text); // without a tag
bool asn1_push_tag(asn1_data &asn1, uint8_t tag);                   // at most 128 open ones
bool asn1_pop_tag(asn1_data &asn1);
bool asn1_write_implicit_Integer(asn1_data &asn1, int32_t value); // without a tag
bool asn1_write_Integer(asn1_data &asn1, int32_t value);
bool asn1_write_enumerated(asn1_data &asn1, int32_t value); // its lowest 8 bits
bool asn1_write_BOOLEAN(asn1_data &asn1, bool value);
bool asn1_write_BOOLEAN_context(asn1_data &asn1, bool value, int context);
bool asn1_write_OctetString(asn1_data &asn1, std::span<const uint8_t> octets);
bool asn1_write_GeneralString(asn1_data &asn1, std::string_view text);
bool asn1_write_ContextSimple(asn1_data &asn1, int context, std::span<const uint8_t> octets);
bool asn1_write_BitString(asn1_data &asn1, std::span<const uint8_t> octets, uint8_t padding);
bool asn1_write_OID(asn1_data &asn1, const std::string &oid);
bool asn1_blob(const asn1_data &asn1, DATA_BLOB &blob); // false after an error or with an open tag

// ---- reading

bool asn1_load(asn1_data &asn1, std::span<const uint8_t> octets);        // copies them
void asn1_load_nocopy(asn1_data &asn1, std::span<const uint8_t> octets); // they must stay

// The octets that come next. Where there are too few the rest counts as read, so that whoever asked
// can tell an end from a malformed element; only reading on is an error.
bool asn1_peek(asn1_data &asn1, std::span<uint8_t> octets);
bool asn1_peek_uint8(asn1_data &asn1, uint8_t &octet);
bool asn1_peek_tag(asn1_data &asn1, uint8_t tag); // false at the end of the open tag

bool asn1_read(asn1_data &asn1, std::span<uint8_t> octets);
bool asn1_read_uint8(asn1_data &asn1, uint8_t &octet);
bool asn1_start_tag(asn1_data &asn1, uint8_t tag); // at most 128 open ones
int64_t asn1_tag_remaining(asn1_data &asn1);       // -1: an error
bool asn1_end_tag(asn1_data &asn1);                // an error unless all of it was read
bool asn1_read_implicit_Integer(asn1_data &asn1, int32_t &value); // without a tag or a sign
bool asn1_read_Integer(asn1_data &asn1, int32_t &value);
bool asn1_read_enumerated(asn1_data &asn1, int32_t &value);
bool asn1_check_enumerated(asn1_data &asn1, int32_t expected);
bool asn1_read_BOOLEAN(asn1_data &asn1, bool &value);
bool asn1_read_BOOLEAN_context(asn1_data &asn1, bool &value, int context);
bool asn1_check_BOOLEAN(asn1_data &asn1, bool expected);
bool asn1_read_LDAPString(asn1_data &asn1, std::string &text); // what is left of the open tag
bool asn1_read_GeneralString(asn1_data &asn1, std::string &text);
bool asn1_read_OctetString(asn1_data &asn1, DATA_BLOB &octets);
bool asn1_read_ContextSimple(asn1_data &asn1, int context, DATA_BLOB &octets);
bool asn1_read_BitString(asn1_data &asn1, DATA_BLOB &octets, uint8_t &padding);
bool asn1_read_OID(asn1_data &asn1, std::string &oid);
bool asn1_check_OID(asn1_data &asn1, std::string_view expected);

// Does the blob begin with one whole element of this tag? STATUS_MORE_ENTRIES says no, also when it
// begins with another tag.
NTSTATUS asn1_full_tag(std::span<const uint8_t> blob, uint8_t tag, size_t &packet_size);

// ---- one element, closed at the end of the block. Ask has_error behind that block.

struct asn1_pushed {
    asn1_data &asn1;
    asn1_pushed(asn1_data &a, uint8_t tag) : asn1(a) { asn1_push_tag(a, tag); }
    asn1_pushed(const asn1_pushed &) = delete;
    ~asn1_pushed() { asn1_pop_tag(asn1); }
};
struct asn1_started {
    asn1_data &asn1;
    asn1_started(asn1_data &a, uint8_t tag) : asn1(a) { asn1_start_tag(a, tag); }
    asn1_started(const asn1_started &) = delete;
    ~asn1_started() { asn1_end_tag(asn1); }
};
