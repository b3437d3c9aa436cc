// Upper case, and the names of attributes.
#include "xdir/ascii.h"
#include "xdir/xdir_module.h"

#include <algorithm>

void xdir_set_utf8_fns(xdir_context &context, xdir_casefold_fn casefold) {
    // A null function leaves the present one in place.
    if (casefold)
        context.casefold = std::move(casefold);
}

void xdir_set_utf8_default(xdir_context &context) { context.casefold = xdir_casefold_default; }

std::optional<std::string> xdir_casefold(const xdir_context &context, std::string_view text) {
    return context.casefold(text);
}

std::optional<std::string> xdir_casefold_default(std::string_view text) {
    return xdir_attr_casefold(text);
}

std::string xdir_attr_casefold(std::string_view name) {
    std::string upper(name);
    std::transform(upper.begin(), upper.end(), upper.begin(), ascii_upper);
    return upper;
}

// Bytes compare as unsigned, so the order does not depend on whether char is signed. When one name
// begins the other, the shorter comes first: "cn" against "cnx" gives -1.
int xdir_attr_cmp(std::string_view a, std::string_view b) {
    size_t shorter = std::min(a.size(), b.size());
    for (size_t i = 0; i < shorter; ++i)
        if (int difference = (unsigned char)ascii_lower(a[i]) - (unsigned char)ascii_lower(b[i]))
            return difference;
    return a.size() < b.size() ? -1 : a.size() > b.size();
}

// Answers like a comparison: 0 means yes, -1 no.
int xdir_attr_dn(std::string_view name) {
    return xdir_attr_cmp(name, "dn") == 0 || xdir_attr_cmp(name, "distinguishedName") == 0 ? 0 : -1;
}

bool xdir_valid_attr_name(std::string_view name) {
    if (name == "*")
        return true;
    // The check for an empty name must come first, since name[0] and begin() + 1 need a character.
    // '@' may only lead the name.
    return !name.empty() && (ascii_is_alpha(name[0]) || name[0] == '@') &&
           std::all_of(name.begin() + 1, name.end(),
                       [](char c) { return ascii_is_alpha(c) || ascii_is_digit(c) || c == '-'; });
}
