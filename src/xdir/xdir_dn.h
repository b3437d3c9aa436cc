#pragma once
// Distinguished names, such as "cn=tux,dc=home".
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct xdir_context;

using xdir_val = std::string; // bytes; a zero byte follows them

struct xdir_dn_component {
    std::string name;
    xdir_val value;
};
struct xdir_dn { // the record's own name comes first; no components: the root
    std::vector<xdir_dn_component> components;
};

// Reads "name=value,name=value"; none when the text is no DN. A text that begins with "@" names one
// of the database's own records and is kept whole.
std::optional<xdir_dn> xdir_dn_explode(std::string_view text);
std::optional<xdir_dn> xdir_dn_explode_or_special(std::string_view text);    // or with "<GUID="
std::optional<xdir_dn> xdir_dn_new(xdir_context &context, const char *text); // null: the root
std::optional<xdir_dn> xdir_dn_new_fmt(xdir_context &context, const char *format, ...)
    __attribute__((format(printf, 2, 3)));
std::optional<xdir_dn> xdir_dn_explode_casefold(xdir_context &context, std::string_view text);

// The text reads back as the same DN. None when a value is empty: no text stands for it.
std::optional<std::string> xdir_dn_linearize(const xdir_dn &dn);
std::optional<std::string> xdir_dn_escape_value(std::string_view value);

// Names in upper case, values in the canonical form of their attribute: the form under which
// records are stored.
std::optional<xdir_dn> xdir_dn_casefold(xdir_context &context, const xdir_dn &dn);
std::optional<std::string> xdir_dn_linearize_casefold(xdir_context &context, const xdir_dn &dn);

// "example.com/users" for cn=users,dc=example,dc=com; _ex has a newline in place of the last slash.
std::optional<std::string> xdir_dn_canonical_string(const xdir_dn &dn);
std::optional<std::string> xdir_dn_canonical_ex_string(const xdir_dn &dn);

// 0 when the two are equal under the rules of their attributes; compare_base also when the DN lies
// below the base.
int xdir_dn_compare_base(xdir_context &context, const xdir_dn &base, const xdir_dn &dn);
int xdir_dn_compare(xdir_context &context, const xdir_dn &dn0, const xdir_dn &dn1);
int xdir_dn_cmp(xdir_context &context, std::string_view text0, std::string_view text1);

// The first three give none where no component would be left. copy_partial keeps the last ones;
// when it is asked for more than there are, it leaves room for them in front.
std::optional<xdir_dn> xdir_dn_copy(const xdir_dn &dn);
std::optional<xdir_dn> xdir_dn_copy_partial(const xdir_dn &dn, int count);
std::optional<xdir_dn> xdir_dn_get_parent(const xdir_dn &dn);
xdir_dn xdir_dn_compose(const xdir_dn &front, const xdir_dn &base);
std::optional<xdir_dn> xdir_dn_string_compose(const xdir_dn &base, const char *format, ...)
    __attribute__((format(printf, 2, 3)));
// Puts the new base in place of the last components, as many as the old base has.
xdir_dn xdir_dn_copy_rebase(const xdir_dn &dn, const xdir_dn *old_base, const xdir_dn *new_base);
std::optional<xdir_dn> xdir_dn_build_child(std::string_view name, std::string_view value,
                                           const xdir_dn &base);
std::optional<xdir_dn_component> xdir_dn_build_component(std::string_view name,
                                                         std::string_view value);
int xdir_dn_set_component(xdir_dn &dn, int index, std::string_view name, std::string_view value);

// Null: the DN has no such component.
inline int xdir_dn_get_comp_num(const xdir_dn &dn) { return int(dn.components.size()); }
const std::string *xdir_dn_get_component_name(const xdir_dn &dn, unsigned index);
const xdir_val *xdir_dn_get_component_val(const xdir_dn &dn, unsigned index);
inline const std::string *xdir_dn_get_rdn_name(const xdir_dn &dn) {
    return xdir_dn_get_component_name(dn, 0);
}
inline const xdir_val *xdir_dn_get_rdn_val(const xdir_dn &dn) {
    return xdir_dn_get_component_val(dn, 0);
}
bool xdir_dn_is_special(const xdir_dn &dn);
bool xdir_dn_check_special(const xdir_dn &dn, std::string_view text); // looks at the value only
inline bool xdir_dn_validate(const xdir_dn &) { return true; }
