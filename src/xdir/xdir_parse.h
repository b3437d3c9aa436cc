#pragma once
// Search filters: text, tree, and what they match.
#include "xdir/xdir_msg.h"

enum xdir_parse_op {
    XDIR_OP_AND = 1,
    XDIR_OP_OR,
    XDIR_OP_NOT,
    XDIR_OP_EQUALITY,
    XDIR_OP_SUBSTRING,
    XDIR_OP_GREATER,
    XDIR_OP_LESS,
    XDIR_OP_PRESENT,
    XDIR_OP_APPROX,
    XDIR_OP_EXTENDED,
};
struct xdir_parse_tree {
    int operation = 0;                            // an xdir_parse_op; 0: no filter
    std::vector<struct xdir_parse_tree> elements; // children of AND and OR, the child of NOT
    std::string attr;                             // may be empty in an extended match
    xdir_val value;
    // Substring: the pieces that must appear in this order.
    bool start_with_wildcard = false, end_with_wildcard = false;
    std::vector<xdir_val> chunks;
    // Extended match.
    bool dn_attributes = false;
    std::optional<std::string> rule_id;
};

// None when the text is no filter or nested more than 100 levels deep. An empty text stands for
// every record.
std::optional<struct xdir_parse_tree> xdir_parse_tree(std::string_view text);
std::optional<std::string> xdir_filter_from_tree(const struct xdir_parse_tree &tree);
void xdir_parse_tree_attr_replace(struct xdir_parse_tree &tree, std::string_view name,
                                  std::string_view new_name);

// Makes a value safe inside a filter text. Whatever comes from outside passes here.
std::string xdir_binary_encode(std::string_view octets);
inline std::string xdir_binary_encode_string(std::string_view text) {
    return xdir_binary_encode(text);
}
std::optional<xdir_val> xdir_binary_decode(std::string_view text);

// 1: the message answers the search, 0: it does not, -1: the filter asks for a match that is not
// supported, which counts as an answer. No base: only the filter decides.
int xdir_match_msg(xdir_context &context, const xdir_message &msg,
                   const struct xdir_parse_tree &tree, const xdir_dn *base, int scope);
