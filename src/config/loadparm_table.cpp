#include "config/loadparm_table.h"

#include "base/debug.h"
#include "base/tokens.h"
#include "base/util_str.h"
#include "base/util_unistr.h"

#include <algorithm>
#include <cctype>
#include <unordered_map>

// Names that differ in case and white space only have the same key.
static std::string key_of(std::string_view name) {
    std::string key;
    for (unsigned char c : name)
        if (!isspace(c))
            key += toupper_ascii_fast(char(c));
    return key;
}

// The row of a name, headings included.
static const parm_struct *map_parameter(std::string_view name) {
    static const auto rows = [] {
        std::unordered_map<std::string, const parm_struct *> map;
        for (const parm_struct &row : parm_table)
            map.emplace(key_of(row.label), &row);
        return map;
    }();
    if (!name.starts_with('-') || strequal(name, "-valid"))
        if (auto found = rows.find(key_of(name)); found != rows.end())
            return found->second;
    if (name.find(':') == name.npos)
        DEBUG(1, "Unknown parameter encountered: \"%.*s\"\n", int(name.size()), name.data());
    return nullptr;
}

const parm_struct *lp_get_parameter(std::string_view name) { return map_parameter(name); }

bool lp_parameter_is_valid(std::string_view name) {
    return map_parameter(name) || name.find(':') != name.npos;
}

bool lp_parameter_is_global(std::string_view name) {
    const parm_struct *row = map_parameter(name);
    return row && row->p_class == P_GLOBAL;
}

const parm_struct &canonical_row(const parm_struct &row) {
    if (!(row.flags & FLAG_HIDE))
        return row;
    auto visible =
        std::find_if(parm_table.begin(), parm_table.end(), [&](const parm_struct &other) {
            return other.same_storage(row) && !(other.flags & FLAG_HIDE);
        });
    return visible == parm_table.end() ? row : *visible;
}

bool lp_canonicalize_parameter(std::string_view name, std::string &canonical, bool &inverse) {
    canonical.clear();
    inverse = false;
    if (const parm_struct *row = map_parameter(name)) {
        const parm_struct &plain = canonical_row(*row);
        canonical = plain.label;
        inverse = row->type == P_BOOLREV && plain.type == P_BOOL;
        return true;
    }
    if (name.find(':') == name.npos)
        return false;
    canonical = name;
    return true;
}

bool lp_parameter_is_canonical(std::string_view name) {
    const parm_struct *row = map_parameter(name);
    return row ? &canonical_row(*row) == row : name.find(':') != name.npos;
}

bool lp_canonicalize_parameter_with_value(std::string_view name, std::string_view value,
                                          std::string &canonical, std::string &canonical_value) {
    bool inverse = false;
    canonical_value.clear();
    if (!lp_canonicalize_parameter(name, canonical, inverse))
        return false;
    if (inverse)
        return lp_invert_boolean(value, canonical_value);
    canonical_value = value;
    return true;
}

bool lp_canonicalize_boolean(std::string_view text, std::string &out) {
    bool value = false;
    if (!set_boolean(text, value))
        return false;
    out = value ? "yes" : "no";
    return true;
}

bool lp_invert_boolean(std::string_view text, std::string &out) {
    bool value = false;
    if (!set_boolean(text, value))
        return false;
    out = value ? "no" : "yes";
    return true;
}

bool lp_string_is_valid_boolean(std::string_view text) {
    bool value = false;
    return set_boolean(text, value);
}
