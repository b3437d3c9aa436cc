#pragma once
// Wildcards as SMB peers mean them: * and ?, and the three into which old clients' patterns turn:
// < up to the last dot, > one character or none before a dot, " a dot or the end.
#include <string_view>

// 0 when the pattern matches the whole name. translate rewrites * ? and . into the old meanings.
int ms_fnmatch(std::string_view pattern, std::string_view name, bool translate,
               bool case_sensitive);
int gen_fnmatch(std::string_view pattern, std::string_view name); // translated, case ignored
