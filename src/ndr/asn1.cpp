#include "ndr/asn1.h"

#include "ndr/ber_oid.h"

static constexpr size_t MAX_OPEN_TAGS = 128;

// ---- writing

bool asn1_write(asn1_data &asn1, std::span<const uint8_t> octets) {
    if (!asn1.has_error)
        data_blob_append(asn1.own, octets);
    return !asn1.has_error;
}

bool asn1_write_uint8(asn1_data &asn1, uint8_t octet) { return asn1_write(asn1, {&octet, 1}); }

bool asn1_write_LDAPString(asn1_data &asn1, std::string_view text) {
    return asn1_write(asn1, bytes_of(text));
}

bool asn1_push_tag(asn1_data &asn1, uint8_t tag) {
    asn1.has_error |= asn1.tags.size() == MAX_OPEN_TAGS;
    if (!asn1_write_uint8(asn1, tag))
        return false;
    asn1.tags.push_back({asn1.own.size(), 0});
    return true;
}

// The length goes before the content only now that it is known.
bool asn1_pop_tag(asn1_data &asn1) {
    asn1.has_error |= asn1.tags.empty();
    if (asn1.has_error)
        return false;
    const auto start = asn1.own.begin() + ptrdiff_t(asn1.tags.back().start);
    const auto length = uint32_t(asn1.own.end() - start);
    asn1.tags.pop_back();
    uint8_t octets[5], count = 0;
    if (length >= 0x80) {
        const int more = length > 0xFFFFFF ? 4 : length > 0xFFFF ? 3 : length > 0xFF ? 2 : 1;
        octets[count++] = uint8_t(0x80 + more);
        for (int shift = 8 * (more - 1); shift > 0; shift -= 8)
            octets[count++] = uint8_t(length >> shift);
    }
    octets[count++] = uint8_t(length);
    asn1.own.insert(start, octets, octets + count);
    return true;
}

static bool write_element(asn1_data &asn1, uint8_t tag, std::span<const uint8_t> octets) {
    return asn1_push_tag(asn1, tag) && asn1_write(asn1, octets) && asn1_pop_tag(asn1);
}

// As few octets as keep the sign.
bool asn1_write_implicit_Integer(asn1_data &asn1, int32_t value) {
    int shift = 24;
    while (shift > 0 && value >> (shift - 1) == (value < 0 ? -1 : 0))
        shift -= 8;
    for (; shift >= 0; shift -= 8)
        asn1_write_uint8(asn1, uint8_t(value >> shift));
    return !asn1.has_error;
}

bool asn1_write_Integer(asn1_data &asn1, int32_t value) {
    return asn1_push_tag(asn1, BER_INTEGER) && asn1_write_implicit_Integer(asn1, value) &&
           asn1_pop_tag(asn1);
}

bool asn1_write_enumerated(asn1_data &asn1, int32_t value) {
    const auto octet = uint8_t(value);
    return write_element(asn1, BER_ENUMERATED, {&octet, 1});
}

static bool write_truth(asn1_data &asn1, uint8_t tag, bool value) {
    const uint8_t octet = value ? 0xFF : 0;
    return write_element(asn1, tag, {&octet, 1});
}
bool asn1_write_BOOLEAN(asn1_data &asn1, bool value) {
    return write_truth(asn1, BER_BOOLEAN, value);
}
bool asn1_write_BOOLEAN_context(asn1_data &asn1, bool value, int context) {
    return write_truth(asn1, ber_context_simple(context), value);
}

bool asn1_write_OctetString(asn1_data &asn1, std::span<const uint8_t> octets) {
    return write_element(asn1, BER_OCTET_STRING, octets);
}
bool asn1_write_GeneralString(asn1_data &asn1, std::string_view text) {
    return write_element(asn1, BER_GENERAL_STRING, bytes_of(text));
}
bool asn1_write_ContextSimple(asn1_data &asn1, int context, std::span<const uint8_t> octets) {
    return write_element(asn1, ber_context_simple(context), octets);
}

bool asn1_write_BitString(asn1_data &asn1, std::span<const uint8_t> octets, uint8_t padding) {
    return asn1_push_tag(asn1, BER_BIT_STRING) && asn1_write_uint8(asn1, padding) &&
           asn1_write(asn1, octets) && asn1_pop_tag(asn1);
}

bool asn1_write_OID(asn1_data &asn1, const std::string &oid) {
    DATA_BLOB octets;
    asn1.has_error |= !ber_write_OID_String(octets, oid);
    return write_element(asn1, BER_OID, octets);
}

bool asn1_blob(const asn1_data &asn1, DATA_BLOB &blob) {
    if (asn1.has_error || !asn1.tags.empty())
        return false;
    blob = asn1.own;
    return true;
}

// ---- reading

bool asn1_load(asn1_data &asn1, std::span<const uint8_t> octets) {
    DATA_BLOB copy(octets.begin(), octets.end()); // they may lie in the old one
    asn1 = {};
    asn1.own = std::move(copy);
    asn1.data = asn1.own;
    return true;
}

void asn1_load_nocopy(asn1_data &asn1, std::span<const uint8_t> octets) {
    asn1 = {};
    asn1.data = octets;
}

bool asn1_peek(asn1_data &asn1, std::span<uint8_t> octets) {
    if (asn1.has_error)
        return false;
    if (octets.size() > asn1.data.size() - asn1.offset) {
        asn1.offset = asn1.data.size();
        return false;
    }
    std::ranges::copy(asn1.data.subspan(asn1.offset, octets.size()), octets.begin());
    return true;
}

bool asn1_peek_uint8(asn1_data &asn1, uint8_t &octet) { return asn1_peek(asn1, {&octet, 1}); }

bool asn1_peek_tag(asn1_data &asn1, uint8_t tag) {
    uint8_t octet;
    return asn1_tag_remaining(asn1) > 0 && asn1_peek_uint8(asn1, octet) && octet == tag;
}

bool asn1_read(asn1_data &asn1, std::span<uint8_t> octets) {
    asn1.has_error |= !asn1_peek(asn1, octets);
    if (!asn1.has_error)
        asn1.offset += octets.size();
    return !asn1.has_error;
}

bool asn1_read_uint8(asn1_data &asn1, uint8_t &octet) { return asn1_read(asn1, {&octet, 1}); }

bool asn1_start_tag(asn1_data &asn1, uint8_t tag) {
    uint8_t octet, size;
    asn1.has_error |= asn1.tags.size() == MAX_OPEN_TAGS;
    if (asn1_read_uint8(asn1, octet) && octet != tag)
        asn1.has_error = true;
    if (!asn1_read_uint8(asn1, size))
        return false;
    uint32_t length = size;
    if (size & 0x80) { // one octet follows in any case, so 80 reads like 81
        length = 0;
        for (int more = std::max(size & 0x7F, 1); more > 0; more--) {
            if (!asn1_read_uint8(asn1, octet))
                return false;
            length = length << 8 | octet;
        }
    }
    asn1.tags.push_back({asn1.offset, length});
    return asn1_tag_remaining(asn1) >= 0;
}

int64_t asn1_tag_remaining(asn1_data &asn1) {
    asn1.has_error |= asn1.tags.empty();
    if (asn1.has_error)
        return -1;
    const auto [start, length] = asn1.tags.back();
    const int64_t remaining = int64_t{length} - int64_t(asn1.offset - start);
    asn1.has_error = remaining < 0 || uint64_t(remaining) > asn1.data.size() - asn1.offset;
    return asn1.has_error ? -1 : remaining;
}

bool asn1_end_tag(asn1_data &asn1) {
    asn1.has_error |= asn1_tag_remaining(asn1) != 0;
    if (!asn1.has_error)
        asn1.tags.pop_back();
    return !asn1.has_error;
}

bool asn1_read_implicit_Integer(asn1_data &asn1, int32_t &value) {
    uint32_t number = 0;
    for (uint8_t octet; asn1_tag_remaining(asn1) > 0 && asn1_read_uint8(asn1, octet);)
        number = number << 8 | octet;
    value = int32_t(number);
    return !asn1.has_error;
}

static bool read_number(asn1_data &asn1, uint8_t tag, int32_t &value) {
    value = 0;
    return asn1_start_tag(asn1, tag) && asn1_read_implicit_Integer(asn1, value) &&
           asn1_end_tag(asn1);
}
bool asn1_read_Integer(asn1_data &asn1, int32_t &value) {
    return read_number(asn1, BER_INTEGER, value);
}
bool asn1_read_enumerated(asn1_data &asn1, int32_t &value) {
    return read_number(asn1, BER_ENUMERATED, value);
}

static bool read_octet(asn1_data &asn1, uint8_t tag, uint8_t &octet) {
    return asn1_start_tag(asn1, tag) && asn1_read_uint8(asn1, octet) && asn1_end_tag(asn1);
}

bool asn1_check_enumerated(asn1_data &asn1, int32_t expected) {
    uint8_t octet;
    if (read_octet(asn1, BER_ENUMERATED, octet))
        asn1.has_error = octet != expected;
    return !asn1.has_error;
}

static bool read_truth(asn1_data &asn1, uint8_t tag, bool &value) {
    uint8_t octet = 0;
    read_octet(asn1, tag, octet);
    value = octet == 0xFF;
    return !asn1.has_error;
}
bool asn1_read_BOOLEAN(asn1_data &asn1, bool &value) {
    return read_truth(asn1, BER_BOOLEAN, value);
}
bool asn1_read_BOOLEAN_context(asn1_data &asn1, bool &value, int context) {
    return read_truth(asn1, ber_context_simple(context), value);
}
bool asn1_check_BOOLEAN(asn1_data &asn1, bool expected) {
    bool value;
    if (asn1_read_BOOLEAN(asn1, value))
        asn1.has_error = value != expected;
    return !asn1.has_error;
}

// The rest of the open tag, into a container of octets.
static bool read_rest(asn1_data &asn1, auto &out) {
    out.clear();
    const int64_t remaining = asn1_tag_remaining(asn1);
    if (remaining < 0)
        return false;
    const auto octets = asn1.data.subspan(asn1.offset, size_t(remaining));
    out.assign(octets.begin(), octets.end());
    asn1.offset += octets.size();
    return true;
}

static bool read_element(asn1_data &asn1, uint8_t tag, auto &out) {
    out.clear();
    return asn1_start_tag(asn1, tag) && read_rest(asn1, out) && asn1_end_tag(asn1);
}

bool asn1_read_LDAPString(asn1_data &asn1, std::string &text) { return read_rest(asn1, text); }
bool asn1_read_GeneralString(asn1_data &asn1, std::string &text) {
    return read_element(asn1, BER_GENERAL_STRING, text);
}
bool asn1_read_OctetString(asn1_data &asn1, DATA_BLOB &octets) {
    return read_element(asn1, BER_OCTET_STRING, octets);
}
bool asn1_read_ContextSimple(asn1_data &asn1, int context, DATA_BLOB &octets) {
    return read_element(asn1, ber_context_simple(context), octets);
}

bool asn1_read_BitString(asn1_data &asn1, DATA_BLOB &octets, uint8_t &padding) {
    padding = 0;
    if (!read_element(asn1, BER_BIT_STRING, octets))
        return false;
    asn1.has_error = octets.empty(); // the count of unused bits is there in any case
    if (asn1.has_error)
        return false;
    padding = octets[0];
    octets.erase(octets.begin());
    return true;
}

bool asn1_read_OID(asn1_data &asn1, std::string &oid) {
    oid.clear();
    DATA_BLOB octets;
    asn1.has_error |= !read_element(asn1, BER_OID, octets) || !ber_read_OID_String(octets, oid);
    return !asn1.has_error;
}

bool asn1_check_OID(asn1_data &asn1, std::string_view expected) {
    std::string oid;
    asn1.has_error |= !asn1_read_OID(asn1, oid) || oid != expected;
    return !asn1.has_error;
}

NTSTATUS asn1_full_tag(std::span<const uint8_t> blob, uint8_t tag, size_t &packet_size) {
    asn1_data asn1;
    asn1_load_nocopy(asn1, blob);
    if (!asn1_start_tag(asn1, tag))
        return STATUS_MORE_ENTRIES;
    packet_size = asn1.offset + asn1.tags.back().length;
    return NT_STATUS_OK;
}
