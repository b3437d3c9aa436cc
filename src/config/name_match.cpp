/*
 * Matches file names against patterns in two ways. The mask functions follow the SMB rules through
 * ms_fnmatch, while unix_wild_match knows only * and ? and ignores case. set_namearray splits a
 * list and marks its patterns once, so that is_in_path can choose between a mask match and a plain
 * comparison for each entry.
 */
#include "config/name_match.h"

#include "base/debug.h"
#include "base/smb_header.h"
#include "config/loadparm.h"
#include "text/charcnv.h"
#include "text/ms_fnmatch.h"
#include "text/str_list.h"
#include "text/util_str.h"

bool ms_has_wild(std::string_view name) {
    return !lp_posix_pathnames() && name.find_first_of("*?<>\"") != name.npos;
}
bool ms_has_wild_w(std::u16string_view name) { return name.find_first_of(u"*?<>\"") != name.npos; }

static bool match(std::string_view name, std::string_view pattern, bool translate,
                  bool case_sensitive) {
    // The pattern "." matches nothing, not even the name "..", which is compared as ".".
    if (pattern == ".")
        return false;
    return ms_fnmatch(pattern, name == ".." ? "." : name, translate, case_sensitive) == 0;
}

bool mask_match(std::string_view name, std::string_view pattern, bool case_sensitive) {
    // Old wildcard translation applies below NT1 only; a search asks for it whatever the protocol.
    return match(name, pattern, get_Protocol() < PROTOCOL_NT1, case_sensitive);
}
bool mask_match_search(std::string_view name, std::string_view pattern, bool case_sensitive) {
    return match(name, pattern, true, case_sensitive);
}
bool mask_match_list(std::string_view name, std::span<const std::string> patterns,
                     bool case_sensitive) {
    return std::any_of(patterns.begin(), patterns.end(), [&](const std::string &pattern) {
        return mask_match(name, pattern, case_sensitive);
    });
}

// On a mismatch the last "*" takes one character more. Earlier ones need no second try, so long
// names stay cheap.
static bool unix_wild_compare(std::string_view pattern, std::string_view name) {
    // For a*bc and abbc, the c meets the second b; the star then takes the first b, and matching
    // resumes at that second b.
    size_t p = 0, s = 0, star = pattern.npos, taken = 0;
    while (s < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            taken = s;
        } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == name[s])) {
            p++;
            // A single dot left at the end of the name does not count: "a" matches "a.".
            s++;
        } else if (p == pattern.size() && name.substr(s) == ".") {
            return true;
        } else if (star != pattern.npos) {
            p = star + 1;
            s = ++taken;
        } else {
            return false;
        }
    }
    // What is left of the pattern may only be able to match nothing.
    const std::string_view rest = pattern.substr(p);
    return rest == "*" || rest.find_first_not_of('?') == rest.npos;
}

bool unix_wild_match(std::string_view pattern, std::string_view name) {
    // Wildcards after a star are dropped: a*?*b becomes a*b, so that ? demands no character.
    std::string wanted;
    for (char c : pattern)
        if (!((c == '?' || c == '*') && wanted.ends_with('*')))
            wanted += c;
    strlower_m(wanted);
    return wanted == "*" || unix_wild_compare(wanted, strlower_hmem(name));
}

std::vector<name_list_entry> set_namearray(std::string_view text) {
    std::vector<name_list_entry> list;
    for (const std::string &name : str_list_make(text, "/"))
        list.push_back({name, ms_has_wild(name)});
    return list;
}

void free_namearray(std::vector<name_list_entry> &list) { list.clear(); }

bool is_in_path(std::string_view path, const std::vector<name_list_entry> &list,
                bool case_sensitive) {
    if (list.empty())
        return false;
    DEBUG(8, "is_in_path: %.*s\n", int(path.size()), path.data());
    // Only the last part of the path is compared: for a/b/x.tmp that is x.tmp.
    const size_t slash = strrchr_m(path, '/');
    const std::string_view last = slash == path.npos ? path : path.substr(slash + 1);
    for (const name_list_entry &entry : list) {
        if (entry.is_wild    ? mask_match(last, entry.name, case_sensitive)
            : case_sensitive ? last == entry.name
                             : strequal(last, entry.name)) {
            DEBUG(8, "is_in_path: %s succeeded\n", entry.is_wild ? "mask match" : "match");
            return true;
        }
    }
    DEBUG(8, "is_in_path: match not found\n");
    return false;
}
