// Distinguished names: text, folded form, comparison.
#include "base/format.h"
#include "xdir/ascii.h"
#include "xdir/xdir.h"
#include "xdir/xdir_attributes.h"

#include <algorithm>

// Outside quotes these count as part of a value only behind a backslash. unescape refuses them
// bare and xdir_dn_escape_value puts the backslash there; with different lists, written names
// would not read back.
static constexpr std::string_view special_characters = ",=\n+<>#;\\\"";
static constexpr std::string_view blanks = " \n";
// The component name that marks a DN kept as one whole text. xdir_dn_explode refuses it as an
// ordinary name, so no "name=value" text can pass for such a DN.
static constexpr char special_name[] = "@SPECIAL";

static std::string_view trimmed(std::string_view text) {
    size_t begin = text.find_first_not_of(blanks);
    // Without this, a text of blanks alone would make substr throw for a start beyond the end.
    if (begin == text.npos)
        return {};
    return text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

static xdir_dn special_dn(std::string_view text) { return {{{special_name, std::string(text)}}}; }

// ---- Reading ----

// The first "," or ";" at or after pos that no backslash escapes, or the end of the text.
static size_t find_separator(std::string_view text, size_t pos) {
    for (; pos < text.size() && text[pos] != ',' && text[pos] != ';'; ++pos)
        if (text[pos] == '\\')
            ++pos;
    // A backslash at the very end carries pos past the text: in a text of two characters that ends
    // in one, pos comes to 3.
    return std::min(pos, text.size());
}

// Undoes the escapes of an unquoted value: "\," gives a comma and "\0d" the byte 13. A bare
// special character, or a backslash before anything else, makes the whole value unreadable. No
// special character is a hex digit, so the two forms of escape cannot be confused.
static std::optional<std::string> unescape(std::string_view text) {
    std::string value;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\') {
            if (special_characters.find(text[i]) != text.npos)
                return std::nullopt;
            value += text[i];
        } else if (i + 1 == text.size()) {
            break; // it escaped a blank that was cut off
        } else if (special_characters.find(text[i + 1]) != text.npos) {
            value += text[++i];
        } else if (auto byte = ascii_hex_pair(text.substr(i + 1))) {
            value += *byte;
            // Skips the two digits; the loop's own step has taken the backslash into account.
            i += 2;
        } else {
            return std::nullopt;
        }
    }
    return value;
}

// Reads the value that begins at pos and moves pos to the separator behind it.
static std::optional<std::string> read_value(std::string_view text, size_t &pos) {
    size_t begin = pos;
    size_t quote = text.find_first_not_of(blanks, begin);
    // Quoted form: the text between the quotes is taken as it stands, backslashes included, so
    // separators need no escape in it.
    if (quote != text.npos && text[quote] == '"') {
        size_t end = quote;
        // A quote right behind a backslash does not close the value.
        do
            end = text.find('"', end + 1);
        while (end != text.npos && text[end - 1] == '\\');
        if (end == text.npos)
            return std::nullopt;
        // Only blanks may stand between the closing quote and the separator. The minimum turns
        // "nothing found" into the end of the text.
        pos = std::min(text.find_first_not_of(blanks, end + 1), text.size());
        if (pos < text.size() && text[pos] != ',' && text[pos] != ';')
            return std::nullopt;
        return std::string(text.substr(quote + 1, end - quote - 1));
    }
    pos = find_separator(text, begin);
    std::string_view raw = text.substr(begin, pos - begin);
    // Counts the backslashes at the end of raw. Two of them are one escaped backslash; with one or
    // three, the last has nothing left to escape. When raw is all backslashes, npos + 1 wraps to 0
    // and the count is its full length.
    size_t escapes = raw.size() - (raw.find_last_not_of('\\') + 1);
    if (pos == text.size() && escapes % 2 == 1)
        return std::nullopt; // escapes the end of the text
    return unescape(trimmed(raw));
}

std::optional<xdir_dn> xdir_dn_explode(std::string_view text) {
    if (text.starts_with('@'))
        return special_dn(text);
    xdir_dn dn;
    // read_value leaves pos on the separator and the loop's step passes it. A text such as "cn=a,"
    // therefore ends after one component, while an empty text gives the root.
    for (size_t pos = 0; pos < text.size(); ++pos) {
        size_t equals = text.find('=', pos);
        if (equals == text.npos)
            return std::nullopt;
        std::string_view name = trimmed(text.substr(pos, equals - pos));
        pos = equals + 1;
        auto value = read_value(text, pos);
        // Only a text that begins with "@" is special: else any name could come in another form,
        // and a record stored under " @a=b" would read back as another one.
        bool looks_special = dn.components.empty() && name.starts_with('@');
        // An empty value is refused here because xdir_dn_escape_value has no text for one, so such
        // a DN could not be written again.
        if (!xdir_valid_attr_name(name) || name == special_name || looks_special || !value ||
            value->empty())
            return std::nullopt;
        dn.components.push_back({std::string(name), std::move(*value)});
    }
    return dn;
}

std::optional<xdir_dn> xdir_dn_explode_or_special(std::string_view text) {
    // xdir_attr_cmp ignores case, so "<guid=1>" is taken as well. The text is kept whole, as with
    // "@".
    if (xdir_attr_cmp(text.substr(0, 6), "<GUID=") == 0)
        return special_dn(text);
    return xdir_dn_explode(text);
}

std::optional<xdir_dn> xdir_dn_new(xdir_context &, const char *text) {
    return xdir_dn_explode(text ? text : "");
}

// Arguments go into the text unescaped: a comma in one of them begins a new component. Values of
// unknown content go through xdir_dn_escape_value first.
std::optional<xdir_dn> xdir_dn_new_fmt(xdir_context &, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    std::string text = vformat_string(format, ap);
    va_end(ap);
    return xdir_dn_explode(text);
}

std::optional<xdir_dn> xdir_dn_explode_casefold(xdir_context &context, std::string_view text) {
    auto dn = xdir_dn_explode(text);
    return dn ? xdir_dn_casefold(context, *dn) : std::nullopt;
}

// ---- Writing ----

std::optional<std::string> xdir_dn_escape_value(std::string_view value) {
    if (value.empty())
        return std::nullopt;
    std::string text;
    // Tests run from the narrowest case to the widest: " a,b " becomes "\20a\,b\20". A newline at
    // the end needs the hex form, since a reader would trim it and leave its backslash alone; at
    // the front the backslash stands before it and protects it from trimming.
    for (size_t i = 0; i < value.size(); ++i) {
        char c = value[i];
        bool last = i + 1 == value.size();
        // A raw zero byte would end the text for a reader that takes a C string, as xdir_dn_new
        // does.
        if (c == '\0')
            text += "\\00";
        else if (c == ' ' && (i == 0 || last)) // a reader cuts blanks at the ends
            text += "\\20";
        else if (c == '\n' && last)
            text += "\\0A";
        else if (special_characters.find(c) != value.npos)
            (text += '\\') += c;
        else
            text += c;
    }
    return text;
}

std::optional<std::string> xdir_dn_linearize(const xdir_dn &dn) {
    // The whole text is the value here, so it goes out without a name and without escapes.
    if (xdir_dn_is_special(dn))
        return dn.components[0].value;
    std::string text;
    for (const xdir_dn_component &component : dn.components) {
        auto value = xdir_dn_escape_value(component.value);
        if (!value)
            return std::nullopt;
        if (&component != &dn.components.front())
            text += ',';
        text += component.name + '=' + *value;
    }
    return text;
}

std::optional<std::string> xdir_dn_linearize_casefold(xdir_context &context, const xdir_dn &dn) {
    // Returned before any folding, so the database's own records keep their case: "@attributes"
    // stays as it is.
    if (xdir_dn_is_special(dn))
        return dn.components[0].value;
    auto folded = xdir_dn_casefold(context, dn);
    return folded ? xdir_dn_linearize(*folded) : std::nullopt;
}

// Turns the trailing "dc" components into a dotted domain and the others into a path from the
// outermost inwards. For "ou=a,cn=b,dc=x" the text grows from "x" to "x/b", and then
// last_separator and "a" complete "x/b/a".
static std::optional<std::string> canonical(const xdir_dn &dn, char last_separator) {
    if (dn.components.empty())
        return "";
    std::vector<std::string> values;
    for (const xdir_dn_component &component : dn.components) {
        auto value = xdir_dn_escape_value(component.value);
        if (!value)
            return std::nullopt;
        values.push_back(std::move(*value));
    }
    std::string text;
    size_t left = values.size();
    // Walks from the back, so each value goes in front: "com", then "example.com". It stops at the
    // first other name; a "dc" nearer the front counts as part of the path.
    for (; left > 0 && xdir_attr_cmp(dn.components[left - 1].name, "dc") == 0; --left)
        text = values[left - 1] + (text.empty() ? "" : "." + text);
    // A pure domain still ends with the separator: "example.com/".
    if (left == 0)
        return text + last_separator;
    for (; left > 1; --left)
        text += "/" + values[left - 1];
    return text + last_separator + values[0];
}

std::optional<std::string> xdir_dn_canonical_string(const xdir_dn &dn) {
    return canonical(dn, '/');
}
std::optional<std::string> xdir_dn_canonical_ex_string(const xdir_dn &dn) {
    return canonical(dn, '\n');
}

// ---- Folding and comparing ----

std::optional<xdir_dn> xdir_dn_casefold(xdir_context &context, const xdir_dn &dn) {
    xdir_dn folded;
    for (const xdir_dn_component &component : dn.components) {
        // The folded name both goes into the result and selects the handler. One value that cannot
        // be converted fails the whole DN.
        std::string name = xdir_attr_casefold(component.name);
        auto value = xdir_attrib_handler(context, name).canonicalise(context, component.value);
        if (!value)
            return std::nullopt;
        folded.components.push_back({std::move(name), std::move(*value)});
    }
    return folded;
}

// 0 means equal or below, not just equal. The root as base holds every DN; a DN with fewer
// components than the base gives a negative number.
int xdir_dn_compare_base(xdir_context &context, const xdir_dn &base, const xdir_dn &dn) {
    if (base.components.empty())
        return 0;
    if (dn.components.empty())
        return -1;
    if (dn.components.size() < base.components.size())
        return int(dn.components.size()) - int(base.components.size());
    // Both are walked from the back, where the base lies. What dn has further in front is not
    // looked at, and the size check above keeps theirs from running out.
    auto theirs = dn.components.rbegin();
    for (auto ours = base.components.rbegin(); ours != base.components.rend(); ++ours, ++theirs) {
        // Names come first, because the handler of one name can judge both values only when the
        // names agree.
        if (int difference = xdir_attr_cmp(ours->name, theirs->name))
            return difference;
        const struct xdir_attrib_handler &handler = xdir_attrib_handler(context, ours->name);
        if (int difference = handler.comparison(context, ours->value, theirs->value))
            return difference;
    }
    return 0;
}

int xdir_dn_compare(xdir_context &context, const xdir_dn &dn0, const xdir_dn &dn1) {
    // The DN with more components sorts first, so a record comes before its parent: "cn=x,dc=com"
    // against "dc=com" gives -1. With equal counts, the comparison below covers every component.
    if (dn0.components.size() != dn1.components.size())
        return int(dn1.components.size()) - int(dn0.components.size());
    return xdir_dn_compare_base(context, dn0, dn1);
}

// A text that is no DN never yields 0. An unreadable text0 gives 1 even when text1 is unreadable
// too.
int xdir_dn_cmp(xdir_context &context, std::string_view text0, std::string_view text1) {
    auto dn0 = xdir_dn_explode_casefold(context, text0);
    if (!dn0)
        return 1;
    auto dn1 = xdir_dn_explode_casefold(context, text1);
    return dn1 ? xdir_dn_compare(context, *dn0, *dn1) : -1;
}

// ---- Building ----

std::optional<xdir_dn> xdir_dn_copy(const xdir_dn &dn) {
    return xdir_dn_copy_partial(dn, xdir_dn_get_comp_num(dn));
}

std::optional<xdir_dn> xdir_dn_copy_partial(const xdir_dn &dn, int count) {
    if (count <= 0)
        return std::nullopt;
    // More than there are: the front is left for the caller to fill.
    xdir_dn copy{std::vector<xdir_dn_component>(size_t(count))};
    // Components are lined up at the back. "c=3" with a count of 3 gives two empty components and
    // then "c=3" at index 2; with a count of 1, "a=1,b=2" gives "b=2".
    size_t kept = std::min(size_t(count), dn.components.size());
    std::copy(dn.components.end() - kept, dn.components.end(), copy.components.end() - kept);
    return copy;
}

std::optional<xdir_dn> xdir_dn_get_parent(const xdir_dn &dn) {
    return xdir_dn_copy_partial(dn, xdir_dn_get_comp_num(dn) - 1);
}

xdir_dn xdir_dn_compose(const xdir_dn &front, const xdir_dn &base) {
    xdir_dn dn = front;
    dn.components.insert(dn.components.end(), base.components.begin(), base.components.end());
    return dn;
}

std::optional<xdir_dn> xdir_dn_string_compose(const xdir_dn &base, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    // The result is tested only after va_end, so the argument list is ended on both ways out.
    auto front = xdir_dn_explode(vformat_string(format, ap));
    va_end(ap);
    if (!front)
        return std::nullopt;
    return xdir_dn_compose(*front, base);
}

xdir_dn xdir_dn_copy_rebase(const xdir_dn &dn, const xdir_dn *old_base, const xdir_dn *new_base) {
    if (!old_base || !new_base)
        return dn;
    // Components are counted, not compared, so dn should lie below old_base. The minimum keeps the
    // cut from passing the front: with a longer old base, only the new base is left.
    size_t cut = std::min(old_base->components.size(), dn.components.size());
    xdir_dn front{{dn.components.begin(), dn.components.end() - cut}};
    return xdir_dn_compose(front, *new_base);
}

// Only the name is checked. The value is kept unescaped, as in every component, and an empty one
// makes xdir_dn_linearize give none.
std::optional<xdir_dn_component> xdir_dn_build_component(std::string_view name,
                                                         std::string_view value) {
    if (!xdir_valid_attr_name(name))
        return std::nullopt;
    return xdir_dn_component{std::string(name), std::string(value)};
}

std::optional<xdir_dn> xdir_dn_build_child(std::string_view name, std::string_view value,
                                           const xdir_dn &base) {
    auto component = xdir_dn_build_component(name, value);
    if (!component)
        return std::nullopt;
    return xdir_dn_compose({{std::move(*component)}}, base);
}

int xdir_dn_set_component(xdir_dn &dn, int index, std::string_view name, std::string_view value) {
    if (index < 0 || index >= xdir_dn_get_comp_num(dn))
        return XDIR_OTHER;
    dn.components[index] = {std::string(name), std::string(value)};
    return XDIR_SUCCESS;
}

// ---- Reading parts ----

const std::string *xdir_dn_get_component_name(const xdir_dn &dn, unsigned index) {
    // The pointer leads into dn and lasts until its components change.
    return index < dn.components.size() ? &dn.components[index].name : nullptr;
}
const xdir_val *xdir_dn_get_component_val(const xdir_dn &dn, unsigned index) {
    return index < dn.components.size() ? &dn.components[index].value : nullptr;
}
bool xdir_dn_is_special(const xdir_dn &dn) {
    return dn.components.size() == 1 && dn.components[0].name == special_name;
}
bool xdir_dn_check_special(const xdir_dn &dn, std::string_view text) {
    return dn.components.size() == 1 && dn.components[0].value == text;
}
