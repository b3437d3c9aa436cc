#include "config/loadparm_table.h"

#include "base/debug.h"
#include "text/letter_case.h"
#include "text/util_str.h"

#include <algorithm>
#include <numeric>

// The next character of a name that counts, or -1 at its end. Names that differ in case and white
// space only are the same.
static constexpr int next_char(std::string_view &name) {
    while (!name.empty()) {
        const char c = name.front();
        name.remove_prefix(1);
        if (c != ' ' && (c < '\t' || c > '\r'))
            return uint8_t(toupper_ascii_fast(c));
    }
    return -1;
}

static constexpr int compare_names(std::string_view a, std::string_view b) {
    for (;;) {
        const int left = next_char(a), right = next_char(b);
        if (left != right || left < 0)
            return left - right;
    }
}

// The rows in the order of their names; of two with one name the first stands first.
static constexpr auto rows_by_name = [] {
    std::array<uint16_t, parm_table.size()> rows;
    std::iota(rows.begin(), rows.end(), 0);
    std::sort(rows.begin(), rows.end(), [](uint16_t a, uint16_t b) {
        const int order = compare_names(parm_table[a].label, parm_table[b].label);
        return order ? order < 0 : a < b;
    });
    return rows;
}();

const parm_struct *lp_get_parameter(std::string_view name) {
    if (!name.starts_with('-') || strequal(name, "-valid")) {
        auto found = std::lower_bound(rows_by_name.begin(), rows_by_name.end(), name,
                                      [](uint16_t row, std::string_view name) {
                                          return compare_names(parm_table[row].label, name) < 0;
                                      });
        if (found != rows_by_name.end() && compare_names(parm_table[*found].label, name) == 0)
            return &parm_table[*found];
    }
    if (name.find(':') == name.npos)
        DEBUG(1, "Unknown parameter encountered: \"%.*s\"\n", int(name.size()), name.data());
    return nullptr;
}

bool lp_parameter_is_valid(std::string_view name) {
    return lp_get_parameter(name) || name.find(':') != name.npos;
}

bool lp_parameter_is_global(std::string_view name) {
    const parm_struct *row = lp_get_parameter(name);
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
    if (const parm_struct *row = lp_get_parameter(name)) {
        const parm_struct &plain = canonical_row(*row);
        canonical = plain.label;
        inverse = row->inverts(plain);
        return true;
    }
    if (name.find(':') == name.npos)
        return false;
    canonical = name;
    return true;
}

bool lp_parameter_is_canonical(std::string_view name) {
    const parm_struct *row = lp_get_parameter(name);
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

static bool rewrite_boolean(std::string_view text, bool inverse, std::string &out) {
    bool value = false;
    if (!set_boolean(text, value))
        return false;
    out = value != inverse ? "yes" : "no";
    return true;
}
bool lp_canonicalize_boolean(std::string_view text, std::string &out) {
    return rewrite_boolean(text, false, out);
}
bool lp_invert_boolean(std::string_view text, std::string &out) {
    return rewrite_boolean(text, true, out);
}

bool lp_string_is_valid_boolean(std::string_view text) {
    bool value = false;
    return set_boolean(text, value);
}
