#pragma once
// Path names and composed names, cleaned and taken apart.
#include <cstdint>
#include <string>
#include <string_view>

// Removes double separators, "." and "..", as text: links are not followed. The second also does
// the same with backslashes first.
std::string unix_clean_name(std::string_view path);
std::string clean_name(std::string_view path);

void parent_dirname(std::string_view path, std::string &parent, std::string *last = nullptr);
// "DOMAIN\user"; without a backslash the domain is empty.
void split_domain_user(std::string_view full_name, std::string &domain, std::string &user);
std::string_view strip_hostname(std::string_view name); // "\\server" gives "server"

std::string attrib_string(uint16_t dos_attributes); // letters of VDAHSR
