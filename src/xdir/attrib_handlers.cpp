// The standard syntaxes: how values are reduced to a canonical form and how they compare.
#include "xdir/ascii.h"
#include "xdir/xdir_module.h"

#include <algorithm>
#include <cstdlib>

template <class T> static int order(T a, T b) { return a < b ? -1 : a > b; }

std::optional<xdir_val> xdir_handler_copy(xdir_context &, const xdir_val &value) { return value; }

int xdir_comparison_binary(xdir_context &, const xdir_val &a, const xdir_val &b) {
    return a.size() != b.size() ? order(a.size(), b.size()) : a.compare(b);
}

// ---- Numbers ----

static std::optional<xdir_val> xdir_integer_canonical(xdir_context &, const xdir_val &value) {
    char *end;
    long long number = strtoll(value.c_str(), &end, 0);
    if (*end)
        return std::nullopt;
    return std::to_string(number);
}

static int xdir_integer_compare(xdir_context &, const xdir_val &a, const xdir_val &b) {
    return order(strtoll(a.c_str(), nullptr, 0), strtoll(b.c_str(), nullptr, 0));
}

// ---- Directory strings: case and the number of blanks do not count ----

std::optional<xdir_val> xdir_handler_fold(xdir_context &context, const xdir_val &value) {
    auto folded = xdir_casefold(context, value);
    if (!folded) {
        xdir_debug(context, 1, "xdir_handler_fold: unable to casefold string [%s]", value.c_str());
        return std::nullopt;
    }
    std::string &text = *folded;
    text.erase(text.find_last_not_of(' ') + 1);
    text.erase(0, text.find_first_not_of(' '));

    // Inner blanks collapse, but the text keeps its length: what moves up leaves its end behind, so
    // "A  B" becomes "A BB". The keys of stored records are made this way.
    for (size_t blank = text.find(' '), next; blank != text.npos; blank = text.find(' ', next)) {
        next = text.find_first_not_of(' ', blank);
        if (next > blank + 1)
            std::copy(text.begin() + next, text.end(), text.begin() + blank + 1);
    }
    return folded;
}

static int xdir_fold_compare(xdir_context &context, const xdir_val &a, const xdir_val &b) {
    std::string_view left = a, right = b;
    std::optional<std::string> folded_left, folded_right;
    auto is_ascii = [](std::string_view text) {
        return std::all_of(text.begin(), text.end(), [](char c) { return !(c & 0x80); });
    };
    if (!is_ascii(a) || !is_ascii(b)) {
        folded_left = xdir_casefold(context, a);
        folded_right = xdir_casefold(context, b);
        if (folded_left && folded_right)
            left = *folded_left, right = *folded_right;
    }
    auto skip_blanks = [](std::string_view &text) {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    };
    skip_blanks(left);
    skip_blanks(right);
    while (!left.empty() && !right.empty() && ascii_upper(left[0]) == ascii_upper(right[0])) {
        bool blank = left[0] == ' ';
        left.remove_prefix(1);
        right.remove_prefix(1);
        if (blank) {
            skip_blanks(left);
            skip_blanks(right);
        }
    }
    if (left.empty() || right.empty()) {
        skip_blanks(left);
        skip_blanks(right);
    }
    auto current = [](std::string_view text) {
        return text.empty() ? -1 : int((unsigned char)ascii_upper(text[0]));
    };
    return order(current(left), current(right));
}

// ---- Distinguished names ----

static std::optional<xdir_val> xdir_dn_value_canonical(xdir_context &context,
                                                       const xdir_val &value) {
    auto dn = xdir_dn_explode_casefold(context, value);
    return dn ? xdir_dn_linearize(*dn) : std::nullopt;
}

static int xdir_dn_value_compare(xdir_context &context, const xdir_val &a, const xdir_val &b) {
    auto dn0 = xdir_dn_explode_casefold(context, a);
    auto dn1 = xdir_dn_explode_casefold(context, b);
    return dn0 && dn1 ? xdir_dn_compare(context, *dn0, *dn1) : -1;
}

// ---- Object classes: a class equals every class below it ----

static bool lies_below(xdir_context &context, const xdir_val &cls, const xdir_val &value,
                       std::vector<std::string> &visited) {
    if (xdir_fold_compare(context, cls, value) == 0)
        return true;
    std::string name = xdir_attr_casefold(cls);
    if (std::find(visited.begin(), visited.end(), name) != visited.end())
        return false;
    visited.push_back(name);
    auto subclasses = xdir_subclass_list(context, cls);
    return std::any_of(subclasses.begin(), subclasses.end(), [&](const std::string &subclass) {
        return lies_below(context, subclass, value, visited);
    });
}

static int xdir_objectclass_compare(xdir_context &context, const xdir_val &a, const xdir_val &b) {
    std::vector<std::string> visited;
    return lies_below(context, a, b, visited) ? 0 : xdir_fold_compare(context, a, b);
}

// ---- Times ----

static std::optional<xdir_val> xdir_utctime_canonical(xdir_context &, const xdir_val &value) {
    return xdir_timestring(xdir_string_to_time(value));
}

static int xdir_utctime_compare(xdir_context &, const xdir_val &a, const xdir_val &b) {
    return order(xdir_string_to_time(a), xdir_string_to_time(b));
}

// ---- The table ----

const struct xdir_attrib_handler *xdir_attrib_handler_syntax(xdir_context &,
                                                             std::string_view syntax) {
    static const auto standard = [](const char *name, xdir_convert_fn canonicalise,
                                    xdir_compare_fn comparison) {
        return (struct xdir_attrib_handler){
            name, 0, xdir_handler_copy, xdir_handler_copy, canonicalise, comparison};
    };
    static const struct xdir_attrib_handler syntaxes[] = {
        standard(XDIR_SYNTAX_INTEGER, xdir_integer_canonical, xdir_integer_compare),
        standard(XDIR_SYNTAX_OCTET_STRING, xdir_handler_copy, xdir_comparison_binary),
        standard(XDIR_SYNTAX_DIRECTORY_STRING, xdir_handler_fold, xdir_fold_compare),
        standard(XDIR_SYNTAX_DN, xdir_dn_value_canonical, xdir_dn_value_compare),
        standard(XDIR_SYNTAX_OBJECTCLASS, xdir_handler_fold, xdir_objectclass_compare),
        standard(XDIR_SYNTAX_UTC_TIME, xdir_utctime_canonical, xdir_utctime_compare),
    };
    for (const struct xdir_attrib_handler &handler : syntaxes)
        if (handler.name == syntax)
            return &handler;
    return nullptr;
}
