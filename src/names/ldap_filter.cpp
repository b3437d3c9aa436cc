#include "names/ldap_filter.h"

#include "names/ldap_message.h"
#include "ndr/ndr_describe.h"

// Tags of a filter; the lower five bits tell the choice.
enum : uint8_t {
    TAG_AND = 0xA0,
    TAG_OR = 0xA1,
    TAG_NOT = 0xA2,
    TAG_SUBSTRING = 0xA4,
    TAG_PRESENT = 0x87,
    TAG_EXTENDED = 0xA9,
};
enum { INITIAL, ANY, FINAL }; // pieces of a substring match

static constexpr struct {
    int operation;
    uint8_t tag;
} comparisons[] = {{XDIR_OP_EQUALITY, 0xA3},
                   {XDIR_OP_GREATER, 0xA5},
                   {XDIR_OP_LESS, 0xA6},
                   {XDIR_OP_APPROX, 0xA8}};

// ---- writing

static bool write_text(asn1_data &asn1, std::string_view text) {
    return asn1_write_OctetString(asn1, bytes_of(text));
}
static bool write_piece(asn1_data &asn1, int context, std::string_view text) {
    return asn1_write_ContextSimple(asn1, context, bytes_of(text));
}

static bool write_substring(asn1_data &asn1, const struct xdir_parse_tree &tree) {
    if (!tree.start_with_wildcard && tree.chunks.empty())
        return false;
    asn1_push_tag(asn1, TAG_SUBSTRING);
    write_text(asn1, tree.attr);
    asn1_push_tag(asn1, BER_SEQUENCE);
    for (size_t i = 0; i < tree.chunks.size(); i++) {
        const bool first = i == 0 && !tree.start_with_wildcard;
        const bool last = i + 1 == tree.chunks.size() && !tree.end_with_wildcard;
        write_piece(asn1, first ? INITIAL : last ? FINAL : ANY, tree.chunks[i]);
    }
    return asn1_pop_tag(asn1) && asn1_pop_tag(asn1);
}

static bool write_extended(asn1_data &asn1, const struct xdir_parse_tree &tree) {
    asn1_push_tag(asn1, TAG_EXTENDED);
    if (tree.rule_id)
        write_piece(asn1, 1, *tree.rule_id);
    if (!tree.attr.empty())
        write_piece(asn1, 2, tree.attr);
    write_piece(asn1, 3, tree.value);
    write_piece(asn1, 4, {tree.dn_attributes ? "\1" : "\0", 1});
    return asn1_pop_tag(asn1);
}

bool ldap_encode_filter(asn1_data &asn1, const struct xdir_parse_tree &tree) {
    switch (tree.operation) {
    case XDIR_OP_AND:
    case XDIR_OP_OR:
    case XDIR_OP_NOT:
        if (!asn1_push_tag(asn1, uint8_t(TAG_AND + tree.operation - XDIR_OP_AND)))
            return false;
        for (const auto &element : tree.elements)
            if (!ldap_encode_filter(asn1, element))
                return false;
        return asn1_pop_tag(asn1);
    case XDIR_OP_SUBSTRING:
        return write_substring(asn1, tree);
    case XDIR_OP_PRESENT:
        return asn1_push_tag(asn1, TAG_PRESENT) && asn1_write_LDAPString(asn1, tree.attr) &&
               asn1_pop_tag(asn1);
    case XDIR_OP_EXTENDED:
        return write_extended(asn1, tree);
    }
    for (const auto &[operation, tag] : comparisons)
        if (operation == tree.operation)
            return asn1_push_tag(asn1, tag) && write_text(asn1, tree.attr) &&
                   write_text(asn1, tree.value) && asn1_pop_tag(asn1);
    return false;
}

// ---- reading

static bool read_piece(asn1_data &asn1, int context, std::string &text) {
    return asn1_start_tag(asn1, ber_context_simple(context)) && asn1_read_LDAPString(asn1, text) &&
           asn1_end_tag(asn1);
}

// The first piece comes first, the last one last; of several last ones the last counts.
static bool read_chunks(asn1_data &asn1, struct xdir_parse_tree &tree) {
    tree.start_with_wildcard = tree.end_with_wildcard = true;
    while (asn1_tag_remaining(asn1) > 0) {
        uint8_t tag;
        std::string piece;
        if (!asn1_peek_uint8(asn1, tag) || (tag & 0x1F) > FINAL ||
            !read_piece(asn1, tag & 0x1F, piece))
            return false;
        const int kind = tag & 0x1F;
        if ((kind == INITIAL && !tree.chunks.empty()) || (kind == ANY && !tree.end_with_wildcard))
            return false;
        if (!tree.end_with_wildcard)
            tree.chunks.pop_back();
        tree.chunks.push_back(std::move(piece));
        if (kind == INITIAL)
            tree.start_with_wildcard = false;
        if (kind == FINAL)
            tree.end_with_wildcard = false;
    }
    return !asn1.has_error;
}

static bool read_extended(asn1_data &asn1, struct xdir_parse_tree &tree) {
    std::optional<std::string> attr;
    if (asn1_peek_tag(asn1, ber_context_simple(1)))
        read_piece(asn1, 1, tree.rule_id.emplace());
    if (asn1_peek_tag(asn1, ber_context_simple(2)))
        read_piece(asn1, 2, attr.emplace());
    read_piece(asn1, 3, tree.value);
    if (asn1_peek_tag(asn1, ber_context_simple(4))) {
        uint8_t octet = 0;
        asn1_start_tag(asn1, ber_context_simple(4));
        asn1_read_uint8(asn1, octet);
        asn1_end_tag(asn1);
        tree.dn_attributes = octet != 0;
    }
    tree.operation = tree.rule_id ? XDIR_OP_EXTENDED : XDIR_OP_EQUALITY;
    tree.attr = attr.value_or("*");
    return !asn1.has_error && (tree.rule_id || attr);
}

// What stands inside the filter's own tag.
static bool read_content(asn1_data &asn1, uint8_t tag, struct xdir_parse_tree &tree) {
    switch (tag) {
    case TAG_AND:
    case TAG_OR:
    case TAG_NOT:
        tree.operation = XDIR_OP_AND + tag - TAG_AND;
        while (asn1_tag_remaining(asn1) > 0) {
            auto element = ldap_decode_filter(asn1);
            if (!element)
                return false;
            tree.elements.push_back(std::move(*element));
        }
        return tag != TAG_NOT || tree.elements.size() == 1;
    case TAG_SUBSTRING:
        tree.operation = XDIR_OP_SUBSTRING;
        return asn1_read_OctetString_hmem(asn1, tree.attr) && asn1_start_tag(asn1, BER_SEQUENCE) &&
               read_chunks(asn1, tree) && asn1_end_tag(asn1);
    case TAG_PRESENT:
        tree.operation = XDIR_OP_PRESENT;
        return asn1_read_LDAPString(asn1, tree.attr);
    case TAG_EXTENDED:
        return read_extended(asn1, tree);
    }
    for (const auto &comparison : comparisons)
        if (comparison.tag == tag) {
            tree.operation = comparison.operation;
            return asn1_read_OctetString_hmem(asn1, tree.attr) &&
                   asn1_read_OctetString_hmem(asn1, tree.value);
        }
    return false;
}

std::optional<struct xdir_parse_tree> ldap_decode_filter(asn1_data &asn1) {
    uint8_t tag;
    struct xdir_parse_tree tree;
    if (!asn1_peek_uint8(asn1, tag) || !asn1_start_tag(asn1, tag) ||
        !read_content(asn1, tag, tree) || !asn1_end_tag(asn1))
        return {};
    return tree;
}

// ---- values

static std::string escape(const auto &value) {
    DATA_BLOB blob;
    if (ndr_push_struct_blob(blob, value, ndr_put_described) != NDR_ERR_SUCCESS)
        return {};
    return xdir_binary_encode({reinterpret_cast<const char *>(blob.data()), blob.size()});
}

std::string ldap_encode_ndr_uint32(uint32_t value) { return escape(value); }
std::string ldap_encode_ndr_dom_sid(const dom_sid &sid) { return escape(sid); }
std::string ldap_encode_ndr_GUID(const GUID &guid) { return escape(guid); }

NTSTATUS ldap_decode_ndr_GUID(const xdir_val &value, GUID &guid) {
    return ndr_map_error2ntstatus(ndr_pull_struct_blob(bytes_of(value), guid));
}
