// Does a record answer a search?
#include "xdir/xdir_module.h"

#include <algorithm>
#include <cstdlib>

// The number of components tells a child from deeper records: cn=a,dc=x has 2, one more than dc=x,
// so it is one level below. The base itself belongs to its subtree but not to its one level. Any
// scope other than these two is handled as subtree.
static bool match_scope(xdir_context &context, const xdir_dn &dn, const xdir_dn &base, int scope) {
    if (scope == XDIR_SCOPE_BASE)
        return xdir_dn_compare(context, dn, base) == 0;
    if (scope == XDIR_SCOPE_ONELEVEL && dn.components.size() != base.components.size() + 1)
        return false;
    return xdir_dn_compare_base(context, base, dn) == 0;
}

// Does the test hold for any value of the attribute?
template <class Test>
static bool any_value(xdir_context &context, const xdir_message &msg, const std::string &attr,
                      Test test) {
    // A missing attribute gives false whatever the test, so a NOT around it holds.
    const xdir_message_element *element = xdir_msg_find_element(msg, attr);
    if (!element)
        return false;
    const struct xdir_attrib_handler &handler = xdir_attrib_handler(context, element->name);
    return std::any_of(element->values.begin(), element->values.end(),
                       [&](const xdir_val &value) { return test(handler, value); });
}

static bool match_equality(xdir_context &context, const xdir_message &msg,
                           const struct xdir_parse_tree &tree) {
    if (xdir_attr_dn(tree.attr) == 0) {
        // The DN is compared as parsed components, not as text. A value that does not parse, or a
        // record without a DN, gives no match rather than an error.
        auto dn = xdir_dn_explode(tree.value);
        // A folded name need not equal the one that it was made from.
        return dn && msg.dn && xdir_dn_casefold(context, *dn) &&
               xdir_dn_compare(context, *msg.dn, *dn) == 0;
    }
    return any_value(context, msg, tree.attr, [&](auto &handler, const xdir_val &value) {
        return handler.comparison(context, tree.value, value) == 0;
    });
}

static bool match_order(xdir_context &context, const xdir_message &msg,
                        const struct xdir_parse_tree &tree) {
    return any_value(context, msg, tree.attr, [&](auto &handler, const xdir_val &value) {
        // The record's value comes first, so a positive difference means that it is the greater
        // one. One fitting value is enough: with 5 and 12, both >=10 and <=10 hold.
        int difference = handler.comparison(context, value, tree.value);
        return tree.operation == XDIR_OP_GREATER ? difference >= 0 : difference <= 0;
    });
}

// The chunks must appear in this order; a missing wildcard ties the first to the start and the last
// to the end.
static bool match_chunks(xdir_context &context, const struct xdir_attrib_handler &handler,
                         const struct xdir_parse_tree &tree, const xdir_val &value) {
    auto text = handler.canonicalise(context, value);
    if (!text)
        return false;
    // The end of the text used so far, which keeps chunks from overlapping. For dom*n u*s on
    // "domain users", "dom" ends at 3, "n u" at 8 and the first "s" at 9; the loop below moves on
    // to the last "s", and 12 equals the length.
    size_t pos = 0;
    for (const xdir_val &raw : tree.chunks) {
        auto chunk = handler.canonicalise(context, raw);
        if (!chunk)
            return false;
        size_t found = text->find(*chunk, pos);
        bool at_start = &raw == &tree.chunks.front() && !tree.start_with_wildcard;
        if (found == text->npos || (at_start && found != 0))
            return false;
        bool at_end = &raw == &tree.chunks.back() && !tree.end_with_wildcard;
        // A chunk can be empty once canonicalised. It fits at any end, and the loop below would
        // find it at the same place for ever.
        if (at_end && chunk->empty())
            return true;
        pos = found + chunk->size();
        while (at_end && (found = text->find(*chunk, pos)) != text->npos) // the last one counts
            pos = found + chunk->size();
    }
    return tree.end_with_wildcard || pos == text->size();
}

static bool match_substring(xdir_context &context, const xdir_message &msg,
                            const struct xdir_parse_tree &tree) {
    return any_value(context, msg, tree.attr, [&](auto &handler, const xdir_val &value) {
        return match_chunks(context, handler, tree, value);
    });
}

static int match_extended(xdir_context &context, const xdir_message &msg,
                          const struct xdir_parse_tree &tree) {
    const char *unsupported =
        tree.dn_attributes  ? "xdir: dnAttributes extended match not supported yet"
        : !tree.rule_id     ? "xdir: no-rule extended matches not supported yet"
        : tree.attr.empty() ? "xdir: no-attribute extended matches not supported yet"
                            : nullptr;
    if (unsupported) {
        xdir_debug(context, 1, "%s", unsupported);
        return -1;
    }
    // The rule id may be read only because an unset one was turned away above. This rule wants all
    // bits of the filter's value, the other at least one: 12 & 6 is 4, which satisfies only the
    // other.
    bool all_bits = *tree.rule_id == "1.2.840.113556.1.4.803";
    if (!all_bits && *tree.rule_id != "1.2.840.113556.1.4.804") {
        xdir_debug(context, 1, "xdir: unknown extended rule_id %s\n", tree.rule_id->c_str());
        return -1;
    }
    // Base 0 also takes hexadecimal and octal text, and text that is no number counts as 0. A
    // negative number wraps to 64 bits, so its low bits can still be tested.
    uint64_t wanted = strtoull(tree.value.c_str(), nullptr, 0);
    return any_value(context, msg, tree.attr, [&](auto &, const xdir_val &value) {
        uint64_t common = strtoull(value.c_str(), nullptr, 0) & wanted;
        return all_bits ? common == wanted : common != 0;
    });
}

static int match_filter(xdir_context &context, const xdir_message &msg,
                        const struct xdir_parse_tree &tree) {
    // A child's -1 counts as true here; it reaches the caller only when the unsupported test is
    // the whole filter.
    auto matches = [&](const struct xdir_parse_tree &child) {
        return match_filter(context, msg, child) != 0;
    };
    const auto &children = tree.elements;
    switch (tree.operation) {
    case XDIR_OP_AND:
        return std::all_of(children.begin(), children.end(), matches);
    case XDIR_OP_OR:
        return std::any_of(children.begin(), children.end(), matches);
    case XDIR_OP_NOT:
        return std::none_of(children.begin(), children.end(), matches);
    case XDIR_OP_EQUALITY:
        return match_equality(context, msg, tree);
    case XDIR_OP_SUBSTRING:
        return match_substring(context, msg, tree);
    case XDIR_OP_GREATER:
    case XDIR_OP_LESS:
        return match_order(context, msg, tree);
    case XDIR_OP_PRESENT:
        // A DN attribute counts as present without a look at the record.
        return xdir_attr_dn(tree.attr) == 0 || xdir_msg_find_element(msg, tree.attr) != nullptr;
    case XDIR_OP_EXTENDED:
        return match_extended(context, msg, tree);
    }
    return 0; // approximate matches, too
}

// The scope is tested only when there are both a base and a DN in the record; otherwise the filter
// alone decides. Gives 1, 0 or -1 for an unsupported extended match.
int xdir_match_msg(xdir_context &context, const xdir_message &msg,
                   const struct xdir_parse_tree &tree, const xdir_dn *base, int scope) {
    if (base && msg.dn && !match_scope(context, *msg.dn, *base, scope))
        return 0;
    return match_filter(context, msg, tree);
}
