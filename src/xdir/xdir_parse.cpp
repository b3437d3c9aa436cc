// Search filters: text to tree and back.
#include "xdir/xdir_parse.h"

#include "xdir/ascii.h"
#include "xdir/xdir_attributes.h"

#include <algorithm>

// ---- Values inside filter texts ----

std::optional<xdir_val> xdir_binary_decode(std::string_view text) {
    // Turns a backslash and its two hex digits into one byte and copies the rest, so "C:\5cMyFile"
    // gives "C:\MyFile". A backslash without two hex digits behind it, as in "a\4", makes the
    // whole text none.
    xdir_val value;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\') {
            value += text[i];
            continue;
        }
        auto byte = ascii_hex_pair(text.substr(i + 1));
        if (!byte)
            return std::nullopt;
        value += *byte;
        i += 2;
    }
    return value;
}

std::string xdir_binary_encode(std::string_view octets) {
    // These are written in hex although they print. The blank is among them because item_value()
    // trims blanks at the ends of a value, and '*' because it would become a wildcard.
    static constexpr std::string_view special = " *()\\&|!\"";
    std::string text;
    for (char c : octets) {
        uint8_t byte = c;
        if (ascii_is_print(c) && special.find(c) == special.npos)
            text += c;
        else
            text += hex_text({&byte, 1}, "0123456789ABCDEF", "\\");
    }
    return text;
}

// ---- Reading ----

namespace {

// Bounds the recursion of filter(), and so the stack that a text can use up.
constexpr int max_nesting = 100;

// Each function reads one construct at the front of `rest` and steps over it.
class filter_parser {
  public:
    explicit filter_parser(std::string_view text) : rest(text) { skip_space(); }

    std::optional<struct xdir_parse_tree> any() {
        return rest.starts_with('(') ? filter() : simple_item();
    }

  private:
    // What is still unread, a view into the caller's text; the trees hold copies.
    std::string_view rest;
    int nesting = 0;

    void skip_space() {
        auto end = std::find_if_not(rest.begin(), rest.end(), ascii_is_space);
        rest.remove_prefix(end - rest.begin());
    }

    // Moves on only when the text is there, so a failed try leaves `rest` as it was for the next
    // alternative.
    bool take(std::string_view text) {
        bool there = rest.starts_with(text);
        if (there)
            rest.remove_prefix(text.size());
        return there;
    }

    std::optional<struct xdir_parse_tree> filter() {
        if (nesting == max_nesting || !take("("))
            return std::nullopt;
        ++nesting;
        skip_space();
        auto tree = take("&")   ? list(XDIR_OP_AND)
                    : take("|") ? list(XDIR_OP_OR)
                    : take("!") ? negation()
                                : simple_item();
        // Counts open levels, not filters: siblings in a list do not add up.
        --nesting;
        if (!tree || !take(")"))
            return std::nullopt;
        skip_space();
        return tree;
    }

    std::optional<struct xdir_parse_tree> list(int operation) {
        struct xdir_parse_tree tree;
        tree.operation = operation;
        skip_space();
        // Reads members until something other than '(' comes; the calling filter() then insists on
        // ')'. A list without members gives none.
        while (rest.starts_with('(')) {
            auto member = filter();
            if (!member)
                return std::nullopt;
            tree.elements.push_back(std::move(*member));
        }
        return tree.elements.empty() ? std::nullopt : std::optional(std::move(tree));
    }

    std::optional<struct xdir_parse_tree> negation() {
        auto child = filter();
        if (!child)
            return std::nullopt;
        struct xdir_parse_tree tree;
        tree.operation = XDIR_OP_NOT;
        tree.elements.push_back(std::move(*child));
        return tree;
    }

    std::optional<struct xdir_parse_tree> simple_item() {
        size_t length = 0;
        while (length < rest.size() && (ascii_is_alpha(rest[length]) ||
                                        ascii_is_digit(rest[length]) || rest[length] == '-'))
            ++length;
        if (length < rest.size() && rest[length] == ':') // ":dn" and a rule belong to it
            length = rest.substr(0, rest.find(')')).find(":=", length);
        if (length == rest.npos)
            return std::nullopt;
        std::string_view attr = rest.substr(0, length);
        rest.remove_prefix(length);
        skip_space();

        int operation = take("=")    ? XDIR_OP_EQUALITY
                        : take(">=") ? XDIR_OP_GREATER
                        : take("<=") ? XDIR_OP_LESS
                        : take("~=") ? XDIR_OP_APPROX
                        : take(":=") ? XDIR_OP_EXTENDED
                                     : 0;
        if (operation == 0)
            return std::nullopt;
        std::string_view text = item_value();
        struct xdir_parse_tree tree;
        tree.operation = operation;
        tree.attr = attr;
        // Must come before the substring case, which refuses a text without chunks.
        if (operation == XDIR_OP_EQUALITY && text == "*") {
            tree.operation = XDIR_OP_PRESENT;
            return tree;
        }
        if (operation == XDIR_OP_EQUALITY && find_wildcard(text) < text.size())
            return substring(std::move(tree), text);
        // Only "=" knows wildcards; with the other operators '*' is an ordinary character of the
        // value.
        auto value = xdir_binary_decode(text);
        if (!value)
            return std::nullopt;
        tree.value = std::move(*value);
        return operation == XDIR_OP_EXTENDED ? extended(std::move(tree)) : tree;
    }

    // Up to the closing parenthesis, without the blanks around it.
    std::string_view item_value() {
        skip_space();
        size_t end = rest.find(')');
        while (end != rest.npos && end > 0 && rest[end - 1] == '\\')
            end = rest.find(')', end + 1);
        // The ')' stays in `rest` for filter(). Without one, `end` is npos and the value runs to
        // the end of the text: right for a bare item, while filter() then refuses.
        std::string_view text = rest.substr(0, end);
        rest.remove_prefix(text.size());
        while (!text.empty() && ascii_is_space(text.back()))
            text.remove_suffix(1);
        return text;
    }

    static size_t find_wildcard(std::string_view text) {
        // Gives text.size() when there is no wildcard. A backslash takes the next character with
        // it, which can lead past the end: for "a\" pos ends at 3 and is cut to 2.
        size_t pos = 0;
        while (pos < text.size() && text[pos] != '*')
            pos += text[pos] == '\\' ? 2 : 1;
        return std::min(pos, text.size());
    }

    static std::optional<struct xdir_parse_tree> substring(struct xdir_parse_tree tree,
                                                           std::string_view text) {
        tree.operation = XDIR_OP_SUBSTRING;
        tree.start_with_wildcard = text.front() == '*';
        tree.end_with_wildcard = text.back() == '*';
        // "*a*b" falls into "", "a" and "b". Empty pieces are dropped, so "a**b" reads like "a*b",
        // and "**" is left without chunks and refused.
        while (!text.empty()) {
            size_t end = find_wildcard(text);
            auto chunk = xdir_binary_decode(text.substr(0, end));
            if (!chunk)
                return std::nullopt;
            if (end > 0)
                tree.chunks.push_back(std::move(*chunk));
            // The last piece may have no '*' behind it; end + 1 would then go past the end.
            text.remove_prefix(std::min(end + 1, text.size()));
        }
        return tree.chunks.empty() ? std::nullopt : std::optional(std::move(tree));
    }

    // Takes "attribute:dn:rule" apart; the attribute and one of the others may be missing.
    static std::optional<struct xdir_parse_tree> extended(struct xdir_parse_tree tree) {
        size_t colon = tree.attr.find(':');
        if (colon == tree.attr.npos)
            return std::nullopt;
        std::string names = tree.attr.substr(colon + 1);
        tree.attr.resize(colon);
        // For "sn:dn:2.4.6.8.10" the names are "dn:2.4.6.8.10": next is 2, and the rule is what
        // follows it. For "cn:dn" next is npos and rule_id stays unset.
        size_t next = names.find(':');
        tree.dn_attributes = names.substr(0, next) == "dn";
        if (!tree.dn_attributes)
            tree.rule_id = names.substr(0, next);
        else if (next != names.npos)
            tree.rule_id = names.substr(next + 1);
        return tree;
    }
};

} // namespace

// The function hides the type of the same name, hence the `struct` before the type. Text after the
// first filter is ignored: "(a=1)(b=2)" gives "(a=1)".
std::optional<struct xdir_parse_tree> xdir_parse_tree(std::string_view text) {
    return filter_parser(text.empty() ? "(|(objectClass=*)(distinguishedName=*))" : text).any();
}

// ---- Writing ----

static std::string substring_text(const struct xdir_parse_tree &tree) {
    std::string text = tree.start_with_wildcard ? "*" : "";
    for (const xdir_val &chunk : tree.chunks) {
        text += xdir_binary_encode(chunk);
        // Compares addresses, not contents, because the last chunk may equal an earlier one, as in
        // "a*a".
        if (&chunk != &tree.chunks.back() || tree.end_with_wildcard)
            text += '*';
    }
    return text;
}

// None for an operation outside the enum, 0 included; one such child makes the whole filter none.
std::optional<std::string> xdir_filter_from_tree(const struct xdir_parse_tree &tree) {
    std::string value = xdir_binary_encode(tree.value);
    switch (tree.operation) {
    case XDIR_OP_AND:
    case XDIR_OP_OR:
    case XDIR_OP_NOT: {
        // The operation is the index: AND 1, OR 2, NOT 3, with the blank filling place 0.
        // Renumbering the enum would break this.
        std::string text = std::string("(") + " &|!"[tree.operation];
        for (const struct xdir_parse_tree &child : tree.elements) {
            auto member = xdir_filter_from_tree(child);
            if (!member)
                return std::nullopt;
            text += *member;
        }
        return text + ")";
    }
    case XDIR_OP_EQUALITY:
        return "(" + tree.attr + "=" + value + ")";
    case XDIR_OP_SUBSTRING:
        return "(" + tree.attr + "=" + substring_text(tree) + ")";
    case XDIR_OP_GREATER:
        return "(" + tree.attr + ">=" + value + ")";
    case XDIR_OP_LESS:
        return "(" + tree.attr + "<=" + value + ")";
    case XDIR_OP_PRESENT:
        return "(" + tree.attr + "=*)";
    case XDIR_OP_APPROX:
        return "(" + tree.attr + "~=" + value + ")";
    case XDIR_OP_EXTENDED:
        return "(" + tree.attr + (tree.dn_attributes ? ":dn" : "") +
               (tree.rule_id ? ":" + *tree.rule_id : "") + ":=" + value + ")";
    }
    return std::nullopt;
}

void xdir_parse_tree_attr_replace(struct xdir_parse_tree &tree, std::string_view name,
                                  std::string_view new_name) {
    for (struct xdir_parse_tree &child : tree.elements)
        xdir_parse_tree_attr_replace(child, name, new_name);
    // Names compare without regard to case, so "A" is renamed along with "a". AND, OR and NOT
    // nodes come from the parser without an attribute and are passed over.
    if (!tree.attr.empty() && xdir_attr_cmp(tree.attr, name) == 0)
        tree.attr = new_name;
}
