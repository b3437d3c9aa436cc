#include "registry/reg_path.h"

#include "text/util_str.h"

#include <algorithm>

static std::string_view without_outer_separators(std::string_view path) {
    path.remove_prefix(std::min(path.find_first_not_of("/\\"), path.size()));
    return path.substr(0, path.find_last_not_of("/\\") + 1);
}

std::string normalize_reg_path(std::string_view path) {
    std::string key(without_outer_separators(path));
    normalize_dbkey(key);
    return key;
}

void normalize_dbkey(std::string &text) {
    string_replace(text, '\\', '/');
    strupper_m(text);
}

std::string keyname_to_path(std::string_view keyname) {
    std::string path = "/" + std::string(without_outer_separators(keyname));
    string_replace(path, '\\', '/');
    return path;
}

std::string reg_join_path(std::string_view parent, std::string_view name) {
    return std::string(parent).append("\\").append(name);
}

void reg_split_path(std::string_view path, std::string_view &base, std::string_view &rest) {
    const size_t backslash = std::min(path.find('\\'), path.size());
    base = path.substr(0, backslash);
    rest = path.substr(std::min(backslash + 1, path.size()));
}

void reg_split_key(std::string_view path, std::string_view &parent, std::string_view &name) {
    const size_t backslash = path.rfind('\\');
    const bool found = backslash != path.npos;
    parent = path.substr(0, found ? backslash : 0);
    name = path.substr(found ? backslash + 1 : 0);
}

std::string_view reg_remaining_path(std::string_view key) {
    size_t end = key.find('\\');
    if (end == key.npos)
        end = key.find('/');
    return end == key.npos ? key : key.substr(end + 1);
}
