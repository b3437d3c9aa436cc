/*
 * Cleans path names and takes composed names apart. clean() does the work for one separator and
 * needs its steps in order: doubles and "." go first, so that the piece before a ".." is a real
 * name when both are removed. clean_name runs it with backslashes and hands the result to the
 * slash version.
 */
#include "text/clean_name.h"

#include "base/debug.h"
#include "text/string_sub.h"
#include "text/util_str.h"

namespace {

std::string clean(std::string path, const std::string &sep) {
    std::string dot = "." + sep, up = sep + ".." + sep;
    // Goes round until nothing changes, because neighbouring matches share a separator: in
    // "a/././b" the two "/./" overlap.
    for (std::string before; before != path;) {
        before = path;
        path = hmem_all_string_sub(path, sep + sep, sep);
        path = hmem_all_string_sub(path, sep + dot, sep);
    }
    if (trim_string(path, dot, "") && path.empty())
        path = dot;
    for (size_t at; (at = strstr_m(path, up)) != path.npos;) {
        size_t parent = strrchr_m(std::string_view(path).substr(0, at), sep[0]);
        // Keeps the last separator of the match: "x/y/../z" becomes "x" plus "/z". Without an
        // earlier separator nothing stays in front, so "a/../b" gives "/b".
        path = path.substr(0, parent == path.npos ? 0 : parent) + path.substr(at + up.size() - 1);
    }
    trim_string(path, "", sep + "..");
    return path;
}

} // namespace

std::string unix_clean_name(std::string_view path) {
    std::string text(path);
    DEBUG(3, "unix_clean_name [%s]\n", text.c_str());
    return clean(text, "/");
}

std::string clean_name(std::string_view path) {
    std::string text(path);
    DEBUG(3, "dos_clean_name [%s]\n", text.c_str());
    return unix_clean_name(clean(text, "\\"));
}

void parent_dirname(std::string_view path, std::string &parent, std::string *last) {
    size_t slash = strrchr_m(path, '/');
    bool found = slash != path.npos;
    if (last)
        *last = path.substr(found ? slash + 1 : 0);
    parent = found ? path.substr(0, slash) : ".";
}

void split_domain_user(std::string_view full_name, std::string &domain, std::string &user) {
    size_t backslash = strchr_m(full_name, '\\');
    bool found = backslash != full_name.npos;
    // full_name must not point into user, which is written before full_name is read again.
    user = full_name.substr(found ? backslash + 1 : 0);
    domain = full_name.substr(0, found ? backslash : 0);
}

std::string_view strip_hostname(std::string_view name) {
    if (strlen_m(name) > 2)
        for (int i = 0; i < 2 && name.starts_with('\\'); i++)
            name.remove_prefix(1);
    return name;
}

std::string attrib_string(uint16_t dos_attributes) {
    // The order here is the order of the letters: 0x31 gives "DAR".
    static constexpr struct {
        uint16_t bit;
        char letter;
    } letters[] = {{0x08, 'V'}, {0x10, 'D'}, {0x20, 'A'}, {0x02, 'H'}, {0x04, 'S'}, {0x01, 'R'}};
    std::string text;
    for (auto [bit, letter] : letters)
        if (dos_attributes & bit)
            text += letter;
    return text;
}
