#pragma once
// Names against patterns, and the lists of names that a setting holds as one text ("/a.txt/b*/").
#include <span>
#include <string>
#include <string_view>
#include <vector>

bool ms_has_wild(std::string_view name); // never with POSIX path names
bool ms_has_wild_w(std::u16string_view name);

// SMB patterns. mask_match translates them for protocols before NT1, mask_match_search always.
bool mask_match(std::string_view name, std::string_view pattern, bool case_sensitive);
bool mask_match_search(std::string_view name, std::string_view pattern, bool case_sensitive);
bool mask_match_list(std::string_view name, std::span<const std::string> patterns,
                     bool case_sensitive);

// "*" and "?", without regard to case; one dot at the end of the name may be left over.
bool unix_wild_match(std::string_view pattern, std::string_view name);

struct name_list_entry {
    std::string name;
    bool is_wild;
};
std::vector<name_list_entry> set_namearray(std::string_view text);
void free_namearray(std::vector<name_list_entry> &list);
// Is the last part of the path in the list?
bool is_in_path(std::string_view path, const std::vector<name_list_entry> &list,
                bool case_sensitive);
