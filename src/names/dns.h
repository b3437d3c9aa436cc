#pragma once
// Domain controllers as DNS knows them, and the site of this host.
#include <optional>
#include <string>

// The site of this host in a realm: remembered for good. An empty site deletes the entry.
bool sitename_store(const std::string &realm, const std::string &site);
std::optional<std::string> sitename_fetch(const std::string &realm); // empty: the configured realm
bool stored_sitename_changed(const std::string &realm, const std::optional<std::string> &site);
