#pragma once
// Paths of registry keys: names with backslashes between them, "HKLM\SOFTWARE\Vexil". The database
// finds keys whatever the case of their names, and with slashes too.
#include <string>
#include <string_view>

// The form under which the database knows a key: "HKLM/SOFTWARE/VEXIL".
std::string normalize_reg_path(std::string_view path);
void normalize_dbkey(std::string &text); // the same without trimming slashes at the ends
std::string keyname_to_path(std::string_view keyname); // "/HKLM/SOFTWARE/Vexil"

std::string reg_join_path(std::string_view parent, std::string_view name);
// At the first backslash. Without one, rest is empty.
void reg_split_path(std::string_view path, std::string_view &base, std::string_view &rest);
// At the last backslash. Without one, parent is empty and name the whole path.
void reg_split_key(std::string_view path, std::string_view &parent, std::string_view &name);
// What follows the hive; the whole text when nothing does.
std::string_view reg_remaining_path(std::string_view key);
